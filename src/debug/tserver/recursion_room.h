#pragma once

// Room on the interpreter's stack for the tracer's own Python calls. What is taken is given back, not the old limit put
// back: other threads take theirs meanwhile, and the program may set a limit of its own. Before 3.11 only
// one of the modules in a process may take any: what another one's copy of this takes would seem to be such a limit.
class RecursionRoom {
 public:
  explicit RecursionRoom(int frames);
  ~RecursionRoom();
  RecursionRoom(const RecursionRoom&) = delete;
  RecursionRoom& operator=(const RecursionRoom&) = delete;

 private:
  int frames_;
  unsigned era_;
};
constexpr int kRoomForCalls = 50;
