// What the cameras and screens of a call show: drawn once, for everybody who films in this process.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <random>
#include <tuple>

#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

// A camera sweeps forth and back.
inline const DrawnPicture& FilmedPicture(int width, int height, int number) {
  constexpr int kPictures = 100;
  static std::map<std::tuple<int, int, int>, DrawnPicture> drawn;
  int index = number % (2 * kPictures);
  if (index >= kPictures) index = 2 * kPictures - 1 - index;
  DrawnPicture& picture = drawn[{width, height, index}];
  if (picture.plane[0].empty()) picture = DrawnClip("pan", width, height).Draw(index);
  return picture;
}

// Lines of small letters.
inline const DrawnPicture& PageOfText(int width, int height, int number) {
  static std::map<std::tuple<int, int, int>, DrawnPicture> pages;
  DrawnPicture& page = pages[{width, height, number}];
  if (!page.plane[0].empty()) return page;
  page = DrawnPicture(width, height);
  for (auto& plane : page.plane) std::ranges::fill(plane, uint8_t{128});
  std::ranges::fill(page.plane[0], uint8_t{235});
  std::minstd_rand random(static_cast<unsigned>(number + 1));
  for (int top = 20; top + 9 < height; top += 17) {
    for (int left = 20; left + 6 < width - 20; left += 7) {
      uint32_t strokes = static_cast<uint32_t>(random() & random()) >> 4;
      if (random() % 5 == 0) continue;
      for (int i = 0; i < 15; ++i, strokes >>= 1) {
        if ((strokes & 1) == 0) continue;
        for (int dot = 0; dot < 4; ++dot) {
          const int x = left + 2 * (i % 3) + dot % 2, y = top + 2 * (i / 3) + dot / 2;
          page.plane[0][static_cast<size_t>(y * width + x)] = 16;
        }
      }
    }
  }
  return page;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_
