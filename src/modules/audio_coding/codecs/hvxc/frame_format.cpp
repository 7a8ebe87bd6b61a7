/*
 * Packs a frame's indices into bytes and reads them back through one shared walk over the fields,
 * so both directions follow the same layout. The walk hands each field and its width to a visitor,
 * which moves the bits, highest first, and keeps a running bit position across byte borders.
 */
#include "modules/audio_coding/codecs/hvxc/frame_format.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

// The layout, for reading and for writing: visits every field of a frame in its order.
template <typename Indices, typename Visit>
void VisitFields(Indices* frame, int32_t rate_mode, Visit visit) {
  visit(frame->lsp[0], 5);
  visit(frame->lsp[1], 7);
  visit(frame->lsp[2], 5);
  visit(frame->lsp[3], 1);
  visit(frame->vuv, 2);
  // vuv must be visited before this, because a reader learns only from it which branch follows.
  // The mask matches the 2 bits that are written: a value of 4 packs as 0 and is laid out as
  // unvoiced.
  const bool voiced = (frame->vuv & 3) != 0;
  if (voiced) {
    visit(frame->pitch, 7);
    visit(frame->envelope_shape[0], 4);
    visit(frame->envelope_shape[1], 4);
    visit(frame->envelope_gain, 5);
  } else {
    for (int half = 0; half < 2; ++half) {
      visit(frame->noise.shape[half], 6);
      visit(frame->noise.gain[half], 4);
    }
  }
  // 20 common bits and 20 from either branch make 40; the part below adds 8 and 32 more.
  if (rate_mode == kHvxcRate2000) return;

  visit(frame->lsp[4], 8);
  if (voiced) {
    constexpr int kWidths[4] = {7, 10, 9, 6};
    for (int i = 0; i < 4; ++i) visit(frame->envelope_enhancement[i], kWidths[i]);
  } else {
    for (int quarter = 0; quarter < 4; ++quarter) {
      visit(frame->noise.enhancement_shape[quarter], 5);
      visit(frame->noise.enhancement_gain[quarter], 3);
    }
  }
}

}  // namespace

void pack_bits_fixed(const HvxcFrameIndices& indices, int32_t rate_mode, uint8_t* frame) {
  // The bits are ORed in, so the bytes must start at 0.
  std::fill_n(frame, rate_mode == kHvxcRate2000 ? 5 : 10, 0);
  int position = 0;
  VisitFields(&indices, rate_mode, [&](int32_t field, int width) {
    for (int bit = width - 1; bit >= 0; --bit, ++position) {
      const int value = field >> bit & 1;
      frame[position / 8] = static_cast<uint8_t>(frame[position / 8] | value << (7 - position % 8));
    }
  });
}

void UnpackFrame(const uint8_t* frame, int32_t rate_mode, HvxcFrameIndices* indices) {
  *indices = {};
  int position = 0;
  VisitFields(indices, rate_mode, [&](int32_t& field, int width) {
    for (; width > 0; --width, ++position) {
      field = field << 1 | (frame[position / 8] >> (7 - position % 8) & 1);
    }
  });
}

}  // namespace OrvanRTC
