/*
 * Paints a strip of two triangles into a 32-bit picture, with smooth texture sampling, one tinting
 * colour and blending by alpha. DrawStrip chooses the path: a textured rectangle parallel to the
 * target's edges goes to DrawUpright, which works out its columns once and mixes whole rows with
 * SSE2, and the rest goes to DrawTriangle, pixel by pixel. Both take their pixel ranges from
 * FirstPixel and their texels from PlaceAt, and their rounding must stay alike, or a picture would
 * change with the path. Nothing is kept between calls.
 */
#include "platform/surface/rasteriser.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace OrvanRTC {
namespace {

// A place between the centres of two texels, of which the second has the weight, in 1/256.
struct Place {
  int first;
  int second;
  int weight;
};

// Texel centres lie at halves, hence the - 0.5. A fraction of 0.5 in 4 texels gives 1.5, which is
// 384 in 1/256: texels 1 and 2 with weight 128.
Place PlaceAt(double fraction, int size) {
  // Beyond these bounds both texels are the one at the border anyway, and the bounds keep the
  // number small enough for an int.
  const double centres = std::clamp(fraction * size - 0.5, -1.0, static_cast<double>(size));
  const auto position = static_cast<int>(std::lround(centres * 256));
  // The shift rounds down for negative places too: -128 gives texel -1 and weight 128, and both
  // texels are then clamped to 0.
  const int texel = position >> 8;
  return {std::clamp(texel, 0, size - 1), std::clamp(texel + 1, 0, size - 1), position & 255};
}

// The weights add up to 256, so two equal values come out unchanged; the fraction is dropped. 10
// and 20 with weight 128 give 15.
uint32_t Mix(uint32_t first, uint32_t second, int weight) {
  uint32_t mixed = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const int a = first >> shift & 255;
    const int b = second >> shift & 255;
    mixed |= static_cast<uint32_t>((a * (256 - weight) + b * weight) >> 8) << shift;
  }
  return mixed;
}

// Treats 255 as one and rounds: 200 times 128 gives 25727 / 255, which is 100. White would change
// nothing, so it is passed over.
uint32_t Multiply(uint32_t sample, uint32_t colour) {
  if (colour == 0xFFFFFFFF) return sample;
  uint32_t product = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    product |= ((sample >> shift & 255) * (colour >> shift & 255) + 127) / 255 << shift;
  }
  return product;
}

// The target's alpha is blended like the colours. A channel of 255 with alpha 128 over 0 becomes
// 128.
void Blend(uint32_t* pixel, uint32_t source) {
  const uint32_t alpha = source >> 24;
  if (alpha == 255) {
    *pixel = source;
    return;
  }
  uint32_t blended = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const uint32_t sum = (source >> shift & 255) * alpha + (*pixel >> shift & 255) * (255 - alpha);
    blended |= (sum + 127) / 255 << shift;
  }
  *pixel = blended;
}

// The first pixel whose centre lies at or behind the edge.
int FirstPixel(double edge, int size) {
  // An edge at 2.5 gives pixel 2, one at 2.6 pixel 3. The result serves as both start and excluded
  // end, so neighbours that share an edge neither overlap nor leave a gap, and the clamping keeps
  // both inside the target.
  return static_cast<int>(std::clamp(std::ceil(edge - 0.5), 0.0, static_cast<double>(size)));
}

// Where an edge crosses the middle of a row, the same for both triangles that share it.
double CrossingAt(const DrawnVertex* a, const DrawnVertex* b, double y) {
  // The ends are put in a fixed order so that rounding comes out the same whichever way the edge
  // is walked. They must differ in y, which the caller sees to.
  if (std::pair(a->y, a->x) > std::pair(b->y, b->x)) std::swap(a, b);
  return a->x + (b->x - a->x) * (y - a->y) / (b->y - a->y);
}

void DrawTriangle(PixelBuffer* target, const PixelBuffer* texture, const DrawnVertex* a,
                  const DrawnVertex* b, const DrawnVertex* c, uint32_t colour) {
  const double area = (b->x - a->x) * (c->y - a->y) - (c->x - a->x) * (b->y - a->y);
  // The area, doubled and signed, is a divisor below. Its sign cancels out there, so both
  // directions of winding are drawn.
  if (area == 0 || !std::isfinite(area)) return;
  // Texture coordinates are linear in x and y.
  const auto slope = [&](double DrawnVertex::*value) {
    const double ab = b->*value - a->*value;
    const double ac = c->*value - a->*value;
    return std::pair((ab * (c->y - a->y) - ac * (b->y - a->y)) / area,
                     (ac * (b->x - a->x) - ab * (c->x - a->x)) / area);
  };
  const auto [u_x, u_y] = slope(&DrawnVertex::u);
  const auto [v_x, v_y] = slope(&DrawnVertex::v);

  const auto [top, bottom] = std::minmax({a->y, b->y, c->y});
  const int end_row = FirstPixel(bottom, target->height);
  for (int row = FirstPixel(top, target->height); row < end_row; ++row) {
    const double y = row + 0.5;
    double left = target->width;
    double right = 0;
    for (const auto& [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
      // An end exactly on the row's middle counts as above it, so a corner is not met twice. Level
      // edges drop out here, which spares CrossingAt a division by zero.
      if ((from->y <= y) == (to->y <= y)) continue;
      const double x = CrossingAt(from, to, y);
      left = std::min(left, x);
      right = std::max(right, x);
    }
    uint32_t* const pixels = target->Row(row);
    const int end = FirstPixel(right, target->width);
    for (int column = FirstPixel(left, target->width); column < end; ++column) {
      uint32_t sample = 0xFFFFFFFF;
      if (texture) {
        const double x = column + 0.5 - a->x;
        const Place u = PlaceAt(a->u + u_x * x + u_y * (y - a->y), texture->width);
        const Place v = PlaceAt(a->v + v_x * x + v_y * (y - a->y), texture->height);
        const uint32_t* const upper = texture->Row(v.first);
        const uint32_t* const lower = texture->Row(v.second);
        // First down, then across, as MixRows and MixColumns do; each step drops fractions, so
        // another order could differ by one.
        sample = Mix(Mix(upper[u.first], lower[u.first], v.weight),
                     Mix(upper[u.second], lower[u.second], v.weight), u.weight);
      }
      Blend(pixels + column, Multiply(sample, colour));
    }
  }
}

__m128i LoadPixels(const uint32_t* pixels) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
}

// Four pixels at a time; the rows are at least three pixels longer than the count.
void MixRows(const uint32_t* upper, const uint32_t* lower, int weight, int count, uint32_t* mixed) {
  const __m128i zero = _mm_setzero_si128();
  // The sum of both products is at most 255 * 256 = 65280, which fits 16 bits without sign; hence
  // the logical shift below.
  const __m128i upper_weight = _mm_set1_epi16(static_cast<int16_t>(256 - weight));
  const __m128i lower_weight = _mm_set1_epi16(static_cast<int16_t>(weight));
  for (int x = 0; x < count; x += 4) {
    const __m128i a = LoadPixels(upper + x);
    const __m128i b = LoadPixels(lower + x);
    const __m128i low = _mm_add_epi16(_mm_mullo_epi16(_mm_unpacklo_epi8(a, zero), upper_weight),
                                      _mm_mullo_epi16(_mm_unpacklo_epi8(b, zero), lower_weight));
    const __m128i high = _mm_add_epi16(_mm_mullo_epi16(_mm_unpackhi_epi8(a, zero), upper_weight),
                                       _mm_mullo_epi16(_mm_unpackhi_epi8(b, zero), lower_weight));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(mixed + x),
                     _mm_packus_epi16(_mm_srli_epi16(low, 8), _mm_srli_epi16(high, 8)));
  }
}

// One column of the target: the left one of two neighbouring texels and the weights of both.
struct Column {
  int texel;
  // Four times the left weight, then four times the right, to match the channels of two unpacked
  // texels.
  alignas(16) int16_t weights[8];
};

void MixColumns(const uint32_t* texels, const Column* columns, int count, uint32_t* mixed) {
  const auto weighted = [&](const Column& column) {
    // Reads the texel and its right neighbour, even at the last texel of a row, so a row needs one
    // readable pixel more.
    const __m128i pair = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(texels + column.texel));
    return _mm_mullo_epi16(_mm_unpacklo_epi8(pair, _mm_setzero_si128()),
                           _mm_load_si128(reinterpret_cast<const __m128i*>(column.weights)));
  };
  const auto two = [&](const Column* column) {
    const __m128i a = weighted(column[0]);
    const __m128i b = weighted(column[1]);
    return _mm_srli_epi16(_mm_add_epi16(_mm_unpacklo_epi64(a, b), _mm_unpackhi_epi64(a, b)), 8);
  };
  // Reads columns and writes pixels in fours, so both need room up to the next multiple of four.
  for (int x = 0; x < count; x += 4) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(mixed + x),
                     _mm_packus_epi16(two(columns + x), two(columns + x + 2)));
  }
}

// A picture whose edges are parallel to the target's goes row by row, with the same result.
void DrawUpright(PixelBuffer* target, const PixelBuffer& texture, const DrawnVertex& corner,
                 const DrawnVertex& opposite, uint32_t colour) {
  // The two corners may come in either order; a mirrored picture then simply gets a negative step
  // in u or v.
  const auto [left, right] = std::minmax(corner.x, opposite.x);
  const auto [top, bottom] = std::minmax(corner.y, opposite.y);
  const int begin = FirstPixel(left, target->width);
  const int end = FirstPixel(right, target->width);
  if (begin >= end) return;
  // Five columns take room for eight. The spare ones are zero, and their results are not used.
  std::vector<Column> columns(static_cast<size_t>((end - begin + 3) & ~3));
  for (int x = begin; x < end; ++x) {
    const double u =
        corner.u + (opposite.u - corner.u) * (x + 0.5 - corner.x) / (opposite.x - corner.x);
    Place place = PlaceAt(u, texture.width);
    // At a border both places name the same texel, but MixColumns would load its neighbour; a
    // weight of 0 keeps that one out.
    if (place.first == place.second) place.weight = 0;
    Column& column = columns[static_cast<size_t>(x - begin)];
    column.texel = place.first;
    std::fill_n(column.weights, 4, static_cast<int16_t>(256 - place.weight));
    std::fill_n(column.weights + 4, 4, static_cast<int16_t>(place.weight));
  }
  // At its own size the picture is only copied.
  const bool is_plain = std::ranges::all_of(columns, [&](const Column& column) {
    const ptrdiff_t i = &column - columns.data();
    return i >= end - begin || (column.texel == columns[0].texel + i && column.weights[0] == 256);
  });
  // MixRows may write three pixels past the width.
  std::vector<uint32_t> texels(static_cast<size_t>(texture.width + 4));
  std::vector<uint32_t> samples(columns.size());
  const int end_row = FirstPixel(bottom, target->height);
  for (int y = FirstPixel(top, target->height); y < end_row; ++y) {
    const double v =
        corner.v + (opposite.v - corner.v) * (y + 0.5 - corner.y) / (opposite.y - corner.y);
    const Place place = PlaceAt(v, texture.height);
    const uint32_t* row = texture.Row(place.first);
    if (place.weight != 0) {
      MixRows(row, texture.Row(place.second), place.weight, texture.width, texels.data());
      row = texels.data();
    }
    uint32_t* const pixels = target->Row(y) + begin;
    const int count = end - begin;
    uint32_t alphas = colour;
    // The top byte stays 255 only if each texel of the row is opaque; then blending can be left
    // out.
    for (int x = 0; x < texture.width; ++x) alphas &= row[x];
    if (colour == 0xFFFFFFFF && alphas >> 24 == 255) {
      if (is_plain) {
        std::copy_n(row + columns[0].texel, count, pixels);
        continue;
      }
      // Storing in fours would spill over the picture's right edge. Of 7 pixels, 4 go straight to
      // the target and 3 by way of samples.
      const int direct = count & ~3;
      MixColumns(row, columns.data(), direct, pixels);
      if (direct == count) continue;
      MixColumns(row, columns.data() + direct, 4, samples.data());
      std::copy_n(samples.begin(), count - direct, pixels + direct);
      continue;
    }
    MixColumns(row, columns.data(), count, samples.data());
    for (int x = 0; x < count; ++x) {
      Blend(pixels + x, Multiply(samples[static_cast<size_t>(x)], colour));
    }
  }
}

bool IsUpright(const DrawnVertex (&v)[4]) {
  // 0 and 1 share a side of the picture, as do 0 and 2.
  const auto agrees = [&](double DrawnVertex::*place, double DrawnVertex::*texel) {
    const auto same = [&](int i, int k) {
      // Exact comparison works because DrawPrimitive has rounded the places to 1/4096 of a pixel.
      return v[i].*place == v[k].*place && v[i].*texel == v[k].*texel;
    };
    return (same(0, 1) && same(2, 3)) || (same(0, 2) && same(1, 3));
  };
  // Opposite corners must differ in x and y, since DrawUpright divides by both distances.
  return v[0].x != v[3].x && v[0].y != v[3].y && agrees(&DrawnVertex::x, &DrawnVertex::u) &&
         agrees(&DrawnVertex::y, &DrawnVertex::v);
}

}  // namespace

void DrawStrip(PixelBuffer* target, const PixelBuffer* texture, const DrawnVertex (&vertices)[4],
               uint32_t colour) {
  if (texture && IsUpright(vertices)) {
    DrawUpright(target, *texture, vertices[0], vertices[3], colour);
    return;
  }
  // The shared edge from 1 to 2 is cut alike in both triangles, so no pixel on it is blended
  // twice.
  DrawTriangle(target, texture, &vertices[0], &vertices[1], &vertices[2], colour);
  DrawTriangle(target, texture, &vertices[1], &vertices[2], &vertices[3], colour);
}

}  // namespace OrvanRTC
