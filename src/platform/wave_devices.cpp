/*
 * Plays and records through the classic wave calls, on top of the endpoints of SoundMachine. The
 * public calls at the end mostly forward to templates that serve both directions; these take the
 * machine's lock, look the handle up among the open devices and act on the stream they find. A
 * program's headers go into a device's queue, Play or Record works through them from the front,
 * and HandBackFirst returns them with WHDR_DONE. WithOpen gives up when the endpoint reports a
 * failure, whereas EndOpen carries on, so that a program gets its buffers back even from a lost
 * device.
 */
#include "platform/wave_devices.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <deque>
#include <thread>
#include <vector>

#include "platform/wave_audio.h"

namespace OrvanRTC {

namespace {

constexpr int kWaveRate = 48000;
constexpr DWORD_PTR kHandles = 0x10000;  // below it a handle is a device index

// Anything but S_OK becomes an error here, even another success code.
MMRESULT WaveResult(HRESULT result) {
  if (result == S_OK) return MMSYSERR_NOERROR;
  return result == AUDCLNT_E_DEVICE_INVALIDATED ? MMSYSERR_NODRIVER : MMSYSERR_ERROR;
}

class WaveStream : public SoundStream {
 public:
  WaveStream(std::shared_ptr<Endpoint> stream_endpoint, int channel_count)
      : endpoint(std::move(stream_endpoint)), channels(channel_count) {}

  void Queue(WAVEHDR* header) {
    header->dwFlags = (header->dwFlags & ~WHDR_DONE) | WHDR_INQUEUE;
    headers.push_back(header);
  }

  // Needs a queue that is not empty. The flags are written last: once WHDR_DONE shows, the program
  // may reuse or free the header without taking the lock, so nothing here may touch it afterwards.
  // offset belongs to the first header and starts again at 0 for the next.
  void HandBackFirst() {
    WAVEHDR* header = headers.front();
    headers.pop_front();
    offset = 0;
    header->dwFlags = (header->dwFlags & ~WHDR_INQUEUE) | WHDR_DONE;
  }

  // Imitates a card whose counter has fewer bits: with 16 of them, 70000 frames read as 4464. The
  // full count stays in position.
  DWORD Position() const {
    return static_cast<DWORD>(position & ((1ull << endpoint->faults.position_bits) - 1));
  }

  const std::shared_ptr<Endpoint> endpoint;
  const int channels;
  std::deque<WAVEHDR*> headers;  // owned by the card until they are handed back
  DWORD offset = 0;              // bytes done of the first header
  uint64_t position = 0;         // frames

 protected:
  std::vector<int16_t> converted_;
};

}  // namespace

struct WaveOutDevice : WaveStream {
  using WaveStream::WaveStream;

  // Returns how many frames the queue could give, which is less than asked for when it runs dry. A
  // call may span headers: with 480 frames wanted and 100 left in the first, it hands that one
  // back and takes 380 from the next.
  int Play(int16_t* samples, int frames) override {
    const DWORD frame_bytes = static_cast<DWORD>(channels) * 2;
    int played = 0;
    while (played < frames && !headers.empty()) {
      const WAVEHDR& header = *headers.front();
      const int left = static_cast<int>((header.dwBufferLength - offset) / frame_bytes);
      const int count = std::min(left, frames - played);
      converted_.resize(static_cast<size_t>(count * channels));
      std::memcpy(converted_.data(), header.lpData + offset, converted_.size() * 2);
      int16_t* to = samples + played * endpoint->channels;
      ConvertChannels(converted_.data(), channels, to, endpoint->channels, count);
      offset += static_cast<DWORD>(count) * frame_bytes;
      played += count;
      // A trailing part of a frame can't be played and is skipped: a stereo buffer of 1922 bytes
      // ends after 480 frames. A buffer shorter than one frame goes back here with nothing played,
      // which keeps the loop from standing still.
      if (header.dwBufferLength - offset < frame_bytes) HandBackFirst();
    }
    ApplyVolume(samples, played);
    // Only frames from headers count, so the position stands still while the queue is empty.
    position += static_cast<uint64_t>(played);
    return played;
  }

 private:
  void ApplyVolume(int16_t* samples, int frames) const {
    if (endpoint->wave_volume == 0xFFFFFFFF) return;
    for (int channel = 0; channel < endpoint->channels; ++channel) {
      // The low word is for channel 0, the high word for channel 1. The scale is even in decibels,
      // not in amplitude: 0x8000 lies about halfway between kLeastDb and kGreatestDb, and 0 gives
      // kLeastDb.
      const DWORD word = endpoint->wave_volume >> (16 * channel) & 0xFFFF;
      const float db = kLeastDb + static_cast<float>(word) / 65535 * (kGreatestDb - kLeastDb);
      const float gain = std::pow(10.0f, db / 20);
      for (int i = channel; i < frames * endpoint->channels; i += endpoint->channels) {
        samples[i] = static_cast<int16_t>(std::lrintf(static_cast<float>(samples[i]) * gain));
      }
    }
  }
};

struct WaveInDevice : WaveStream {
  using WaveStream::WaveStream;

  // Sound reaches the headers in whole packets of the endpoint's size. If PacketFrames() is 960
  // and a block has 480 frames, they get data with every second block.
  void Record(const SoundBlock& block) override {
    converted_.resize(static_cast<size_t>(block.frames * channels));
    ConvertChannels(block.samples, block.channels, converted_.data(), channels, block.frames);
    waiting_.Append(converted_.data(), converted_.size());
    const auto packet = static_cast<size_t>(endpoint->PacketFrames() * channels);
    while (waiting_.size() >= packet) {
      // The block is already copied into waiting_, so its buffer can now carry the packet.
      converted_.resize(packet);
      waiting_.Take(converted_.data(), packet);
      // Counts the packet even if no header is there to take it.
      position += packet / static_cast<size_t>(channels);
      Fill(reinterpret_cast<const char*>(converted_.data()), static_cast<DWORD>(packet * 2));
    }
  }

 private:
  // Spreads a packet over the headers: 1920 bytes with 1000 left in the first fill that one, hand
  // it back and put 920 into the next. What finds no header is lost and counted as one gap.
  void Fill(const char* data, DWORD bytes) {
    while (bytes > 0 && !headers.empty()) {
      WAVEHDR& header = *headers.front();
      const DWORD count = std::min(bytes, header.dwBufferLength - offset);
      std::memcpy(header.lpData + offset, data, count);
      offset += count;
      data += count;
      bytes -= count;
      // Updated after each copy, so that a header handed back half full by a stop or reset carries
      // the right count.
      header.dwBytesRecorded = offset;
      if (offset == header.dwBufferLength) HandBackFirst();
    }
    if (bytes > 0) ++endpoint->gaps;
  }

  SampleQueue waiting_;
};

namespace {

template <typename Device>
constexpr bool kCaptures = std::is_same_v<Device, WaveInDevice>;

// Guarded by the machine's lock; never destroyed, as the clock runs until the process ends.
template <typename Device>
std::vector<std::unique_ptr<Device>>& OpenDevices() {
  static auto* const devices = new std::vector<std::unique_ptr<Device>>;
  return *devices;
}

template <typename Device>
Device* FindOpen(DWORD_PTR handle) {
  // Compares addresses and never follows the handle, so a closed or made-up one is simply not
  // found.
  for (const auto& device : OpenDevices<Device>()) {
    if (reinterpret_cast<DWORD_PTR>(device.get()) == handle) return device.get();
  }
  return nullptr;
}

// Runs an action on an open device, under the machine's lock.
template <typename Device, typename Action>
MMRESULT WithOpen(Device* handle, Action action) {
  std::lock_guard guard(SoundMachine::Get().lock);
  Device* device = FindOpen<Device>(reinterpret_cast<DWORD_PTR>(handle));
  if (!device) return MMSYSERR_INVALHANDLE;
  const HRESULT result = device->endpoint->BeginCall(device);
  return FAILED(result) ? WaveResult(result) : action(*device);
}

// The same for calls that end something: they act, whatever they answer, as the card must not keep
// what the program is about to free.
template <typename Device, typename Action>
MMRESULT EndOpen(Device* handle, Action action) {
  std::lock_guard guard(SoundMachine::Get().lock);
  Device* device = FindOpen<Device>(reinterpret_cast<DWORD_PTR>(handle));
  if (!device) return MMSYSERR_INVALHANDLE;
  const HRESULT begun = device->endpoint->BeginCall(device);
  // After a close the device no longer exists, so it must not be used below. An error of the
  // action wins over one of the endpoint; a lost device still gives MMSYSERR_NODRIVER although the
  // action was done.
  const MMRESULT result = action(*device);
  return result == MMSYSERR_NOERROR ? WaveResult(begun) : result;
}

template <typename Device>
UINT CountDevices() {
  SoundMachine& machine = SoundMachine::Get();
  std::lock_guard guard(machine.lock);
  return static_cast<UINT>(machine.Active(kCaptures<Device>).size());
}

template <typename Capabilities>
MMRESULT GetCapabilities(bool capture, DWORD_PTR index, Capabilities* capabilities, UINT size) {
  if (!capabilities || size < sizeof(Capabilities)) return MMSYSERR_INVALPARAM;
  std::lock_guard guard(SoundMachine::Get().lock);
  const auto endpoint = WaveEndpoint(capture, index);
  if (!endpoint) return MMSYSERR_BADDEVICEID;
  const HRESULT result = endpoint->BeginCall(nullptr);
  if (FAILED(result)) return WaveResult(result);
  *capabilities = {};
  // copy() adds no terminating zero; that comes from clearing the structure above and leaving the
  // last character free.
  endpoint->name.copy(capabilities->szPname, MAXPNAMELEN - 1);
  capabilities->dwFormats = endpoint->rate == kWaveRate ? WAVE_FORMAT_48M16 | WAVE_FORMAT_48S16 : 0;
  capabilities->wChannels = static_cast<WORD>(endpoint->channels);
  // WAVEINCAPSW has no dwSupport, so this must not be compiled for it.
  if constexpr (std::is_same_v<Capabilities, WAVEOUTCAPSW>) {
    capabilities->dwSupport = WAVECAPS_VOLUME | (endpoint->channels == 2 ? WAVECAPS_LRVOLUME : 0);
  }
  return MMSYSERR_NOERROR;
}

template <typename Device>
MMRESULT Open(Device** handle, UINT index, const WAVEFORMATEX* format, DWORD flags) {
  // A query goes through the same checks as an open but creates nothing, so it needs no handle.
  const bool query = flags & WAVE_FORMAT_QUERY;
  if (!format || (!handle && !query)) return MMSYSERR_INVALPARAM;
  std::lock_guard guard(SoundMachine::Get().lock);
  auto endpoint = WaveEndpoint(kCaptures<Device>, index, flags);
  if (!endpoint) return index == WAVE_MAPPER ? MMSYSERR_NODRIVER : MMSYSERR_BADDEVICEID;
  const HRESULT result = endpoint->BeginCall(nullptr);
  if (FAILED(result)) return WaveResult(result);
  // Channel counts other than 2 are compared with the mono format, so just 16-bit mono and stereo
  // at 48000 Hz pass.
  if (endpoint->rate != kWaveRate ||
      *format != Pcm16Format(kWaveRate, format->nChannels == 2 ? 2 : 1)) {
    return WAVERR_BADFORMAT;
  }
  if (query) return MMSYSERR_NOERROR;
  auto device = std::make_unique<Device>(endpoint, format->nChannels);
  // The endpoint and the handle get the plain address, which stays the same when the unique_ptr
  // moves into the list.
  endpoint->AddStream(device.get(), !kCaptures<Device>);
  *handle = device.get();
  OpenDevices<Device>().push_back(std::move(device));
  return MMSYSERR_NOERROR;
}

template <typename Device>
MMRESULT Close(Device* handle) {
  return EndOpen(handle, [](Device& device) {
    if (!device.headers.empty()) return WAVERR_STILLPLAYING;
    // The endpoint lets go first, as the erase destroys the device and would leave it with a
    // dangling pointer.
    device.endpoint->RemoveStream(&device);
    std::erase_if(OpenDevices<Device>(), [&](const auto& open) { return open.get() == &device; });
    return MMSYSERR_NOERROR;
  });
}

template <typename Device>
MMRESULT GetIndex(Device* handle, UINT* index) {
  if (!index) return MMSYSERR_INVALPARAM;
  return WithOpen(handle, [index](Device& device) {
    // The index is the place in the present list of active devices, so it can change as devices
    // come and go.
    const auto active = SoundMachine::Get().Active(kCaptures<Device>);
    *index = static_cast<UINT>(std::find(active.begin(), active.end(), device.endpoint) -
                               active.begin());
    return MMSYSERR_NOERROR;
  });
}

template <typename Device>
MMRESULT Prepare(Device* handle, WAVEHDR* header) {
  if (!header || !header->lpData) return MMSYSERR_INVALPARAM;
  return WithOpen(handle, [header](Device&) {
    // Overwrites the flags to clear an old WHDR_DONE. A queued header is left alone, as losing
    // WHDR_INQUEUE would make it look free.
    if (!(header->dwFlags & WHDR_INQUEUE)) header->dwFlags = WHDR_PREPARED;
    return MMSYSERR_NOERROR;
  });
}

template <typename Device>
MMRESULT Unprepare(Device* handle, WAVEHDR* header) {
  if (!header) return MMSYSERR_INVALPARAM;
  // Works on a lost device too, so that the program can go on to free its buffers.
  return EndOpen(handle, [header](Device&) {
    if (header->dwFlags & WHDR_INQUEUE) return WAVERR_STILLPLAYING;
    header->dwFlags = header->dwFlags & ~WHDR_PREPARED;
    return MMSYSERR_NOERROR;
  });
}

MMRESULT CheckQueueable(const WAVEHDR& header) {
  if (!(header.dwFlags & WHDR_PREPARED)) return WAVERR_UNPREPARED;
  // A header queued twice would be handed back while its second entry still pointed at it.
  // WHDR_DONE is no obstacle, so a finished header can go straight back in.
  return header.dwFlags & WHDR_INQUEUE ? WAVERR_STILLPLAYING : MMSYSERR_NOERROR;
}

template <typename Device>
MMRESULT ResetDevice(Device* handle) {
  return EndOpen(handle, [](Device& device) {
    while (!device.headers.empty()) device.HandBackFirst();
    // For an output, the next write counts as a first one again and waits out the start delay.
    device.started = false;
    device.position = 0;
    return MMSYSERR_NOERROR;
  });
}

template <typename Device>
MMRESULT GetPosition(Device* handle, MMTIME* time) {
  if (!time) return MMSYSERR_INVALPARAM;
  return WithOpen(handle, [time](Device& device) {
    time->wType = TIME_SAMPLES;
    time->u.sample = device.Position();
    return MMSYSERR_NOERROR;
  });
}

// On an open device, or on the device of an index.
std::shared_ptr<Endpoint> EndpointOf(bool capture, DWORD_PTR handle) {
  // A handle of 2 means index 2; device pointers are taken to lie at 0x10000 or above. The caller
  // holds the lock, as both lookups need it.
  return handle < kHandles ? WaveEndpoint(capture, handle) : EndpointOfOpenWave(capture, handle);
}

MMRESULT Message(bool capture, DWORD_PTR handle, UINT message, DWORD_PTR first, DWORD_PTR second) {
  std::lock_guard guard(SoundMachine::Get().lock);
  const auto endpoint = EndpointOf(capture, handle);
  if (!endpoint) return MMSYSERR_BADDEVICEID;
  const HRESULT result = endpoint->BeginCall(nullptr);
  if (FAILED(result)) return WaveResult(result);
  // In bytes and with the terminating zero: 10 characters need 11 times sizeof(WCHAR).
  const size_t size = (endpoint->wide_id.size() + 1) * sizeof(WCHAR);
  if (message == DRV_QUERYFUNCTIONINSTANCEIDSIZE) {
    *reinterpret_cast<DWORD*>(first) = static_cast<DWORD>(size);
    return MMSYSERR_NOERROR;
  }
  if (message != DRV_QUERYFUNCTIONINSTANCEID) return MMSYSERR_NOTSUPPORTED;
  if (second < size) return MMSYSERR_INVALPARAM;
  std::memcpy(reinterpret_cast<void*>(first), endpoint->wide_id.c_str(), size);
  return MMSYSERR_NOERROR;
}

template <typename Action>
MMRESULT WithWaveVolume(HWAVEOUT wave, Action action) {
  std::lock_guard guard(SoundMachine::Get().lock);
  const auto endpoint = EndpointOf(false, reinterpret_cast<DWORD_PTR>(wave));
  if (!endpoint) return MMSYSERR_INVALHANDLE;
  const HRESULT result = endpoint->BeginCall(nullptr);
  if (FAILED(result)) return WaveResult(result);
  if (endpoint->faults.no_volume) return MMSYSERR_NOTSUPPORTED;
  // The volume is the endpoint's, so the wave outputs open on it share it.
  action(*endpoint);
  return MMSYSERR_NOERROR;
}

// A driver that is slow to start.
void WaitForStart(bool capture, DWORD_PTR handle) {
  int delay_ms = 0;
  {
    // The lock is held only to read the delay. Sleeping with it would hold up the other calls on
    // the machine as well.
    std::lock_guard guard(SoundMachine::Get().lock);
    if (const auto endpoint = EndpointOfOpenWave(capture, handle)) {
      delay_ms = endpoint->faults.start_delay_ms;
    }
  }
  if (delay_ms > 0) std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
}

}  // namespace

std::shared_ptr<Endpoint> WaveEndpoint(bool capture, DWORD_PTR index, DWORD flags) {
  const SoundMachine& machine = SoundMachine::Get();
  // Cut to 32 bits, so that a WAVE_MAPPER that was sign-extended to 64 bits is recognised too.
  if (static_cast<UINT>(index) == WAVE_MAPPER) {
    return machine.Default(
        capture, flags & WAVE_MAPPED_DEFAULT_COMMUNICATION_DEVICE ? eCommunications : eConsole);
  }
  const auto active = machine.Active(capture);
  return index < active.size() ? active[index] : nullptr;
}

std::shared_ptr<Endpoint> EndpointOfOpenWave(bool capture, DWORD_PTR handle) {
  // The direction is known only at run time, but FindOpen chooses its list by type, hence the two
  // branches.
  if (capture) {
    const WaveInDevice* device = FindOpen<WaveInDevice>(handle);
    return device ? device->endpoint : nullptr;
  }
  const WaveOutDevice* device = FindOpen<WaveOutDevice>(handle);
  return device ? device->endpoint : nullptr;
}

UINT waveOutGetNumDevs() { return CountDevices<WaveOutDevice>(); }

MMRESULT waveOutGetDevCapsW(DWORD_PTR device, WAVEOUTCAPSW* capabilities, UINT size) {
  return GetCapabilities(false, device, capabilities, size);
}

MMRESULT waveOutOpen(HWAVEOUT* wave, UINT device, const WAVEFORMATEX* format, DWORD_PTR, DWORD_PTR,
                     DWORD flags) {
  return Open(wave, device, format, flags);
}

MMRESULT waveOutClose(HWAVEOUT wave) { return Close(wave); }
MMRESULT waveOutGetID(HWAVEOUT wave, UINT* device) { return GetIndex(wave, device); }

MMRESULT waveOutPrepareHeader(HWAVEOUT wave, WAVEHDR* header, UINT) {
  return Prepare(wave, header);
}

MMRESULT waveOutUnprepareHeader(HWAVEOUT wave, WAVEHDR* header, UINT) {
  return Unprepare(wave, header);
}

MMRESULT waveOutWrite(HWAVEOUT wave, WAVEHDR* header, UINT) {
  if (!header) return MMSYSERR_INVALPARAM;
  bool starts = false;
  const MMRESULT result = WithOpen(wave, [&](WaveOutDevice& device) {
    const MMRESULT checked = CheckQueueable(*header);
    if (checked != MMSYSERR_NOERROR) return checked;
    device.Queue(header);
    // An output starts with its first write. The header is queued before that, so sound is waiting
    // when the start takes effect.
    starts = !device.started;
    return MMSYSERR_NOERROR;
  });
  if (!starts) return result;
  WaitForStart(false, reinterpret_cast<DWORD_PTR>(wave));
  std::lock_guard guard(SoundMachine::Get().lock);
  // The lock was free during the wait and the device may have been closed, so it is looked up
  // again.
  if (WaveOutDevice* device = FindOpen<WaveOutDevice>(reinterpret_cast<DWORD_PTR>(wave))) {
    device->started = true;
  }
  return result;
}

MMRESULT waveOutReset(HWAVEOUT wave) { return ResetDevice(wave); }
MMRESULT waveOutGetPosition(HWAVEOUT wave, MMTIME* time, UINT) { return GetPosition(wave, time); }

MMRESULT waveOutGetVolume(HWAVEOUT wave, DWORD* volume) {
  if (!volume) return MMSYSERR_INVALPARAM;
  return WithWaveVolume(wave, [volume](Endpoint& endpoint) { *volume = endpoint.wave_volume; });
}

MMRESULT waveOutSetVolume(HWAVEOUT wave, DWORD volume) {
  return WithWaveVolume(wave, [volume](Endpoint& endpoint) { endpoint.wave_volume = volume; });
}

MMRESULT waveOutMessage(HWAVEOUT wave, UINT message, DWORD_PTR first, DWORD_PTR second) {
  return Message(false, reinterpret_cast<DWORD_PTR>(wave), message, first, second);
}

UINT waveInGetNumDevs() { return CountDevices<WaveInDevice>(); }

MMRESULT waveInGetDevCapsW(DWORD_PTR device, WAVEINCAPSW* capabilities, UINT size) {
  return GetCapabilities(true, device, capabilities, size);
}

MMRESULT waveInOpen(HWAVEIN* wave, UINT device, const WAVEFORMATEX* format, DWORD_PTR, DWORD_PTR,
                    DWORD flags) {
  return Open(wave, device, format, flags);
}

MMRESULT waveInClose(HWAVEIN wave) { return Close(wave); }
MMRESULT waveInGetID(HWAVEIN wave, UINT* device) { return GetIndex(wave, device); }
MMRESULT waveInPrepareHeader(HWAVEIN wave, WAVEHDR* header, UINT) { return Prepare(wave, header); }

MMRESULT waveInUnprepareHeader(HWAVEIN wave, WAVEHDR* header, UINT) {
  return Unprepare(wave, header);
}

MMRESULT waveInAddBuffer(HWAVEIN wave, WAVEHDR* header, UINT) {
  if (!header) return MMSYSERR_INVALPARAM;
  return WithOpen(wave, [header](WaveInDevice& device) {
    const MMRESULT checked = CheckQueueable(*header);
    if (checked != MMSYSERR_NOERROR) return checked;
    // Clears the count of an earlier use, which would otherwise come back if a reset returns the
    // header unfilled.
    header->dwBytesRecorded = 0;
    device.Queue(header);
    return MMSYSERR_NOERROR;
  });
}

MMRESULT waveInStart(HWAVEIN wave) {
  // Comes before WithOpen, which would keep the lock during the wait.
  WaitForStart(true, reinterpret_cast<DWORD_PTR>(wave));
  return WithOpen(wave, [](WaveInDevice& device) {
    device.started = true;
    return MMSYSERR_NOERROR;
  });
}

MMRESULT waveInStop(HWAVEIN wave) {
  return EndOpen(wave, [](WaveInDevice& device) {
    // Only a partly filled header goes back. The empty ones stay queued and the position is kept,
    // so waveInStart can carry on from here.
    if (device.offset > 0) device.HandBackFirst();
    device.started = false;
    return MMSYSERR_NOERROR;
  });
}

MMRESULT waveInReset(HWAVEIN wave) { return ResetDevice(wave); }
MMRESULT waveInGetPosition(HWAVEIN wave, MMTIME* time, UINT) { return GetPosition(wave, time); }

MMRESULT waveInMessage(HWAVEIN wave, UINT message, DWORD_PTR first, DWORD_PTR second) {
  return Message(true, reinterpret_cast<DWORD_PTR>(wave), message, first, second);
}

}  // namespace OrvanRTC
