// Two engines in the standard mode, each in a process of its own, over a network that delays every
// packet by another time, brings some of them twice and loses one.
#include <chat_engine/chat_engine.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <thread>

#include "common/byte_order.h"
#include "examples/simulated_network.h"

namespace OrvanRTC {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Plays a whole call on one machine. NumbersSeen forks two users, each with its own engine and a
// socket to the test's process, where ShuffleAndLoseOne carries the packets across late, doubled
// or not at all. The first user films pictures that bear their number, and the second reads the
// numbers back and reports them through a pipe. Closing the sockets ends the call: the users stop
// receiving, shut down their engines and exit, and the pipe runs dry.
constexpr int kPicturesPerSecond = 15;
constexpr int kMaxDelayMs = 100;
constexpr int kRepeatedPercent = 2;
constexpr int kKeyFrameInterval = 12;
constexpr int kMark = 8;  // pixels; a picture's number stands in the light of eight such squares

struct CallSettings {
  int codec;  // 0 VP8, 1 H.264
  int width, height;
};

// Only the low eight bits are drawn, so picture 256 looks like picture 0. The squares form two
// rows of four and fill 32x16 pixels, which is the smallest picture used below.
void DrawNumber(int number, int width, std::vector<uint8_t>* nv21) {
  for (int bit = 0; bit < 8; ++bit) {
    for (int row = 0; row < kMark; ++row) {
      uint8_t* const mark = nv21->data() + (bit / 4 * kMark + row) * width + bit % 4 * kMark;
      std::fill_n(mark, kMark, static_cast<uint8_t>(number >> bit & 1 ? 200 : 60));
    }
  }
}

uint8_t ReadNumber(const VideoFrameInfo& frame) {
  int number = 0;
  for (int bit = 0; bit < 8; ++bit) {
    const int row = bit / 4 * kMark + kMark / 2, column = bit % 4 * kMark + kMark / 2;
    number |= (frame.y[row * frame.y_stride + column] > 130) << bit;
  }
  return static_cast<uint8_t>(number);
}

// One user's engine: films or watches until the network closes.
class User final : public HostVideoTransport, public HostEventHandler, public VideoFrameObserver {
 public:
  User(const CallSettings& settings, uint32_t uid, int socket)
      : settings_(settings), uid_(uid), network_(socket) {}

  // Answers the numbers of the pictures that were seen.
  std::vector<uint8_t> TakePart(bool films) {
    const std::string profile = R"({"audioEngine": {"standardVP8": true, "videoCodecIndex": )" +
                                std::to_string(settings_.codec) + "}}";
    ChatEngine* const engine = createChatEngine(profile.c_str(), nullptr);
    if (engine->InitAudio(this) != 0 || engine->EnableVideo() != 0) return {};
    video_ = engine->GetVideoEngine();
    video_->setCodecResolution(settings_.width, settings_.height);
    video_->setHostVideoTransport(this);
    registerVideoFrameObserver(this);
    ExternalVideoSource camera{};
    if (films) registerVideoSource(&camera);
    // Filming needs a thread of its own because this one is busy receiving. For the user who only
    // watches, it ends at once.
    std::thread filming([&] {
      if (films) Film(camera);
    });
    NetworkPacket packet;
    while (network_.Receive(&packet)) {
      if (packet.kind == PacketKind::kMessage) {
        video_->receiveNetMessage(packet.from, packet.data, packet.length);
      } else {
        packet.video.data = packet.data;
        video_->receiveNetPacket(packet.from, &packet.video);
      }
    }
    stop_ = true;  // there is no network any more
    // Film pushes into the camera, so it must have ended before the source is taken away. seen_
    // has no lock and is read only after the observer and the engine are gone.
    filming.join();
    registerVideoSource(nullptr);
    registerVideoFrameObserver(nullptr);
    destroyChatEngine(engine);
    return seen_;
  }

  int32_t SendVideoPacket(const VideoPacketInfo* info) override {
    NetworkPacket packet;
    packet.video = *info;
    return Send(&packet, info->data, info->length) ? 0 : -1;
  }
  int32_t SendVideoMessage(uint32_t, const uint8_t* data, uint32_t length) override {
    NetworkPacket packet;
    packet.kind = PacketKind::kMessage;
    // Answers the length taken, or 0 on failure, unlike SendVideoPacket, which answers 0 or -1.
    return Send(&packet, data, length) ? static_cast<int32_t>(length) : 0;
  }
  bool OnRenderVideoFrame(uint32_t, VideoFrameInfo* frame) override {
    seen_.push_back(ReadNumber(*frame));  // one user, so one thread
    return true;
  }

 private:
  bool Send(NetworkPacket* packet, const uint8_t* data, uint32_t length) {
    if (length > sizeof(packet->data)) return false;
    packet->from = uid_;
    packet->length = length;
    memcpy(packet->data, data, length);
    return network_.SendWaiting(*packet);
  }

  void Film(const ExternalVideoSource& camera) {
    // Three bytes for two pixels, as in NV21, so 32x16 needs 768. The value 128 gives a plain
    // grey, as it is neutral for chroma.
    std::vector<uint8_t> picture(static_cast<size_t>(settings_.width * settings_.height * 3 / 2),
                                 128);
    const auto begin = steady_clock::now();
    const auto begin_ms = std::chrono::duration_cast<milliseconds>(begin.time_since_epoch());
    for (int i = 0; !stop_; ++i) {
      // Reckoned from the start rather than added up, so neither rounding nor a late wake-up
      // shifts later pictures: number 1 is due at 66 ms and number 15 at 1000 ms.
      const milliseconds time(1000 * i / kPicturesPerSecond);
      std::this_thread::sleep_until(begin + time);
      DrawNumber(i, settings_.width, &picture);
      camera.push(camera.context, picture.data(), settings_.width, settings_.height, 0,
                  (begin_ms + time).count());
    }
  }

  const CallSettings settings_;
  const uint32_t uid_;
  const NetworkSocket network_;
  VideoEngine* video_ = nullptr;
  std::atomic<bool> stop_ = false;
  std::vector<uint8_t> seen_;
};

// Counts pictures, and how often some never left: an encoder keeps to its frame rate when the
// camera does not.
class SentPictures {
 public:
  void Note(const NetworkPacket& packet) {
    BigEndianReader reader(std::span(packet.data, packet.length));
    // An RTP header has its timestamp in bytes 4 to 7, and the packets of one picture share it.
    reader.Skip(4);
    const uint32_t timestamp = reader.Read32();
    if (timestamp != previous_) ++pictures_;
    // At 90 kHz and 15 pictures a second the usual step is 6000 and the limit 9000, so one picture
    // left out, a step of 12000, counts as a gap. The unsigned difference stays right when the
    // timestamp wraps.
    if (previous_ && timestamp - *previous_ > 90000 * 3 / 2 / kPicturesPerSecond) ++gaps_;
    previous_ = timestamp;
  }
  size_t pictures() const { return pictures_; }
  int gaps() const { return gaps_; }

 private:
  std::optional<uint32_t> previous_;
  size_t pictures_ = 0;
  int gaps_ = 0;
};

// Carries packets between the two for some seconds and loses one of the first user's after that
// time, then goes on for three seconds more.
SentPictures ShuffleAndLoseOne(const int (&sockets)[2], double seconds) {
  struct Delivery {
    int socket;
    NetworkPacket packet;
    ssize_t size;
  };
  // Sorted by the time of arrival, which is what puts the packets out of order; several may share
  // one time.
  std::multimap<steady_clock::time_point, Delivery> on_the_way;
  // A fixed seed gives the same row of random numbers in each run, though the packets they fall on
  // depend on timing.
  std::mt19937 random(1);
  const auto begin = steady_clock::now();
  const auto loss = begin + milliseconds(static_cast<int>(1000 * seconds));
  bool lost = false;
  SentPictures sent;
  while (steady_clock::now() < loss + milliseconds(3000)) {
    pollfd ready[] = {{sockets[0], POLLIN, 0}, {sockets[1], POLLIN, 0}};
    // Waits 1 ms at most, so packets that are due leave even when nothing new comes in.
    poll(ready, 2, 1);
    const auto now = steady_clock::now();
    for (int from = 0; from < 2; ++from) {
      Delivery delivery{sockets[1 - from], {}, 0};
      while ((delivery.size = recv(sockets[from], &delivery.packet, sizeof(delivery.packet),
                                   MSG_DONTWAIT)) > 0) {
        if (from == 0 && delivery.packet.kind != PacketKind::kMessage) {
          // Noted before the loss is decided, so the lost packet still counts as sent.
          sent.Note(delivery.packet);
          // The exchange is reached only after the time of the loss and answers false just once,
          // so exactly one video packet is dropped and messages are spared.
          if (now > loss && !std::exchange(lost, true)) continue;
        }
        const int copies = random() % 100 < kRepeatedPercent ? 2 : 1;
        for (int i = 0; i < copies; ++i) {
          // Each copy draws its own delay of 0 to 100 ms, so the two usually arrive apart.
          on_the_way.emplace(now + milliseconds(random() % (kMaxDelayMs + 1)), delivery);
        }
      }
    }
    while (!on_the_way.empty() && on_the_way.begin()->first <= now) {
      const Delivery& delivery = on_the_way.begin()->second;
      // Without MSG_NOSIGNAL a user who has already gone would end the test's process with
      // SIGPIPE.
      send(delivery.socket, &delivery.packet, static_cast<size_t>(delivery.size), MSG_NOSIGNAL);
      on_the_way.erase(on_the_way.begin());
    }
  }
  return sent;
}

// Forks first: no engine ever runs in the test's own process.
std::vector<uint8_t> NumbersSeen(const CallSettings& settings, double seconds, SentPictures* sent) {
  int network[2], report[2];
  pid_t processes[2];
  if (pipe(report) != 0) return {};
  for (int user = 0; user < 2; ++user) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) != 0) return {};
    network[user] = ends[0];
    processes[user] = fork();
    if (processes[user] == 0) {
      // The child inherits the test's ends of the sockets made so far. Were they left open here,
      // closing them in the test would not end the connection, and Receive would wait for ever.
      for (int i = 0; i <= user; ++i) close(network[i]);
      const std::vector<uint8_t> seen =
          User(settings, static_cast<uint32_t>(user + 1), ends[1]).TakePart(user == 0);
      if (user == 1 && write(report[1], seen.data(), seen.size()) < 0) _exit(1);
      // Leaves without the exit handlers and destructors of the test program, of which the child
      // is a copy.
      _exit(0);
    }
    close(ends[1]);
  }
  // Reading ends only when no process holds the writing end, so the test has to give up its own.
  close(report[1]);
  *sent = ShuffleAndLoseOne(network, seconds);
  for (const int end : network) close(end);
  // Room for 65536 numbers, over an hour of pictures at 15 a second.
  std::vector<uint8_t> seen(1 << 16);
  ssize_t size = 0, got;
  // Read to the end before waiting for the children, since a child stuck on a full pipe could not
  // exit.
  while ((got = read(report[0], seen.data() + size, seen.size() - static_cast<size_t>(size))) > 0) {
    size += got;
  }
  close(report[0]);
  for (const pid_t process : processes) {
    int status = -1;
    waitpid(process, &status, 0);
    // 0 means a normal exit with code 0; a child killed by a signal gives another value.
    EXPECT_EQ(status, 0);
  }
  seen.resize(static_cast<size_t>(size));
  return seen;
}

class ShuffledCall : public ::testing::TestWithParam<CallSettings> {};

TEST_P(ShuffledCall, ShowsEveryPictureOnceAndInOrder) {
  const char* const wanted_seconds = getenv("CALL_SECONDS");
  const double seconds = wanted_seconds ? atof(wanted_seconds) : 6;
  SentPictures sent;
  const std::vector<uint8_t> seen = NumbersSeen(GetParam(), seconds, &sent);
  // Up to two key frames were waited for, and the last half second is still on its way.
  ASSERT_GT(sent.pictures(), static_cast<size_t>(seconds * kPicturesPerSecond / 2));
  // Allows 24 pictures for the key frames and 7 for the half second. Of the 135 filmed in a
  // default call of 6 and 3 seconds, at least 105 must be seen.
  ASSERT_GT(seen.size() + 2 * kKeyFrameInterval + kPicturesPerSecond / 2, sent.pictures());
  // The first key frame may have been overtaken.
  std::string gaps;
  for (size_t i = kKeyFrameInterval; i < seen.size(); ++i) {
    // Reckoned modulo 256, so 0 after 255 is no gap, and 10 after 7 means two are missing. A
    // picture shown twice gives 255, and one out of order a similarly large number, which breaks
    // the limit below.
    const auto missing = static_cast<uint8_t>(seen[i] - seen[i - 1] - 1);
    if (missing == 0) continue;
    gaps += std::to_string(seen[i - 1]) + " to " + std::to_string(seen[i]) + ", ";
    EXPECT_LE(missing, kKeyFrameInterval) << "after picture " << i;
  }
  // A busy machine brings a few too late, which are passed over.
  constexpr int kLate = 3;
  // Each gap adds one comma. Allowed are the gaps the sender made itself, one for the lost packet
  // and three for late pictures.
  EXPECT_LE(std::count(gaps.begin(), gaps.end(), ','), sent.gaps() + 1 + kLate)
      << gaps << "though only one packet was lost";
}

INSTANTIATE_TEST_SUITE_P(Codecs, ShuffledCall,
                         ::testing::Values(CallSettings{0, 32, 16}, CallSettings{0, 176, 144},
                                           CallSettings{1, 32, 16}, CallSettings{1, 176, 144}),
                         [](const auto& call) {
                           // The width is in the name because each codec runs at two sizes and
                           // test names must differ, as in VP8_32 and VP8_176.
                           return std::string(call.param.codec == 0 ? "VP8_" : "H264_") +
                                  std::to_string(call.param.width);
                         });

}  // namespace
}  // namespace OrvanRTC
