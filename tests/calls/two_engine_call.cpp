/*
 * Runs both sides of a call in forked children and brings their results back to the process that
 * asked. The constructor joins the children by a socket pair, gives each a pipe for its report,
 * and returns while they are still talking. In a child, one thread hands arriving packets to the
 * engine while the main loop feeds the microphone, empties the speaker and samples the figures.
 * The report goes through the pipe as the sound first and the figures second, and has to be read
 * in that order.
 */
#include "two_engine_call.h"

#include <chat_engine/chat_engine.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "platform/sim_audio.h"

namespace {

constexpr char kMicrophone[] = "test-microphone", kSpeaker[] = "test-speaker";
// 10 ms of sound: 16000 / 100 = 160 samples.
constexpr int kBlock = kCallRate / 100;

// Crosses the socket as raw memory, which works because both ends are forks of one program. A
// message has the full size of the struct, however short its payload.
struct Packet {
  uint32_t timestamp;
  uint16_t sequence_number;
  uint8_t payload_type;
  uint32_t length;
  uint8_t data[4000];
};

class Host final : public OrvanRTC::HostAudioTransport, public OrvanRTC::HostEventHandler {
 public:
  explicit Host(int socket) : socket_(socket) {}

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    Packet packet{timestamp, sequence_number, payload_type, length, {}};
    if (length > sizeof(packet.data)) return -1;
    std::copy_n(data, length, packet.data);
    // A full socket loses the packet instead of blocking the engine, and a peer that has gone
    // gives an error instead of a SIGPIPE.
    return send(socket_, &packet, sizeof(packet), MSG_DONTWAIT | MSG_NOSIGNAL) < 0 ? -1 : 0;
  }
  void ReceiveFor(OrvanRTC::AudioFacade* audio) {
    receiver_ = std::thread([this, audio] {
      Packet packet;
      // SOCK_SEQPACKET keeps message boundaries, so one recv takes one whole packet. The 0 after a
      // shutdown or the peer's exit ends the loop.
      while (!stop_ && recv(socket_, &packet, sizeof(packet), 0) == sizeof(packet)) {
        audio->receivePacket(1, packet.data, packet.length, packet.payload_type, packet.timestamp,
                             packet.sequence_number);
      }
    });
  }
  void Stop() {
    // The flag ends the loop even if packets are still queued, and the shutdown wakes a recv that
    // is waiting. The join needs a thread that ReceiveFor has started.
    stop_ = true;
    shutdown(socket_, SHUT_RD);
    receiver_.join();
  }

 private:
  const int socket_;
  std::atomic<bool> stop_ = false;
  std::thread receiver_;
};

void SetUpDevices() {
  SimAudio_Add(kMicrophone, "Microphone", 1, kCallRate, 1);
  SimAudio_Add(kSpeaker, "Speaker", 0, kCallRate, 1);
  for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
    SimAudio_SetDefault(1, role, kMicrophone);
    SimAudio_SetDefault(0, role, kSpeaker);
  }
}

// Speaks, listens and rebuilds the room until the time is over.
CallExperience TakePart(const CallSide& side, double seconds, OrvanRTC::ChatEngine* engine) {
  CallExperience experience;
  size_t spoken = 0, room = 0;
  int16_t samples[10 * kBlock];
  const auto begin = std::chrono::steady_clock::now();
  for (double now = 0; now < seconds;) {
    now = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    // Several rooms can fall due in one pass, and the last of them stays. They have to be sorted
    // by time, as one that isn't due yet holds back those behind it.
    for (; room < side.rooms.size() && side.rooms[room].from_seconds <= now; ++room) {
      SimAudio_SetEcho(kMicrophone, kSpeaker, side.rooms[room].echo_delay_ms,
                       side.rooms[room].echo_gain);
    }
    // The microphone's queue stays 0.2 s ahead.
    const size_t due = std::min(side.said.size(), static_cast<size_t>((now + 0.2) * kCallRate));
    // At second 1.5, 1.7 * 16000 = 27200 samples are due. What the device doesn't take is offered
    // again in the next pass.
    if (due > spoken) {
      const int taken =
          SimAudio_WriteMic(kMicrophone, &side.said[spoken], static_cast<int>(due - spoken));
      if (taken > 0) spoken += static_cast<size_t>(taken);
    }
    const int read = SimAudio_ReadSpeaker(kSpeaker, samples, 10 * kBlock, 20);
    if (read > 0) experience.heard.insert(experience.heard.end(), samples, samples + read);
    // The number of entries serves as the clock: the first is taken at second 1, the next at
    // second 2. A late pass adds one entry, and the following passes catch up.
    if (now >= static_cast<double>(experience.figures.size() + 1)) {
      OrvanRTC::ChatEngineStats stats;
      engine->GetStatistics(&stats);
      experience.figures.push_back({SimAudio_Volume(kSpeaker), SimAudio_Volume(kMicrophone),
                                    stats.echo_return_loss_db, stats.echo_delay_offset_ms});
    }
  }
  return experience;
}

CallExperience RunSide(const CallSide& side, double seconds, int socket) {
  SetUpDevices();
  Host host(socket);
  OrvanRTC::ChatEngine* engine = createChatEngine(side.profile.c_str(), nullptr);
  if (engine == nullptr || engine->InitAudio(&host) != 0) return {};
  OrvanRTC::AudioFacade* audio = engine->GetAudioFacade();
  audio->setTransport(&host);
  audio->setCodec(1);  // L16 at 16 kHz: the sound stays as it is
  if (engine->StartCall() != 0) return {};
  host.ReceiveFor(audio);
  CallExperience experience = TakePart(side, seconds, engine);
  // The receiving thread calls into the audio facade, so it has to end before the engine is
  // destroyed.
  host.Stop();
  engine->StopCall();
  destroyChatEngine(engine);
  return experience;
}

// Vectors as their length and their elements.
template <typename T>
void Tell(int pipe, const std::vector<T>& values) {
  const size_t count = values.size();
  if (write(pipe, &count, sizeof(count)) != sizeof(count)) return;
  const char* bytes = reinterpret_cast<const char*>(values.data());
  // A pipe may take only a part. Seven seconds of sound are 224000 bytes, more than a pipe usually
  // holds, so the child can wait here until the parent reads.
  for (size_t left = count * sizeof(T); left > 0;) {
    const ssize_t written = write(pipe, bytes, left);
    if (written <= 0) return;
    bytes += written;
    left -= static_cast<size_t>(written);
  }
}

template <typename T>
void Learn(int pipe, std::vector<T>* values) {
  size_t count = 0;
  // A child that ended without a report gives end of file here, and the vector stays empty.
  if (read(pipe, &count, sizeof(count)) != sizeof(count)) return;
  values->resize(count);
  char* bytes = reinterpret_cast<char*>(values->data());
  for (size_t left = count * sizeof(T); left > 0;) {
    const ssize_t got = read(pipe, bytes, left);
    if (got <= 0) return;
    bytes += got;
    left -= static_cast<size_t>(got);
  }
}

}  // namespace

TwoEngineCall::TwoEngineCall(const CallSide& a, const CallSide& b, double seconds) {
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0) return;
  const CallSide* sides[] = {&a, &b};
  for (int i = 0; i < 2; ++i) {
    int ends[2];
    if (pipe(ends) != 0) return;
    processes_[i] = fork();
    if (processes_[i] == 0) {
      // With the other end still open here, the exit of the other side would go unnoticed by recv.
      close(sockets[1 - i]);
      const CallExperience experience = RunSide(*sides[i], seconds, sockets[i]);
      Tell(ends[1], experience.heard);
      Tell(ends[1], experience.figures);
      // Leaves without the exit handlers and buffered output inherited from the test's process.
      _exit(0);
    }
    // Once the parent's copy is closed, the child's exit brings end of file to the reader.
    close(ends[1]);
    reports_[i] = ends[0];
  }
  close(sockets[0]);
  close(sockets[1]);
}

TwoEngineCall::~TwoEngineCall() {
  // Collects what the test hasn't asked for, so that no child is left behind. A side already
  // collected returns at once.
  a();
  b();
}

const CallExperience& TwoEngineCall::Finish(int side) {
  CallExperience* experience = &experiences_[side];
  // Negative means never started or already collected; the stored experience is returned either
  // way.
  if (reports_[side] < 0) return *experience;
  Learn(reports_[side], &experience->heard);
  Learn(reports_[side], &experience->figures);
  close(reports_[side]);
  reports_[side] = -1;
  // Waiting before reading could hang for good, with the child stuck in a write to a full pipe.
  waitpid(processes_[side], nullptr, 0);
  return *experience;
}
