// Runs of pictures with a quantiser, a share of the bits or settings of their own.
#include <gtest/gtest.h>

#include <iterator>

#include "tests/h264_encoder/record_trial.h"

namespace OrvanRTC {
namespace {

// With a constant quantiser and no adaptive one, slice_qp shows nothing but the picture's type and
// its zone.
RecordTrial ConstantQuantiser(const char* zones) {
  RecordTrial trial;
  trial.param.rc.i_rc_method = H264_RC_CQP;
  trial.param.rc.i_qp_constant = 30;
  trial.param.rc.i_aq_mode = H264_AQ_NONE;
  trial.param.rc.psz_zones = zones;
  return trial;
}

TEST(H264Zones, SetTheQuantiser) {
  // The last zone that has a picture counts.
  const std::vector<CodedPicture> coded = Code(ConstantQuantiser("2,8,q=20/4,5,b=0.5/7,7,q=45"));
  ASSERT_EQ(coded.size(), 10u);
  // The intra picture gets 3 less than 30. Half of the bits means 6 more, as the step doubles
  // every 6 QP, so pictures 4 and 5 have 36. Picture 7 is in two zones, and the later one gives it
  // 45.
  const int expected[] = {27, 30, 20, 20, 36, 36, 20, 45, 20, 30};
  for (int i = 0; i < 10; ++i) EXPECT_EQ(coded[i].slice_qp, expected[i]) << i;
}

TEST(H264Zones, LoseNothingEither) {
  RecordTrial trial = ConstantQuantiser("2,4,q=20/6,7,trellis=2,fast-pskip=1,psy-rd=1:1");
  // Quantiser 0 is lossless, and a zone that asks for 20 must not change that.
  trial.param.rc.i_qp_constant = 0;
  for (const CodedPicture& picture : Code(trial)) EXPECT_EQ(picture.slice_qp, 0);
}

TEST(H264Zones, TakeBitsFromTheRest) {
  const auto bytes_of_middle = [](const char* zones) {
    RecordTrial trial;
    trial.param.rc.i_rc_method = H264_RC_CRF;
    trial.param.rc.psz_zones = zones;
    trial.pictures = 40;
    size_t bytes = 0;
    const std::vector<CodedPicture> coded = Code(trial);
    // Pictures 20 to 29 are those of the zone. The second condition keeps the loop within what was
    // coded.
    for (size_t i = 20; i < 30 && i < coded.size(); ++i) {
      for (const CodedUnit& unit : coded[i].units) bytes += unit.size;
    }
    return bytes;
  };
  // The zone asks for 0.3 of the bits, and the test is content with less than half.
  EXPECT_LT(2 * bytes_of_middle("20,29,b=0.3"), bytes_of_middle(nullptr));
}

TEST(H264Zones, HaveSettingsOfTheirOwn) {
  const std::vector<CodedPicture> coded =
      Code(ConstantQuantiser("3,5,b=1,slices=2,no-8x8dct,deblock=-1:2/6,6,slices=3"));
  ASSERT_EQ(coded.size(), 10u);
  const size_t slices[] = {1, 1, 1, 2, 2, 2, 3, 1, 1, 1};
  // Picture 0 is left out, as the slices of an IDR picture are units of another type than
  // NAL_SLICE.
  for (int i = 1; i < 10; ++i) EXPECT_EQ(coded[i].Of(NAL_SLICE).size(), slices[i]) << i;
}

TEST(H264Zones, ChangeQualityAndRate) {
  const auto middle = [](int method, const char* zones) {
    RecordTrial trial;
    trial.clip = method == H264_RC_CRF ? "pan" : "noise";
    trial.param.rc.i_rc_method = method;
    trial.param.rc.psz_zones = zones;
    trial.pictures = 60;
    size_t bytes = 0;
    const std::vector<CodedPicture> coded = Code(trial);
    // The same 15 pictures, 30 to 44, are summed with and without the zone.
    for (size_t i = 30; i < 45 && i < coded.size(); ++i) bytes += coded[i].bytes.size();
    return static_cast<double>(bytes);
  };
  EXPECT_LT(middle(H264_RC_CRF, "30,44,crf=35"), 0.6 * middle(H264_RC_CRF, nullptr));
  EXPECT_LT(middle(H264_RC_ABR, "30,44,bitrate=100,vbv-maxrate=100,vbv-bufsize=100"),
            0.75 * middle(H264_RC_ABR, nullptr));
}

TEST(H264Zones, MayComeAsRecords) {
  // The callback is a plain function pointer, so its lambda can capture nothing and needs a static
  // counter. It is set back for when the test is repeated in one process.
  static int released;
  released = 0;
  h264_param_t two_slices = TrialRecord();
  two_slices.i_slice_count = 2;
  two_slices.param_free = [](void*) { ++released; };
  // The first zone forces quantiser 22 on pictures 2 and 3. The second leaves the bits as they are
  // with a factor of 1 and changes only the settings.
  const h264_zone_t zones[] = {{2, 3, 1, 22, 0, &two_slices}, {6, 6, 0, 0, 1, &two_slices}};
  RecordTrial trial = ConstantQuantiser(nullptr);
  trial.param.rc.zones = zones;
  trial.param.rc.i_zones = std::size(zones);
  const std::vector<CodedPicture> coded = Code(trial);
  ASSERT_EQ(coded.size(), 10u);
  EXPECT_EQ(coded[3].slice_qp, 22);
  for (int i = 1; i < 10; ++i) {
    const bool inside = i == 2 || i == 3 || i == 6;
    EXPECT_EQ(coded[i].Of(NAL_SLICE).size(), inside ? 2u : 1u) << i;
  }
  // Both zones point to the same settings, which must still be released just once.
  EXPECT_EQ(released, 1);
}

TEST(H264Zones, AreRefusedWhenTheyMakeNoSense) {
  // Not a number fails every comparison, so a test for factors of 0 or less would not catch it by
  // itself.
  for (const char* const zones :
       {"5,4,q=20", "-1,4,q=20", "0,4,b=0", "0,4,b=-1", "0,4,b=nan", "0,4,q=99", "0,4,q=", "0", "x",
        "0,4,q=20,abacus=1", "0,4,q=20,bframes=x", "0,4,q=20//5,6,q=20", "0,4,q=20;ref=1"}) {
    h264_t* const h = h264_encoder_open(ConstantQuantiser(zones).param);
    EXPECT_EQ(h, nullptr) << zones;
    // Were one accepted after all, the encoder is closed so that the failure leaks nothing.
    if (h) h264_encoder_close(h);
  }
}

}  // namespace
}  // namespace OrvanRTC
