// File names that are compared and kept all over the tracer. Each distinct one is stored once and never freed, so a
// name stays valid whatever happens to the breakpoint, code object or module it came from, and equal names are one
// pointer.
#pragma once

const char* intern_name(const char* name);  // null for null, or when out of memory

bool is_bracketed_name(const char* name);  // "<string>" and its like
bool is_shell_filename(const char* name);  // code typed into the IDE's Python shell
bool is_pseudo_name(const char* name);     // names no file that could be read
