/*
 * Tries the real-time encoder as a call would use it, on a clock that moves only when told to.
 * Judge opens the encoder through OpenForTrial and sends it one picture after another; FarEnd
 * decides which arrive and feeds reports back before later pictures, and what a decoder shows is
 * compared with Reconstruction, the encoder's own copy. Losses and speed changes come from
 * generators with fixed seeds, so a trial can be repeated; only its measured times vary.
 */
#include "tools/h264_judge/trial.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <numeric>
#include <random>

#include "h264_encoder/control/encoder.h"
#include "system_wrappers/tick_time.h"
#include "tools/cpu_time.h"
#include "tools/h264_judge/decoder.h"

namespace OrvanRTC {
namespace {

// One clock for each thread, so that trials running side by side do not move each other's time.
thread_local int64_t now_ms = 1000;

// Tells a picture that a receiver can show from one that refers to something it never got, and
// reports them to the encoder.
class FarEnd {
 public:
  explicit FarEnd(int loss) : loss_(loss) {}

  // Called once after each coded picture, before Shown is asked about it. With a loss of 10, draws
  // of 0 to 9 out of 100 are lost.
  bool Receive(const h264enc_t& enc) {
    const int id = h264enc_query(enc.enc ? const_cast<h264enc_t*>(&enc) : nullptr, kH264QueryFrame);
    const int reference = enc.enc->param.ext.i_ref_frame_id;
    const bool intra = h264_is_intra_type(enc.enc->fdec->i_type);
    const bool delivered = static_cast<int>(random_() % 100) >= loss_;
    // A picture is of use only if what it refers to was shown, so one loss spreads until a picture
    // is intra or refers to an older one that did arrive. Unknown numbers count as not shown.
    const bool decodable = delivered && (intra || shown_[reference]);
    shown_[id] = decodable;
    if (decodable) {
      // Without loss the report is there before the next picture; otherwise it takes 2 to 8
      // pictures, so reports can overtake one another.
      const int delay = loss_ == 0 ? 1 : 2 + static_cast<int>(random_() % 7);
      reports_.emplace(id + delay, id);
    }
    return delivered;
  }
  bool Shown(int id) { return shown_[id]; }

  // Before picture `next` is coded.
  void Report(h264enc_t* enc, int next) {
    // The count stands first, then up to 32 numbers at 1 to 32 and their flags at 33 to 64.
    // Further reports wait for the next call.
    int values[65] = {};
    while (!reports_.empty() && reports_.begin()->first <= next && values[0] < 32) {
      const int i = ++values[0];
      values[i] = reports_.begin()->second;
      values[32 + i] = 1;
      reports_.erase(reports_.begin());
    }
    if (values[0] > 0) {
      h264enc_control(enc, kH264Acknowledge, 0, values);
      connected_ = true;
    }
    h264enc_control(enc, kH264SetAltRateModelOff, connected_, nullptr);
  }

 private:
  const int loss_;
  std::mt19937 random_{1};
  bool connected_ = false;
  std::map<int, bool> shown_;
  std::multimap<int, int> reports_;  // By the picture before which they arrive.
};

}  // namespace

void PassTime(int milliseconds) { now_ms += milliseconds; }

// Points into the picture without copying, so the picture has to outlive the image.
h264enc_image_t ImageOf(const DrawnPicture& picture) {
  return {.plane = {picture.plane[0].data(), picture.plane[1].data(), picture.plane[2].data()},
          .i_stride = {picture.width, picture.ChromaWidth(), picture.ChromaWidth()},
          .i_width = picture.width,
          .i_height = picture.height};
}

// The luma of a second clip serves as chroma, at full height, and at half width unless the format
// is 4:4:4. Since its width depends on format_, that member must be declared before it.
DrawnColourClip::DrawnColourClip(const std::string& name, int width, int height, int csp)
    : format_(h264_chroma_format_of(csp & H264_CSP_MASK)),
      luma_(name, width, height),
      chroma_(name, format_ == CHROMA_444 ? width : width / 2, height) {}

DrawnPicture DrawnColourClip::Draw(int index) const {
  const DrawnPicture drawn = luma_.Draw(index);
  if (format_ == CHROMA_420) return drawn;
  DrawnPicture picture(drawn.width, drawn.height, format_ != CHROMA_444, 0);
  picture.plane[0] = drawn.plane[0];
  // Planes 1 and 2 are drawn 3 and 6 pictures ahead, so that in a moving clip they differ from
  // each other and a swap would be noticed.
  for (int plane = 1; plane < 3; ++plane)
    picture.plane[plane] = chroma_.Draw(index + 3 * plane).plane[0];
  return picture;
}

h264enc_t* OpenForTrial(const H264Trial& trial) {
  // Set before the encoder is opened, so that it never sees the real time.
  TickTime::SetSource([] { return now_ms; });
  h264enc_settings_t settings = {};
  settings.i_usage = trial.usage;
  settings.i_ladder_width[0] = trial.width;
  settings.i_ladder_height[0] = trial.height;
  settings.f_max_fps = settings.f_min_fps = static_cast<float>(trial.fps);
  // A quantiser of 0 means that none is fixed, and the encoder may range from 10 to 51.
  settings.i_qp_min = trial.qp ? trial.qp : 10;
  settings.i_qp_max = trial.qp ? trial.qp : 51;
  h264enc_t* enc = nullptr;
  if (h264enc_open(&enc, &settings) != 0) {
    std::fprintf(stderr, "The encoder refuses %d x %d\n", trial.width, trial.height);
    std::exit(1);
  }
  enc->enc->param.b_full_recon = 1;
  enc->enc->param.cpu &= trial.cpu;
  // The functions were chosen when the encoder was opened, so they are chosen again after the mask
  // has taken processor features away.
  h264_encoder_init_kernels(enc->enc);
  h264enc_control(enc, kH264SetBitrate, trial.bitrate, nullptr);
  h264enc_control(enc, kH264SetSpeedLevel, trial.speed_level, nullptr);
  if (trial.usage == kH264UsageCall) {
    h264enc_control(enc, kH264SetSyncInterval, 6, nullptr);
    h264enc_control(enc, kH264SetAltRateModel, 1, nullptr);
  }
  return enc;
}

DrawnPicture Reconstruction(const h264enc_t& enc) {
  const h264_param_t& param = enc.enc->param;
  const h264_frame_t& frame = *enc.enc->fdec;
  const h264_mb_t& mb = enc.enc->mb;
  DrawnPicture picture(param.i_width, param.i_height, mb.chroma_h_shift, mb.chroma_v_shift);
  for (int plane = 0; plane < h264_luma_planes(enc.enc); ++plane) {
    for (int y = 0; y < picture.height; ++y) {
      std::memcpy(&picture.plane[plane][static_cast<size_t>(y) * picture.width],
                  frame.plane[plane] + y * ptrdiff_t{frame.i_stride[plane]}, picture.width);
    }
  }
  // Three full planes mean 4:4:4, and all is copied. Otherwise both chroma planes lie interleaved
  // in plane 1: sample 3 of a row is found at bytes 6 and 7.
  if (frame.i_plane == 3) return picture;
  for (int y = 0; y < picture.ChromaHeight(); ++y) {
    const uint8_t* row = frame.plane[1] + y * ptrdiff_t{frame.i_stride[1]};
    for (int x = 0; x < picture.ChromaWidth(); ++x) {
      const size_t at = static_cast<size_t>(y) * picture.ChromaWidth() + x;
      picture.plane[1][at] = row[2 * x];
      picture.plane[2][at] = row[2 * x + 1];
    }
  }
  return picture;
}

H264Verdict Judge(const H264Trial& trial) {
  h264enc_t* enc = OpenForTrial(trial);
  const DrawnClip clip(trial.clip, trial.width, trial.height);
  H264Decoder decoder;
  FarEnd far_end(trial.loss);
  H264Verdict verdict;
  std::mt19937 speeds(1);
  std::vector<double> times;
  double psnr = 0;
  int judged = 0;
  const int pictures = trial.film.empty()
                           ? trial.pictures
                           : std::min(trial.pictures, static_cast<int>(trial.film.size()));
  for (int i = 0; i < pictures; ++i) {
    const DrawnPicture source = trial.film.empty() ? clip.Draw(i) : trial.film[i];
    // A little slower than the target, so that none is dropped.
    PassTime(1000 / trial.fps + 4);
    if (trial.usage == kH264UsageCall) {
      // The query gives the number of the last picture, hence one more for the picture about to be
      // coded.
      far_end.Report(enc, h264enc_query(enc, kH264QueryFrame) + 1);
    }
    // Once for each second of film, a speed level from 0 to 5 is drawn.
    if (trial.any_speed && i % trial.fps == trial.fps - 1)
      h264enc_control(enc, kH264SetSpeedLevel, static_cast<int>(speeds() % 6), nullptr);
    const uint8_t* data = nullptr;
    const double start = CpuMicroseconds();
    const int size = h264enc_encode(enc, ImageOf(source), &data);
    times.push_back((CpuMicroseconds() - start) / 1e6);
    if (size <= 0) {
      ++verdict.left_out;
      continue;
    }
    ++verdict.coded;
    verdict.bytes += size;
    const std::span<const uint8_t> unit(data, size);
    if (trial.on_picture) trial.on_picture(*enc, unit);
    const bool delivered = far_end.Receive(*enc);
    const DrawnPicture expected = Reconstruction(*enc);
    if (!trial.decode) {
      psnr += LumaPsnr(source, expected);
      ++judged;
      continue;
    }
    if (!delivered) continue;
    DrawnPicture shown;
    const bool decoded = decoder.Decode(unit, &shown);
    // Asked only after decoding, because the decoder must get every unit that arrived, even one
    // whose picture is of no use for lack of its reference.
    if (!far_end.Shown(h264enc_query(enc, kH264QueryFrame))) continue;
    if (!decoded) {
      ++verdict.undecoded;
      continue;
    }
    verdict.different += shown != expected;
    psnr += LumaPsnr(source, shown);
    ++judged;
  }
  // Copied out before the encoder that owns it is closed.
  verdict.stat = enc->enc->stat;
  verdict.rows_again = static_cast<int>(verdict.stat.i_rows_again);
  h264enc_close(enc);
  verdict.psnr = judged ? psnr / judged : 0;
  // Pictures left out still take up time: 50000 bytes over 100 pictures at 15 a second are 400
  // kbit in 6.7 seconds, or 60 kbit/s.
  verdict.kbps = static_cast<double>(verdict.bytes) * 8 / 1000 * trial.fps / pictures;
  const double total = std::accumulate(times.begin(), times.end(), 0.0);
  verdict.pictures_per_second = static_cast<double>(times.size()) / total;
  std::sort(times.begin(), times.end(), std::greater<>());
  // At least one picture, so short trials use the slowest alone; 250 give two. The result is their
  // mean time as a multiple of the overall mean.
  const size_t percent = std::max<size_t>(times.size() / 100, 1);
  verdict.slowest_percent = std::accumulate(times.begin(), times.begin() + percent, 0.0) /
                            static_cast<double>(percent) / (total / times.size());
  return verdict;
}

}  // namespace OrvanRTC
