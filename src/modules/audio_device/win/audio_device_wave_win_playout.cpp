// The wave device's playout.
#include <algorithm>

#include "modules/audio_device/win/audio_device_wave_win.h"
#include "platform/system_state.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMaxWriteErrors = 10;

}  // namespace

int32_t AudioDeviceWindowsWave::PlayoutIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = true;
  if (playout_.initialized) return 0;  // it runs: leave it alone
  *available = InitPlayout() != -1;
  StopPlayout();
  return 0;
}

int32_t AudioDeviceWindowsWave::InitPlayout() {
  std::lock_guard guard(*lock_);
  if (playout_.running || !playout_.specified) return -1;
  if (playout_.initialized) return 0;
  if (playout_.selection.by_index && !FindChosen(playout_)) return -1;
  if (InitSpeaker() == -1) {
    trace_.Warning("InitSpeaker() failed");
  }
  const UINT devices = waveOutGetNumDevs();
  for (UINT device = 0; device < devices; ++device) {
    WAVEOUTCAPSW capabilities = {};
    CheckCall("waveOutGetDevCaps()",
              waveOutGetDevCapsW(device, &capabilities, sizeof(capabilities)));
    TraceMissingFormats(capabilities.dwFormats);
  }

  const MMRESULT result =
      OpenWave(waveOutOpen, playout_.selection, playout_.channels, &playout_.handle);
  if (result != MMSYSERR_NOERROR) {
    playout_.handle = nullptr;
    trace_.Error("waveOutOpen() failed (err=%d)", static_cast<int>(result));
    return -1;
  }
  UINT device = 0;
  CheckCall("waveOutGetID()", waveOutGetID(playout_.handle, &device));
  for (uint16_t i = 0; i < kHeaders; ++i) {
    WAVEHDR& header = playout_.headers[i];
    playout_.blocks[i].fill(0);
    header.lpData = reinterpret_cast<char*>(playout_.blocks[i].data());
    header.dwBufferLength = playout_.BlockBytes();
    header.dwFlags = 0;
    CheckHeaderCall("waveOutPrepareHeader", i,
                    waveOutPrepareHeader(playout_.handle, &header, sizeof(header)));
    if (header.dwFlags != WHDR_PREPARED) {
      trace_.Warning("waveOutPrepareHeader(%d) failed (dwFlags != WHDR_PREPARED)", i);
    }
  }
  if (buffer_) {
    buffer_->SetPlayoutSampleRate(kWaveRate);
    buffer_->SetPlayoutChannels(playout_.channels);
  }
  playout_.next_header = 0;
  status_->playout_delay_ms = 0;
  status_->recording_delay_ms = 0;
  pacer_.Reset();
  playout_.initialized = true;
  return 0;
}

int32_t AudioDeviceWindowsWave::StopPlayout() {
  std::lock_guard guard(*lock_);
  if (!playout_.initialized) return 0;
  playout_.initialized = false;
  playout_.running = false;
  status_->playout_delay_ms = 0;
  status_->recording_delay_ms = 0;
  if (playout_.start_requested.exchange(false)) playout_.started->Set();
  if (!playout_.handle) return -1;
  // The reset hands all headers back; only then may they be touched.
  CheckCall("waveOutReset()", waveOutReset(playout_.handle));
  for (WAVEHDR& header : playout_.headers) {
    CheckCall("waveOutUnprepareHeader()",
              waveOutUnprepareHeader(playout_.handle, &header, sizeof(header)));
  }
  CheckCall("waveOutClose()", waveOutClose(playout_.handle));
  playout_.handle = nullptr;
  return 0;
}

bool AudioDeviceWindowsWave::PrepareStartPlayout() {
  if (!playout_.handle) return false;
  const std::array<int16_t, 2 * kBlockFrames> silence = {};
  for (int i = 0; i < 3; ++i) Write(silence.data());
  status_->playout_time = 0;
  status_->playout_error = false;
  pacer_.Start();
  return true;
}

// One look at the card; at most one block is written.
bool AudioDeviceWindowsWave::PlayProc(LockGuard& guard) {
  uint32_t position = 0;
  const uint32_t delay_ms = GetPlayoutBufferDelay(&position);
  if (buffer_ && pacer_.NeedsBlock(delay_ms, FixedBufferMs())) {
    const HWAVEOUT handle = playout_.handle;
    const std::shared_ptr<AudioDeviceBuffer> buffer = buffer_;
    int64_t start = 0;
    int64_t end = 0;
    QueryPerformanceCounter(&start);
    guard.unlock();
    buffer->RequestPlayoutData(kBlockFrames);
    guard.lock();
    if (!playout_.handle || playout_.handle != handle) {
      trace_.Error("output state has been modified during unlocked period");
      return false;
    }
    std::array<int16_t, kMaxDeviceBlockBytes / 2> block;
    const int32_t samples = buffer->GetPlayoutData(block.data());
    if (samples != static_cast<int32_t>(kBlockFrames)) {
      trace_.Error("invalid number of output samples(%d)", samples);
    }
    QueryPerformanceCounter(&end);
    status_->playout_time += end - start;
    Write(block.data());
  }
  pacer_.Adapt();
  return true;
}

bool AudioDeviceWindowsWave::Write(const int16_t* samples) {
  if (!playout_.handle) return false;
  if (!playout_.initialized) return true;
  const uint16_t index = playout_.next_header;
  WAVEHDR& header = playout_.headers[index];
  MMRESULT result = WAVERR_STILLPLAYING;
  if (!(header.dwFlags & WHDR_INQUEUE)) {  // else it belongs to the card
    std::copy_n(samples, kBlockFrames * playout_.channels, playout_.blocks[index].begin());
    result = waveOutWrite(playout_.handle, &header, sizeof(header));
  }
  if (result == MMSYSERR_NOERROR) {
    write_errors_ = 0;
    pacer_.AddWritten(kBlockFrames);
    playout_.next_header = (index + 1) % kHeaders;
    return true;
  }
  trace_.Error("waveOutWrite(%d) failed (err=%d)", index, static_cast<int>(result));
  CountWriteError();
  return false;
}

void AudioDeviceWindowsWave::CountWriteError() {
  if (++write_errors_ <= kMaxWriteErrors) return;
  if (status_->playout_error) {
    trace_.Warning("pending playout error exists");
  }
  status_->playout_error = true;
  trace_.Error("kPlayoutError message posted: _writeErrors=%u", write_errors_);
}

uint32_t AudioDeviceWindowsWave::GetPlayoutBufferDelay(uint32_t* position) {
  *position = 0;
  if (!playout_.running) return 0;
  MMTIME time = {};
  time.wType = TIME_SAMPLES;
  // Speakers that were pulled out with a full queue get no block whose writing could fail.
  if (!CheckCall("waveOutGetPosition()",
                 waveOutGetPosition(playout_.handle, &time, sizeof(time)))) {
    CountWriteError();
  }
  *position = time.u.sample;
  const auto queued =
      std::count_if(playout_.headers.begin(), playout_.headers.end(),
                    [](const WAVEHDR& header) { return (header.dwFlags & WHDR_INQUEUE) != 0; });
  return pacer_.MeasureDelay(*position, static_cast<uint32_t>(queued),
                             static_cast<uint32_t>(TickTime::NowMs()));
}

}  // namespace OrvanRTC
