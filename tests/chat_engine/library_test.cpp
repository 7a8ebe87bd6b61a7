// The library as a host meets it: loaded at run time, known by its public headers alone.
#include <chat_engine/chat_engine.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <regex>
#include <string>
#include <thread>
#include <vector>

namespace OrvanRTC {
namespace {

namespace fs = std::filesystem;

template <typename Function>
Function* Find(const char* name) {
  static void* library = dlopen(CHAT_ENGINE_LIBRARY, RTLD_NOW);
  if (!library) ADD_FAILURE() << dlerror();
  return reinterpret_cast<Function*>(dlsym(library, name));
}

ptrdiff_t CountThreads() {
  return std::distance(fs::directory_iterator("/proc/self/task"), fs::directory_iterator());
}

struct Receiver : HostTraceReceiver {
  std::mutex lock;
  std::vector<std::string> lines;
  void Print(int32_t, const char* text, int32_t) override {
    std::lock_guard<std::mutex> guard(lock);
    lines.emplace_back(text);
  }
  size_t Count(const std::string& part) {
    std::lock_guard<std::mutex> guard(lock);
    return static_cast<size_t>(std::count_if(
        lines.begin(), lines.end(),
        [&](const std::string& line) { return line.find(part) != std::string::npos; }));
  }
};

TEST(Library, StartsNoThreadAndNamesItself) {
  auto* version = Find<const char*()>("getChatEngineVersion");
  EXPECT_EQ(CountThreads(), 1);
  EXPECT_STREQ(version(), "2.4.20");
  int32_t build = 0;
  auto* version_ex = Find<const char*(int32_t*)>("getChatEngineVersionEx");
  EXPECT_STREQ(version_ex(&build), "2.4.20");
  EXPECT_STREQ(version_ex(nullptr), "2.4.20");
  EXPECT_EQ(build, 120);
  EXPECT_STREQ(Find<const char*()>("getChatEngineSourceVersion")(), "Unknown");
}

TEST(Library, TracesWithoutAnEngine) {
  auto* create_service = Find<TraceService*()>("createTraceService");
  auto* create = Find<ChatEngine*(const char*, void*)>("createChatEngine");
  auto* destroy = Find<void(ChatEngine*)>("destroyChatEngine");
  Receiver first, second;
  TraceService* service = create_service();
  EXPECT_EQ(service->StopTrace(), -1) << "not started";
  EXPECT_TRUE(service->StartTrace(&first, 0xFFFF));
  EXPECT_TRUE(service->StartTrace(&first, 0xFFFF));
  service->AddTraceText(1, 1, 0, "before %d engines");
  ChatEngine* engine = create("{}", nullptr);
  destroy(engine);
  destroy(nullptr);
  service->AddTraceText(1, 1, 0, "after all engines");
  service->Flush();
  EXPECT_EQ(first.Count("before %d engines"), 1u);
  EXPECT_EQ(first.Count("after all engines"), 1u);

  // A service that was replaced must not silence the one after it.
  TraceService* other = create_service();
  EXPECT_TRUE(other->StartTrace(&second, 0xFFFF));
  service->Release();
  other->AddTraceText(1, 1, 0, "still there");
  other->Flush();
  EXPECT_EQ(second.Count("still there"), 1u);
  EXPECT_EQ(first.Count("still there"), 0u);
  EXPECT_FALSE(other->StartTraceToFile("/no/such/folder/x.log", 0, 0xFFFF));
  EXPECT_EQ(other->StopTrace(), 0);
  EXPECT_EQ(other->StopTrace(), -1);
  other->Release();
}

// Whoever listens hears it, also when the trace starts after the engine.
TEST(Library, TracesAProfileWithoutSettings) {
  const struct {
    const char *profile, *fault;
  } kCases[] = {{R"({"audioEngine": {"codec": "L16",}})", "the profile does not parse"},
                {"", "the profile does not parse"},
                {R"({"codec": "L16"})", "the profile has no \"audioEngine\""},
                {R"({"audioEngine": {}})", nullptr},
                {nullptr, nullptr}};
  for (const auto& c : kCases) {
    for (const bool trace_first : {true, false}) {
      SCOPED_TRACE(testing::Message() << (c.profile ? c.profile : "none") << " " << trace_first);
      Receiver receiver;
      TraceService* service = Find<TraceService*()>("createTraceService")();
      if (trace_first) service->StartTrace(&receiver, 4);
      ChatEngine* engine =
          Find<ChatEngine*(const char*, void*)>("createChatEngine")(c.profile, nullptr);
      EXPECT_EQ(engine->InitAudio(nullptr), 0);
      if (!trace_first) service->StartTrace(&receiver, 4);
      service->Flush();
      EXPECT_EQ(receiver.Count("the profile "), c.fault ? 1u : 0u);
      if (c.fault) {
        EXPECT_EQ(receiver.Count(c.fault), 1u);
        engine->setObjectParameter("che.profile", c.profile);
        service->Flush();
        EXPECT_EQ(receiver.Count(c.fault), 2u) << "when it takes the place of another";
      }
      service->Release();
      Find<void(ChatEngine*)>("destroyChatEngine")(engine);
    }
  }
}

// The answer alone, -22 or -1 and sometimes 0, helps nobody.
TEST(Library, TracesWhatAHostDoesWrong) {
  Receiver receiver;
  TraceService* service = Find<TraceService*()>("createTraceService")();
  service->StartTrace(&receiver, 4);
  ChatEngine* engine = Find<ChatEngine*(const char*, void*)>("createChatEngine")("{}", nullptr);
  ParameterResult* result = nullptr;
  const auto expect_line = [&](int32_t, const std::string& line) {
    // The encoder tells of films on its own thread.
    for (int i = 0; i < 100 && receiver.Count(line) == 0; ++i) {
      service->Flush();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(receiver.Count(line), 1u) << line;
  };
  const std::string not_ready = ": audio engine not ready";
  expect_line(engine->StartCall(), "StartCall()" + not_ready);
  expect_line(engine->EnableVideo(), "EnableVideo()" + not_ready);
  expect_line(engine->setParameters(R"({"audioEngine":{}})"), "setParameters()" + not_ready);
  expect_line(engine->setBoolParameter("che.audio.mute_me", true), "mute_me')" + not_ready);
  expect_line(engine->setObjectParameter("che.audio.start_file_as_playout", R"({"filePath":"f"})"),
              "start_file_as_playout')" + not_ready);
  expect_line(engine->setIntParameter("che.universal.specific.mode", 2), "mode')" + not_ready);
  expect_line(engine->getParameter("che.audio.enum_recording", nullptr, &result),
              "enum_recording')" + not_ready);

  EXPECT_EQ(engine->InitAudio(nullptr), 0);
  const std::string no_key = "('che.nothing'): takes no such key";
  expect_line(engine->setBoolParameter("che.nothing", true), "setBoolParameter" + no_key);
  expect_line(engine->setIntParameter("che.nothing", 1), "setIntParameter" + no_key);
  expect_line(engine->setInt64Parameter("che.nothing", 1), "setInt64Parameter" + no_key);
  expect_line(engine->setStringParameter("che.nothing", ""), "setStringParameter" + no_key);
  expect_line(engine->setObjectParameter("che.nothing", "{}"), "setObjectParameter" + no_key);
  expect_line(engine->getParameter("che.nothing", "", &result), "getParameter" + no_key);
  const std::string bad_value = "'): the key doesn't take this value";
  expect_line(engine->setIntParameter("che.audio.output.volume", -1), "output.volume" + bad_value);
  expect_line(engine->setObjectParameter("che.audio.volume_indication", "{broken"),
              "volume_indication" + bad_value);
  expect_line(engine->getParameter("che.audio.get_recording_device_name", "7", &result),
              "the argument '7' is no [place]");
  expect_line(engine->setStringParameter("che.audio.start_playout_intro", "/no/intro"),
              "Error opening input file: /no/intro");
  expect_line(engine->setStringParameter("che.audio.start_record_intro", "/no/intro"),
              "Error opening output file: /no/intro");

  EXPECT_EQ(engine->StartCall(), 0);
  expect_line(engine->StartCall(), "startCall: in a call already");
  expect_line(engine->setIntParameter("che.audio.test.start_recording_device", 200),
              "no device test during a call");
  EXPECT_EQ(engine->EnableVideo(), 0);
  expect_line(engine->EnableVideo(), "EnableVideo(): only once");
  expect_line(engine->setObjectParameter("che.video.local.resolution", R"({"width":640})"),
              "local.resolution" + bad_value);
  expect_line(engine->setStringParameter("che.video.start_video_file", "/no/film_640x360.yuv"),
              "no video from file /no/film_640x360.yuv with H.264");
  expect_line(engine->GetVideoEngine()->setCodec(0, 640, 360),
              "no video in file /no/film_640x360.yuv");
  service->Release();
  Find<void(ChatEngine*)>("destroyChatEngine")(engine);
}

TEST(Library, StartsVideoOnceAndKeepsItWithoutAudio) {
  ChatEngine* engine = Find<ChatEngine*(const char*, void*)>("createChatEngine")("{}", nullptr);
  EXPECT_EQ(engine->EnableVideo(), -1) << "audio comes first, and this was no attempt";
  EXPECT_EQ(engine->setBoolParameter("che.video.local.send", true), -19);
  EXPECT_EQ(engine->InitAudio(nullptr), 0);
  AudioFacade* facade = engine->GetAudioFacade();
  EXPECT_EQ(engine->EnableVideo(), 0);
  EXPECT_EQ(engine->EnableVideo(), -1);
  EXPECT_EQ(engine->GetAudioFacade(), facade);
  EXPECT_EQ(engine->setBoolParameter("che.video.local.send", true), 0);
  ParameterResult* counters = nullptr;
  EXPECT_EQ(engine->getParameter("che.jtag.data", nullptr, &counters), 0);
  uint8_t packet[40] = {0x80, 0x28};
  VideoPacketInfo info{packet, sizeof(packet), 1, 30, 0, 4, 0, 0, 1, 1};
  for (const uint8_t sequence_number : {10, 11, 14, 15, 20}) {
    packet[3] = sequence_number;
    engine->GetVideoEngine()->receiveNetPacket(7, &info);
  }
  EXPECT_EQ(engine->getParameter("che.jtag.data", nullptr, &counters), 0);
  EXPECT_NE(std::string(counters->CString())
                .find("Remote: uid=7\\n  sdkRxBig=0 sdkRxSmall=0 Rx=5 "
                      "lost=6 "),
            std::string::npos)
      << counters->CString();
  counters->Release();
  // The sync thread goes on asking for voices.
  EXPECT_EQ(facade->terminate(), 0);
  const uint8_t message[] = {0xAA, 0xAA, 3, 0, 0};
  EXPECT_GE(engine->GetVideoEngine()->receiveNetMessage(7, message, sizeof(message)), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(1200));
  EXPECT_EQ(engine->GetStatistics(nullptr), -1);
  ChatEngineStats stats;
  EXPECT_EQ(engine->GetStatistics(&stats), 0);
  EXPECT_EQ(engine->Terminate(), 0);
  EXPECT_EQ(engine->GetAudioFacade(), nullptr);
  EXPECT_EQ(engine->GetVideoEngine(), nullptr);
  Find<void(ChatEngine*)>("destroyChatEngine")(engine);
}

TEST(Library, KeepsTraceLinesWholeWhileFilesRotate) {
  const fs::path folder = fs::temp_directory_path() / ("trace" + std::to_string(getpid()));
  fs::create_directory(folder);
  TraceService* service = Find<TraceService*()>("createTraceService")();
  // The lines also go to standard error, which the test runner need not see.
  const int standard_error = dup(2);
  const int nowhere = open("/dev/null", O_WRONLY);
  dup2(nowhere, 2);
  close(nowhere);
  ASSERT_TRUE(service->StartTraceToFile((folder / "x.log").c_str(), 1 << 20, 0xFFFF));
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([=] {
      for (int i = 0; i < 2500; ++i) {
        if (i % 500 == 0) {
          auto* engine = Find<ChatEngine*(const char*, void*)>("createChatEngine")("{}", nullptr);
          engine->setBoolParameter("che.audio.postpone.setmode", true);
          Find<void(ChatEngine*)>("destroyChatEngine")(engine);
        }
        const std::string text =
            "<" + std::to_string(t) + " " + std::to_string(i) + std::string(80, '.') + ">";
        service->AddTraceText(1, 1, 0, text.c_str());
        if (i % 50 == 0) service->Flush();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  service->Flush();
  service->Release();
  dup2(standard_error, 2);
  close(standard_error);

  const std::regex mine(R"(.*<(\d) (\d+)\.{80}>)");
  size_t whole = 0;
  for (const char* name : {"x_1.log", "x.log"}) {
    std::ifstream file(folder / name);
    std::string line;
    for (int header = 0; header < 2; ++header) {
      ASSERT_TRUE(std::getline(file, line)) << name;
      EXPECT_EQ(line.find('<'), std::string::npos) << name << ": " << line;
    }
    int last[8];
    std::fill(last, last + 8, -1);
    while (std::getline(file, line)) {
      if (line.find('<') == std::string::npos) continue;
      std::smatch match;
      ASSERT_TRUE(std::regex_match(line, match, mine)) << "torn: " << line;
      int thread = std::stoi(match[1]), number = std::stoi(match[2]);
      EXPECT_GT(number, last[thread]) << "out of order: " << line;
      last[thread] = number;
      ++whole;
    }
  }
  EXPECT_GT(whole, 5000u);
  fs::remove_all(folder);
}

}  // namespace
}  // namespace OrvanRTC
