// Settings that change at any time, in any order: whatever is sent has to decode exactly.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "tools/vp8_judge/session.h"

namespace OrvanRTC {
namespace {

// Drives the encoder through random but repeatable sessions, one seed for each parameter, and
// checks that the decoder ends with the encoder's own picture. A run starts from random settings;
// then, for each picture, something may change, network figures and confirmations come in, and a
// picture of the size now configured is coded with random flags. All draws come from one
// generator, so an added or reordered draw changes what follows it for that seed. The values have
// to stay within what the encoder accepts, because a refused configuration or picture fails the
// test.
class AnySettings : public testing::TestWithParam<int> {
 protected:
  // Both ends are included: Number(-16, 16) takes a remainder of 33, so 0 to 32, and shifts it
  // down by 16.
  int Number(int low, int high) {
    return low + static_cast<int>(random_() % static_cast<uint32_t>(high - low + 1));
  }
  uint32_t Unsigned(int low, int high) { return static_cast<uint32_t>(Number(low, high)); }

  Vp8Settings FirstSettings() {
    static constexpr uint32_t kModes[] = {VID_CODEC_STANDARD_MODE, VID_CODEC_FRAME_ID_MODE,
                                          VID_CODEC_FRAME_ID_MODE | VID_CODEC_RESIZE_INTER_FRAMES};
    Vp8Settings settings(Number(1, 200), Number(1, 160));
    settings.flags = kModes[Number(0, 2)];
    settings.cpu_used = Number(-16, 16);
    settings.noise_sensitivity = Number(0, 4);
    settings.token_partitions = Number(0, 3);
    // The first factor switches the threshold off in about half of the sessions.
    settings.static_threshold = Number(0, 1) * Number(0, 2000);
    vid_codec_enc_cfg_t& config = settings.config;
    config.g_threads = Unsigned(1, 4);
    config.g_profile = Unsigned(0, 3);
    config.g_error_resilient_mode = Number(0, 3);
    config.rc_target_kbps = Unsigned(10, 2000);
    config.rc_dropframe_thresh = Unsigned(0, 1) * Unsigned(0, 100);
    config.rc_resize_allowed = Unsigned(0, 1);
    config.rc_end_usage = Unsigned(0, 3);
    config.rc_min_quantizer = Unsigned(0, 10);
    // Starts where the range of the minimum ends, so that the minimum can't exceed it.
    config.rc_max_quantizer = Unsigned(10, 63);
    config.kf_max_dist = Unsigned(0, 30);
    return settings;
  }

  void SetLayers(vid_codec_enc_cfg_t* config) {
    const uint32_t layers = Unsigned(1, 3), top = layers - 1;
    config->ts_number_layers = layers;
    config->ts_periodicity = 4;
    for (uint32_t i = 0; i < layers; ++i) {
      config->ts_target_bitrate[i] = 100 * (i + 1);
      config->ts_rate_decimator[i] = 1u << (top - i);
    }
    // Three layers give 0, 2, 1, 2, two give 0, 1, 0, 1 and one gives zeros, which agrees with the
    // decimators 4, 2, 1 and their shorter forms.
    const uint32_t ids[4] = {0, top, top / 2, top};
    std::copy_n(ids, 4, config->ts_layer_id);
  }

  void SetSegments(Vp8Session* session) {
    const vp8_common& cm = session->Compressor().common;
    std::vector<uint8_t> map(cm.mb_count);
    for (uint8_t& segment : map) segment = static_cast<uint8_t>(Number(0, 3));
    const vp8_roi_map roi = {map.data(),
                             static_cast<uint32_t>(cm.mb_rows),
                             static_cast<uint32_t>(cm.mb_cols),
                             {Number(-63, 63), 5, 0, -5},
                             {Number(-63, 63), 3, 0, -5},
                             {0, 1, 2, 3}};
    vid_codec_control(session->Encoder(), VP8E_SET_ROI_MAP, &roi);
    // The segment numbers serve a second time, now as the map of active macroblocks.
    const vp8_active_map_t active = {map.data(), roi.rows, roi.columns};
    if (Number(0, 1)) vid_codec_control(session->Encoder(), VP8E_SET_ACTIVE_MAP, &active);
  }

  // Most of the time nothing.
  void ChangeSomething(Vp8Session* session) {
    vid_codec_enc_cfg_t config = session->Config();
    const vp8_scaling_mode scaling = {Number(0, 3), Number(0, 3)};
    vid_codec_ctx_t* const encoder = session->Encoder();
    // Twelve of the 26 values do something. Cases that break hand the edited copy to Configure
    // below; the others act through a control, or not at all, and return.
    switch (Number(0, 25)) {
      case 0:
        config.g_w = Unsigned(1, 220);
        config.g_h = Unsigned(1, 180);
        break;
      case 1:
        config.rc_target_kbps = Unsigned(1, 3000);
        break;
      case 2:
        config.g_threads = Unsigned(0, 4);
        break;
      case 3:
        SetLayers(&config);
        break;
      case 4:
        config.g_profile = Unsigned(0, 3);
        break;
      case 5:
        return SetSegments(session);
      case 6:
        if (!session->Compressor().common.frame_id_mode) {
          vid_codec_control(encoder, VP8E_SET_SCALE_MODE, &scaling);
        }
        return;
      case 7:
        vid_codec_control(encoder, VP8E_SET_NOISE_SENSITIVITY, Number(0, 4));
        return;
      case 8:
        vid_codec_control(encoder, VP8E_SET_CPU_USED, Number(-16, 16));
        return;
      case 9:
        vid_codec_control(encoder, VP8E_SET_TOKEN_PARTITIONS, Number(0, 3));
        return;
      case 10:
        vid_codec_control(encoder, VP8E_SET_TUNING, Number(0, 1));
        return;
      case 11:
        vid_codec_control(encoder, VP8E_SET_SHARPNESS, Number(0, 7));
        return;
      default:
        return;
    }
    ASSERT_EQ(session->Configure(config), VID_CODEC_OK);
  }

  uint32_t FrameFlags() {
    uint32_t flags = 0;
    // Each further bit needs another one-in-six draw, so five of six pictures have no flags and
    // high bits are rare.
    for (uint32_t flag = 1; Number(0, 5) == 0 && flag <= VP8_EFLAG_FORCE_ALTREF; flag <<= 1) {
      if (Number(0, 3) == 0) flags |= flag;
    }
    // Forcing a reference while forbidding its update is refused as an invalid parameter.
    if (flags & VP8_EFLAG_FORCE_GOLDEN) flags &= ~VP8_EFLAG_NO_UPDATE_GOLDEN;
    if (flags & VP8_EFLAG_FORCE_ALTREF) flags &= ~VP8_EFLAG_NO_UPDATE_ALTREF;
    return flags;
  }

  void Report(vid_codec_extra_t* extra) {
    extra->target_bitrate = Number(10, 3000);
    extra->frame_rate = Number(1, 40);
    extra->skip_second_stream = Number(0, 9) == 0;
    extra->adaptive_length = Number(0, 10);
  }

  std::mt19937 random_{static_cast<uint32_t>(GetParam())};
};

TEST_P(AnySettings, DecodeExactly) {
  for (int run = 0; run < 10; ++run) {
    Vp8Session session(FirstSettings());
    const std::string& name = kDrawnClips[static_cast<size_t>(Number(0, 5))];
    for (int i = 0; i < 40; ++i) {
      ChangeSomething(&session);
      Report(&session.Extra());
      // A start of 2 confirms the last id less 2 and less 3; a start of 4 confirms nothing.
      for (int back = Number(0, 4); back < 4; ++back) {
        session.Acknowledge(session.Extra().frame_id - back);
      }
      // Drawn only after ChangeSomething, which may have set another size.
      const DrawnClip clip(name, static_cast<int>(session.Config().g_w),
                           static_cast<int>(session.Config().g_h));
      const Vp8Outcome outcome = session.Code(clip.Draw(i), FrameFlags());
      ASSERT_EQ(outcome.result, VID_CODEC_OK) << run << " " << i;
      ASSERT_TRUE(outcome.equal || outcome.taken_back || outcome.bytes.empty()) << run << " " << i;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, AnySettings, testing::Range(0, 6));

}  // namespace
}  // namespace OrvanRTC
