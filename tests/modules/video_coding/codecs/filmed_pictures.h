// What the cameras and screens of a call show: drawn once, for everybody who films in this process.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <map>
#include <random>
#include <tuple>

#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

// What one user shows: a film in which a camera sweeps forth and back, and what hardly moves.
enum class Scene { kFilm, kPerson, kPage };

// Somebody sits before a wall, sways by a sample and talks. The camera's noise is small.
inline DrawnPicture DrawPerson(int width, int height, int number) {
  const DrawnPicture still = DrawnClip("still", width, height).Draw(0);
  DrawnPicture picture = still;
  const int sways_x = static_cast<int>(std::lround(std::sin(number / 11.0)));
  const int sways_y = static_cast<int>(std::lround(std::sin(number / 7.0)));
  const double opens = 0.3 + std::abs(std::sin(number / 1.7));
  std::minstd_rand random(static_cast<unsigned>(number + 1));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      uint8_t& sample = picture.plane[0][static_cast<size_t>(y * width + x)];
      const double across = (x - sways_x - width / 2.0) / (height / 5.0);
      const double down = (y - sways_y - height / 2.0) / (height / 3.5);
      if (std::hypot(across, down) < 1) {  // the head
        const bool mouth = std::hypot(3 * across, 12 * (down - 0.5) / opens) < 1;
        sample =
            mouth ? 40 : still.plane[0][static_cast<size_t>((y - sways_y) * width + x - sways_x)];
      }
      sample =
          static_cast<uint8_t>(std::clamp(sample + static_cast<int>(random() % 3) - 1, 0, 255));
    }
  }
  return picture;
}

// Lines of small letters; of the last ones only as many as have been typed.
inline DrawnPicture DrawPage(int width, int height, int number, int letters) {
  DrawnPicture page(width, height);
  for (auto& plane : page.plane) std::ranges::fill(plane, uint8_t{128});
  std::ranges::fill(page.plane[0], uint8_t{235});
  std::minstd_rand random(static_cast<unsigned>(number + 1));
  for (int top = 20; top + 9 < height; top += 17) {
    for (int left = 20; left + 6 < width - 20; left += 7) {
      uint32_t strokes = static_cast<uint32_t>(random() & random()) >> 4;
      if (random() % 5 == 0) continue;
      if (letters-- <= 0) return page;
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

// A whole page.
inline const DrawnPicture& PageOfText(int width, int height, int number) {
  static std::map<std::tuple<int, int, int>, DrawnPicture> pages;
  DrawnPicture& page = pages[{width, height, number}];
  if (page.plane[0].empty()) page = DrawPage(width, height, number, width * height);
  return page;
}

// The pictures of a scene, 15 a second. On a page somebody types five letters a second, and turns
// it every 20 s.
inline const DrawnPicture& FilmedPicture(Scene scene, int width, int height, int number) {
  constexpr int kPictures = 100, kPicturesOfPage = 300, kPicturesOfLetter = 3;
  static std::map<std::tuple<Scene, int, int, int>, DrawnPicture> drawn;
  int index = number / kPicturesOfLetter;
  if (scene != Scene::kPage) {
    index = number % (2 * kPictures);
    if (index >= kPictures) index = 2 * kPictures - 1 - index;
  }
  DrawnPicture& picture = drawn[{scene, width, height, index}];
  if (!picture.plane[0].empty()) return picture;
  switch (scene) {
    case Scene::kFilm:
      return picture = DrawnClip("pan", width, height).Draw(index);
    case Scene::kPerson:
      return picture = DrawPerson(width, height, index);
    default:
      constexpr int kLettersOfPage = kPicturesOfPage / kPicturesOfLetter;
      const int half_full = width * height / 250;
      return picture = DrawPage(width, height, index / kLettersOfPage,
                                half_full + index % kLettersOfPage);
  }
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_FILMED_PICTURES_H_
