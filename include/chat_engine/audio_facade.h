// Calls, codecs, devices and recordings of the audio side, and the interfaces that the host
// implements for it. Operations answer 0, or -1 on failure, unless said otherwise.
#ifndef CHAT_ENGINE_AUDIO_FACADE_H_
#define CHAT_ENGINE_AUDIO_FACADE_H_

#include <chat_engine/audio_events.h>

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Objects that the host registers are called on the engine's threads. Inside such a call the host
// may set parameters and queue packets; it may not start, stop or change devices there, and never
// destroy the engine. Replacing or clearing an object waits for a call in progress; afterwards the
// host may delete it.

class HostAudioTransport {
 public:
  // One packet for all remote users: some 60 bytes with SILKWB, up to 1287 with L16 and redundancy.
  // sequence_number goes back into receivePacket there. Capture waits for the answer, so only queue
  // the packet here. What other software needs to understand the data is in README.md. frame_kind:
  // 1 speech; in DTX mode 2 also 0 for a pause (without data) or a keep-alive.
  virtual int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type,
                                  int32_t frame_kind, uint32_t timestamp,
                                  uint16_t sequence_number) = 0;

 protected:
  ~HostAudioTransport() = default;
};

// What one remote user's audio went through in the last two seconds.
struct AudioReceiveStats {
  int16_t reserved;
  int16_t lost_frames;  // of 100; all of them while the user is muted
  int32_t largest_delay_ms;
  int32_t longest_loss_burst;
  int32_t first_sequence_number;
  int32_t last_sequence_number;
  int16_t lost_redundant_frames;
  int16_t frame_counts[6];  // 2000 ms; distinct, accepted, accepted late, decode calls, productive
};
static_assert(sizeof(AudioReceiveStats) == 36);

struct UserVolume {
  int32_t uid;     // 0 is the local user, -1 the microphone in a device test
  int32_t volume;  // 0 to 255
};

class HostStatsObserver {
 public:
  virtual int32_t Reserved() { return 0; }
  virtual int32_t OnReceiveStats(uint32_t /*uid*/, const AudioReceiveStats* /*stats*/) { return 0; }
  // Which of the last seconds, in steps of the recap interval, can be heard again; 1 for each.
  virtual int32_t OnRecapAvailability(const uint8_t* /*available*/, int32_t /*count*/) { return 0; }
  // After every 10 ms that were played of a user.
  virtual int32_t OnPlayout(uint32_t /*uid*/, int64_t /*time_ms*/, int32_t /*reserved*/) {
    return 0;
  }
  virtual int32_t OnVolumes(const UserVolume* /*volumes*/, int32_t /*count*/, int32_t /*total*/) {
    return 0;
  }

 protected:
  ~HostStatsObserver() = default;
};

// The codes are listed in audio_events.h; those of the video side, which all come through OnEvent,
// in video_events.h.
class HostEventHandler {
 public:
  virtual void OnDeviceEvent(int32_t /*code*/) {}
  virtual void OnError(int32_t /*code*/) {}
  virtual void OnWarning(int32_t /*code*/) {}
  virtual void OnEvent(int32_t /*code*/) {}  // category << 24 | number
  // kind: 1 microphone, 0 speaker. state: 1 active, 2 disabled, 4 not present, 8 unplugged. While a
  // chosen device is not there, the default one takes its place.
  virtual void OnAudioDeviceChanged(const char* /*device_id*/, int32_t /*kind*/,
                                    int32_t /*state*/) {}
  // kind is 3: a camera.
  virtual void OnDeviceStateChanged(const char* /*device_id*/, int32_t /*kind*/,
                                    int32_t /*state*/) {}

 protected:
  ~HostEventHandler() = default;
};

struct AudioFrameInfo {
  int32_t type;  // 0
  int32_t samples_per_channel;
  int32_t bytes_per_sample;  // 2
  int32_t channels;
  int32_t sample_rate_hz;
  int16_t* samples;  // interleaved; the observer may read and change them
};

// Sees every 10 ms block; one for the process (registerAudioFrameObserver). Engines that share a
// process are told apart by their threads.
class AudioFrameObserver {
 public:
  // What the microphone gave; false keeps it from being sent. With "useAudioExternalDevice" in the
  // profile it is silence, and a host with a sound device of its own writes the voice here. The
  // engine then removes neither echo nor noise; README.md has another way for such hosts.
  virtual bool OnRecordedFrame(AudioFrameInfo& frame) = 0;
  virtual bool OnPlayoutFrame(AudioFrameInfo& frame) = 0;  // the mix that goes to the speaker
  virtual bool OnUserFrame(uint32_t uid, AudioFrameInfo& frame) = 0;  // one user before mixing

 protected:
  ~AudioFrameObserver() = default;
};

// Device names and ids are UTF-8 in buffers of 128 bytes. An index of -1 is the default
// communication device, -2 the default device.
constexpr int kAudioDeviceNameSize = 128;

class AudioFacade {
 public:
  virtual ~AudioFacade() = default;
  virtual int32_t init() = 0;       // InitAudio of the engine has done it
  virtual int32_t terminate() = 0;  // the engine's Terminate does it
  virtual int32_t setTransport(HostAudioTransport* transport) = 0;
  virtual int32_t clearTransport() = 0;
  // 0: it was taken.
  virtual int32_t receivePacket(uint32_t uid, const uint8_t* data, uint32_t length,
                                uint8_t payload_type, uint32_t timestamp,
                                uint16_t sequence_number) = 0;
  virtual int32_t setStatsObserver(HostStatsObserver* observer) = 0;
  virtual int32_t clearStatsObserver() = 0;
  virtual int32_t setEventHandler(HostEventHandler* handler) = 0;
  virtual int32_t clearEventHandler() = 0;  // the video side keeps calling InitAudio's context
  virtual int32_t startCall() = 0;
  virtual int32_t stopCall() = 0;
  virtual bool isInCall() = 0;
  virtual bool isCallInterrupted() = 0;

  // Tests of the devices, only without a call.
  virtual int32_t startPlaybackDeviceTest(const char* file) = 0;
  virtual int32_t stopPlaybackDeviceTest() = 0;
  virtual int32_t startRecordingDeviceTest(int32_t interval_ms) = 0;
  virtual int32_t stopRecordingDeviceTest() = 0;

  // Takes the microphone's place, over and over, until null is given; loop_count has no effect.
  // Answers 1 when the file cannot be opened; the microphone itself is then heard.
  virtual int32_t startFileAsRecording(const char* file, int32_t loop_count) = 0;

  virtual int32_t getNumOfCodecs() = 0;
  virtual int32_t getCodecDescription(int32_t index, char* text, int32_t size) = 0;
  // Obeyed, as is the profile's "codec", with "applicationMode" 1; other modes choose themselves.
  virtual int32_t setCodec(int32_t index) = 0;
  // frames 1..15 in a packet; the next packet repeats `interleave` of them, 0..7 and fewer than it
  // has. A number outside its range leaves the present one.
  virtual int32_t setFrameNumAndInterleave(int32_t frames, int32_t interleave) = 0;
  virtual int32_t setREDStatus(bool enable) = 0;
  virtual int32_t setDTXMode(int32_t mode) = 0;  // 0..2
  // These four answer -1 without a call, but what they say is kept for the next one.
  virtual int32_t setEcMode(int32_t mode) = 0;  // 3 desktop canceller, 4 mobile control, 5 off
  // 0 headset, 1 earpiece, 2 headset without microphone, 3 speakerphone, 4 loudspeaker. Any other
  // number counts as the earpiece.
  virtual int32_t setAudioRouting(int32_t route) = 0;
  virtual int32_t setAGC(bool enable) = 0;
  virtual int32_t setNS(bool enable) = 0;
  virtual int32_t getJitterBufferMaxMetric() = 0;
  // What the processing hears and makes of it, as raw 16-bit samples: "far_in.pcm", "near_in.pcm"
  // and "near_out.pcm" in the current directory, whatever the file's name here.
  virtual int32_t startDebugRecording(const char* file) = 0;
  virtual int32_t stopDebugRecording() = 0;
  virtual int32_t startRecapPlaying() = 0;
  virtual int32_t setRecapInterval(int32_t interval_ms) = 0;
  virtual int32_t setJitterBufferMaximumPlayoutDelay(int32_t delay_ms) = 0;
  virtual int32_t setJitterBufferMinimumPlayoutDelay(int32_t delay_ms) = 0;
  // For a user who is heard, until nothing has come from him for 15 s; -1 for others.
  virtual int32_t setJitterBufferMaxPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t setJitterBufferMinPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) = 0;
  virtual int32_t setLoudspeakerStatus(bool enable) = 0;
  virtual int32_t getPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) = 0;  // always 1
  // OnVolumes comes at this interval, 0 for never; smoothing is 0 to 10.
  virtual int32_t setVolumeReportEnable(int32_t interval_ms, int32_t smoothing) = 0;
  // Both sides of the call, into a file that ends in ".aac"; not with the external device. Who is
  // muted is still in his own recording. While one is recorded, another start changes nothing and
  // answers 0.
  virtual int32_t startCallRecording(const char* file) = 0;
  virtual int32_t stopCallRecording() = 0;
  virtual int32_t startPlayoutIntro(const char* file, int32_t bit_rate) = 0;
  virtual int32_t stopPlayoutIntro() = 0;
  virtual int32_t setMuteStatus(bool mute) = 0;

  virtual int32_t setAudioDeviceLayer(int32_t layer) = 0;  // refused once InitAudio has been called
  virtual int32_t getNumOfRecordingDevices(int32_t* count) = 0;
  virtual int32_t getNumOfPlayoutDevices(int32_t* count) = 0;
  virtual int32_t getRecordingDeviceName(int32_t index, char* name, char* id) = 0;
  virtual int32_t getPlayoutDeviceName(int32_t index, char* name, char* id) = 0;
  virtual int32_t getRecordingDeviceStatus(bool* available) = 0;
  virtual int32_t getPlayoutDeviceStatus(bool* available) = 0;
  virtual int32_t setRecordingDevice(const char* id) = 0;
  virtual int32_t setRecordingDeviceByIndex(int32_t index) = 0;
  virtual int32_t setPlayoutDevice(const char* id) = 0;
  virtual int32_t setPlayoutDeviceByIndex(int32_t index) = 0;
  virtual int32_t getCurrentRecordingDevice(char* id) = 0;
  virtual int32_t getCurrentPlayoutDevice(char* id) = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_FACADE_H_
