/*
 * Filters one plane of a picture at a time, first along the row, then down the columns, then
 * against the filtered plane of the picture before, with values 256 times as fine as samples. The
 * state owns the strength tables, one line buffer that all planes share, and a history for each
 * plane. Strengths have to be set after creation and before the first plane is processed, since
 * the table pointers start as null. Planes of one state cannot be processed at the same time,
 * because they would overwrite each other's line.
 */
#include "vp8/encoder/macroblock/denoise3d.h"

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>

#include "common_video/denoise_steps.h"

namespace OrvanRTC {
namespace {

// Samples have 8 more bits here; they start in the middle of what they stand for.
int Widened(uint8_t sample) { return sample * 256 + 127; }

// How far a value follows another one, by their difference: small differences are noise.
struct LowPass {
  // Of `previous` towards `current`.
  int operator()(int previous, int current) const {
    // The index counts sixteenths of a sample: from 100 (25727) to 104 (26751) the difference is
    // -1024, which reads the entry 64 below the centre. Widened samples differ by at most 65280,
    // so the index stays within 4080 of the centre.
    return current + change[((previous - current) >> 4) + kDenoiseStepsCentre];
  }

  void Build(double new_strength) {
    strength = new_strength;
    FillDenoiseSteps(strength, change);
  }

  double strength = -1;  // not built yet
  int16_t change[8192] = {};
};

}  // namespace

struct vp8_denoise3d_state {
  // Encoders use four strengths; each table is built once.
  const LowPass* Find(double strength) {
    // The comparison is exact, and equal strengths share one table: 4, 6, 4, 6 fills two slots.
    for (const LowPass& table : tables) {
      if (table.strength == strength) return &table;
    }
    LowPass* const table = &tables[next_table++ % std::size(tables)];
    table->Build(strength);
    return table;
  }

  int width, height;
  LowPass tables[4];
  uint32_t next_table = 0;
  const LowPass* spatial[2] = {};  // luma, chroma
  const LowPass* temporal[2] = {};
  std::unique_ptr<uint16_t[]> line;
  std::unique_ptr<uint16_t[]> previous[3];  // filtered planes of the picture before
  bool has_previous[3] = {};
};

vp8_denoise3d_state* vp8_denoise3d_create(int width, int height) {
  auto* const state = new (std::nothrow) vp8_denoise3d_state();
  if (!state) return nullptr;
  state->width = width;
  state->height = height;
  const size_t luma = static_cast<size_t>(width) * height;
  state->line.reset(new (std::nothrow) uint16_t[width]);
  for (int plane = 0; plane < 3; ++plane) {
    // A chroma plane needs (width / 2) * (height / 2) values, never more than luma / 4; the added
    // one keeps the size above zero for tiny pictures.
    state->previous[plane].reset(new (std::nothrow) uint16_t[plane == 0 ? luma : luma / 4 + 1]);
  }
  if (state->line && state->previous[0] && state->previous[1] && state->previous[2]) return state;
  delete state;
  return nullptr;
}

void vp8_denoise3d_remove(vp8_denoise3d_state* state) { delete state; }

void vp8_denoise3d_set_strength(vp8_denoise3d_state* state, double luma_spatial,
                                double luma_temporal, double chroma_spatial,
                                double chroma_temporal) {
  state->spatial[0] = state->Find(luma_spatial);
  state->temporal[0] = state->Find(luma_temporal);
  state->spatial[1] = state->Find(chroma_spatial);
  state->temporal[1] = state->Find(chroma_temporal);
}

void vp8_denoise3d_process(vp8_denoise3d_state* state, int plane, const uint8_t* source,
                           uint8_t* destination, int source_stride, int destination_stride) {
  const int width = plane == 0 ? state->width : state->width / 2;
  const int height = plane == 0 ? state->height : state->height / 2;
  const LowPass& spatial = *state->spatial[plane != 0];
  const LowPass& temporal = *state->temporal[plane != 0];
  uint16_t* const line = state->line.get();
  uint16_t* previous = state->previous[plane].get();

  // Without a past the picture becomes its own, so the temporal step never reads the uninitialised
  // buffer.
  if (!state->has_previous[plane]) {
    for (int row = 0; row < height; ++row) {
      const uint8_t* const samples = source + static_cast<ptrdiff_t>(row) * source_stride;
      for (int x = 0; x < width; ++x) {
        previous[static_cast<ptrdiff_t>(row) * width + x] =
            static_cast<uint16_t>(Widened(samples[x]));
      }
    }
    state->has_previous[plane] = true;
  }

  for (int row = 0; row < height; ++row) {
    const auto emit = [&](int x, int value) {
      if (temporal.strength != 0) value = temporal(previous[x], value);
      // History is kept even at strength 0, and with all 16 bits; only the output drops the lower
      // 8. An unfiltered 100 is 25727 and comes out as 100 again.
      previous[x] = static_cast<uint16_t>(value);
      destination[x] = static_cast<uint8_t>(value >> 8);
    };
    if (spatial.strength == 0) {
      for (int x = 0; x < width; ++x) emit(x, Widened(source[x]));
    } else if (width > 0) {
      // `along` runs along the row, `line` down the columns.
      int along = Widened(source[0]);
      for (int x = 0; x < width; ++x) {
        if (row == 0) {
          along = spatial(along, Widened(source[x]));
          line[x] = static_cast<uint16_t>(along);
        } else {
          line[x] = static_cast<uint16_t>(spatial(line[x], along));
          // The next sample is read before `emit` writes this one, which in-place use relies on.
          if (x + 1 < width) along = spatial(along, Widened(source[x + 1]));
        }
        emit(x, line[x]);
      }
    }
    source += source_stride;
    destination += destination_stride;
    previous += width;
  }
}

}  // namespace OrvanRTC
