// Calls with pictures, as the example program makes them: each scenario is judged by the figures
// that it prints.
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>

namespace OrvanRTC {
namespace {

struct Scenario {
  const char* name;
  const char* options;
  const char* profile;    // members of "audioEngine"
  const char* codec;      // as it is printed
  double least_psnr;      // dB, of the worst picture: a broken one falls far below
  double least_pictures;  // received a second
  int users = 2;
};

// What the program printed, or nothing when it failed.
std::map<std::string, std::string> Call(const Scenario& scenario) {
  std::string folder = testing::TempDir() + "/call-XXXXXX";
  if (!mkdtemp(folder.data())) return {};
  std::ofstream(folder + "/profile.json") << "{\"audioEngine\": {" << scenario.profile << "}}";
  const std::string sentence = folder + "/sentence.wav";
  const std::string command = WRITE_SENTENCE " " + sentence + " && " CALL " --in " + sentence +
                              " --out " + folder + " --profile " + folder +
                              "/profile.json --seconds 7 " + scenario.options;
  std::map<std::string, std::string> figures;
  if (FILE* const output = popen(command.c_str(), "r")) {
    char line[300];
    while (fgets(line, sizeof(line), output)) {
      const std::string text = line;
      const size_t colon = text.rfind(": ");
      if (colon != text.npos) {
        figures[text.substr(0, colon)] = text.substr(colon + 2, text.size() - colon - 3);
      }
    }
    if (pclose(output) != 0) figures.clear();
  }
  std::filesystem::remove_all(folder);
  return figures;
}

class VideoCall : public testing::TestWithParam<Scenario> {};

TEST_P(VideoCall, EverybodyIsSeenAndHeard) {
  const Scenario& scenario = GetParam();
  std::map<std::string, std::string> figures = Call(scenario);
  ASSERT_FALSE(figures.empty()) << "the call failed";
  const auto number = [&](const std::string& figure) { return atof(figures[figure].c_str()); };
  for (int user = 1; user <= scenario.users; ++user) {
    const std::string own = "user " + std::to_string(user);
    EXPECT_EQ(figures[own + " video codec"], scenario.codec);
    for (int other = 1; other <= scenario.users; ++other) {
      if (other == user) continue;
      const std::string from = own + " from user " + std::to_string(other);
      EXPECT_GE(number(from + " PSNR, worst picture"), scenario.least_psnr) << from;
      EXPECT_GE(number(from + " pictures received a second"), scenario.least_pictures) << from;
      EXPECT_EQ(figures[from + " understood"], "yes") << from;
    }
  }
}

constexpr char kVp8[] = R"("videoCodecIndex": 0)";
constexpr char kStandardVp8[] = R"("standardVP8": true, "videoCodecIndex": 0)";
constexpr char kStandardH264[] = R"("standardVP8": true, "videoCodecIndex": 1)";

INSTANTIATE_TEST_SUITE_P(
    , VideoCall,
    testing::Values(
        Scenario{"Default", "", "", "H.264", 40, 14}, Scenario{"Vp8", "", kVp8, "VP8", 36, 14},
        Scenario{"StandardVp8", "", kStandardVp8, "VP8 (RTP)", 34, 14},
        Scenario{"StandardH264", "", kStandardH264, "H.264 (RTP)", 36, 14},
        Scenario{"LossAndJitter", "--loss 10 --jitter 50", "", "H.264", 36, 11},
        Scenario{"NarrowWay", "--rate 150", "", "H.264", 36, 12},
        // Each change costs some of the pictures.
        Scenario{"CodecChanges", "--seconds 10 --change 3:2:VP8 --change 6:2:H264", "", "H.264", 36,
                 13},
        // Gone for so long that the others forget the user.
        Scenario{"VideoComesBack", "--seconds 14 --change 3:2:off --change 10:2:on", "", "H.264",
                 40, 7},
        // A page that has become sharp, and what his camera sees right behind it.
        Scenario{"SharedWindow", "--seconds 10 --last 6 --change 1:2:share --change 8:2:on", "",
                 "H.264", 40, 10},
        // Large and small views, one who shows the screen, and one who goes and comes back.
        Scenario{"FourUsers",
                 "--users 4 --seconds 14 --source camera,screen,camera --change 3:4:off "
                 "--change 8:4:on",
                 "", "H.264", 30, 4, 4}),
    [](const auto& scenario) { return scenario.param.name; });

}  // namespace
}  // namespace OrvanRTC
