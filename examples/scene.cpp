/*
 * Makes what a simulated camera sees and tells when it was seen. A picture number from the steady
 * clock picks the content: Draw takes a frame of the film, or the drawn picture when no film is
 * open, and DrawPage makes a page of text. A film's frames stay in the mapped file; At hands out
 * views of them and Resize writes them, cut and scaled, into the caller's Picture. The number goes
 * in last, because Resize fills the whole Y plane and would wipe it out.
 */
#include "scene.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <random>
#include <span>
#include <sstream>
#include <string_view>

namespace {

constexpr int kMostSide = 4096;

// Rounds up, so an odd side keeps its last column or row: 5 luma samples have 3 of chroma.
size_t Half(int side) { return static_cast<size_t>((side + 1) / 2); }

// Which pixels of a row or column each new one covers, and how much of them.
struct Shares {
  // Lays `to` equal steps over the stretch; weights are parts of a step, so those of one new pixel
  // add up to about 1. From 3 pixels to 2 the step is 1.5: the first takes 0.67 and 0.33 of pixels
  // 0 and 1, the second 0.33 and 0.67 of pixels 1 and 2.
  Shares(double begin, double length, int from, int to) {
    const double step = length / to;
    for (int i = 0; i < to; ++i) {
      const double left = begin + i * step, right = left + step;
      first.push_back(static_cast<int>(left));
      begins.push_back(weights.size());
      // The bound `from` keeps a `right` that rounding pushed too far from reaching beyond the
      // last pixel.
      for (int k = first.back(); k < std::min<double>(from, right); ++k) {
        const double covered = std::min<double>(right, k + 1) - std::max<double>(left, k);
        // A sliver left by rounding counts as 0 but keeps its place, since weights belong to
        // consecutive pixels from `first` on.
        weights.push_back(covered > 1e-6 ? static_cast<float>(covered / step) : 0);
      }
    }
    // One entry more than there are pixels, so that Of() finds an end for the last one.
    begins.push_back(weights.size());
  }
  // Of a new pixel.
  std::span<const float> Of(size_t i) const {
    return {&weights[begins[i]], begins[i + 1] - begins[i]};
  }

  std::vector<int> first;
  std::vector<size_t> begins;
  std::vector<float> weights;
};

void ResizePlane(const uint8_t* plane, int width, int height, int new_width, int new_height,
                 std::vector<uint8_t>* resized) {
  resized->resize(static_cast<size_t>(new_width) * static_cast<size_t>(new_height));
  if (width == new_width && height == new_height) {
    std::copy_n(plane, resized->size(), resized->data());
    return;
  }
  // The part in the middle that has the new shape.
  const double scale =
      std::min(static_cast<double>(width) / new_width, static_cast<double>(height) / new_height);
  // From 640 x 480 to 320 x 320 the scale is min(2, 1.5) = 1.5, so the cut is 480 x 480 and begins
  // at column 80.
  const double cut_width = scale * new_width, cut_height = scale * new_height;
  const Shares columns((width - cut_width) / 2, cut_width, width, new_width);
  const Shares rows((height - cut_height) / 2, cut_height, height, new_height);
  std::vector<float> sum(static_cast<size_t>(width));
  uint8_t* to = resized->data();
  for (size_t row = 0; row < rows.first.size(); ++row) {
    // Neighbouring new rows may lie within one old row with the same weights. `to` is then just
    // behind the finished row, which is copied instead of computed again.
    if (row > 0 && rows.first[row] == rows.first[row - 1] &&
        std::ranges::equal(rows.Of(row), rows.Of(row - 1))) {  // in an enlarged picture
      to = std::copy_n(to - new_width, new_width, to);
      continue;
    }
    // The half passes through the column weights nearly unchanged and makes the cast at the end
    // round to the nearest value.
    std::ranges::fill(sum, 0.5f);
    const uint8_t* pixels = plane + ptrdiff_t{rows.first[row]} * width;
    for (const float weight : rows.Of(row)) {
      for (size_t x = 0; x < sum.size(); ++x) sum[x] += weight * pixels[x];
      pixels += width;
    }
    for (size_t column = 0; column < columns.first.size(); ++column) {
      const float* from = &sum[static_cast<size_t>(columns.first[column])];
      float value = 0;
      for (const float weight : columns.Of(column)) value += weight * *from++;
      *to++ = static_cast<uint8_t>(std::min(value, 255.0f));
    }
  }
}

}  // namespace

double SecondsNow() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double ThreadSeconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

int64_t SceneNumber() { return static_cast<int64_t>(SecondsNow() * kScenePicturesPerSecond); }

// Takes the distance back from now modulo 65536, so it also works after the 16 bits wrapped: at
// picture 65540, bits 65535 mean 5 pictures ago. Numbers repeat after about 36 minutes, so an
// older picture is taken for a newer one.
double SceneTime(int bits) {
  const int64_t now = SceneNumber();
  return static_cast<double>(now - ((now - bits) & 0xFFFF)) / kScenePicturesPerSecond;
}

bool Film::Open(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY);
  struct stat about {};
  if (file < 0 || fstat(file, &about) != 0 || about.st_size == 0) return false;
  const auto size = static_cast<size_t>(about.st_size);
  void* mapped = mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
  // The mapping stays valid without the descriptor.
  close(file);
  if (mapped == MAP_FAILED) return false;
  data_ = static_cast<const uint8_t*>(mapped);

  const std::string_view all(static_cast<const char*>(mapped), size);
  size_t line_end = all.find('\n');
  if (!all.starts_with("YUV4MPEG2 ") || line_end == all.npos) return false;
  std::istringstream header{std::string(all.substr(10, line_end - 10))};
  int rate = 0, scale = 0;
  for (std::string word; header >> word;) {
    if (word[0] == 'W') width_ = atoi(&word[1]);
    if (word[0] == 'H') height_ = atoi(&word[1]);
    if (word[0] == 'F') sscanf(word.c_str(), "F%d:%d", &rate, &scale);
    // Names with C420p1 and another digit stand for samples of more than 8 bits, which take two
    // bytes. A header without a C word passes as 4:2:0.
    if (word[0] == 'C' && (!word.starts_with("C420") || word.starts_with("C420p1"))) return false;
  }
  // A missing W, H or F leaves its value at 0 and is refused here, before the division by `scale`.
  if (std::min({width_, height_, rate, scale}) < 1 || std::max(width_, height_) > kMostSide) {
    return false;
  }
  rate_ = static_cast<double>(rate) / scale;
  const size_t frame_size =
      static_cast<size_t>(width_) * static_cast<size_t>(height_) + 2 * Half(width_) * Half(height_);
  // Each frame has a line of its own, perhaps with parameters, so its samples begin after the next
  // line end. A frame cut off at the file's end is dropped; that check also keeps `at` within the
  // file, beyond which substr would throw.
  for (size_t at = line_end + 1; all.substr(at, 5) == "FRAME"; at = frames_.back() + frame_size) {
    line_end = all.find('\n', at);
    if (line_end == all.npos || size - line_end - 1 < frame_size) break;
    frames_.push_back(line_end + 1);
  }
  return IsOpen();
}

// Needs an open film, as the remainder by an empty list is undefined, and seconds that are not
// negative. With 50 frames at 25 a second, second 3 gives frame 75 % 50 = 25.
PictureView Film::At(double seconds) const {
  const auto frame = static_cast<size_t>(seconds * rate_) % frames_.size();
  const uint8_t* y = data_ + frames_[frame];
  const uint8_t* u = y + static_cast<size_t>(width_) * static_cast<size_t>(height_);
  return {width_, height_, {y, u, u + Half(width_) * Half(height_)}};
}

void Resize(const PictureView& from, int width, int height, Picture* to) {
  to->width = width;
  to->height = height;
  ResizePlane(from.planes[0], from.width, from.height, width, height, &to->y);
  for (const int i : {1, 2}) {
    ResizePlane(from.planes[i], (from.width + 1) / 2, (from.height + 1) / 2, (width + 1) / 2,
                (height + 1) / 2, i == 1 ? &to->u : &to->v);
  }
}

void Scene::Draw(int64_t number, uint32_t user, Picture* picture) const {
  const int bits = static_cast<int>(number & 0xFFFF);
  if (!film || !film->IsOpen()) {
    DrawTestPicture(width, height, bits, user, picture);
    return;
  }
  // The film's place follows from the 16 bits, too, so that receivers find it.
  Resize(film->At(static_cast<double>(bits) / kScenePicturesPerSecond), width, height, picture);
  DrawPictureNumber(bits, picture);
}

void Scene::DrawPage(int64_t number, Picture* picture) const {
  constexpr int kPicturesOfPage = 20 * kScenePicturesPerSecond;
  constexpr int kLine = 17, kLetter = 7, kMargin = 20;
  constexpr uint8_t kPaper = 235, kInk = 16;
  const int bits = static_cast<int>(number & 0xFFFF);
  const auto columns = static_cast<size_t>(width), rows = static_cast<size_t>(height);
  picture->width = width;
  picture->height = height;
  picture->y.assign(columns * rows, kPaper);
  picture->u.assign(Half(width) * Half(height), 128);
  picture->v = picture->u;
  // The seed changes every 600 pictures, so all pictures of a page get the same letters. Without
  // the 1 added, the first two pages would be alike, because this generator treats seed 0 as 1.
  std::minstd_rand random(static_cast<unsigned>(bits / kPicturesOfPage + 1));
  // Begins below the number's blocks, which take the top twelfth.
  for (int top = height / 6; top + kLine < height - height / 12; top += kLine) {
    for (int left = kMargin; left + kLetter < width - kMargin; left += kLetter) {
      // Each letter has 3 x 5 dots of 2 x 2 samples, and some are spaces.
      unsigned dots = static_cast<unsigned>(random() & random()) >> 4;
      if (random() % 5 == 0) continue;
      // The lowest bit comes first, three to a row: i = 7 is the dot 4 samples down and 2 to the
      // right.
      for (int i = 0; i < 15; ++i, dots >>= 1) {
        if ((dots & 1) == 0) continue;
        const size_t at = static_cast<size_t>((top + 2 * (i / 3)) * width + left + 2 * (i % 3));
        for (const size_t dot : {at, at + 1, at + columns, at + columns + 1}) {
          picture->y[dot] = kInk;
        }
      }
    }
  }
  DrawPictureNumber(bits, picture);
}
