// The inside of the simulated sound machine: endpoints, the streams on them, and the clock that
// moves sound between them every 10 ms.
#ifndef PLATFORM_SOUND_MACHINE_H_
#define PLATFORM_SOUND_MACHINE_H_

#include <climits>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/sample_queue.h"
#include "platform/core_audio.h"
#include "platform/system_state.h"

namespace OrvanRTC {

constexpr REFERENCE_TIME kSoundPeriod = 100000;  // 10 ms
constexpr float kLeastDb = -64;
constexpr float kGreatestDb = 0;
constexpr float kMicrophoneBoostDb = 20;

// What a microphone heard in one period; a speaker's listeners get what it played.
struct SoundBlock {
  const int16_t* samples;       // in the endpoint's channels
  const int16_t* without_echo;  // the same without the sound of the speakers
  int frames;
  int channels;
  int64_t start;  // time of the first sample, 100 ns
};

// One open stream of an endpoint. Everything in it is guarded by the machine's lock.
class SoundStream {
 public:
  virtual ~SoundStream() = default;

  // The next frames for the speaker, in the endpoint's channels; answers how many there were.
  virtual int Play(int16_t*, int) { return 0; }
  virtual void Record(const SoundBlock&) {}
  // The event to set at the end of this period, or null.
  virtual HANDLE ReadyEvent() { return nullptr; }

  bool started = false;
  bool lost = false;  // the endpoint went away; this stream does not come back
};

// Faults that a test has set.
struct EndpointFaults {
  int calls_until_failure = 0;
  bool no_events = false;
  int packet_frames = 0;
  int position_bits = 32;
  int start_delay_ms = 0;
  int clock_ppm = 0;
  bool no_volume = false;
  bool flat_volume = false;
};

// Guarded by the machine's lock but for the constants.
class Endpoint {
 public:
  Endpoint(const char* id, const char* name, bool capture, int rate, int channels);

  const std::string id;
  const std::u16string wide_id;
  const std::u16string name;  // empty: it has none
  const bool capture;
  const int rate;
  const int channels;

  // Opens every Windows-named call on the endpoint: S_OK, or what the call answers instead.
  HRESULT BeginCall(const SoundStream* stream);

  float LeastDb() const { return faults.flat_volume ? kGreatestDb : kLeastDb; }
  void SetDb(float db);
  // Linear in dB, as every scale of the system is. 0 to 1.
  float Level() const { return (db - kLeastDb) / (kGreatestDb - kLeastDb); }
  void SetLevel(float level) { SetDb(kLeastDb + level * (kGreatestDb - kLeastDb)); }

  int PeriodFrames() const { return rate / 100; }
  int PacketFrames() const { return faults.packet_frames ? faults.packet_frames : PeriodFrames(); }

  void AddStream(SoundStream* stream, bool plays);
  void RemoveStream(SoundStream* stream);
  bool HasStreams() const { return !players_.empty() || !listeners_.empty(); }
  void SetState(int new_state);

  void PlayPeriod(int64_t now);
  void RecordPeriod(int64_t now);
  void CollectEvents(std::vector<HANDLE>& events) const;

  // Speakers.
  int FramesToRead() const;
  int Read(int16_t* frames, int count);
  bool Await(int frames);  // false: not so many yet; the machine tells when they are there
  bool HasAwaited();       // once for each wait

  int state = DEVICE_STATE_ACTIVE;
  float db = kGreatestDb;
  bool mute = false;
  bool boost = false;
  DWORD wave_volume = 0xFFFFFFFF;  // of wave streams: left in the low word, right in the high one
  int gaps = 0;
  EndpointFaults faults;

  // Microphones.
  SampleQueue spoken;
  std::shared_ptr<Endpoint> echo_speaker;
  int echo_delay = 0;  // frames
  float echo_gain = 0;

 private:
  int AdvanceClock();
  float Gain() const;
  void ApplyGain(std::vector<int16_t>& samples) const;
  void AddEcho();
  float Heard(double position, int channel, int channels_wanted) const;
  float HeardFrame(int64_t frame, int channel, int channels_wanted) const;
  void GiveToListeners(const SoundBlock& block);

  std::vector<SoundStream*> players_;
  std::vector<SoundStream*> listeners_;

  // The endpoint's own clock, in frames: now, and where the last two periods began.
  double clock_ = 0;
  double period_start_ = 0;
  double last_period_start_ = 0;

  std::vector<int16_t> block_;
  std::vector<int16_t> without_echo_;
  std::vector<int32_t> mix_;

  // A speaker's last 10 s, by frame number modulo its length; untouched until somebody plays.
  const size_t played_size_;
  const std::unique_ptr<int16_t[], decltype(&std::free)> played_;
  bool was_played_ = false;
  int64_t played_end_ = 0;  // frames since the endpoint was added
  int64_t read_ = 0;
  int awaited_ = INT_MAX;
};

class SoundMachine {
 public:
  // The first call starts the machine. It lives as long as the process.
  static SoundMachine& Get();

  // The following need the lock.
  std::shared_ptr<Endpoint> Find(const char* id) const;
  std::shared_ptr<Endpoint> Default(bool capture, int role) const;
  std::vector<std::shared_ptr<Endpoint>> Active(bool capture) const;
  void Reset();

  // Takes the stream off its endpoint. When this returns its event is not used any more.
  void Close(Endpoint& endpoint, SoundStream* stream);

  std::mutex lock;
  std::condition_variable heard;                     // a speaker has what somebody awaits
  std::vector<std::shared_ptr<Endpoint>> endpoints;  // in the order of adding
  std::shared_ptr<Endpoint> chosen[2][3];            // by capture and role

 private:
  SoundMachine();
  void RunClock();
  void Tick(int64_t now);

  AvTask* clock_task_ = nullptr;
  std::mutex signalling_;  // held while events are set, with the lock already free
  std::vector<HANDLE> events_;
};

// Holds the machine's lock during a Windows-named call on an endpoint.
struct EndpointCall {
  explicit EndpointCall(Endpoint& endpoint, const SoundStream* stream = nullptr)
      : lock(SoundMachine::Get().lock), result(endpoint.BeginCall(stream)) {}
  std::unique_lock<std::mutex> lock;
  const HRESULT result;
};

// One channel is doubled, two are averaged.
void ConvertChannels(const int16_t* from, int from_channels, int16_t* to, int to_channels,
                     int frames);

int64_t MonotonicTime();  // 100 ns

}  // namespace OrvanRTC

#endif  // PLATFORM_SOUND_MACHINE_H_
