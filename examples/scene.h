// What a user's camera looks at: a drawn picture or a film, thirty numbered pictures a second. The
// number says when a picture was there, on a clock that all processes of the machine share.
#ifndef EXAMPLES_SCENE_H_
#define EXAMPLES_SCENE_H_

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "test_picture.h"

constexpr int kScenePicturesPerSecond = 30;

double SecondsNow();         // the machine's clock
double ThreadSeconds();      // processor time of the calling thread
int64_t SceneNumber();       // of the picture that is there now
double SceneTime(int bits);  // when the last picture was there whose number ends in these 16 bits

// Somebody else's planes: Y, U and V, without gaps between their rows.
struct PictureView {
  int width, height;
  const uint8_t* planes[3];
};

// A YUV4MPEG2 file with 4:2:0 pictures; it is mapped, so processes share it.
class Film {
 public:
  bool Open(const std::string& path);  // false when it is no such file
  bool IsOpen() const { return !frames_.empty(); }
  PictureView At(double seconds) const;  // begins anew at its end

 private:
  const uint8_t* data_ = nullptr;  // mapped until the process ends
  std::vector<size_t> frames_;     // where they begin
  int width_ = 0, height_ = 0;
  double rate_ = 0;
};

// Cut to the new shape, then made smaller or larger.
void Resize(const PictureView& from, int width, int height, Picture* to);

struct Scene {
  int width, height;
  const Film* film;  // null or not open: the drawn picture

  void Draw(int64_t number, uint32_t user, Picture* picture) const;
  void DrawPage(int64_t number, Picture* picture) const;  // of text, turned now and then
};

#endif  // EXAMPLES_SCENE_H_
