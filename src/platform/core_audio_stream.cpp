/*
 * Simulates the shared-mode streams of an endpoint, with a sample queue between the program and
 * the machine. Initialize makes the stream and adds it to the endpoint; GetService hands the same
 * stream to render, capture and clock objects. A playing program fills the queue through GetBuffer
 * and ReleaseBuffer, and Play drains it. Record fills it the other way and cuts it into packets
 * for the capture side. The COM methods hold an EndpointCall, and thereby its lock, while they
 * touch the stream.
 */
#include "platform/core_audio_stream.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <thread>
#include <vector>

#include "platform/com_object.h"
#include "platform/com_pointer.h"

namespace OrvanRTC {

namespace {

constexpr int kLeastPeriods = 3;  // a thread without real-time rights may come 20 ms late

// What a client and its services share. The stream ends with the last of them.
class ClientStream : public SoundStream {
 public:
  ClientStream(std::shared_ptr<Endpoint> stream_endpoint, int channel_count, int frames,
               bool stream_plays, bool stream_needs_event)
      : endpoint(std::move(stream_endpoint)),
        channels(channel_count),
        buffer_frames(frames),
        plays(stream_plays),
        needs_event(stream_needs_event) {}

  // The endpoint was given a bare pointer in AddStream, so the stream has to sign off before its
  // members are gone.
  ~ClientStream() override { SoundMachine::Get().Close(*endpoint, this); }

  // Returns the frames really delivered, which are fewer than asked when the queue runs dry. With
  // 300 stereo frames queued and 480 wanted, 600 samples are taken and 300 is returned. The
  // position grows only by that number, so the clock stands still while nothing is played.
  int Play(int16_t* samples, int frames) override {
    const auto count = queue.Take(samples, static_cast<size_t>(frames * endpoint->channels));
    const int taken = static_cast<int>(count) / endpoint->channels;
    position += static_cast<UINT64>(taken);
    return taken;
  }

  void Record(const SoundBlock& block) override {
    Convert(block.samples, block.channels, block.frames, channels);
    // Frames left over from earlier blocks, too few for a packet. This has to be worked out before
    // Append, or the new block would be counted too.
    const int waiting = static_cast<int>(queue.size()) / channels - PacketsFrames();
    queue.Append(converted_.data(), converted_.size());
    const int packet_frames = endpoint->PacketFrames();
    // Negative, because the leftover frames were recorded before this block. With 100 waiting, a
    // block of 480, packets of 480 and a rate of 48000, the loop makes one packet that starts 100
    // frames early, at block.start - 20833, and 100 frames wait again. The 64-bit type keeps the
    // product with 10000000 from overflowing.
    int64_t first = -waiting;  // of the next packet, counted from the block's start
    for (int left = waiting + block.frames; left >= packet_frames; left -= packet_frames) {
      const int64_t start = block.start + first * 10000000 / endpoint->rate;
      // The mute state is noted when the packet is made, so a later change does not alter packets
      // already waiting.
      packets.push_back({packet_frames, position, static_cast<UINT64>(start), endpoint->mute});
      position += static_cast<UINT64>(packet_frames);
      first += packet_frames;
    }
    // If the program reads too slowly, the oldest packets go, each together with its samples, as
    // the queue must keep starting at the first packet. With room for 1440 frames, a fourth packet
    // of 480 pushes out one. The newest always stays. Positions are not renumbered, so the reader
    // sees a jump.
    while (packets.size() > 1 && PacketsFrames() > buffer_frames) {
      queue.Take(nullptr, static_cast<size_t>(packets.front().frames * channels));
      packets.pop_front();
      ++endpoint->gaps;
    }
  }

  // A playing stream can always be woken to write more; a recording one only when a whole packet
  // is waiting. The result is also null if no event was set.
  HANDLE ReadyEvent() override { return plays || !packets.empty() ? event : nullptr; }

  int QueuedFrames() const {
    // A recording stream leaves out frames that do not yet fill a packet, as the program cannot
    // fetch them.
    return plays ? static_cast<int>(queue.size()) / endpoint->channels : PacketsFrames();
  }

  // Into the form that the queue holds.
  const std::vector<int16_t>& Convert(const int16_t* samples, int from, int frames, int to) {
    // One buffer serves every conversion, so the returned reference holds only until the next
    // Convert, and callers must use it up under the lock.
    converted_.resize(static_cast<size_t>(frames * to));
    ConvertChannels(samples, from, converted_.data(), to, frames);
    return converted_;
  }

  // Describes a run of frames at the front of the queue: position belongs to its first frame, and
  // counter is that frame's time in units of 100 ns.
  struct Packet {
    int frames;
    UINT64 position;
    UINT64 counter;
    bool silent;
  };

  const std::shared_ptr<Endpoint> endpoint;
  const int channels;  // the program's
  const int buffer_frames;
  const bool plays;
  const bool needs_event;
  // Only stored here and never closed, so the program has to keep the handle open as long as the
  // stream may use it.
  HANDLE event = nullptr;
  UINT64 position = 0;  // frames played or recorded

  // To play: in the endpoint's channels. Recorded: in the program's, whole packets first.
  SampleQueue queue;
  std::deque<Packet> packets;

  // What the program writes or reads right now.
  std::vector<int16_t> lent;
  // Above 0 exactly while a buffer is lent out, which bars a further GetBuffer.
  int lent_frames = 0;

 private:
  int PacketsFrames() const {
    int frames = 0;
    for (const Packet& packet : packets) frames += packet.frames;
    return frames;
  }

  std::vector<int16_t> converted_;
};

using StreamPointer = std::shared_ptr<ClientStream>;

class RenderService final : public ComObject<IAudioRenderClient> {
 public:
  explicit RenderService(StreamPointer stream) : stream_(std::move(stream)) {}

  HRESULT GetBuffer(UINT32 frames, BYTE** data) override {
    if (!data) return E_POINTER;
    *data = nullptr;
    const EndpointCall call(*stream_->endpoint, stream_.get());
    if (FAILED(call.result)) return call.result;
    // Resizing lent again could move the memory that the program is still writing to.
    if (stream_->lent_frames > 0) return AUDCLNT_E_OUT_OF_ORDER;
    // Cannot be negative: ReleaseBuffer queues no more than was granted here, and Play only
    // shortens the queue. With 1440 frames of buffer and 960 queued, 480 are granted and 481
    // refused.
    const int free = stream_->buffer_frames - stream_->QueuedFrames();
    if (frames > static_cast<UINT32>(free)) return AUDCLNT_E_BUFFER_TOO_LARGE;
    // Sized in the program's channels; ReleaseBuffer converts to those of the endpoint.
    stream_->lent.resize(frames * static_cast<size_t>(stream_->channels));
    stream_->lent_frames = static_cast<int>(frames);
    *data = reinterpret_cast<BYTE*>(stream_->lent.data());
    return S_OK;
  }

  HRESULT ReleaseBuffer(UINT32 frames, DWORD flags) override {
    const EndpointCall call(*stream_->endpoint, stream_.get());
    // The loan ends before any check, so even a failed or wrong call leaves the stream ready for
    // the next GetBuffer.
    const int lent = std::exchange(stream_->lent_frames, 0);
    if (FAILED(call.result)) return call.result;
    // Gives the buffer back unused, and is also fine if nothing was lent.
    if (frames == 0) return S_OK;
    if (lent == 0) return AUDCLNT_E_OUT_OF_ORDER;
    if (frames > static_cast<UINT32>(lent)) return AUDCLNT_E_INVALID_SIZE;
    // Whatever the program wrote is overwritten, so it may leave the buffer unfilled when it sets
    // this flag.
    if (flags & AUDCLNT_BUFFERFLAGS_SILENT)
      std::fill(stream_->lent.begin(), stream_->lent.end(), 0);
    // Only the first frames are converted and queued; the rest of a larger loan is dropped.
    const auto& samples = stream_->Convert(stream_->lent.data(), stream_->channels,
                                           static_cast<int>(frames), stream_->endpoint->channels);
    stream_->queue.Append(samples.data(), samples.size());
    return S_OK;
  }

 private:
  const StreamPointer stream_;
};

class CaptureService final : public ComObject<IAudioCaptureClient> {
 public:
  explicit CaptureService(StreamPointer stream) : stream_(std::move(stream)) {}

  HRESULT GetBuffer(BYTE** data, UINT32* frames, DWORD* flags, UINT64* position,
                    UINT64* counter) override {
    // Position and counter are optional, the other three are not.
    if (!data || !frames || !flags) return E_POINTER;
    *data = nullptr;
    *frames = 0;
    const EndpointCall call(*stream_->endpoint, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (stream_->lent_frames > 0) return AUDCLNT_E_OUT_OF_ORDER;
    // No loan begins here, so ReleaseBuffer is not needed; with 0 frames it is accepted all the
    // same.
    if (stream_->packets.empty()) return AUDCLNT_S_BUFFER_EMPTY;
    const ClientStream::Packet packet = stream_->packets.front();
    // The packet and its samples leave together, which keeps the queue in step with the packets.
    // As they leave now and not in ReleaseBuffer, Record cannot drop them while the program reads,
    // and they no longer count as padding.
    stream_->packets.pop_front();
    stream_->lent.resize(static_cast<size_t>(packet.frames * stream_->channels));
    stream_->queue.Take(stream_->lent.data(), stream_->lent.size());
    stream_->lent_frames = packet.frames;
    *data = reinterpret_cast<BYTE*>(stream_->lent.data());
    *frames = static_cast<UINT32>(packet.frames);
    *flags = packet.silent ? AUDCLNT_BUFFERFLAGS_SILENT : 0;
    if (position) *position = packet.position;
    if (counter) *counter = packet.counter;
    return S_OK;
  }

  HRESULT ReleaseBuffer(UINT32 frames) override {
    const EndpointCall call(*stream_->endpoint, stream_.get());
    const int lent = std::exchange(stream_->lent_frames, 0);
    if (FAILED(call.result)) return call.result;
    // Nothing lent and 0 frames falls through to S_OK below. After a loan of 480, any other number
    // brings AUDCLNT_E_INVALID_SIZE, but the packet is used up all the same.
    if (lent == 0 && frames > 0) return AUDCLNT_E_OUT_OF_ORDER;
    return frames == static_cast<UINT32>(lent) ? S_OK : AUDCLNT_E_INVALID_SIZE;
  }

 private:
  const StreamPointer stream_;
};

class ClockService final : public ComObject<IAudioClock> {
 public:
  explicit ClockService(StreamPointer stream) : stream_(std::move(stream)) {}

  // Positions count frames, so the unit's frequency is the sample rate. The value is written even
  // when the call reports a failed endpoint.
  HRESULT GetFrequency(UINT64* frequency) override {
    if (!frequency) return E_POINTER;
    const EndpointCall call(*stream_->endpoint, stream_.get());
    *frequency = static_cast<UINT64>(stream_->endpoint->rate);
    return call.result;
  }

  // Position and time are read under one lock, so they belong together. Both are filled even on
  // failure, which lets a program read the last position of a lost endpoint.
  HRESULT GetPosition(UINT64* position, UINT64* counter) override {
    if (!position) return E_POINTER;
    const EndpointCall call(*stream_->endpoint, stream_.get());
    *position = stream_->position;
    if (counter) *counter = static_cast<UINT64>(MonotonicTime());
    return call.result;
  }

 private:
  const StreamPointer stream_;
};

class AudioClient final : public ComObject<IAudioClient> {
 public:
  explicit AudioClient(std::shared_ptr<Endpoint> endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT Initialize(AUDCLNT_SHAREMODE mode, DWORD flags, REFERENCE_TIME buffer_duration,
                     REFERENCE_TIME, const WAVEFORMATEX* format, const GUID*) override {
    if (!format) return E_POINTER;
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    // One client has one stream for life; another format needs another client. A failed attempt
    // leaves stream_ empty, so Initialize may be tried again.
    if (stream_) return AUDCLNT_E_ALREADY_INITIALIZED;
    const bool loopback = flags & AUDCLNT_STREAMFLAGS_LOOPBACK;
    // Loopback records what an endpoint plays, so it makes no sense on one that records.
    if (loopback && endpoint_->capture) return AUDCLNT_E_WRONG_ENDPOINT_TYPE;
    if (!IsSupported(mode, *format)) return AUDCLNT_E_UNSUPPORTED_FORMAT;
    if (buffer_duration < 0 || buffer_duration > 20000000) return E_INVALIDARG;  // 2 s
    // Rounds up to whole periods, then applies the minimum: 3.5 periods become 4, while 0 or 1
    // become 3. The limit checked above keeps the count small enough for the cast to int.
    const auto periods = (buffer_duration + kSoundPeriod - 1) / kSoundPeriod;
    const int frames =
        std::max(kLeastPeriods, static_cast<int>(periods)) * endpoint_->PeriodFrames();
    const bool plays = !endpoint_->capture && !loopback;
    stream_ = std::make_shared<ClientStream>(endpoint_, format->nChannels, frames, plays,
                                             flags & AUDCLNT_STREAMFLAGS_EVENTCALLBACK);
    // Still under the endpoint's lock, so the machine cannot meet a half-made stream. The
    // destructor of ClientStream undoes this.
    endpoint_->AddStream(stream_.get(), plays);
    return S_OK;
  }

  HRESULT GetBufferSize(UINT32* frames) override {
    if (!frames) return E_POINTER;
    // stream_ may still be null here. The endpoint's failure is reported first, and the missing
    // stream only after it.
    const EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    *frames = static_cast<UINT32>(stream_->buffer_frames);
    return S_OK;
  }

  HRESULT GetStreamLatency(REFERENCE_TIME* latency) override {
    if (!latency) return E_POINTER;
    const EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    *latency = 0;
    return S_OK;
  }

  // When playing, the frames not yet played; when recording, those in whole packets.
  HRESULT GetCurrentPadding(UINT32* frames) override {
    if (!frames) return E_POINTER;
    const EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    *frames = static_cast<UINT32>(stream_->QueuedFrames());
    return S_OK;
  }

  HRESULT IsFormatSupported(AUDCLNT_SHAREMODE mode, const WAVEFORMATEX* format,
                            WAVEFORMATEX** closest) override {
    if (!format || !closest) return E_POINTER;
    *closest = nullptr;
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    // Past this line the answer is S_FALSE, which FAILED does not catch. The proposal uses the
    // endpoint's own rate and channels, and is made for a wrong share mode as well.
    if (IsSupported(mode, *format)) return S_OK;
    *closest = static_cast<WAVEFORMATEX*>(CoTaskMemAlloc(sizeof(WAVEFORMATEX)));
    **closest = Pcm16Format(endpoint_->rate, endpoint_->channels);
    return S_FALSE;
  }

  HRESULT GetDevicePeriod(REFERENCE_TIME* default_period, REFERENCE_TIME* minimum) override {
    const EndpointCall call(*endpoint_);
    if (default_period) *default_period = kSoundPeriod;
    if (minimum) *minimum = kSoundPeriod;
    return call.result;
  }

  HRESULT Start() override {
    // Not const, unlike in the other methods, because the lock may be released for a while below.
    EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    if (stream_->started) return AUDCLNT_E_NOT_STOPPED;
    if (stream_->needs_event && !stream_->event) return AUDCLNT_E_EVENTHANDLE_NOT_SET;
    if (const int delay_ms = endpoint_->faults.start_delay_ms) {
      // Sleeping with the lock held would block everyone else who needs it for the whole delay.
      call.lock.unlock();
      std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
      call.lock.lock();
    }
    stream_->started = true;
    return S_OK;
  }

  // Stops the stream even if the endpoint has failed, and reports that failure afterwards. The
  // queue and the position stay, so Start carries on from there; Stop on a stopped stream does no
  // harm.
  HRESULT Stop() override {
    const EndpointCall call(*endpoint_, stream_.get());
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    stream_->started = false;
    return call.result;
  }

  HRESULT Reset() override {
    const EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    if (stream_->started) return AUDCLNT_E_NOT_STOPPED;
    // Queue and packets are emptied together, since the packets describe the front of the queue.
    stream_->queue.Clear();
    stream_->packets.clear();
    stream_->position = 0;
    return S_OK;
  }

  HRESULT SetEventHandle(HANDLE event) override {
    if (!event) return E_INVALIDARG;
    const EndpointCall call(*endpoint_, stream_.get());
    if (FAILED(call.result)) return call.result;
    if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
    // Refused unless Initialize was given AUDCLNT_STREAMFLAGS_EVENTCALLBACK.
    if (!stream_->needs_event) return AUDCLNT_E_EVENTHANDLE_NOT_EXPECTED;
    stream_->event = event;
    return S_OK;
  }

  HRESULT GetService(const GUID& interface_id, void** service) override {
    if (!service) return E_POINTER;
    *service = nullptr;
    ComPointer<IUnknown> object;
    {
      const EndpointCall call(*endpoint_, stream_.get());
      if (FAILED(call.result)) return call.result;
      if (!stream_) return AUDCLNT_E_NOT_INITIALIZED;
      // The clock suits both directions. The other two depend on plays and not on the endpoint, so
      // a loopback stream gets the capture service although its endpoint plays.
      if (interface_id == IAudioClock::kId) {
        object = ComPointer<IUnknown>(new ClockService(stream_));
      } else if (interface_id == IAudioRenderClient::kId && stream_->plays) {
        object = ComPointer<IUnknown>(new RenderService(stream_));
      } else if (interface_id == IAudioCaptureClient::kId && !stream_->plays) {
        object = ComPointer<IUnknown>(new CaptureService(stream_));
      } else {
        return AUDCLNT_E_WRONG_ENDPOINT_TYPE;
      }
    }
    // Runs after the lock is released. The local reference falls away on return and leaves the
    // caller's.
    return object->QueryInterface(interface_id, service);
  }

 private:
  // No rate is converted.
  bool IsSupported(AUDCLNT_SHAREMODE mode, const WAVEFORMATEX& format) const {
    // The whole format is compared, so it must be 16-bit PCM at the endpoint's rate; an endpoint
    // at 48000 refuses 44100. One or two channels are both accepted, as ConvertChannels bridges a
    // difference.
    return mode == AUDCLNT_SHAREMODE_SHARED && (format.nChannels == 1 || format.nChannels == 2) &&
           format == Pcm16Format(endpoint_->rate, format.nChannels);
  }

  const std::shared_ptr<Endpoint> endpoint_;
  StreamPointer stream_;  // set once
};

}  // namespace

HRESULT CreateAudioClient(const std::shared_ptr<Endpoint>& endpoint, const GUID& interface_id,
                          void** object) {
  // Keeps the client alive through QueryInterface, which adds the caller's reference; if that
  // fails, the client is deleted here.
  const ComPointer<IAudioClient> client(new AudioClient(endpoint));
  return client->QueryInterface(interface_id, object);
}

}  // namespace OrvanRTC
