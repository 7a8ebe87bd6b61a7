// The smallest call: one engine talks to itself. The host's frame observer is microphone and ear,
// so no sound device is needed; every packet comes back as if user 2 had sent it.
//   loop_call SENTENCE.wav HEARD.wav [SECONDS]
#include <chat_engine/chat_engine.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "wav_file.h"

namespace {

// Owns a copy of the payload, so it can wait in the queue after the engine's call has returned.
struct Packet {
  std::vector<uint8_t> data;
  uint8_t payload_type;
  uint32_t timestamp;
  uint16_t sequence_number;
};

// The sentence goes in through OnRecordedFrame, comes out as packets in SendAudioPacket, returns
// through Loop and ends in OnUserFrame. lock_ guards packets_ and stop_ alone.
class LoopHost final : public OrvanRTC::HostAudioTransport,
                       public OrvanRTC::HostEventHandler,
                       public OrvanRTC::AudioFrameObserver {
 public:
  explicit LoopHost(Sound sentence) : sentence_(std::move(sentence)) {}

  // Sending only queues; another thread brings the packets back.
  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    std::lock_guard<std::mutex> guard(lock_);
    packets_.push_back({{data, data + length}, payload_type, timestamp, sequence_number});
    ready_.notify_one();
    ++packets_sent;
    return 0;
  }

  void Loop(OrvanRTC::AudioFacade* audio) {
    std::unique_lock<std::mutex> guard(lock_);
    while (!stop_) {
      // The time limit is what ends the wait after Stop, which wakes nobody: Loop sees stop_ at
      // most about 50 ms later. A wake-up without packets does no harm.
      ready_.wait_for(guard, std::chrono::milliseconds(50));
      while (!packets_.empty()) {
        const Packet packet = std::move(packets_.front());
        packets_.pop_front();
        // Unlocked during the engine's call, so that SendAudioPacket can go on queueing meanwhile
        // and the engine's sending never waits for its receiving.
        guard.unlock();
        audio->receivePacket(2, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
                             packet.payload_type, packet.timestamp, packet.sequence_number);
        guard.lock();
      }
    }
  }

  void Stop() {
    std::lock_guard<std::mutex> guard(lock_);
    stop_ = true;
  }

  bool OnRecordedFrame(OrvanRTC::AudioFrameInfo& frame) override {
    for (int32_t i = 0; i < frame.samples_per_channel; ++i) {
      // The position runs on from frame to frame and wraps at the end, so the sentence repeats
      // without a gap for as long as the call lasts.
      frame.samples[i] = sentence_.samples[position_++ % sentence_.samples.size()];
    }
    return true;
  }
  bool OnPlayoutFrame(OrvanRTC::AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t, OrvanRTC::AudioFrameInfo& frame) override {
    // Takes no lock: main reads heard only once the engine has been destroyed.
    heard.insert(heard.end(), frame.samples, frame.samples + frame.samples_per_channel);
    return true;
  }

  std::atomic<int> packets_sent{0};
  std::vector<int16_t> heard;

 private:
  const Sound sentence_;
  size_t position_ = 0;
  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<Packet> packets_;
  bool stop_ = false;
};

}  // namespace

int main(int argc, char** argv) {
  const Sound sentence = ReadWav(argc > 2 ? argv[1] : "");
  // Nothing here converts rates. The engine's settings, the codec and the file written at the end
  // all use 16000 Hz, so another rate would play at the wrong speed.
  if (sentence.rate != 16000) {
    fprintf(stderr, "loop_call SENTENCE.wav HEARD.wav [SECONDS]: a 16-bit file at 16000 Hz\n");
    return 2;
  }
  LoopHost host(sentence);
  OrvanRTC::ChatEngine* engine = createChatEngine(
      R"({"audioEngine":{"applicationMode":1,"codec":"L16","useAudioExternalDevice":true,
          "audioSampleRate":16000,"aecOn":false,"nsOn":false,"agcOn":false}})",
      nullptr);
  registerAudioFrameObserver(&host);
  OrvanRTC::AudioFacade* audio = engine->InitAudio(&host) == 0 ? engine->GetAudioFacade() : nullptr;
  // Codec 1 is L16 at 16 kHz.
  if (!audio || audio->setTransport(&host) != 0 || audio->setCodec(1) != 0 ||
      engine->StartCall() != 0) {
    fprintf(stderr, "loop_call: the call does not start\n");
    return 1;
  }
  std::thread loop([&] { host.Loop(audio); });
  std::this_thread::sleep_for(std::chrono::seconds(argc > 3 ? atoi(argv[3]) : 10));
  host.Stop();
  // The loop calls into audio, so it has to end before the engine does. Packets sent between here
  // and StopCall are still counted but not brought back.
  loop.join();
  engine->StopCall();
  registerAudioFrameObserver(nullptr);
  destroyChatEngine(engine);
  // One sample per 1/16000 s: 160000 samples are 10.0 seconds.
  printf("packets: %d\nseconds heard: %.1f\n", host.packets_sent.load(),
         static_cast<double>(host.heard.size()) / 16000);
  if (WriteWav(argv[2], {16000, host.heard})) return 0;
  fprintf(stderr, "loop_call: %s cannot be written\n", argv[2]);
  return 1;
}
