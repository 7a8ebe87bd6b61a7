/*
 * Runs a call between engines in one process, in real time. Run feeds each caller's speech to its
 * simulated microphone and collects what its speaker plays. In between, an engine hands its
 * packets to SendAudioPacket, and Send drops them, delivers them on the same thread or queues them
 * for the carrier thread. Deliver then passes them to every other caller. One lock guards the
 * queue and the random numbers, another the list of those who can receive.
 */
#include "call_room.h"

#include <algorithm>
#include <cmath>

#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {

namespace {

// The room adds devices under these names and each caller selects its own by them, so both have to
// build them here: "microphone-1-16000".
std::string DeviceName(const char* kind, uint32_t uid, int rate) {
  return kind + std::to_string(uid) + "-" + std::to_string(rate);
}

}  // namespace

Caller::Caller(CallRoom* room, uint32_t caller_uid, const std::string& profile, int device_rate)
    : uid(caller_uid),
      microphone(DeviceName("microphone-", uid, device_rate)),
      speaker(DeviceName("speaker-", uid, device_rate)),
      rate(device_rate),
      engine(createChatEngine(profile.c_str(), nullptr)),
      room_(room) {
  if (engine->InitAudio(this) != 0) return;
  audio()->setTransport(this);
  audio()->setStatsObserver(this);
  audio()->setRecordingDevice(microphone.c_str());
  audio()->setPlayoutDevice(speaker.c_str());
}

Caller::~Caller() {
  engine->StopCall();
  destroyChatEngine(engine);
}

bool Caller::Start() { return engine->StartCall() == 0; }
void Caller::Stop() { engine->StopCall(); }

void Caller::Say(const std::string& language, double level_dbfs, double from_seconds,
                 double seconds) {
  const std::vector<int16_t> speech = RecordedSpeech(language, from_seconds + seconds);
  // Every 20 dB are a factor of 10: speech measured at -30 and wanted at -24 is multiplied by
  // 10^(6/20), about 2.
  const double gain =
      std::pow(10, (level_dbfs - SpeechLevel({rate, speech}, from_seconds, seconds)) / 20);
  const size_t from = static_cast<size_t>(from_seconds * rate);
  const size_t to = std::min(speech.size(), static_cast<size_t>((from_seconds + seconds) * rate));
  // Only ever grows. A gap before the new part is silence, and a part said earlier at the same
  // time is overwritten.
  said.resize(std::max(said.size(), to));
  for (size_t i = from; i < to; ++i) {
    said[i] = static_cast<int16_t>(std::clamp(gain * speech[i], -32768.0, 32767.0));
  }
}

int32_t Caller::SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                                uint32_t timestamp, uint16_t sequence_number) {
  if (length == 0) return 0;
  ++packets_sent;
  // The bytes are copied, as the packet may wait in the queue long after this call.
  room_->Send({uid, {data, data + length}, payload_type, timestamp, sequence_number});
  return 0;
}

CallRoom::CallRoom(const std::string& profile, const std::vector<int>& rates, RoomNetwork network,
                   std::function<void(const RoomPacket&)> on_packet)
    : network_(std::move(network)), on_packet_(std::move(on_packet)) {
  // Engines go over to the default devices when one is added, so all are there before the first.
  for (size_t i = 0; i < rates.size(); ++i) {
    const uint32_t uid = static_cast<uint32_t>(i + 1);
    const std::string microphone = DeviceName("microphone-", uid, rates[i]);
    const std::string speaker = DeviceName("speaker-", uid, rates[i]);
    SimAudio_Add(microphone.c_str(), microphone.c_str(), 1, rates[i], 1);  // may be there already
    SimAudio_Add(speaker.c_str(), speaker.c_str(), 0, rates[i], 1);
    SimAudio_SetEcho(microphone.c_str(), speaker.c_str(), 0, 0);
  }
  for (size_t i = 0; i < rates.size(); ++i) {
    const uint32_t uid = static_cast<uint32_t>(i + 1);
    callers.push_back(std::make_unique<Caller>(this, uid, profile, rates[i]));
    present_[uid] = callers.back()->audio();
  }
  // Without this thread, Send delivers by itself.
  if (network_.delay_ms > 0 || network_.jitter_ms > 0) {
    carrier_ = std::thread([this] { CarryPackets(); });
  }
}

CallRoom::~CallRoom() {
  {
    // Waits for deliveries in progress. With the list empty, no later packet can reach an engine
    // that is being deleted.
    std::lock_guard guard(present_lock_);
    present_.clear();
  }
  // The engines go before the carrier thread, as they may call Send until they are gone, and Send
  // looks at that thread.
  callers.clear();
  {
    std::lock_guard guard(lock_);
    // Set under the lock, so that the carrier cannot miss the wake-up between its test of stop_
    // and its wait. Packets still queued are dropped.
    stop_ = true;
  }
  changed_.notify_one();
  if (carrier_.joinable()) carrier_.join();
  SimAudio_Reset();  // the microphones would keep what was not recorded any more
}

void CallRoom::Run(double seconds) {
  std::vector<int16_t> samples(48000);
  const auto read = [&samples](const Caller& caller) {
    const int count = SimAudio_ReadSpeaker(caller.speaker.c_str(), samples.data(), 48000, 0);
    return static_cast<size_t>(std::max(0, count));
  };
  const auto now = Clock::now();
  const auto end =
      now + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
  // Later calls keep the first beginning, so time that passes between two calls counts as well and
  // is made up for in the next one.
  if (begin_.load() == Clock::time_point{}) begin_ = now;
  while (Clock::now() < end) {
    const double time = std::chrono::duration<double>(Clock::now() - begin_.load()).count();
    for (const auto& caller : callers) {
      // True only before a caller's first write, which makes spoken_ positive.
      if (caller->spoken_ == 0) {
        while (read(*caller) > 0) {  // from before the call
        }
      }
      // The microphone's queue stays 0.2 s ahead.
      const size_t due = static_cast<size_t>((time + 0.2) * caller->rate);
      // At 16000 Hz the first pass writes about 3200 samples, and each later one what the time
      // since then has used up, about 320 for 20 ms. Nothing is written when the queue is far
      // enough ahead.
      std::vector<int16_t> next(due > caller->spoken_ ? due - caller->spoken_ : 0);
      // Beyond the end of `said` the samples stay 0, so the microphone goes on with silence.
      for (size_t i = 0; i < next.size() && caller->spoken_ + i < caller->said.size(); ++i) {
        next[i] = caller->said[caller->spoken_ + i];
      }
      SimAudio_WriteMic(caller->microphone.c_str(), next.data(), static_cast<int>(next.size()));
      caller->spoken_ += next.size();
      const size_t count = read(*caller);
      caller->heard.insert(caller->heard.end(), samples.begin(),
                           samples.begin() + static_cast<ptrdiff_t>(count));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

CallRoom::Clock::time_point CallRoom::Arrival() {
  const auto now = Clock::now();
  // Send takes any arrival before its own reading of the clock as a loss, and a second is far
  // enough back for that.
  const auto lost = now - std::chrono::seconds(1);
  // The draw is below 100 and never below 0, so 0 percent loses nothing and 100 percent
  // everything.
  if (std::uniform_real_distribution<>(0, 100)(random_) < network_.loss_percent) return lost;
  auto arrival = now;
  for (const RoomNetwork::Outage& outage : network_.outages) {
    const auto from =
        begin_.load() + std::chrono::milliseconds(static_cast<int64_t>(outage.from_seconds * 1000));
    const auto to = from + std::chrono::milliseconds(outage.length_ms);
    if (now < from || now >= to) continue;
    if (outage.loses) return lost;
    // Delay and jitter still come on top: with an outage from 2 s that lasts 500 ms, a packet sent
    // at 2.1 s arrives at 2.5 s plus both.
    arrival = to;
  }
  // Drawn for each packet, so one may overtake another.
  const int jitter = std::uniform_int_distribution<>(0, network_.jitter_ms)(random_);
  return arrival + std::chrono::milliseconds(network_.delay_ms + jitter);
}

void CallRoom::Send(RoomPacket packet) {
  // Comes before the loss is decided, so lost packets are seen too, and outside the lock, so
  // several senders may be in here at once.
  if (on_packet_) on_packet_(packet);
  {
    std::lock_guard guard(lock_);
    // The order matters: `now` is read before Arrival reads the clock, so a packet without any
    // delay is not taken for a lost one.
    const auto now = Clock::now(), arrival = Arrival();
    if (arrival < now) return;
    if (carrier_.joinable()) {
      under_way_.emplace(arrival, std::move(packet));
      changed_.notify_one();
      return;
    }
  }
  Deliver(packet);
}

void CallRoom::Deliver(const RoomPacket& packet) {
  // Shared, so that several threads can deliver at once; only the destructor takes it exclusively.
  std::shared_lock guard(present_lock_);
  for (const auto& [uid, audio] : present_) {
    if (uid == packet.from) continue;
    audio->receivePacket(packet.from, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
                         packet.payload_type, packet.timestamp, packet.sequence_number);
  }
}

void CallRoom::CarryPackets() {
  std::unique_lock guard(lock_);
  while (!stop_) {
    if (under_way_.empty()) {
      changed_.wait(guard);
      continue;
    }
    // A copy, as the queue may change during the wait. After every wake-up the loop looks again,
    // because a new packet may be due earlier than this one.
    const auto due = under_way_.begin()->first;
    if (due > Clock::now()) {
      changed_.wait_until(guard, due);
      continue;
    }
    // Taken out of the queue before the lock is released, so that senders can add packets during
    // the delivery.
    const RoomPacket packet = std::move(under_way_.begin()->second);
    under_way_.erase(under_way_.begin());
    guard.unlock();
    Deliver(packet);
    guard.lock();
  }
}

}  // namespace OrvanRTC
