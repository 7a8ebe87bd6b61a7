// The windows in which a user sees the others, the first one large, and a look at them as the user
// has it: which picture is shown, and since when.
#ifndef EXAMPLES_VIEW_WINDOWS_H_
#define EXAMPLES_VIEW_WINDOWS_H_

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "clapperboard.h"

struct ShownVideo {
  int32_t pictures;
  double first_after_ms;  // from the begin of the call
  double delay_ms;        // mean, from the other's camera to this screen
  double most_delay_ms;
  double standstill_ms;  // the longest, after the first second; the one at the end counts, too
  float
      flashes[kMostClaps];  // when they were seen, in seconds after the call's begin; 0: not at all
};

class ViewWindows {
 public:
  // Puts the windows beside each other on the simulated desktop. False when that does not work.
  bool Open(const std::vector<uint32_t>& users, int width, int height);
  void* Handle(uint32_t user) const;  // as the engine wants it
  void MakeAll(bool large);           // or small

  // Judges what is shown from a moment on, in seconds on the machine's clock. The claps count from
  // the call's begin.
  void Watch(const Claps& claps, double call_begin, double judged_from);
  std::map<uint32_t, ShownVideo> Stop();  // what was shown since
  bool WritePng(const std::string& path) const;

  double processor_seconds() const { return processor_seconds_; }  // of watching

 private:
  struct View {
    int window, left, top;
    std::atomic<int> width, height;
    ShownVideo shown{};
    bool flash = false;  // in the last picture
    std::thread watcher;
  };

  void WatchView(uint32_t user, View* view);
  static std::vector<uint8_t> ReadRow(const View& view, int row);
  void LookForFlash(uint32_t user, double now, View* view) const;

  std::map<uint32_t, View> views_;
  int width_ = 0, height_ = 0;  // of a large window
  int screen_width_ = 0;
  Claps claps_;
  double call_begin_ = 0, begin_ = 0;
  std::atomic<bool> stop_{false};
  std::atomic<double> processor_seconds_{0};
};

#endif  // EXAMPLES_VIEW_WINDOWS_H_
