/*
 * Builds the settings for the H.264 encoder's two streams, and picks its speed level from a device
 * number. The main stream gets its own size and a ladder of smaller ones, each with a range of
 * rates that follows from its pixels and the frame rate. The second stream gets one reduced size
 * at a fixed low frame rate. One bitrate is divided between them: the second stream's part is
 * weighed by width and frame rate, then held within narrow limits, and the main stream has what
 * remains.
 */
#include "modules/video_coding/codecs/avcodec/stream_settings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "common_video/video_packet.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kSmallestQuantiser = 10;
constexpr int32_t kLargestQuantiser = 43;  // beyond it nobody reads a text or knows a face
constexpr float kSecondStreamFrameRate = 6;
constexpr int32_t kSecondStreamSide = 288;
// Two of them and two voices pass a way of 200 kbit/s.
constexpr int32_t kLeastSecondKbps = 30;
constexpr int32_t kMostSecondKbps = 50;
constexpr int32_t kSmallestLadderSide = 80;  // of sizes that the table doesn't know

struct Size {
  int32_t width, height;
};

// Taken from the encoder's own array, so that a ladder fits into the settings entry for entry.
constexpr size_t kLadderEntries = std::size(h264enc_settings_t{}.i_ladder_width);
using Ladder = std::array<Size, kLadderEntries>;  // largest first, ends with a size of 0

constexpr Ladder kLadders[] = {
    {{{3840, 2160},
      {2560, 1440},
      {1920, 1080},
      {1280, 720},
      {848, 480},
      {640, 360},
      {424, 240},
      {320, 180},
      {212, 120},
      {168, 96},
      {112, 64},
      {84, 48}}},
    {{{3840, 2880},
      {2560, 1920},
      {1920, 1440},
      {1280, 960},
      {960, 720},
      {640, 480},
      {480, 360},
      {320, 240},
      {240, 180},
      {160, 120},
      {128, 96},
      {84, 64},
      {64, 48}}},
    {{{2880, 2880},
      {1920, 1920},
      {1440, 1440},
      {960, 960},
      {720, 720},
      {480, 480},
      {360, 360},
      {240, 240},
      {180, 180},
      {120, 120},
      {96, 96},
      {64, 64},
      {48, 48}}},
    {{{2880, 1920},
      {2160, 1440},
      {1440, 960},
      {1080, 720},
      {720, 480},
      {540, 360},
      {360, 240},
      {272, 180},
      {180, 120},
      {144, 96},
      {96, 64},
      {72, 48}}},
};

constexpr int32_t RoundUp(int32_t value, int32_t step) { return (value + step - 1) / step * step; }

// The size itself and the ones below it.
Ladder LadderFrom(Size size) {
  // The tables hold landscape and square sizes only, so a portrait size is turned for the search
  // and the entries found are turned back.
  const bool portrait = size.width < size.height;
  const Size landscape = portrait ? Size{size.height, size.width} : size;
  Ladder result = {};
  for (const Ladder& ladder : kLadders) {
    const auto found = std::find_if(ladder.begin(), ladder.end(), [&](const Size& entry) {
      return entry.width == landscape.width && entry.height == landscape.height;
    });
    if (found == ladder.end()) continue;
    // What follows the copied entries stays 0, which is where SetLadder stops.
    std::copy(found, ladder.end(), result.begin());
    if (portrait) {
      for (Size& entry : result) std::swap(entry.width, entry.height);
    }
    return result;
  }
  // Without a table entry there are three steps: the size, 7/10 of it and half of it. 1000x600
  // gives 700x420 and 500x300. 200x150 gives 140x106, while 100x76 is dropped for its short side.
  // The half is never larger than the 7/10, so no gap arises before a size that is kept.
  result[0] = size;
  result[1] = {RoundUp(size.width * 7 / 10, 4), RoundUp(size.height * 7 / 10, 2)};
  result[2] = {RoundUp(size.width / 2, 4), RoundUp(size.height / 2, 2)};
  for (Size* entry : {&result[1], &result[2]}) {
    if (std::min(entry->width, entry->height) < kSmallestLadderSide) *entry = {};
  }
  return result;
}

// Reads f_max_fps, which must be set before. At 15 frames per second 640x360 gets rates from 200
// to 600. At 30, 1280x720 has four times the pixels, so 200 * 1.516 * 2.828 gives 857, and the
// upper rate is 2571.
void SetLadder(const Ladder& ladder, h264enc_settings_t* settings) {
  const double frame_rate_factor = std::pow(settings->f_max_fps / 15, 0.6);
  for (size_t i = 0; i < kLadderEntries && ladder[i].width > 0; ++i) {
    const double pixels = static_cast<double>(ladder[i].width) * ladder[i].height;
    settings->i_ladder_width[i] = ladder[i].width;
    settings->i_ladder_height[i] = ladder[i].height;
    settings->i_ladder_lower_rate[i] =
        static_cast<int32_t>(frame_rate_factor * 200 * std::pow(pixels / 640 / 360, 0.75));
    settings->i_ladder_upper_rate[i] = 3 * settings->i_ladder_lower_rate[i];
  }
}

// Keeps the shape of the main picture, apart from rounding. 320x240 becomes 144x108, being below
// 640 on its longer side. From there on the longer side becomes 288: 1280x720 gives 288x162, and
// 720x1280 gives 164x288.
Size SecondStreamSize(Size main) {
  if (std::max(main.width, main.height) < 640) {
    const int32_t width = RoundUp(static_cast<int32_t>(main.width / 2 * 0.9), 4);
    return {width, RoundUp(main.height * width / main.width, 2)};
  }
  if (main.width > main.height) {
    return {kSecondStreamSide, RoundUp(main.height * kSecondStreamSide / main.width, 2)};
  }
  return {RoundUp(main.width * kSecondStreamSide / main.height, 4), kSecondStreamSide};
}

}  // namespace

H264StreamSettings MakeH264StreamSettings(const VideoCodec& codec, bool confirmed_references) {
  H264StreamSettings result;
  const Size size{codec.width, codec.height};
  const float frame_rate = codec.max_frame_rate;

  h264enc_settings_t& main = result.main;
  main.i_width = size.width;
  main.i_height = size.height;
  main.b_pre_denoise = 1;
  main.f_max_fps = frame_rate;
  main.i_qp_min = kSmallestQuantiser;
  main.i_qp_max = kLargestQuantiser;
  if (confirmed_references) {
    main.i_usage = kH264UsageCall;
    main.i_preference = kH264PreferBoth;
    main.b_fps_adapt = main.b_resolution_adapt = 1;
    main.i_max_skip_frames = 1;
    // Leaves the encoder room to drop to 12 frames per second out of 30; in the other mode the
    // lower limit equals the upper one.
    main.f_min_fps = 0.4f * frame_rate;
  } else {
    main.i_usage = kH264UsageBroadcast;
    main.i_preference = kH264PreferNothing;
    main.f_min_fps = frame_rate;
  }
  // Has to come after f_max_fps is set, since the rates of the ladder depend on it.
  SetLadder(LadderFrom(size), &main);

  h264enc_settings_t& second = result.second;
  const Size second_size = SecondStreamSize(size);
  second.i_usage = confirmed_references ? kH264UsageExtraStream : kH264UsageBroadcast;
  second.i_preference = kH264PreferNothing;
  second.i_width = second.i_ladder_width[0] = second_size.width;
  second.i_height = second.i_ladder_height[0] = second_size.height;
  second.b_pre_denoise = 1;
  second.f_max_fps = second.f_min_fps = kSecondStreamFrameRate;
  second.i_qp_min = kSmallestQuantiser;
  second.i_qp_max = static_cast<int32_t>(codec.max_quantiser);

  // For 1280x720 at 15 frames per second the product is about 0.05, so the floor of 0.1 applies
  // and the share is 0.1 / 1.1, about 9 percent.
  const double weight =
      std::max(0.1, std::pow(static_cast<double>(second_size.width) / size.width, 1.5) *
                        std::pow(kSecondStreamFrameRate / frame_rate, 0.75));
  result.second_share = static_cast<float>(weight / (1 + weight));
  // The cap keeps a huge unsigned bitrate from turning negative in the signed arithmetic below.
  const auto rate = static_cast<int32_t>(std::min<uint32_t>(codec.max_bitrate, INT32_MAX / 2));
  // With that share, 400 gives 36 here and 364 to the main stream; 1000 would give 90, which is
  // cut to 50. second_share itself keeps the value from before these limits.
  second.i_bitrate =
      std::clamp(static_cast<int32_t>(static_cast<float>(rate) * result.second_share),
                 kLeastSecondKbps, kMostSecondKbps);
  // A rate of 30 or less is used up by the second stream's minimum, and the main stream still gets
  // 1 rather than 0 or a negative number.
  main.i_bitrate = std::max(rate - second.i_bitrate, 1);
  return result;
}

int32_t H264SpeedLevel(int32_t magic_id, int32_t width, int32_t height) {
  // Both sides must reach their limit. Number 1005 gives 2 at 1280x720 but 3 at 640x360; numbers
  // not named below give 1 at any size.
  const bool large = width >= 1280 && height >= 720;
  if (magic_id == 4000 || magic_id == 3000) return 3;
  if ((magic_id >= 1005 && magic_id <= 1099) || magic_id == 1199) return large ? 2 : 3;
  if (magic_id == 1004 || magic_id == 1104) return large ? 1 : 2;
  return 1;
}

}  // namespace OrvanRTC
