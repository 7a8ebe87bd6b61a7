/*
 * Draws test clips by calculation alone and measures how far two pictures are apart. A clip's name
 * selects its kind, and Draw makes any picture from that kind and the index, with no state from
 * earlier pictures, so they can be drawn in any order. Black and noise are filled in directly; the
 * rest is a textured background with a disc moving over it, dimmed afterwards for a fade. The
 * textures are made once, on first use, and shared by all clips.
 */
#include "tools/drawn_clips/drawn_clips.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace OrvanRTC {
namespace {

// Arithmetic wraps at 32 bits, so the result is the same on every machine. The shifts bring high
// bits down to the low ones, which the callers use through a remainder. Three zeros give 0.
uint32_t Hash(uint32_t x, uint32_t y, uint32_t seed) {
  uint32_t value = x * 0x9E3779B1u ^ y * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
  value = (value ^ (value >> 15)) * 0x2C1B3C6Du;
  value = (value ^ (value >> 12)) * 0x297A2D39u;
  return value ^ (value >> 15);
}

// A texture of 256 x 256 samples that repeats without a seam: soft shapes with finer ones on them,
// and a hard edge here and there.
constexpr int kTile = 256;
struct Texture {
  explicit Texture(uint32_t seed) : samples(kTile * kTile) {
    std::vector<double> sum(samples.size());
    // Five layers with cells of 64, 32, 16, 8 and 4 samples weigh 64, 40, 25, 15 and 9. Together
    // they can reach 153 either way from 128, hence the clamp below. Each cell size must divide
    // kTile, or the seam would show.
    for (int cell = 64, weight = 64; cell >= 4; cell /= 2, weight = weight * 5 / 8) {
      AddLayer(cell, weight, seed + cell, &sum);
    }
    for (size_t i = 0; i < samples.size(); ++i) {
      const int x = static_cast<int>(i % kTile);
      const int y = static_cast<int>(i / kTile);
      double value = 128 + sum[i];
      // About one in seven blocks of 32 x 32 is brighter by 50, which makes the hard edges.
      if (Hash(x / 32, y / 32, seed) % 7 == 0) value += 50;
      samples[i] = static_cast<float>(std::clamp(value, 0.0, 255.0));
    }
  }

  // Gives each corner of a grid a value from -1 to 1 and blends the four around a sample by their
  // distance.
  static void AddLayer(int cell, int weight, uint32_t seed, std::vector<double>* sum) {
    const int cells = kTile / cell;
    const auto corner = [&](int x, int y) {
      // The remainder makes the corner past the right or lower edge the same as the first one:
      // with cells of 64 there are 4, and corner 4 is corner 0.
      return (Hash(x % cells, y % cells, seed) % 2001) / 1000.0 - 1;
    };
    for (int y = 0; y < kTile; ++y) {
      for (int x = 0; x < kTile; ++x) {
        const int cx = x / cell;
        const int cy = y / cell;
        const double fx = (x % cell) / static_cast<double>(cell);
        const double fy = (y % cell) / static_cast<double>(cell);
        const double top = corner(cx, cy) * (1 - fx) + corner(cx + 1, cy) * fx;
        const double bottom = corner(cx, cy + 1) * (1 - fx) + corner(cx + 1, cy + 1) * fx;
        (*sum)[y * kTile + x] += weight * (top * (1 - fy) + bottom * fy);
      }
    }
  }

  // Between four samples.
  float At(int whole_x, int whole_y, float fx, float fy) const {
    const auto sample = [&](int x, int y) {
      // The mask wraps places on all sides, also negative ones: -1 & 255 is 255. This needs kTile
      // to be a power of two.
      return samples[(y & (kTile - 1)) * kTile + (x & (kTile - 1))];
    };
    const float top = sample(whole_x, whole_y) * (1 - fx) + sample(whole_x + 1, whole_y) * fx;
    const float bottom =
        sample(whole_x, whole_y + 1) * (1 - fx) + sample(whole_x + 1, whole_y + 1) * fx;
    return top * (1 - fy) + bottom * fy;
  }

  std::vector<float> samples;
};

const Texture& TextureOf(int scene, int plane) {
  static const std::vector<Texture> textures = [] {
    std::vector<Texture> made;
    // Seeds lie 100 apart and the layers add at most 64, so no two textures share a layer's seed.
    for (uint32_t seed = 0; seed < 9; ++seed) made.emplace_back(seed * 100 + 1);
    return made;
  }();
  // Three scenes with three planes each, after which scenes repeat: scene 4, plane 2 is texture 1
  // * 3 + 2 = 5. The scene must not be negative.
  return textures[scene % 3 * 3 + plane];
}

void Dim(double light, DrawnPicture* picture) {
  for (uint8_t& sample : picture->plane[0]) sample = static_cast<uint8_t>(sample * light);
  for (int plane = 1; plane < 3; ++plane) {
    for (uint8_t& sample : picture->plane[plane]) {
      // Chroma shrinks towards 128, which is no colour, whereas luma shrinks towards 0. At half
      // light 168 becomes 128 + 20 = 148.
      sample = static_cast<uint8_t>(128 + std::lround((sample - 128) * light));
    }
  }
}

}  // namespace

DrawnPicture::DrawnPicture(int width_in, int height_in, int h_shift_in, int v_shift_in)
    : width(width_in), height(height_in), h_shift(h_shift_in), v_shift(v_shift_in) {
  plane[0].resize(static_cast<size_t>(width) * height);
  plane[1].resize(static_cast<size_t>(ChromaWidth()) * ChromaHeight());
  plane[2] = plane[1];
}

DrawnClip::DrawnClip(const std::string& name, int width, int height)
    : width_(width), height_(height) {
  const auto found = std::find(kDrawnClips.begin(), kDrawnClips.end(), name);
  if (found == kDrawnClips.end()) {
    std::fprintf(stderr, "No drawn clip is called \"%s\"\n", name.c_str());
    std::exit(1);
  }
  // The position of the name is the value of the kind, so kDrawnClips and Kind must keep the same
  // order.
  kind_ = static_cast<Kind>(found - kDrawnClips.begin());
}

// The place of the background and the centre of the disc are given in luma samples. Chroma planes
// are taken to be half as wide and high, which the scale of 2 stands for.
void DrawnClip::DrawScene(int scene, double x, double y, double disc_x, double disc_y,
                          DrawnPicture* picture) const {
  const double radius = height_ / 5.0;
  for (int plane = 0; plane < 3; ++plane) {
    const int scale = plane == 0 ? 1 : 2;
    const int width = plane == 0 ? width_ : picture->ChromaWidth();
    const int height = plane == 0 ? height_ : picture->ChromaHeight();
    const Texture& back = TextureOf(scene, plane);
    const Texture& front = TextureOf(scene + 1, plane);
    const double left = x / scale;
    const double top = y / scale;
    // Rounds down, not towards zero, so that the fraction stays between 0 and 1 for negative
    // places too. For x = 2.3 luma starts at 2 with 0.3 left over, and chroma at 1 with 0.15.
    const int whole_left = static_cast<int>(std::floor(left));
    const int whole_top = static_cast<int>(std::floor(top));
    const auto fx = static_cast<float>(left - whole_left);
    const auto fy = static_cast<float>(top - whole_top);
    for (int row = 0; row < height; ++row) {
      for (int column = 0; column < width; ++column) {
        // Measured in luma samples for each plane, so the disc covers the same area in all three.
        const double dx = column * scale - disc_x;
        const double dy = row * scale - disc_y;
        const bool disc = dx * dx + dy * dy < radius * radius;
        // The disc carries its texture along.
        const float value = disc ? front.At(static_cast<int>(std::floor(dx)) / scale,
                                            static_cast<int>(std::floor(dy)) / scale, 0, 0)
                                 : back.At(column + whole_left, row + whole_top, fx, fy);
        // Colours are paler than light.
        picture->plane[plane][static_cast<size_t>(row) * width + column] =
            static_cast<uint8_t>(plane == 0 ? value : 128 + (value - 128) / 3);
      }
    }
  }
}

DrawnPicture DrawnClip::Draw(int index) const {
  DrawnPicture picture(width_, height_);
  if (kind_ == Kind::kBlack) {
    // Black in video range, where luma starts at 16.
    std::fill(picture.plane[0].begin(), picture.plane[0].end(), uint8_t{16});
    for (int plane = 1; plane < 3; ++plane) {
      std::fill(picture.plane[plane].begin(), picture.plane[plane].end(), uint8_t{128});
    }
    return picture;
  }
  // The first ten pictures fall through to the still scene below; noise starts at index 10.
  if (kind_ == Kind::kNoise && index >= 10) {
    for (int plane = 0; plane < 3; ++plane) {
      uint32_t place = 0;
      for (uint8_t& sample : picture.plane[plane]) {
        // Place, index and plane all enter, so neither two pictures nor two planes share their
        // noise.
        sample = static_cast<uint8_t>(Hash(place++, index, plane) >> 8);
      }
    }
    return picture;
  }

  const bool moves = kind_ != Kind::kStill && kind_ != Kind::kNoise;
  // At time 0 the background and the disc stand still, so every picture drawn this way is the
  // same.
  const double time = moves ? index : 0;
  // A cut comes every 20 pictures, at 20, 40 and so on, while the motion runs on through it. The
  // background moves by fractions of a sample, and the disc swings a third of the width to either
  // side of the middle, once in about 94 pictures.
  DrawScene(kind_ == Kind::kCut ? index / 20 : 0, 2.3 * time, 0.7 * time,
            width_ / 2.0 + width_ / 3.0 * std::sin(time / 15), height_ / 2.0, &picture);
  // Light runs between 1.0, at index 0, and 0.1, around index 38.
  if (kind_ == Kind::kFade) Dim(0.55 + 0.45 * std::cos(time / 12), &picture);
  return picture;
}

// Both pictures must have the same size. When every sample differs by 1 the result is 10 *
// log10(65025), about 48.1 dB.
double LumaPsnr(const DrawnPicture& a, const DrawnPicture& b) {
  // Row by row, whose sums fit into 32 bits, which is several times as fast.
  uint64_t squares = 0;
  for (size_t begin = 0; begin < a.plane[0].size(); begin += static_cast<size_t>(a.width)) {
    // One squared difference is at most 65025, so 32 bits are enough for rows of up to 66051
    // samples.
    uint32_t of_row = 0;
    for (size_t i = begin; i < begin + static_cast<size_t>(a.width); ++i) {
      const int difference = a.plane[0][i] - b.plane[0][i];
      of_row += static_cast<uint32_t>(difference * difference);
    }
    squares += of_row;
  }
  // Equal pictures would divide by zero, so they get a fixed 100.
  if (squares == 0) return 100;
  return 10 * std::log10(255.0 * 255.0 * static_cast<double>(a.plane[0].size()) /
                         static_cast<double>(squares));
}

}  // namespace OrvanRTC
