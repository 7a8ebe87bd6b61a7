// The wave device's recording.
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "platform/system_state.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kPutBackDelay = 4;
constexpr uint16_t kMaxPutBackDelay = 50;
constexpr uint16_t kMaxPartialSightings = 4;
constexpr uint32_t kPaceSamples = 5 * kWaveRate;
constexpr uint32_t kSlowPaceMs = 5700;
constexpr uint32_t kNoSoundMs = 8000;
constexpr int64_t kLongestCall = 10000000;  // 1 s; longer ones were no work

bool KeyPressed() {
  bool pressed = false;
  for (int key = 0x20; key <= 0x8F; ++key) pressed |= (GetAsyncKeyState(key) & 1) != 0;
  return pressed;
}

}  // namespace

int32_t AudioDeviceWindowsWave::RecordingIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = true;
  if (recording_.initialized) return 0;
  *available = InitRecording() != -1;
  StopRecording();
  return 0;
}

int32_t AudioDeviceWindowsWave::InitRecording() {
  std::lock_guard guard(*lock_);
  if (recording_.running || !recording_.specified) return -1;
  if (recording_.initialized) return 0;
  if (recording_.selection.by_index && !FindChosen(recording_)) return -1;
  status_->cpu_load = 0;
  status_->playout_time = 0;
  if (InitMicrophone() == -1) {
    trace_.Warning("InitMicrophone() failed");
  }
  const UINT devices = waveInGetNumDevs();
  for (UINT device = 0; device < devices; ++device) {
    WAVEINCAPSW capabilities = {};
    CheckCall("waveInGetDevCaps()", waveInGetDevCapsW(device, &capabilities, sizeof(capabilities)));
    TraceMissingFormats(capabilities.dwFormats);
  }

  const MMRESULT result =
      OpenWave(waveInOpen, recording_.selection, recording_.channels, &recording_.handle);
  if (result != MMSYSERR_NOERROR) {
    recording_.handle = nullptr;
    trace_.Error("waveInOpen() failed (err=%d)", static_cast<int>(result));
    return -1;
  }
  UINT device = 0;
  CheckCall("waveInGetID()", waveInGetID(recording_.handle, &device));
  if (buffer_) {
    buffer_->SetRecordingSampleRate(kWaveRate);
    buffer_->SetRecordingChannels(recording_.channels);
  }
  recording_.next_header = 0;
  put_back_count_ = 0;
  recording_.initialized = true;
  return 0;
}

int32_t AudioDeviceWindowsWave::StopRecording() {
  std::lock_guard guard(*lock_);
  if (!recording_.initialized) return 0;
  const bool was_running = recording_.running;
  recording_.initialized = false;
  recording_.running = false;
  if (recording_.start_requested.exchange(false)) recording_.started->Set();
  if (!recording_.handle) return -1;
  CheckCall("waveInStop()", waveInStop(recording_.handle));
  CheckCall("waveInReset()", waveInReset(recording_.handle));
  if (was_running) {
    for (WAVEHDR& header : recording_.headers) {
      CheckCall("waveInUnprepareHeader()",
                waveInUnprepareHeader(recording_.handle, &header, sizeof(header)));
    }
  }
  CheckCall("waveInClose()", waveInClose(recording_.handle));
  recording_.handle = nullptr;
  return 0;
}

bool AudioDeviceWindowsWave::PrepareStartRecording() {
  if (!recording_.handle) return false;
  status_->playout_time = 0;
  put_back_delay_ = kPutBackDelay;
  recorded_bytes_ = 0;
  partial_sightings_ = 0;
  recording_delay_.Start(ReadRecordingPosition("waveInGetPosition(TIME_SAMPLES)"));
  for (uint16_t i = 0; i < kHeaders; ++i) {
    WAVEHDR& header = recording_.headers[i];
    recording_.blocks[i].fill(0);
    header.lpData = reinterpret_cast<char*>(recording_.blocks[i].data());
    header.dwBufferLength = recording_.BlockBytes();
    header.dwFlags = 0;
    header.dwBytesRecorded = 0;
    header.dwUser = 0;
    CheckHeaderCall("waveInPrepareHeader", i,
                    waveInPrepareHeader(recording_.handle, &header, sizeof(header)));
    CheckHeaderCall("waveInAddBuffer", i,
                    waveInAddBuffer(recording_.handle, &header, sizeof(header)));
  }
  CheckCall("waveInStart()", waveInStart(recording_.handle));
  return true;
}

uint32_t AudioDeviceWindowsWave::ReadRecordingPosition(const char* call) {
  MMTIME time = {};
  time.wType = TIME_SAMPLES;
  CheckCall(call, waveInGetPosition(recording_.handle, &time, sizeof(time)));
  return time.u.sample;
}

void AudioDeviceWindowsWave::RecordBlocks(uint32_t now_ms) {
  LockGuard guard(*lock_);
  if (!recording_.running) return;
  int32_t bytes = 0;
  while ((bytes = RecProc(guard)) > 0) recorded_bytes_ += static_cast<uint32_t>(bytes);
  if (bytes == -1) trace_.Error("RecProc() failed");
  recording_.last_ms = now_ms;
  MonitorRecording(now_ms);
}

// Bytes of the block that was collected; 0 when none is full, -1 on failure.
int32_t AudioDeviceWindowsWave::RecProc(LockGuard& guard) {
  const WAVEHDR& header = recording_.headers[recording_.next_header];
  const uint32_t bytes = header.dwBytesRecorded;
  if (bytes == 0) return 0;
  const bool full = bytes == recording_.BlockBytes();
  if (full) {
    partial_sightings_ = 0;
  } else if (++partial_sightings_ <= kMaxPartialSightings) {
    return 0;  // the card may still be filling it
  } else {
    partial_sightings_ = 0;
    trace_.Debug("nBytesRecorded=%u => don't use", bytes);
  }
  recording_delay_.AddCollected(bytes / (2 * recording_.channels));
  if (full && buffer_ && !DeliverBlock(guard, header)) return -1;

  if (put_back_count_ >= put_back_delay_ && !PutBackHeader()) return -1;
  if (put_back_count_ <= put_back_delay_) ++put_back_count_;
  recording_.next_header = (recording_.next_header + 1) % kHeaders;
  return static_cast<int32_t>(bytes);
}

bool AudioDeviceWindowsWave::DeliverBlock(LockGuard& guard, const WAVEHDR& header) {
  buffer_->SetRecordedBuffer(header.lpData, kBlockFrames);
  uint32_t played = 0;
  uint32_t recorded = 0;
  const auto playout_ms = static_cast<int32_t>(GetPlayoutBufferDelay(&played));
  const auto recording_ms = static_cast<int32_t>(
      recording_delay_.GetRecordingBufferDelay([&] { return recorded = ReadRecordingPosition(); }));
  const int32_t drift = pacer_.distrusts_position() ? 0 : drift_.GetClockDrift(played, recorded);
  status_->playout_delay_ms = playout_ms;
  status_->recording_delay_ms = recording_ms;
  buffer_->SetVQEData(playout_ms, recording_ms, drift);
  buffer_->SetTypingStatus(KeyPressed());

  const HWAVEIN handle = recording_.handle;
  const std::shared_ptr<AudioDeviceBuffer> buffer = buffer_;
  int64_t start = 0;
  int64_t end = 0;
  guard.unlock();
  QueryPerformanceCounter(&start);
  buffer->DeliverRecordedData();
  QueryPerformanceCounter(&end);
  guard.lock();
  if (!recording_.handle || recording_.handle != handle) {
    trace_.Error("input state has been modified during unlocked period");
    return false;
  }
  if (volume_threads_) volume_threads_->TakeNewLevel();
  const int64_t busy = end - start;
  status_->AddRecordingTime(busy > kLongestCall ? 0 : busy);
  return true;
}

// Gives the card the header that was collected some blocks ago.
bool AudioDeviceWindowsWave::PutBackHeader() {
  const uint16_t index =
      static_cast<uint16_t>((recording_.next_header + kHeaders - put_back_delay_) % kHeaders);
  WAVEHDR& header = recording_.headers[index];
  header.dwBytesRecorded = 0;
  CheckHeaderCall("waveInUnprepareHeader", index,
                  waveInUnprepareHeader(recording_.handle, &header, sizeof(header)));
  MMRESULT result = waveInPrepareHeader(recording_.handle, &header, sizeof(header));
  if (result != MMSYSERR_NOERROR) {
    trace_.Error("waveInPrepareHeader(%d) failed (err=%d)", index, static_cast<int>(result));
    return false;
  }
  result = waveInAddBuffer(recording_.handle, &header, sizeof(header));
  if (result == MMSYSERR_NOERROR) return true;
  trace_.Error("waveInAddBuffer(%d) failed (err=%d)", index, static_cast<int>(result));
  if (put_back_delay_ < kMaxPutBackDelay) {
    ++put_back_delay_;
    trace_.Error("_recPutBackDelay increased to %d", put_back_delay_);
  } else {
    RaiseRecordingError("_recPutBackDelay", put_back_delay_);
  }
  return true;
}

void AudioDeviceWindowsWave::RaiseRecordingError(const char* what, uint32_t value) {
  if (status_->recording_error) {
    trace_.Warning("pending recording error exists");
  }
  status_->recording_error = true;
  trace_.Error("kRecordingError message posted: %s=%u", what, value);
}

// Five seconds of sound must come in about as much time.
void AudioDeviceWindowsWave::MonitorRecording(uint32_t now_ms) {
  const uint32_t passed_ms = now_ms - last_pace_check_ms_;
  if (recorded_bytes_ / (2 * recording_.channels) > kPaceSamples) {
    if (passed_ms > kSlowPaceMs) {
      if (recording_warning_) {
        trace_.Warning("pending recording warning exists");
      }
      recording_warning_ = true;
      trace_.Warning("kRecordingWarning message posted: time-_prevRecByteCheckTime=%u", passed_ms);
    }
    recorded_bytes_ = 0;
    last_pace_check_ms_ = now_ms;
  } else if (passed_ms > kNoSoundMs) {
    RaiseRecordingError("time-_prevRecByteCheckTime", passed_ms);
    last_pace_check_ms_ = now_ms;
  }
}

}  // namespace OrvanRTC
