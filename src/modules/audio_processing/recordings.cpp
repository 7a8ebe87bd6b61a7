#include "modules/audio_processing/recordings.h"

#include <algorithm>
#include <string>

#include "common/numbers.h"
#include "platform/system_state.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr size_t kExtension = 3;  // letters

std::string Lower(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return text;
}

bool IsOldSystem() {
  OSVERSIONINFOEXW version;
  version.dwOSVersionInfoSize = sizeof(version);
  return GetVersionExW(&version) && version.dwMajorVersion < 6;
}

}  // namespace

Recordings::Recordings(AudioFileWriterFactory writer_factory)
    : writer_factory_(std::move(writer_factory)), is_old_system_(IsOldSystem()) {}

Recordings::~Recordings() {
  for (int kind = 0; kind < kKinds; ++kind) Stop(static_cast<Kind>(kind));
}

int32_t Recordings::Start(Kind kind, const char* path) {
  if (path == nullptr) return kApmNullPointerError;
  std::lock_guard switching(switch_lock_);
  Recorder& recorder = recorders_[kind];
  if (recorder.is_running) return kApmNoError;

  std::string name = path;
  if (name.size() < kExtension || !writer_factory_) return kApmUnspecifiedError;
  std::string extension = Lower(name.substr(name.size() - kExtension));
  if (extension != "aac") return kApmUnspecifiedError;
  if (is_old_system_) extension = "wav";
  name.replace(name.size() - kExtension, kExtension, extension);

  auto writer = writer_factory_(is_old_system_ ? RecordingFormat::kWav : RecordingFormat::kAac);
  if (!writer || !writer->Open(name.c_str(), kSampleRateHz, 1)) return kApmUnspecifiedError;
  std::lock_guard guard(writer_lock_);
  if (!IsAnyRunning()) {
    std::lock_guard ring_guard(ring_lock_);
    for (Ring& ring : rings_) ring.first = ring.count = 0;
    far_side_is_silent_ = false;
    far_blocks_without_near_ = 0;
  }
  recorder.writer = std::move(writer);
  recorder.name = name;
  recorder.is_running = true;
  return kApmNoError;
}

int32_t Recordings::Stop(Kind kind) {
  std::lock_guard switching(switch_lock_);
  std::unique_ptr<AudioFileWriter> writer;
  {
    std::lock_guard guard(writer_lock_);
    recorders_[kind].is_running = false;
    writer = std::move(recorders_[kind].writer);
  }
  if (!writer || writer->Close()) return kApmNoError;
  Tracer(kModuleAudioEngine).Error("The recording %s is not whole", recorders_[kind].name.c_str());
  return kApmUnspecifiedError;
}

bool Recordings::IsAnyRunning() const {
  return std::any_of(std::begin(recorders_), std::end(recorders_),
                     [](const Recorder& recorder) { return recorder.is_running.load(); });
}

int32_t Recordings::Push(Side side, const int16_t* samples, int32_t count) {
  if (samples == nullptr || count <= 0) return kApmUnspecifiedError;
  std::lock_guard guard(ring_lock_);
  Ring& ring = rings_[side];
  int16_t resampled[kBlock];
  const int written = Resample(samples, count, 1, count * 100, resampled, kBlock, 1, kSampleRateHz,
                               &ring.resampler);
  if (written < kBlock) return written < 0 ? written : kApmUnspecifiedError;
  if (ring.count == kRingBlocks) {  // the oldest one makes room
    ring.first = (ring.first + 1) % kRingBlocks;
    --ring.count;
  }
  std::copy_n(resampled, kBlock, ring.blocks[(ring.first + ring.count) % kRingBlocks]);
  ++ring.count;
  if (side == kFar) {
    far_side_is_silent_ = false;
    ++far_blocks_without_near_;
  } else {
    far_blocks_without_near_ = 0;
  }
  return written;
}

bool Recordings::TakeMoment(int16_t (*moment)[kBlock]) {
  // The sides of a call come from two threads; one that is this far behind has nothing to say.
  constexpr int32_t kLongestWaitBlocks = 10;
  std::lock_guard guard(ring_lock_);
  const int32_t near = rings_[kNear].count, far = rings_[kFar].count;
  if (near == 0 && far == 0) return false;
  if (IsRunning(kCall) || IsRunning(kFarEnd)) {
    if (near - far > kLongestWaitBlocks) far_side_is_silent_ = true;
    if (near == 0 && !IsCaptureStill()) return false;
    if (far == 0 && !far_side_is_silent_) return false;
  } else if (near == 0) {
    return false;
  }
  for (int side = 0; side < kSides; ++side) {
    Ring& ring = rings_[side];
    if (ring.count == 0) {
      std::fill_n(moment[side], kBlock, int16_t{0});
      continue;
    }
    std::copy_n(ring.blocks[ring.first], kBlock, moment[side]);
    ring.first = (ring.first + 1) % kRingBlocks;
    --ring.count;
  }
  return true;
}

void Recordings::Write() {
  std::unique_lock guard(writer_lock_, std::try_to_lock);
  if (!guard) return;
  int16_t moment[kSides][kBlock];
  while (IsAnyRunning() && TakeMoment(moment)) {
    int16_t* near = moment[kNear];
    const int16_t* far = moment[kFar];
    if (IsRunning(kNearEnd)) recorders_[kNearEnd].writer->Write(near);
    if (IsRunning(kFarEnd)) recorders_[kFarEnd].writer->Write(far);
    if (!IsRunning(kCall)) continue;
    for (int32_t i = 0; i < kBlock; ++i) near[i] = SaturateToInt16(near[i] + far[i]);
    recorders_[kCall].writer->Write(near);
  }
}

}  // namespace OrvanRTC
