/*
 * Lays out one large window with small ones in pairs to its right, then measures what they show by
 * reading single rows of pixels back. Open fills the map of views, and Watch starts a thread for
 * each, which looks for picture numbers and flashes in its window until Stop raises the shared
 * flag, joins the threads and collects their figures. A watcher writes the figures of its view
 * without a lock, so they may be read only after the join.
 */
#include "view_windows.h"

#include <algorithm>
#include <utility>

#include "picture_file.h"
#include "platform/sim_desktop.h"
#include "platform/sim_surface.h"
#include "scene.h"

bool ViewWindows::Open(const std::vector<uint32_t>& users, int width, int height) {
  // The first user has the large window, so rounding down fits: 4 users leave 3 small windows, and
  // 4 / 2 gives 2 columns.
  const int columns = static_cast<int>(users.size()) / 2;  // of small windows, two in each
  width_ = width;
  height_ = height;
  screen_width_ = width + columns * (width / 2);
  if (SimScreen_Set(0, 0, screen_width_, height, 96) != 0) return false;
  for (int i = 0; const uint32_t user : users) {
    // -1 stands for the large window. Small window 2 comes to the top of the second column, as 2 /
    // 2 = 1 and 2 % 2 = 0.
    const int small = i++ - 1;
    const int left = small < 0 ? 0 : width + small / 2 * (width / 2);
    const int top = small < 0 ? 0 : small % 2 * (height / 2);
    View& view = views_[user];
    view.width = small < 0 ? width : width / 2;
    view.height = small < 0 ? height : height / 2;
    view.left = left;
    view.top = top;
    view.window = SimWindow_Open(("User " + std::to_string(user)).c_str(), left, top, view.width,
                                 view.height);
    if (view.window <= 0) return false;
  }
  return true;
}

void* ViewWindows::Handle(uint32_t user) const {
  return reinterpret_cast<void*>(static_cast<intptr_t>(views_.at(user).window));
}

void ViewWindows::MakeAll(bool large) {
  for (auto& [user, view] : views_) {
    view.width = large ? width_ : width_ / 2;
    view.height = large ? height_ : height_ / 2;
    SimWindow_Place(view.window, view.left, view.top, view.width, view.height);
  }
}

void ViewWindows::Watch(const Claps& claps, double call_begin, double judged_from) {
  claps_ = claps;
  call_begin_ = call_begin;
  begin_ = judged_from;
  for (auto& [user, view] : views_) {
    // Claps and times are set before the threads start to read them. The pointer to the view stays
    // valid because a std::map does not move its elements.
    view.watcher = std::thread([this, user = user, &view = view] { WatchView(user, &view); });
  }
}

// Green is nearest to the brightness.
std::vector<uint8_t> ViewWindows::ReadRow(const View& view, int row) {
  std::vector<uint32_t> pixels(static_cast<size_t>(view.width));
  SimWindow_Read(view.window, 0, row, static_cast<int>(pixels.size()), 1, pixels.data());
  std::vector<uint8_t> brightness(pixels.size());
  std::ranges::transform(pixels, brightness.begin(),
                         [](uint32_t pixel) { return static_cast<uint8_t>(pixel >> 8); });
  return brightness;
}

void ViewWindows::LookForFlash(uint32_t user, double now, View* view) const {
  const bool flash = IsFlash(ReadRow(*view, StripRow(view->height)).data(), view->width);
  // Only the change from dark to flash counts, so a flash that lasts several pictures is noted
  // once, at its beginning.
  if (!std::exchange(view->flash, flash) && flash) {
    const int number = claps_.Last(user, now - call_begin_);
    if (number >= 0 && number < kMostClaps) {
      view->shown.flashes[number] = static_cast<float>(now - call_begin_);
    }
  }
}

void ViewWindows::WatchView(uint32_t user, View* view) {
  constexpr double kStart = 1, kMostDelayMs = 10000;
  ShownVideo& shown = view->shown;
  double last = 0, delays = 0;
  const auto end_picture = [&](double now) {
    if (shown.pictures == 0) return;
    // A picture seen 0.4 s after begin_ and replaced at 1.3 s counts as 300 ms, not 900. Before
    // the first second is over the difference is negative, and the maximum stays.
    const double from = std::max(last, begin_ + kStart);
    shown.standstill_ms = std::max(shown.standstill_ms, 1000 * (now - from));
  };
  for (int drawings = 0, number = -1; !stop_;) {
    const int drawn = SimSurface_Await(view->window, drawings + 1, 50);
    if (drawn <= drawings) continue;
    drawings = drawn;
    const int read =
        ReadPictureNumber(ReadRow(*view, PictureNumberRow(view->height)).data(), view->width);
    const double now = SecondsNow();
    const double delay_ms = 1000 * (now - SceneTime(read));
    if (read == number || delay_ms > kMostDelayMs) continue;  // nothing new, or no picture yet
    // Remembered even before begin_, so that a picture which already stands there at begin_ is not
    // taken for a new one.
    number = read;
    if (now < begin_) continue;
    if (claps_.users > 0) LookForFlash(user, now, view);
    // Must come before the count and `last` change, since it measures the picture that is being
    // replaced.
    end_picture(now);
    if (shown.pictures++ == 0) shown.first_after_ms = 1000 * (now - begin_);
    last = now;
    delays += delay_ms;
    shown.most_delay_ms = std::max(shown.most_delay_ms, delay_ms);
  }
  end_picture(SecondsNow());
  if (shown.pictures > 0) shown.delay_ms = delays / shown.pictures;
  processor_seconds_ += ThreadSeconds();
}

std::map<uint32_t, ShownVideo> ViewWindows::Stop() {
  stop_ = true;
  std::map<uint32_t, ShownVideo> shown;
  for (auto& [user, view] : views_) {
    if (view.watcher.joinable()) view.watcher.join();
    shown[user] = view.shown;
  }
  return shown;
}

bool ViewWindows::WritePng(const std::string& path) const {
  std::vector<uint32_t> pixels(static_cast<size_t>(screen_width_) * static_cast<size_t>(height_));
  return SimScreen_Read(0, 0, screen_width_, height_, pixels.data()) == 0 &&
         ::WritePng(path, screen_width_, height_, pixels);
}
