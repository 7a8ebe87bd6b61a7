// A host whose engine talks to itself: the frame observer is microphone and ear, and every packet
// comes back as if user 2 had sent it.
#ifndef TESTS_CALLS_LOOP_HOST_H_
#define TESTS_CALLS_LOOP_HOST_H_

#include <chat_engine/chat_engine.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "tools/recorded_speech.h"

namespace OrvanRTC {

// Holds its own copy of the bytes, so it does not depend on the engine's buffer. SendAudioPacket
// fills the fields by position, so their order matters.
struct SentPacket {
  std::vector<uint8_t> data;
  uint8_t payload_type;
  int32_t kind;
  uint32_t timestamp;
  uint16_t sequence_number;
};

// OnRecordedFrame puts a voice into the engine, SendAudioPacket receives the packets made from it,
// the loop thread hands them back to the same engine, and OnUserFrame collects what comes out.
// Packets and stop_ are under lock_, the sound under sound_lock_, so the two paths do not wait for
// each other.
class LoopHost final : public HostAudioTransport,
                       public HostEventHandler,
                       public AudioFrameObserver {
 public:
  enum class Voice { kSpeech, kNoise };  // noise is like itself in one place only
  explicit LoopHost(const char* profile, Voice voice = Voice::kSpeech)
      : engine(createChatEngine(profile, nullptr)), voice_(voice) {
    registerAudioFrameObserver(this);
  }
  ~LoopHost() {
    // The loop thread uses the engine, so it must have ended before the engine is destroyed.
    End();
    destroyChatEngine(engine);
  }

  // Starts the loop; packets for which `loses` answers true are not brought back.
  bool Begin(std::function<bool(const SentPacket&)> loses = {}) {
    // Set before the thread exists, so no lock is needed.
    loses_ = std::move(loses);
    AudioFacade* audio = engine->GetAudioFacade();
    // Any failure leaves loop_ unstarted, and Begin may be called again.
    if (!audio || audio->setTransport(this) != 0 || engine->StartCall() != 0) return false;
    loop_ = std::thread([this, audio] { Loop(audio); });
    return true;
  }

  // May run twice, by the test and by the destructor: the second time there is no thread to join.
  // stop_ stays true, so a host cannot loop again after it.
  void End() {
    {
      std::lock_guard<std::mutex> guard(lock_);
      stop_ = true;
    }
    // Joins without holding lock_, which Loop needs to see stop_ and leave.
    if (loop_.joinable()) loop_.join();
    engine->StopCall();
    registerAudioFrameObserver(nullptr);  // waits for a block that is still under way
  }

  std::vector<SentPacket> TakeSent() {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(sent_, {});
  }
  std::vector<int16_t> Said() {
    std::lock_guard<std::mutex> guard(sound_lock_);
    return said_;
  }
  std::vector<int16_t> Heard() {
    std::lock_guard<std::mutex> guard(sound_lock_);
    return heard_;
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t kind,
                          uint32_t timestamp, uint16_t sequence_number) override {
    std::lock_guard<std::mutex> guard(lock_);
    // Kept twice: in sent_ for the test and in queue_ for the loop. The packet is not handed back
    // here, inside the engine's own sending call.
    sent_.push_back({{data, data + length}, payload_type, kind, timestamp, sequence_number});
    queue_.push_back(sent_.back());
    ready_.notify_one();
    return 0;
  }

  bool OnRecordedFrame(AudioFrameInfo& frame) override {
    ++recorded_frames;
    frame_samples = frame.samples_per_channel;
    std::lock_guard<std::mutex> guard(sound_lock_);
    for (int32_t i = 0; i < frame.samples_per_channel; ++i) {
      // The number of samples said so far is the position in the speech, so it runs on across
      // frames and begins again at its end. For noise, the cast to int comes before the
      // subtraction: 0 to 7999 become -4000 to 3999, where unsigned values would wrap.
      frame.samples[i] = voice_ == Voice::kSpeech
                             ? speech_[said_.size() % speech_.size()]
                             : static_cast<int16_t>(static_cast<int>(random_() % 8000) - 4000);
      said_.push_back(frame.samples[i]);
    }
    return true;
  }
  bool OnPlayoutFrame(AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t uid, AudioFrameInfo& frame) override {
    last_uid = uid;
    ++heard_frames;
    std::lock_guard<std::mutex> guard(sound_lock_);
    heard_.insert(heard_.end(), frame.samples, frame.samples + frame.samples_per_channel);
    return true;
  }

  void OnError(int32_t code) override { last_error = code; }

  ChatEngine* const engine;
  std::atomic<int> recorded_frames{0}, frame_samples{0}, heard_frames{0};
  std::atomic<uint32_t> last_uid{0};
  std::atomic<int32_t> last_error{0};

 private:
  void Loop(AudioFacade* audio) {
    std::unique_lock<std::mutex> guard(lock_);
    while (!stop_) {
      // Has no condition, as the loops check for themselves. An early wake-up does no harm, and
      // End, which notifies nobody, is noticed within 20 ms.
      ready_.wait_for(guard, std::chrono::milliseconds(20));
      while (!queue_.empty()) {
        const SentPacket packet = std::move(queue_.front());
        queue_.pop_front();
        // Called with lock_ held, so the function must not call TakeSent or End.
        if (loses_ && loses_(packet)) continue;
        // Released during the call, or SendAudioPacket would have to wait until the engine had
        // taken this packet in.
        guard.unlock();
        audio->receivePacket(2, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
                             packet.payload_type, packet.timestamp, packet.sequence_number);
        guard.lock();
      }
    }
  }

  const Voice voice_;
  const std::vector<int16_t> speech_ = RecordedSpeech("en", 20);
  std::mutex sound_lock_;  // guards the next three
  std::vector<int16_t> said_, heard_;
  std::minstd_rand random_;
  std::function<bool(const SentPacket&)> loses_;
  std::thread loop_;
  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<SentPacket> queue_;
  std::vector<SentPacket> sent_;
  bool stop_ = false;
};

using Clock = std::chrono::steady_clock;

// Cuts off parts of a millisecond; the steady clock is not moved when the system time is set.
inline int64_t MsSince(Clock::time_point begin) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin).count();
}
inline void Sleep(int ms) { std::this_thread::sleep_for(std::chrono::milliseconds(ms)); }

}  // namespace OrvanRTC

#endif  // TESTS_CALLS_LOOP_HOST_H_
