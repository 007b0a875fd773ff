// Included ahead of every file of the debugger's modules. People debug on systems much older than the one that builds
// these modules, and the C library of such a system has only the older of the two versions that a few functions exist
// in. The linker would take the newer one. (Sanitizers know the newer ones only.)
#pragma once

#if defined(__linux__)
#include <features.h>
#endif

#if defined(__GLIBC__) && !defined(__SANITIZE_ADDRESS__)
#if defined(__x86_64__)
#define OLD_LIBC(name) __asm__(".symver " #name ", " #name "@GLIBC_2.2.5")
OLD_LIBC(memcpy);
OLD_LIBC(dlopen);
OLD_LIBC(__xstat);
#elif defined(__i386__)
#define OLD_LIBC(name) __asm__(".symver " #name ", " #name "@GLIBC_2.0")
__asm__(".symver dlopen, dlopen@GLIBC_2.1");
__asm__(".symver __xstat64, __xstat64@GLIBC_2.2");
#elif defined(__arm__)
#define OLD_LIBC(name) __asm__(".symver " #name ", " #name "@GLIBC_2.4")
OLD_LIBC(dlopen);
OLD_LIBC(__xstat64);
#elif defined(__aarch64__)
#define OLD_LIBC(name) __asm__(".symver " #name ", " #name "@GLIBC_2.17")
OLD_LIBC(dlopen);
OLD_LIBC(__xstat);
#endif

OLD_LIBC(dlsym);
OLD_LIBC(dlclose);
#endif
