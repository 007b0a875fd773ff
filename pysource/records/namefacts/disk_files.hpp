// What the recorded time of a file says about it.
#pragma once

// Whether a recorded modification time is one of a file on disk; 0 stands for a file that isn't there.
inline bool ValidOnDiskMtime(double disk_mtime, bool not_exist_ok) {
  return disk_mtime > 1.0 || (not_exist_ok && disk_mtime == 0.0);
}
