/*
 * Keeps the format table of one camera at a time and answers questions about it under
 * capabilities_lock_. The public methods that name a camera go through UseCamera, which keeps the
 * table for the same camera and otherwise has the derived class read a new one. Format numbers are
 * places in this table and lose their meaning when another camera is asked for. Expected capture
 * delays are separate and come from a fixed table by size.
 */
#include "modules/video_capture/device_info_impl.h"

#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "common_video/pixel_formats.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kDefaultDelayMs = 120;
constexpr int32_t kGreatestDelayMs = 270;

struct DelayEntry {
  int32_t width;
  int32_t height;
  int32_t delay_ms;
};

// "Microsoft LifeCam Cinema"
constexpr char kLifeCamCinema[] = "usb#vid_045e&pid_075d";
constexpr DelayEntry kLifeCamCinemaDelays[] = {{640, 480, 125}, {640, 360, 117},  {424, 240, 111},
                                               {352, 288, 111}, {320, 240, 116},  {176, 144, 101},
                                               {160, 120, 109}, {1280, 720, 166}, {960, 544, 126},
                                               {800, 448, 120}, {800, 600, 127}};

// The least value that is not below the wanted one is best; else the greatest below it. Differences
// are those to the wanted value.
bool IsAcceptable(int32_t difference, int32_t best) {
  // An equal difference is acceptable too, so callers compare for equality to go on to their next
  // criterion. With 480 wanted, 360 gives way to 720 and 720 to 600, but 600 not to 360.
  return (difference >= 0 && difference <= std::abs(best)) || (best < 0 && difference >= best);
}

}  // namespace

int32_t DeviceInfoImpl::ExpectedCaptureDelay(const char* product_id, int32_t width,
                                             int32_t height) const {
  if (std::strcmp(product_id, kLifeCamCinema) != 0) return kDefaultDelayMs;
  // The size of 0 by 0 loses to any entry when the wanted height is above 0.
  DelayEntry best = {0, 0, kDefaultDelayMs};
  for (const DelayEntry& entry : kLifeCamCinemaDelays) {
    if (!IsAcceptable(entry.height - height, best.height - height)) continue;
    // Width only counts between entries of the same height: for 300x240, 424x240 is replaced by
    // 320x240, which gives 116 ms.
    if (entry.height == best.height &&
        (!IsAcceptable(entry.width - width, best.width - width) || entry.width == best.width)) {
      continue;
    }
    best = entry;
  }
  if (best.delay_ms <= kGreatestDelayMs) return best.delay_ms;
  trace_.Warning("Expected capture delay too high. %dms, will use %d", best.delay_ms,
                 kGreatestDelayMs);
  return kGreatestDelayMs;
}

bool DeviceInfoImpl::UseCamera(const char* unique_id) {
  // Ids match without regard to case, and the formats of the same camera are not read again.
  if (!camera_.empty() && strcasecmp(unique_id, camera_.c_str()) == 0) return true;
  // After a failure the table is nobody's.
  camera_.clear();
  capabilities_.clear();
  std::vector<CaptureCapabilityWindows> capabilities;
  // ReadCapabilities runs with the lock held, so an override must not call the methods that take
  // it. It fills a local list, so that nothing of a failed read stays.
  if (!ReadCapabilities(unique_id, &capabilities)) return false;
  camera_ = unique_id;
  capabilities_ = std::move(capabilities);
  trace_.Info("CreateCapabilityMap %d", static_cast<int>(capabilities_.size()));
  return true;
}

int32_t DeviceInfoImpl::NumberOfCapabilities(const char* unique_id) {
  if (!unique_id) return -1;
  std::lock_guard guard(capabilities_lock_);
  return UseCamera(unique_id) ? static_cast<int32_t>(capabilities_.size()) : -1;
}

int32_t DeviceInfoImpl::GetCapability(const char* unique_id, uint32_t number,
                                      CaptureCapability& capability) {
  if (!unique_id) {
    trace_.Error("deviceUniqueIdUTF8 parameter not set in call to GetCapability");
    return -1;
  }
  std::lock_guard guard(capabilities_lock_);
  if (!UseCamera(unique_id)) return -1;
  if (number >= capabilities_.size()) {
    trace_.Error("deviceCapabilityNumber %u is invalid in call to GetCapability", number);
    return -1;
  }
  capability = capabilities_[number].capability;
  return 0;
}

int32_t DeviceInfoImpl::GetWindowsCapability(int32_t number, CaptureCapabilityWindows& capability) {
  std::lock_guard guard(capabilities_lock_);
  // This also refuses the -1 of a failed GetBestMatchedCapability.
  if (number < 0 || number >= static_cast<int32_t>(capabilities_.size())) return -1;
  capability = capabilities_[static_cast<size_t>(number)];
  return 0;
}

// Compares height first, then width, then frame rate, and last the kind of the picture data.
int32_t DeviceInfoImpl::GetBestMatchedCapability(const char* unique_id,
                                                 const CaptureCapability& requested,
                                                 CaptureCapability& resulting) {
  if (!unique_id) return -1;
  std::lock_guard guard(capabilities_lock_);
  if (!UseCamera(unique_id)) return -1;

  CaptureCapability best;
  int32_t best_number = -1;
  for (size_t i = 0; i < capabilities_.size(); ++i) {
    // Formats that are passed over still count, so that `number` fits GetCapability and
    // GetWindowsCapability.
    if (!capabilities_[i].is_taken) continue;
    const CaptureCapability& format = capabilities_[i].capability;
    const auto number = static_cast<int32_t>(i);
    const auto take = [&] {
      // A format of another codec never becomes the best through its size or rate.
      if (format.codecType != requested.codecType) return;
      best = format;
      best_number = number;
    };

    const int32_t height = format.height - requested.height;
    const int32_t best_height = best.height - requested.height;
    if (!IsAcceptable(height, best_height)) continue;
    if (height != best_height) {
      take();
      continue;
    }
    const int32_t width = format.width - requested.width;
    const int32_t best_width = best.width - requested.width;
    if (!IsAcceptable(width, best_width)) continue;
    if (width != best_width) {
      take();
      continue;
    }
    const int32_t rate = format.maxFPS - requested.maxFPS;
    const int32_t best_rate = best.maxFPS - requested.maxFPS;
    if (!((rate >= 0 && rate <= best_rate) || (best_rate < 0 && rate >= best_rate))) continue;
    // A faster format replaces a best that is too slow. Once the best is fast enough, the rate
    // alone changes nothing: with 30 wanted and 60 held, a format with 30 only goes on to the
    // kind.
    if (rate != best_rate && best_rate < 0) {
      take();
      continue;
    }
    // As good in size and rate: the kind decides.
    const bool cheap = format.rawType == requested.rawType || format.rawType == kRawI420 ||
                       format.rawType == kRawYUY2 || format.rawType == kRawYV12;
    // This matters only when a known kind is wanted, and once the best has that kind no other
    // replaces it here.
    if (best.rawType != requested.rawType && requested.rawType != kRawTypeUnknown && cheap) {
      best.rawType = format.rawType;
      best.codecType = format.codecType;
      best_number = number;
    }
    if (height == 0 && width == 0 && rate >= 0 && format.codecType == requested.codecType &&
        best.codecType != requested.codecType) {
      best.codecType = format.codecType;
      best_number = number;
    }
  }
  trace_.Debug("Best camera format: Width %d, Height %d, Frame rate %d, Color format %d",
               best.width, best.height, best.maxFPS, best.rawType);
  if (best_number < 0) return -1;
  // Read from the table again, because `best` can hold the size and rate of one format with the
  // kind of another.
  resulting = capabilities_[static_cast<size_t>(best_number)].capability;
  return best_number;
}

}  // namespace OrvanRTC
