// Two passes: what the first one notes, the second one follows; what makes no sense is refused.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

#include "h264_encoder/control/statistics.h"
#include "tests/h264_encoder/record_trial.h"

namespace OrvanRTC {
namespace {

// Codes a film in two passes that are joined only by the statistics file at path_. First writes
// this file, Second codes from it, and Opens merely asks whether an encoder accepts it. Read and
// Write let a test take the text, damage it and put it back. Something must therefore have been
// written before Second or Opens is called, and what a test left there last is what the next call
// sees.
constexpr int kPictures = 60;

class H264Passes : public testing::Test {
 protected:
  // The process number keeps test processes that run side by side from sharing a file.
  H264Passes() : path_(testing::TempDir() + "h264_passes_" + std::to_string(getpid())) {}
  // Tests in one process use the same path, so each has to remove its files for the next. Removing
  // a file that does not exist is no error.
  ~H264Passes() override {
    for (const char* const suffix : {"", ".temp", ".mbtree", ".mbtree.temp"})
      std::filesystem::remove(path_ + suffix);
  }

  // change runs last and can override any setting made here. The fields that First, Second and
  // Opens set afterwards win over it in turn.
  RecordTrial Trial(const std::function<void(h264_param_t*)>& change) const {
    RecordTrial trial;
    trial.clip = "cut";
    trial.pictures = kPictures;
    h264_param_t& param = trial.param;
    param.i_frame_reference = 2;
    param.i_bframe = 2;
    param.i_bframe_adaptive = 1;
    param.i_scenecut_threshold = 40;
    param.i_keyint_max = 50;
    param.rc.f_qcompress = 0.6f;
    param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = 0;
    // The record only borrows this text; path_ is constant and lives as long as the fixture, so
    // the pointer stays valid.
    param.rc.psz_stat_in = param.rc.psz_stat_out = path_.c_str();
    change(&param);
    return trial;
  }
  std::vector<CodedPicture> First(const std::function<void(h264_param_t*)>& change) const {
    RecordTrial trial = Trial(change);
    trial.param.rc.b_stat_write = 1;
    // This overrides any method set by change. Second and Opens leave the method alone, which lets
    // a test ask for one that cannot follow a file.
    trial.param.rc.i_rc_method = H264_RC_CRF;
    return Code(trial);
  }
  std::vector<CodedPicture> Second(const std::function<void(h264_param_t*)>& change,
                                   int pictures = kPictures) const {
    RecordTrial trial = Trial(change);
    trial.param.rc.b_stat_read = 1;
    trial.pictures = pictures;
    return Code(trial);
  }
  std::string Read() const {
    std::ifstream file(path_, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // The temporary stream closes at the end of the statement, so the whole text is in the file
  // before an encoder opens it.
  void Write(const std::string& text) const { std::ofstream(path_, std::ios::binary) << text; }
  bool Opens(const std::function<void(h264_param_t*)>& change) const {
    h264_param_t param = Trial(change).param;
    param.rc.b_stat_read = 1;
    h264_t* const h = h264_encoder_open(param);
    if (h) h264_encoder_close(h);
    return h != nullptr;
  }

  const std::string path_;
};

double Kbps(const std::vector<CodedPicture>& coded) {
  double bytes = 0;
  for (const CodedPicture& picture : coded) bytes += static_cast<double>(picture.bytes.size());
  // The film runs at 15 pictures a second. 60 pictures of 30000 bytes in all are 240 kilobits in 4
  // seconds, hence 60.
  return bytes * 8 / 1000 * 15 / static_cast<double>(coded.size());
}

std::vector<int> Types(const std::vector<CodedPicture>& coded) {
  std::vector<int> types(coded.size());
  // B pictures come out later than they are shown, so types are filed by time stamp. This needs
  // the stamps 0 to size - 1, each once.
  for (const CodedPicture& picture : coded) types[picture.out.i_pts] = picture.out.i_type;
  return types;
}

TEST_F(H264Passes, TheSecondRepeatsTypesAndMeetsTheRate) {
  const struct {
    const char* name;
    std::function<void(h264_param_t*)> change;
  } kCases[] = {
      {"plain", [](h264_param_t*) {}},
      {"with a buffer",
       [](h264_param_t* p) { p->rc.i_vbv_max_bitrate = p->rc.i_vbv_buffer_size = 250; }},
      {"pyramid, any direct mode, weights",
       [](h264_param_t* p) {
         p->i_bframe = 3;
         p->i_bframe_pyramid = 2;
         p->analyse.i_direct_mv_pred = 3;
         p->analyse.i_weighted_pred = 2;
         p->i_frame_reference = 3;
       }},
      {"a tree of references",
       [](h264_param_t* p) {
         p->rc.b_mb_tree = 1;
         p->rc.i_lookahead = 20;
         p->i_bframe_pyramid = 2;
       }},
      {"no B pictures", [](h264_param_t* p) { p->i_bframe = 0; }},
      {"a tree without anything to look at", [](h264_param_t* p) { p->rc.b_mb_tree = 1; }},
      {"pictures that nobody refers to",
       [](h264_param_t* p) {
         p->i_usage = kH264UsageBroadcast;
         p->rc.b_mb_tree = 1;
         p->rc.i_lookahead = 20;
       }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const std::vector<CodedPicture> first = First(c.change);
    ASSERT_EQ(first.size(), static_cast<size_t>(kPictures));
    EXPECT_FALSE(std::filesystem::exists(path_ + ".temp"));
    for (const int rate : {60, 150}) {
      const std::vector<CodedPicture> second = Second([&](h264_param_t* p) {
        c.change(p);
        p->rc.i_bitrate = rate;
        // c.change has just set the buffer to 250, so it is fitted to the rate only afterwards:
        // 120 for a rate of 60 and 300 for 150. Cases without a buffer stay without one.
        if (p->rc.i_vbv_buffer_size) p->rc.i_vbv_max_bitrate = p->rc.i_vbv_buffer_size = 2 * rate;
      });
      ASSERT_EQ(second.size(), first.size());
      EXPECT_EQ(Types(second), Types(first));
      // The tolerance is a tenth: 54 to 66 for a rate of 60, and 135 to 165 for 150.
      EXPECT_NEAR(Kbps(second), rate, 0.1 * rate);
    }
  }
}

TEST_F(H264Passes, OffsetsFitAnotherSize) {
  const auto tree = [](h264_param_t* p) {
    p->rc.b_mb_tree = 1;
    p->rc.i_lookahead = 20;
  };
  ASSERT_EQ(First(tree).size(), static_cast<size_t>(kPictures));
  // The offsets were noted for 100x52, so they have to be converted to grids with more or fewer
  // macroblocks.
  for (const auto& [width, height] : {std::pair(160, 96), {64, 32}, {100, 160}}) {
    const auto resized = [&, w = width, h = height](h264_param_t* p) {
      tree(p);
      p->i_width = w;
      p->i_height = h;
    };
    EXPECT_EQ(Second(resized).size(), static_cast<size_t>(kPictures));
  }
  // With one byte missing the offsets are incomplete and a tree is refused. Without a tree the
  // file is not needed, and opening succeeds.
  std::filesystem::resize_file(path_ + ".mbtree",
                               std::filesystem::file_size(path_ + ".mbtree") - 1);
  EXPECT_FALSE(Opens(tree));
  EXPECT_TRUE(Opens([](h264_param_t*) {}));
}

TEST_F(H264Passes, TheFilmMayBeLongerThanBefore) {
  First([](h264_param_t*) {});
  // The 25 pictures at the end have no record and must be coded all the same.
  EXPECT_EQ(Second([](h264_param_t*) {}, kPictures + 25).size(), kPictures + 25u);
}

TEST_F(H264Passes, AnOlderFileStaysUntilTheNewOneIsWhole) {
  Write("old");
  RecordTrial trial = Trial([](h264_param_t*) {});
  trial.param.rc.b_stat_write = 1;
  h264_t* const h = h264_encoder_open(trial.param);
  ASSERT_NE(h, nullptr);
  EXPECT_EQ(Read(), "old");
  h264_encoder_close(h);
  EXPECT_EQ(Read(), "old");  // Nothing was coded.
  // The directory does not exist, so the file cannot be created, and this must already show when
  // opening.
  trial.param.rc.psz_stat_out = "/nowhere/at/all";
  EXPECT_EQ(h264_encoder_open(trial.param), nullptr);
}

TEST_F(H264Passes, WhatMakesNoSenseIsRefused) {
  const auto same = [](h264_param_t*) {};
  First(same);
  const std::string good = Read();
  ASSERT_TRUE(Opens(same));
  // replaced searches from here on, so it spoils the record of picture 5 and leaves the head
  // alone; head searches from the start and finds the options line.
  const size_t record = good.find("in:5 ");
  const auto replaced = [&](const std::string& from, const std::string& to) {
    std::string text = good;
    const size_t at = text.find(from, record);
    EXPECT_NE(at, std::string::npos) << from;
    return text.replace(at, from.size(), to);
  };
  const auto head = [&](const std::string& from, const std::string& to) {
    std::string text = good;
    return text.replace(text.find(from), from.size(), to);
  };
  // Each text has one defect. Many patterns end just before a number, so that the inserted text
  // joins it: a minus sign makes it negative, and a row of nines makes it too large. Records are
  // numbered 0 to 59, hence in:60 lies just outside, while in:6 appears twice. Other entries
  // contradict the settings of Trial, such as bframes=3 against 2.
  const std::string broken[] = {
      "",
      "x",
      "#options:",
      good.substr(0, good.find('\n') + 1),
      head("#options", "#option"),
      head("100x52", "0x0"),
      head("100x52", "100"),
      head("100x52", "99999999x99999999"),
      head("100x52", "-100x52"),
      head(" timebase=", " timebasis="),
      head("timebase=1/15", "timebase=1/16"),
      head("bframes=2", "bframes=3"),
      head("b_adapt=1", "b_adapt=7"),
      head("b_adapt=1", "b_a"),
      head("keyint=50", "keyint=51"),
      head("bitdepth=8", "bitdepth=10"),
      replaced("in:5 ", "in:6 "),
      replaced("in:5 ", "in:60 "),
      replaced("in:5 ", "in:-1 "),
      replaced("in:5 ", "in:99999999999 "),
      replaced("in:5 out:", "in:5 out:1"),
      replaced("type:", "type:x"),
      replaced(" dur:2", " dur:0"),
      replaced(" cpbdur:2", " cpbdur:-2"),
      replaced(" q:", " q:nan"),
      replaced(" q:", " q:inf "),
      replaced(" q:", " q:1000"),
      replaced(" aq:", " aq:-"),
      replaced(" tex:", " tex:99999999999"),
      replaced(" misc:", " misc:-"),
      replaced(" misc:", " "),
      replaced(" imb:", " imb:2900"),
      replaced(" d:", " d:q"),
      replaced(" ref:", " ref:1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 "),
      replaced(" ref:", " ref:w:9,1,1"),
      replaced(" ref:", " ref:w:5,200,1"),
      replaced(" ref:", " ref:w:5,20"),
      replaced(";", ";;"),
      good + "in:",
  };
  for (const std::string& text : broken) {
    Write(text);
    EXPECT_FALSE(Opens(same)) << text.substr(0, 300) << "\n"
                              << text.substr(std::min(text.size(), record), 100);
  }
  // With the good file back in place, the refusals below can only come from the parameters.
  Write(good);
  EXPECT_FALSE(Opens([](h264_param_t* p) { p->rc.i_rc_method = H264_RC_CRF; }));
  EXPECT_FALSE(Opens([](h264_param_t* p) { p->rc.i_bitrate = 1; }));
  // A film declared as 61 pictures contradicts the 60 records, whereas one that merely runs on is
  // accepted.
  EXPECT_FALSE(Opens([](h264_param_t* p) { p->i_frame_total = kPictures + 1; }));
  EXPECT_FALSE(
      Opens([](h264_param_t* p) { p->rc.b_mb_tree = p->rc.i_lookahead = 1; }));  // No file.
}

// A single record, and types in an order that no encoder would choose.
TEST_F(H264Passes, AnyOrderOfTypesCanBeCoded) {
  // This pass is needed only for its options line, which has to agree with the settings of Trial;
  // the records are made up below.
  First([](h264_param_t*) {});
  const std::string head = Read().substr(0, Read().find('\n') + 1);
  for (const std::string& types : {std::string("b"), std::string("P"), std::string("I"),
                                   std::string("bbbbbbbbPiIiBBBBBBbIbIPPiibbB")}) {
    std::string text = head;
    for (size_t i = 0; i < types.size(); ++i) {
      // Input and output numbers are equal, so even B pictures are coded in the order they are
      // shown. The 28 intra macroblocks account for the whole 100x52 picture.
      const std::string number = std::to_string(i);
      text += "in:" + number + " out:" + number + " type:" + types[i] +
              " dur:2 cpbdur:2 q:20.00 aq:20.00 tex:0 mv:0 misc:0 imb:28 pmb:0 smb:0 d:t ref:3 ;\n";
    }
    Write(text);
    for (const int buffer : {0, 100}) {
      // The film has 60 pictures however few records there are, so with a single record 59
      // pictures go beyond the file.
      EXPECT_EQ(Second([&](h264_param_t* p) {
                  p->rc.i_vbv_max_bitrate = p->rc.i_vbv_buffer_size = buffer;
                  p->analyse.i_direct_mv_pred = 3;
                }).size(),
                static_cast<size_t>(kPictures));
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
