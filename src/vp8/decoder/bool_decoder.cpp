/*
 * Refills the decoder's window byte by byte, decrypting into a local array first where needed.
 */
#include "vp8/decoder/bool_decoder.h"

#include <algorithm>

namespace OrvanRTC {

vp8_bool_decoder::Window vp8_bool_decoder::FillSlowly(vp8_partition_bytes bytes, uint64_t value,
                                                      int count) {
  int shift = 48 - count;
  const ptrdiff_t wanted = (shift >> 3) + 1;
  const ptrdiff_t left = bytes.end - bytes.next;
  const int loaded = static_cast<int>(std::min(wanted, left));
  uint8_t plain[8];
  const uint8_t* source = bytes.next;
  if (bytes.decrypt_cb && loaded > 0) {
    bytes.decrypt_cb(bytes.decrypt_state, bytes.next, plain, loaded);
    source = plain;
  }
  for (int i = 0; i < loaded; ++i, shift -= 8) value |= uint64_t{source[i]} << shift;
  count += 8 * loaded;
  // The large bonus stops further refills, so zeros are shifted in. Once the count drops below it,
  // HasOverrun reports the overrun.
  if (loaded == left) count += kExhausted;
  return {value, count, bytes.next + loaded};
}

}  // namespace OrvanRTC
