// Nearly all tokens have fewer than sixteen bytes. Held by value, they are copied, compared and hashed without a loop.
#pragma once

#include <array>
#include <string_view>

#include "pysource/text/lanes.hpp"

class ShortText {
 public:
  static constexpr size_t kRoom = 16, kLongest = kRoom - 1;  // the last byte holds the size

  // Of a text that is too long, only a digest is kept.
  static ShortText Of(std::string_view text) {
    if (text.size() > kLongest) return {std::hash<std::string_view>()(text), kRoom << 56};
    char padded[kRoom] = {};
    text.copy(padded, kLongest);
    return OfPadded({padded, text.size()});
  }
  static ShortText OfPadded(std::string_view text) {  // a short one, from whose beginning kRoom bytes can be read
    const auto& [low_mask, high_mask] = kMasks[text.size()];
    const uint64_t low = NumberAt<uint64_t>(text.data()), high = NumberAt<uint64_t>(text.data() + 8);
    return {low & low_mask, (high & high_mask) | text.size() << 56};
  }

  size_t size() const { return reinterpret_cast<const uint8_t*>(this)[kLongest]; }
  bool IsTooLong() const { return size() > kLongest; }
  std::string_view view() const { return {reinterpret_cast<const char*>(this), size()}; }
  void CopyTo(char* room) const { memcpy(room, this, kRoom); }  // overwrites what lies behind the text

  friend bool operator==(const ShortText&, const ShortText&) = default;
  size_t Hash(uint64_t seed) const {
    __uint128_t product = __uint128_t(low_ ^ seed) * (high_ ^ 0xD6E8FEB86659FD93);
    return product ^ product >> 64;
  }

 private:
  static constexpr auto kMasks = [] {  // of the first so many bytes
    std::array<std::array<uint64_t, 2>, kRoom> masks = {};
    for (size_t size = 0; size < kRoom; ++size)
      for (size_t i = 0; i < size; ++i) masks[size][i / 8] |= uint64_t(0xFF) << i % 8 * 8;
    return masks;
  }();

  ShortText(uint64_t low, uint64_t high) : low_(low), high_(high) {}
  uint64_t low_, high_;
};
