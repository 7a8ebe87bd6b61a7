// The summary that heads the statistics of a first pass.
#include <algorithm>
#include <sstream>

#include "h264_encoder/control/param_options.h"

namespace OrvanRTC {

// Matches reads this text back by option name and compares the values as strings, so names and
// spelling here must stay in step with it.
std::string h264_param2string(const h264_param_t& p) {
  constexpr int kSampleBits = 8;
  const h264_param_analyse_t& analyse = p.analyse;
  // A stream of its own keeps the summary independent of any other output's formatting.
  std::ostringstream text;
  text.exceptions(std::ios::badbit);  // without memory, rather than end early
  text << p.i_width << 'x' << p.i_height << " fps=" << p.i_fps_num << '/' << p.i_fps_den
       << " timebase=" << p.i_timebase_num << '/' << p.i_timebase_den << " bitdepth=" << kSampleBits
       << " weightp=" << std::max(analyse.i_weighted_pred, 0) << " bframes=" << p.i_bframe;
  // Without B pictures these four are left out; Matches then takes "0" for one missing from the
  // present run.
  if (p.i_bframe) {
    text << " b_pyramid=" << p.i_bframe_pyramid << " b_adapt=" << p.i_bframe_adaptive
         << " direct=" << analyse.i_direct_mv_pred << " open_gop=" << p.b_open_gop;
  }
  text << " intra_refresh=" << p.b_intra_refresh << " bluray_compat=" << p.b_bluray_compat
       << " interlaced=" << (p.b_fake_interlaced ? "fake" : "0") << " keyint=";
  // Both passes have to write the same word, as Matches doesn't read it as a number.
  if (p.i_keyint_max == H264_KEYINT_INFINITE) {
    text << "infinite";
  } else {
    text << p.i_keyint_max;
  }
  text << " rc_lookahead=" << p.rc.i_lookahead;
  if (p.rc.i_rc_method == H264_RC_CQP) text << " qp=" << p.rc.i_qp_constant;
  return text.str();
}

}  // namespace OrvanRTC
