// Several bytes at a time, on any processor.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "several bytes are read as one number");

template <class Number>
Number NumberAt(const void* bytes) {
  Number number;
  memcpy(&number, bytes, sizeof(number));
  return number;
}

using Bytes = char __attribute__((vector_size(16)));
using Halves = uint64_t __attribute__((vector_size(16)));

// The highest bit of each byte: where a comparison holds, it is set.
inline unsigned HighBitsOf(Bytes bytes) {
#ifdef __SSE2__
  return __builtin_ia32_pmovmskb128(bytes);
#else
  Halves bits = (Halves(bytes) & 0x8080808080808080) * 0x0002040810204081 >> 56;  // gathered in the product's last byte
  return bits[0] | bits[1] << 8;
#endif
}
