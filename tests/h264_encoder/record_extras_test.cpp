// What a parameter record asks for beside the pictures themselves: messages, units, figures, files.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <random>

#include "h264_encoder/common/text_file.h"
#include "h264_encoder/stream/nal.h"
#include "tests/h264_encoder/record_trial.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

std::string TemporaryFile(const char* name) {
  // The process number keeps test processes that run side by side from overwriting each other's
  // files.
  return testing::TempDir() + "h264_" + std::to_string(getpid()) + "_" + name;
}

std::string Written(const char* name, const std::string& text) {
  const std::string path = TemporaryFile(name);
  // The stream is a temporary, so it is flushed and closed at the end of this statement and the
  // file is complete before its path is returned. Removing the file is left to the caller.
  std::ofstream(path, std::ios::binary) << text;
  return path;
}

TEST(H264RecordExtras, DelimitersSayWhatFollows) {
  RecordTrial trial;
  trial.param.b_aud = 1;
  trial.pictures = 3;
  const std::vector<CodedPicture> coded = Code(trial);
  ASSERT_EQ(coded.size(), 3u);
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(coded[i].units[0].type, NAL_AUD);
    EXPECT_EQ(coded[i].units[0].payload, std::vector<uint8_t>({i ? uint8_t{0x30} : uint8_t{0x10}}));
  }
}

TEST(H264RecordExtras, ParameterSetsComeOnceOrWithEachKeyPicture) {
  for (const int repeat : {0, 1}) {
    RecordTrial trial;
    trial.param.b_repeat_headers = repeat;
    trial.param.i_keyint_max = 4;
    size_t sets = 0;
    for (const CodedPicture& picture : Code(trial)) sets += picture.Of(NAL_SPS).size();
    // Ten pictures with a key picture every four make pictures 0, 4 and 8 key pictures, hence
    // three sets when they are repeated.
    EXPECT_EQ(sets, repeat ? 3u : 1u);
  }
}

TEST(H264RecordExtras, MessagesOfTheCallerAreSentAndReleased) {
  // Static, because the release callback is a plain function pointer and its lambda can't capture.
  // It is set to zero separately so that a repeated run of the test starts afresh.
  static int released;
  released = 0;
  RecordTrial trial;
  trial.pictures = 4;
  std::vector<uint8_t> large(3000);  // Zeros, which need escapes.
  std::vector<uint8_t> small = {1, 2, 3};
  // Both numbers are chosen to need more than one byte in the message header, where each 255
  // stands for "add 255 and read on": type 300 is sent as 255, 45, and size 3000 as eleven times
  // 255 and then 195.
  h264_sei_payload_t payloads[2] = {{3000, 5, large.data()}, {3, 300, small.data()}};
  trial.prepare = [&](int i, h264_picture_t* picture) {
    if (i == 2) picture->extra_sei = {2, payloads, [](void*) { ++released; }};
  };
  const std::vector<CodedPicture> coded = Code(trial);
  ASSERT_EQ(coded.size(), 4u);
  EXPECT_EQ(coded[2].Messages(5), std::vector({large}));
  EXPECT_EQ(coded[2].Messages(300), std::vector({small}));
  // The messages belong to picture 2 alone and must not stick to the encoder for the next one.
  EXPECT_TRUE(coded[3].Messages(5).empty());
  EXPECT_EQ(released, 3);
}

TEST(H264RecordExtras, StereoArrangementsAreNamed) {
  // With a key picture every five, six pictures have key pictures 0 and 5. Arrangement 3 is told
  // with those two; arrangement 5, where the views alternate from picture to picture, has to be
  // told with all six.
  for (const auto& [packing, messages] : {std::pair{3, 2u}, {5, 6u}}) {
    RecordTrial trial;
    trial.param.i_frame_packing = packing;
    trial.param.i_keyint_max = 5;
    trial.pictures = 6;
    size_t found = 0;
    for (const CodedPicture& picture : Code(trial)) {
      for (const std::vector<uint8_t>& message : picture.Messages(45)) {
        BitReader bits(message);
        EXPECT_EQ(bits.Ue(), 0u);
        EXPECT_EQ(bits.Bits(1), 0u);
        EXPECT_EQ(bits.Bits(7), static_cast<uint32_t>(packing));
        bits.Bits(1 + 6 + 3);
        // This bit says whether the picture is the first view. For arrangement 5 it is set at
        // messages 0, 2 and 4 and clear at 1, 3 and 5; for arrangement 3 it stays clear.
        EXPECT_EQ(bits.Bits(1), packing == 5 && found % 2 == 0);
        ++found;
      }
    }
    EXPECT_EQ(found, messages);
  }
}

// An ideal decoder by the standard's own rules, from nothing but what the stream says.
TEST(H264RecordExtras, TheDecodersBufferIsDescribed) {
  // Rates are in kbit/s and buffers in kbit, so buffer / rate is the time in seconds that a full
  // buffer lasts: 150 / 300 is half a second. The cases cover constant and variable rate, B
  // pictures, intra refresh and content from still to noise.
  const struct {
    int hrd, rate, buffer, bframes, refresh;
    const char* clip;
  } kCases[] = {{H264_NAL_HRD_VBR, 300, 150, 0, 0, "pan"},
                {H264_NAL_HRD_CBR, 200, 100, 0, 0, "pan"},
                {H264_NAL_HRD_CBR, 500, 300, 2, 0, "still"},
                {H264_NAL_HRD_VBR, 200, 200, 0, 1, "pan"},
                {H264_NAL_HRD_CBR, 200, 100, 0, 0, "noise"}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::string(c.clip) + " " + std::to_string(c.rate));
    RecordTrial trial;
    trial.clip = c.clip;
    trial.pictures = 60;
    trial.param.i_nal_hrd = c.hrd;
    trial.param.i_keyint_max = 20;
    trial.param.i_bframe = c.bframes;
    trial.param.b_intra_refresh = c.refresh;
    trial.param.rc.i_vbv_max_bitrate = c.rate;
    trial.param.rc.i_vbv_buffer_size = c.buffer;
    trial.param.rc.i_bitrate = c.hrd == H264_NAL_HRD_CBR ? c.rate : 200;
    const std::vector<CodedPicture> coded = Code(trial);
    ASSERT_EQ(coded.size(), 60u);
    double key_removal = 0;
    double last_arrival = 0;
    double first_shown = 0;
    double delay = 0;
    double offset = 0;
    // The stream gives rates in units of 64 bit/s. Integer division drops the rest: 300000 / 64 is
    // 4687, which gives 299968 bit/s. Using the round number instead would let the arrival times
    // drift away from the encoder's over 60 pictures.
    const double rate = c.rate * 1000 / 64 * 64;  // as far as the stream can tell it
    for (const CodedPicture& picture : coded) {
      const bool first = &picture == &coded.front();
      // Type 0 opens a buffering period and comes with key pictures; type 1 carries the timing of
      // a single picture and comes with all of them.
      const std::vector<std::vector<uint8_t>> periods = picture.Messages(0);
      const std::vector<std::vector<uint8_t>> timings = picture.Messages(1);
      ASSERT_EQ(periods.size(), picture.out.b_keyframe ? 1u : 0u);
      ASSERT_EQ(timings.size(), 1u);
      // Lengths as the encoder derives them; the decoder has shown that they are in the stream.
      const int delay_bits =
          2 + std::bit_width(static_cast<uint32_t>(9e4 * c.buffer / c.rate + 0.5));
      // 20 * 15 is 300, which takes 9 bits. The width has to match the stream exactly, or the
      // fields are cut in the wrong place.
      const int removal_bits = std::bit_width(20u * 15u);
      BitReader timing(timings[0]);
      // The removal time is counted in ticks of 1/30 s, two per picture, from the removal of the
      // picture that opened the latest period. A key picture is itself still counted from the one
      // before, so this must be read before key_removal is replaced below.
      const double removal = key_removal + timing.Bits(removal_bits) / 30.0;
      double removed = first ? 0 : removal;
      if (!periods.empty()) {
        BitReader period(periods[0]);
        // The number of the parameter set comes first and has to be read past to reach the delays.
        period.Ue();
        // Delays are in ticks of 90 kHz. For a buffer of 150 at 300 kbit/s the whole is 45000
        // ticks, which takes 16 bits, so each field is 18 bits wide.
        delay = period.Bits(delay_bits) / 9e4;
        offset = period.Bits(delay_bits) / 9e4;
        EXPECT_NEAR(delay + offset, static_cast<double>(c.buffer) / c.rate, 1e-3);
        // The first picture has nothing before it to count from: the clock starts when its first
        // bit arrives, and it is taken out after the initial delay.
        if (first) removed = delay;
        key_removal = removed;
      }
      // At variable rate the sender may pause, and a picture doesn't begin to arrive before this
      // time. Pictures inside a period may start earlier by the offset; the one that opens a
      // period may not. At constant rate there is no pause, and bits follow directly on those of
      // the picture before.
      const double earliest = removed - delay - (periods.empty() ? offset : 0);
      const double arrival =
          c.hrd == H264_NAL_HRD_CBR ? last_arrival : std::max(last_arrival, earliest);
      last_arrival = (first ? 0 : arrival) + 8.0 * picture.bytes.size() / rate;
      EXPECT_LE(last_arrival, removed + 1e-6);  // All of it is there when it is needed.
      const h264_hrd_times_t& times = picture.out.hrd_timing;
      EXPECT_NEAR(times.cpb_final_arrival_time, last_arrival, 1e-4);
      EXPECT_NEAR(times.cpb_removal_time, removed, 1e-4);
      EXPECT_GE(times.dpb_output_time, times.cpb_removal_time - 1e-9);
      // Pictures are shown as regularly as they were taken.
      const double shown = times.dpb_output_time - static_cast<double>(picture.out.i_pts) / 15;
      if (first) first_shown = shown;
      EXPECT_NEAR(shown, first_shown, 1e-4);
      // What has arrived and isn't taken out yet fits into the buffer.
      if (c.hrd == H264_NAL_HRD_CBR) {
        // A picture complete earlier than one buffer length before its removal would mean that
        // more bits followed it than the buffer holds. At 200 kbit/s with a buffer of 100 kbit
        // that length is half a second.
        EXPECT_GE(last_arrival + static_cast<double>(c.buffer) / c.rate, removed - 1e-3);
      }
    }
  }
}

TEST(H264RecordExtras, FillerKeepsTheRate) {
  for (const int limit : {0, 5, 40, 300}) {
    RecordTrial trial;
    // Black pictures cost next to nothing, so nearly all bytes counted here have to come from
    // filler.
    trial.clip = "black";
    trial.param.rc.b_filler = 1;
    trial.param.i_slice_max_size = limit;
    trial.pictures = 60;
    size_t bytes = 0;
    for (const CodedPicture& picture : Code(trial)) {
      bytes += picture.bytes.size();
      for (const CodedUnit& unit : picture.Of(NAL_FILLER)) {
        // The size limit holds for filler units too, but the tiny limit of 5 isn't demanded of
        // them, and 0 sets none.
        EXPECT_TRUE(limit < 32 || unit.size <= static_cast<size_t>(limit));
        EXPECT_EQ(unit.payload.back(), 0x80);
      }
    }
    // 200 kbit/s for 4 s; the buffer of a second is never more than full.
    EXPECT_GE(bytes, 75000u);
    // 200 kbit/s is 25000 bytes a second, so 4 s make 100000 bytes, give or take the 25000 of one
    // buffer.
    EXPECT_LE(bytes, 125000u);
  }

  // More than the output had room for.
  RecordTrial fast;
  fast.param.rc.b_filler = 1;
  fast.param.rc.i_bitrate = fast.param.rc.i_vbv_max_bitrate = 200000;
  fast.param.rc.i_vbv_buffer_size = 20000;
  fast.pictures = 3;
  const std::vector<CodedPicture> coded = Code(fast);
  ASSERT_EQ(coded.size(), 3u);
  // 200000 kbit/s at 15 pictures a second is about 1.67 million bytes per picture, far beyond what
  // a picture of 100x52 takes, so the output has to grow for the filler.
  EXPECT_GT(coded.back().bytes.size(), 1500000u);
}

// A player that leaves B pictures out still learns which references they let go.
TEST(H264RecordExtras, MarkingOfBPicturesIsRepeated) {
  RecordTrial trial;
  trial.param.b_bluray_compat = 1;
  trial.param.i_bframe = 3;
  trial.param.i_bframe_adaptive = 0;
  trial.param.i_bframe_pyramid = 1;
  trial.param.i_frame_reference = 4;
  trial.pictures = 40;
  // Set while a B picture that serves as a reference has been coded and no picture of another type
  // has followed.
  bool waits = false;
  int repeated = 0;
  for (const CodedPicture& picture : Code(trial)) {
    const bool told = !picture.Messages(7).empty();
    const bool b = picture.out.i_type == H264_TYPE_B || picture.out.i_type == H264_TYPE_BREF;
    // Checked before the flag changes, because the picture that carries the message is the one
    // that ends the waiting. Told on a B picture, or with no referenced B picture before it, the
    // message would be wrong.
    EXPECT_TRUE(!told || (waits && !b));
    if (!b) waits = false;
    waits |= picture.out.i_type == H264_TYPE_BREF;
    repeated += told;
  }
  EXPECT_GT(repeated, 0);
}

TEST(H264RecordExtras, PictureStructureIsTold) {
  RecordTrial trial;
  trial.param.b_pic_struct = 1;
  // Four bits of 0 for a whole frame, one bit for no clock time, then the stop bit: 0000 0 1 00 is
  // 0x04. No delays stand in front, since no decoder buffer is described here.
  for (const CodedPicture& picture : Code(trial))
    EXPECT_EQ(picture.Messages(1), std::vector({std::vector<uint8_t>{0x04}}));
}

TEST(H264RecordExtras, QualityIsThatOfThePicturesShown) {
  RecordTrial trial;
  trial.param.analyse.b_psnr = trial.param.analyse.b_ssim = 1;
  trial.param.b_full_recon = 0;
  trial.param.psz_dump_yuv = nullptr;
  const std::string dump = TemporaryFile("dump.yuv");
  trial.param.psz_dump_yuv = dump.c_str();
  const std::vector<CodedPicture> coded = Code(trial);
  ASSERT_EQ(coded.size(), 10u);
  // The dump is read after Code() has closed the encoder, so that all of it is written.
  std::ifstream file(dump, std::ios::binary);
  const std::string pictures((std::istreambuf_iterator<char>(file)), {});
  std::filesystem::remove(dump);
  const size_t luma = kRecordWidth * kRecordHeight;
  // One picture has 5200 luma samples and two chroma planes of 1300, 7800 bytes in all, so ten
  // make 78000.
  ASSERT_EQ(pictures.size(), 10 * luma * 3 / 2);
  const DrawnClip clip("pan", kRecordWidth, kRecordHeight);
  for (int i = 0; i < 10; ++i) {
    DrawnPicture shown(kRecordWidth, kRecordHeight);
    const char* from = pictures.data() + i * luma * 3 / 2;
    for (std::vector<uint8_t>& plane : shown.plane) {
      std::memcpy(plane.data(), from, plane.size());
      from += plane.size();
    }
    const DrawnPicture source = clip.Draw(i);
    // Without B pictures the order of coding is that of showing, so one index serves the drawn
    // source, the dump and the figures.
    const h264_image_properties_t& prop = coded[i].out.prop;
    EXPECT_NEAR(prop.f_psnr[0], LumaPsnr(source, shown), 1e-3);
    double error = 0;
    for (size_t k = 0; k < luma / 4; ++k)
      error += std::pow(source.plane[2][k] - shown.plane[2][k], 2);
    // The error is summed over the 1300 samples of the third plane, and the peak is scaled by the
    // same count to give the mean.
    EXPECT_NEAR(prop.f_psnr[2], 10 * std::log10(255 * 255 * (luma / 4) / error), 1e-3);
    EXPECT_GT(prop.f_ssim, 0.5);
    EXPECT_LT(prop.f_ssim, 1);
  }
}

TEST(H264RecordExtras, QualityOfAPerfectCopy) {
  RecordTrial trial;
  trial.clip = "black";
  trial.param.analyse.b_psnr = trial.param.analyse.b_ssim = 1;
  const h264_image_properties_t prop = Code(trial).back().out.prop;
  // A copy without error would have an infinite ratio; the encoder reports 100 in its place, and
  // exactly that.
  EXPECT_EQ(prop.f_psnr[0], 100);
  EXPECT_EQ(prop.f_psnr_avg, 100);
  EXPECT_NEAR(prop.f_ssim, 1, 1e-6);
}

// Whoever takes the units himself gets the same bytes.
TEST(H264RecordExtras, UnitsAreHandedOutOneByOne) {
  const auto encode = [](bool one_by_one) {
    // Static for the sake of the callback, which is a plain function pointer. It is emptied for
    // each run, and the caller gets a copy, so the second run can't change the first result.
    static std::vector<uint8_t> taken;
    taken.clear();
    h264_param_t param = TrialRecord();
    param.i_slice_count = 3;
    if (one_by_one) {
      param.nalu_process = [](h264_t* h, h264_nal_t* nal, void* opaque) {
        EXPECT_EQ(opaque, &taken);
        // At worst one escape is added for every two bytes, hence half as much again; the 64 bytes
        // leave room for the start code and the header.
        std::vector<uint8_t> unit(nal->i_payload * 3 / 2 + 64);
        // The callback picks the length of the start code itself. The long form for the first unit
        // and for parameter sets is what makes the bytes equal to those of the ordinary run.
        nal->b_long_startcode = taken.empty() || nal->i_type == NAL_SPS || nal->i_type == NAL_PPS;
        h264_nal_encode(h, unit.data(), nal);
        // i_payload is read again after the call, since it then counts the unit as written, with
        // start code and escapes.
        taken.insert(taken.end(), unit.begin(), unit.begin() + nal->i_payload);
      };
    }
    h264_t* const h = h264_encoder_open(param);
    DrawnPicture source = DrawnClip("pan", kRecordWidth, kRecordHeight).Draw(0);
    h264_picture_t picture = PictureOf(&source);
    picture.opaque = &taken;
    h264_nal_t* nal;
    int nals;
    h264_picture_t out;
    const int size = h264_encoder_encode(h, &nal, &nals, &picture, &out);
    // The units lie one behind the other in memory, so the first pointer and the total size cover
    // the whole picture.
    if (!one_by_one) taken.assign(nal->p_payload, nal->p_payload + size);
    EXPECT_EQ(taken.size(), static_cast<size_t>(size));
    h264_encoder_close(h);
    return taken;
  };
  EXPECT_TRUE(encode(true) == encode(false));
}

TEST(H264RecordExtras, NoSliceIsTooShort) {
  for (const int cabac : {0, 1}) {
    for (const int size : {60, 90, 120, 150, 200, 300}) {
      RecordTrial trial;
      trial.clip = "noise";
      trial.param.b_cabac = cabac;
      trial.param.i_slice_max_size = size;
      trial.param.i_slice_min_mbs = 6;
      trial.param.rc.i_qp_min = 40;
      for (const CodedPicture& picture : Code(trial)) {
        std::vector<CodedUnit> slices = picture.Of(NAL_SLICE);
        if (slices.empty()) slices = picture.Of(NAL_SLICE_IDR);
        // A slice header begins with the number of its first macroblock. 100x52 is 7 by 4
        // macroblocks, 28 in all, so a last slice that starts at 22 or before has at least the 6
        // demanded. The last is the one at risk, as it gets what the others leave.
        const uint32_t last_start = BitReader(slices.back().payload).Ue();
        EXPECT_LE(last_start, 28u - 6) << size;
      }
    }
  }
}

TEST(H264RecordExtras, MatricesComeFromAFile) {
  const std::string list8 = " = 8" + std::string(63 * 3, ' ');
  const struct {
    const char* name;
    std::string text;
    bool good;
    int intra[2];  // first two weights of 4x4 luma, intra and inter
    int inter[2];
  } kCases[] = {
      {"whole list",
       "# INTRA4X4_LUMA = 1\nINTRA4X4_LUMA = 9,10 11,12,\n13,14,15,16, 17,18,19,20, 21,22,23,24",
       true,
       {9, 10},
       {16, 16}},
      {"the standard's", "INTER4X4_LUMA=0\nINTRA4X4_LUMA=\n0", true, {6, 13}, {10, 14}},
      {"nothing in it", "\n", true, {16, 16}, {16, 16}},
      {"one too few",
       "INTRA4X4_LUMA = 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15\nINTER4X4_LUMA = 0",
       false,
       {},
       {}},
      {"ends after a key", "INTRA4X4_LUMA", false, {}, {}},
      {"ends in the midst", "INTRA4X4_LUMA = 1,2,3", false, {}, {}},
      {"too large", "INTRA4X4_LUMA = 256,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16", false, {}, {}},
      {"beyond any number", "INTRA4X4_LUMA = 99999999999999999999", false, {}, {}},
      {"empty", "", false, {}, {}},
  };
  // A list takes 16 values unless it begins with 0, which selects the standard's weights; lists
  // that aren't named stay flat at 16. A lone line feed is a valid file that changes nothing,
  // whereas an empty one is refused.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const std::string path = Written("matrices.cfg", c.text);
    h264_param_t param = TrialRecord();
    param.psz_cqm_file = path.c_str();
    h264_t* const h = h264_encoder_open(param);
    // The file is read while the encoder opens, so it can go before the result is looked at,
    // whether or not opening succeeded.
    std::filesystem::remove(path);
    EXPECT_EQ(h != nullptr, c.good);
    if (!h) continue;
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(h->param.cqm_4iy[i], c.intra[i]);
      EXPECT_EQ(h->param.cqm_4py[i], c.inter[i]);
    }
    h264_encoder_close(h);
  }
  h264_param_t param = TrialRecord();
  const std::string directory = testing::TempDir();
  param.psz_cqm_file = directory.c_str();
  EXPECT_EQ(h264_encoder_open(param), nullptr);
}

TEST(H264RecordExtras, WeightsThatRepeatTakeFewBytes) {
  RecordTrial trial;
  trial.pictures = 2;
  trial.param.analyse.b_transform_8x8 = 1;
  // Codes the trial anew with the settings of the moment, hence the capture by reference, and
  // measures the first picture parameter set.
  const auto bytes = [&trial] { return Code(trial).at(0).Of(NAL_PPS).at(0).payload.size(); };
  trial.param.i_cqm_preset = H264_CQM_JVT;
  EXPECT_LE(bytes(), 9u);
  trial.param.i_cqm_preset = H264_CQM_CUSTOM;
  // Lists are sent as differences and may stop where the last value fills the rest, so a flat list
  // of 40 needs little more than its first step. The 8x8 list has two values, to try a list that
  // can't stop at once.
  std::fill_n(trial.param.cqm_4iy, 16, uint8_t{40});
  std::fill_n(trial.param.cqm_4ic, 16, uint8_t{40});
  std::fill_n(trial.param.cqm_8py, 64, uint8_t{40});
  std::fill_n(trial.param.cqm_8py, 5, uint8_t{9});
  EXPECT_LE(bytes(), 60u);
}

// Black and white noise in the coarsest steps: decoders agree on residuals of 16 bits only.
TEST(H264RecordExtras, CoarseMatricesKeepResidualsInRange) {
  // Outside the loops, so that each trial draws other matrices, while the fixed seed makes every
  // run of the test draw the same ones.
  std::mt19937 weights(1);
  for (const int csp : {H264_CSP_I420, H264_CSP_I422, H264_CSP_I444}) {
    for (int qp = 36; qp <= 51; qp += 3) {
      SCOPED_TRACE("colour space " + std::to_string(csp) + ", QP " + std::to_string(qp));
      RecordTrial trial;
      trial.pictures = 4;
      trial.film = [csp](int i) {
        DrawnPicture picture(kRecordWidth, kRecordHeight, csp != H264_CSP_I444,
                             csp == H264_CSP_I420);
        // Seeded with the picture's number: pictures don't resemble each other, so prediction
        // fails and residuals stay large, yet drawing the same picture again gives the same
        // samples.
        std::mt19937 random(i);
        for (auto& plane : picture.plane) {
          for (uint8_t& sample : plane) sample = random() & 64 ? 255 : 0;
        }
        return picture;
      };
      h264_param_t& param = trial.param;
      param.cpu = 0;                // Beyond the range, plain kernels differ most from decoders.
      param.analyse.i_trellis = 1;  // rounds up more than others
      param.i_csp = csp;
      param.rc.i_rc_method = H264_RC_CQP;
      param.rc.i_qp_constant = qp;
      // The QPs go up in threes and so alternate between even and odd: 39, 45 and 51 use the 8x8
      // transform, 36, 42 and 48 don't.
      param.analyse.b_transform_8x8 = qp % 2;
      param.i_cqm_preset = H264_CQM_CUSTOM;
      const auto fill = [&weights](auto&... lists) {
        // Gives weights from 4 to 255.
        const auto draw = [&weights] { return static_cast<uint8_t>(4 + weights() % 252); };
        (std::generate(std::begin(lists), std::end(lists), draw), ...);
      };
      fill(param.cqm_4iy, param.cqm_4py, param.cqm_4ic, param.cqm_4pc, param.cqm_8iy, param.cqm_8py,
           param.cqm_8ic, param.cqm_8pc);
      // The real check is inside Code(), which compares what the decoder shows with what the
      // encoder holds.
      EXPECT_EQ(Code(trial).size(), 4u);
    }
  }
}

// The caller knows that the left half of the picture stands still.
TEST(H264RecordExtras, KnownMacroblocksAreNotSearched) {
  static int released;
  for (const int update : {0, 1}) {
    released = 0;
    const DrawnClip pan("pan", kRecordWidth, kRecordHeight);
    const DrawnPicture still = pan.Draw(0);
    // One byte for each of the 28 macroblocks of each picture. The encoder gets pointers into
    // these and writes to them, so they have to outlive Code().
    std::vector<std::vector<uint8_t>> notes(8, std::vector<uint8_t>(28));
    RecordTrial trial;
    trial.pictures = 8;
    trial.param.rc.i_rc_method = H264_RC_CQP;
    trial.param.rc.i_qp_constant = 25;
    trial.param.analyse.b_mb_info = 1;
    trial.param.analyse.b_mb_info_update = update;
    trial.film = [&](int i) {
      DrawnPicture picture = pan.Draw(i);
      for (int plane = 0; plane < 3; ++plane) {
        const int width = kRecordWidth >> (plane > 0);
        for (int y = 0; y < kRecordHeight >> (plane > 0); ++y) {
          // 48 luma columns, or 24 of chroma, are the three left macroblocks of each row, the same
          // ones that are marked below.
          std::copy_n(still.plane[plane].begin() + y * width, 48 >> (plane > 0),
                      picture.plane[plane].begin() + y * width);
        }
      }
      return picture;
    };
    trial.prepare = [&](int i, h264_picture_t* picture) {
      // Nothing is marked in picture 0, which has no picture before it that it could equal.
      for (int mb = 0; mb < 28; ++mb) notes[i][mb] = i > 0 && mb % 7 < 3;
      picture->prop.mb_info = notes[i].data();
      picture->prop.mb_info_free = [](void*) { ++released; };
      // The field holds the QP plus one, so 24 asks for QP 23, finer than the constant 25.
      picture->i_qpplus1 = i == 5 ? 24 : 0;  // What was good enough isn't any more.
    };
    EXPECT_EQ(Code(trial).size(), 8u);
    EXPECT_EQ(released, 8);
    EXPECT_EQ(notes[4][0], 1);
    // With updates on, the encoder clears the mark of a macroblock that it coded anew at the finer
    // QP, so the caller learns that it changed. In picture 4 there was nothing to improve and the
    // mark stays.
    EXPECT_EQ(notes[5][0], update ? 0 : 1);
  }
}

TEST(H264RecordExtras, OffsetsOfTheCallerCount) {
  static int released;
  released = 0;
  std::vector<float> offsets(28, 6.0f);
  const auto bytes = [&](bool coarser) {
    RecordTrial trial;
    trial.param.rc.i_rc_method = H264_RC_CRF;
    trial.prepare = [&, coarser](int, h264_picture_t* picture) {
      if (!coarser) return;
      picture->prop.quant_offsets = offsets.data();
      picture->prop.quant_offsets_free = [](void*) { ++released; };
    };
    size_t sum = 0;
    for (const CodedPicture& picture : Code(trial)) sum += picture.bytes.size();
    return sum;
  };
  // Six steps of QP double the step size; less than three quarters of the bytes is a cautious
  // demand for that.
  EXPECT_LT(4 * bytes(true), 3 * bytes(false));
  // Only the coarser run hands over offsets, once for each of its ten pictures.
  EXPECT_EQ(released, 10);
}

TEST(H264RecordExtras, RecordsAreReleasedWhenTheyAreCopied) {
  static int released;
  released = 0;
  const auto release = [](void*) { ++released; };
  h264_param_t later = TrialRecord();
  later.param_free = release;
  later.b_deblocking_filter = 0;
  RecordTrial trial;
  trial.param.param_free = release;
  trial.pictures = 3;
  trial.prepare = [&](int i, h264_picture_t* picture) {
    if (i == 1) picture->param = &later;
  };
  EXPECT_EQ(Code(trial).size(), 3u);
  // One release for the record that opened the encoder, one for the record that came with picture
  // 1.
  EXPECT_EQ(released, 2);
  trial.param.i_width = -1;
  EXPECT_EQ(h264_encoder_open(trial.param), nullptr);
  // A record is released even if the encoder refuses it, so the caller mustn't do so again.
  EXPECT_EQ(released, 3);
}

// A record that can't be coded with costs its picture, not those around it.
TEST(H264RecordExtras, ARefusedRecordCostsOnePicture) {
  for (const auto& [bframes, pyramid] : {std::pair(0, 0), {2, 0}, {5, 2}}) {
    h264_param_t param = TrialRecord();
    param.i_bframe = bframes;
    param.i_bframe_pyramid = pyramid;
    param.i_bframe_adaptive = 0;
    h264_param_t bad = param;
    // Cropping 1000 columns from a picture 100 wide can't be done.
    bad.crop_rect.i_left = 1000;
    h264_t* const h = h264_encoder_open(param);
    ASSERT_NE(h, nullptr);
    H264Decoder decoder(true);
    const DrawnClip clip("pan", kRecordWidth, kRecordHeight);
    std::map<int64_t, DrawnPicture> held;
    std::vector<DrawnPicture> shown;
    DrawnPicture picture;
    int refused = 0;
    for (int i = 0;; ++i) {
      DrawnPicture source = clip.Draw(i);
      h264_picture_t in = PictureOf(&source);
      in.i_pts = i;
      // Bad records come alone, as a pair, and as a run of 50 that is longer than any group of B
      // pictures: 1 + 2 + 50 are the 53 refusals expected below, and 47 of 100 pictures remain.
      if (i == 4 || i == 9 || i == 10 || (i >= 20 && i < 70)) in.param = &bad;
      h264_nal_t* nal;
      int nals;
      h264_picture_t out = {};
      const bool more = i < 100;
      const int size = h264_encoder_encode(h, &nal, &nals, more ? &in : nullptr, &out);
      refused += size < 0;
      // The end is an empty answer to a call without a picture. A refusal during that emptying
      // doesn't end the loop, since pictures may still wait behind it.
      if (size == 0 && !more) break;
      if (size <= 0) continue;
      // Taken before the next call changes the encoder's state. The map sorts by time, which turns
      // the order of coding into that of showing for the comparison at the end.
      held.emplace(out.i_pts, Reconstruction({.enc = h, .pic = {}}));
      if (decoder.Decode({nal->p_payload, static_cast<size_t>(size)}, &picture))
        shown.push_back(picture);
    }
    while (decoder.Decode({}, &picture)) shown.push_back(picture);
    h264_encoder_close(h);
    EXPECT_EQ(refused, 53) << bframes;
    ASSERT_EQ(shown.size(), 47u) << bframes;
    size_t place = 0;
    for (const auto& [pts, expected] : held) EXPECT_TRUE(shown[place++] == expected) << pts;
  }
}

TEST(H264RecordExtras, TextFilesEndWithALineFeed) {
  const std::string path = Written("text", "a");
  // The missing line feed is added, so a parser can count on one behind the last line.
  EXPECT_EQ(h264_slurp_file(path.c_str()), "a\n");
  std::filesystem::remove(path);
  EXPECT_EQ(h264_slurp_file(path.c_str()), std::nullopt);
}

}  // namespace
}  // namespace OrvanRTC
