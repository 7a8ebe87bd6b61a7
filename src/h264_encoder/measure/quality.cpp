/*
 * Scores the reconstructed picture fdec against its source fenc and, apart from that, stores
 * reconstructions in a raw file. The scores go straight into the caller's properties, and only
 * those that the parameters ask for. The dump hangs on h->i_dump_file: opening sets it, each dump
 * writes one picture through it, and closing resets it to -1, at which dumping and closing do
 * nothing.
 */
#include "h264_encoder/measure/quality.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cmath>
#include <vector>

namespace OrvanRTC {
namespace {

double Psnr(uint64_t ssd, uint64_t samples) {
  constexpr double kPerfect = 100;
  // The mean squared error as a fraction of the squared peak of 255: an ssd of 65025 over 100
  // samples gives 0.01, so 20 dB. Anything up to 1e-10 gives 100 dB, which also keeps a perfect
  // match away from the logarithm of zero.
  const double mse = static_cast<double>(ssd) / (255.0 * 255.0 * static_cast<double>(samples));
  return mse <= 1e-10 ? kPerfect : -10 * std::log10(mse);
}

void MeasurePsnr(const h264_t* h, h264_image_properties_t* prop) {
  const h264_frame_t* const fenc = h->fenc;
  const h264_frame_t* const fdec = h->fdec;
  const int width = h->param.i_width;
  const int height = h->param.i_height;
  const int chroma_height = height >> h->mb.chroma_v_shift;
  uint64_t ssd[3];
  for (int i = 0; i < h264_luma_planes(h); ++i) {
    ssd[i] = h264_pixel_ssd_wxh(&h->pixf, fenc->plane[i], fenc->i_stride[i], fdec->plane[i],
                                fdec->i_stride[i], width, height);
  }
  if (fdec->i_plane == 2) {
    h264_pixel_ssd_nv12(&h->pixf, fenc->plane[1], fenc->i_stride[1], fdec->plane[1],
                        fdec->i_stride[1], width / 2, chroma_height, &ssd[1], &ssd[2]);
  }
  const uint64_t luma = uint64_t{1} * width * height;
  const uint64_t chroma = uint64_t{1} * (width >> h->mb.chroma_h_shift) * chroma_height;
  for (int i = 0; i < 3; ++i) prop->f_psnr[i] = Psnr(ssd[i], i ? chroma : luma);
  // Pools the errors of all samples instead of averaging the three results, so luma weighs more
  // where chroma has fewer samples: 640x480 in 4:2:0 has 307200 of luma and twice 76800 of chroma.
  prop->f_psnr_avg = Psnr(ssd[0] + ssd[1] + ssd[2], luma + 2 * chroma);
}

// Of 8x8 windows, each four samples beside the last; the outermost samples don't count.
void MeasureSsim(const h264_t* h, h264_image_properties_t* prop) {
  constexpr int kBorder = 2;
  const int width = h->param.i_width - kBorder;
  const int height = h->param.i_height - kBorder;
  struct alignas(16) Sums {
    int32_t of_block[4];
  };
  std::vector<Sums> buffer(2 * (width / 4 + 3));
  const auto inside = [](const h264_frame_t* frame) {
    return frame->plane[0] + kBorder * (frame->i_stride[0] + 1);
  };
  int windows = 0;
  const float sum =
      h264_pixel_ssim_wxh(&h->pixf, inside(h->fenc), h->fenc->i_stride[0], inside(h->fdec),
                          h->fdec->i_stride[0], width, height, buffer.data(), &windows);
  // A picture too small for a single window counts as perfect, without a division by zero.
  prop->f_ssim = windows ? sum / windows : 1;
}

}  // namespace

void h264_measure_quality(const h264_t* h, h264_image_properties_t* prop) {
  if (h->param.analyse.b_psnr) MeasurePsnr(h, prop);
  if (h->param.analyse.b_ssim) MeasureSsim(h, prop);
}

int h264_frame_dump_open(h264_t* h) {
  h->i_dump_file = -1;
  if (!h->param.psz_dump_yuv) return 0;
  // O_NONBLOCK lets the opening of a pipe without a reader fail instead of wait. What opens but is
  // no regular file is turned down below, since pwrite needs positions; its descriptor stays in h
  // until h264_frame_dump_close.
  h->i_dump_file =
      open(h->param.psz_dump_yuv, O_WRONLY | O_CREAT | O_TRUNC | O_NONBLOCK | O_CLOEXEC, 0666);
  struct stat about;
  return h->i_dump_file >= 0 && fstat(h->i_dump_file, &about) == 0 && S_ISREG(about.st_mode) ? 0
                                                                                             : -1;
}

void h264_frame_dump(const h264_t* h) {
  if (h->i_dump_file < 0) return;
  const h264_frame_t* const fdec = h->fdec;
  const int width = h->param.i_width;
  const int height = h->param.i_height;
  const int chroma_width = width >> h->mb.chroma_h_shift;
  const int chroma_height = height >> h->mb.chroma_v_shift;
  const size_t luma = size_t{1} * width * height;
  const size_t chroma = size_t{1} * chroma_width * chroma_height;
  std::vector<uint8_t> picture(luma + 2 * chroma);
  uint8_t* const planes[3] = {picture.data(), &picture[luma], &picture[luma + chroma]};
  for (int i = 0; i < h264_luma_planes(h); ++i)
    h->mc.plane_copy(planes[i], width, fdec->plane[i], fdec->i_stride[i], width, height);
  if (fdec->i_plane == 2) {
    h->mc.plane_copy_deinterleave(planes[1], chroma_width, planes[2], chroma_width, fdec->plane[1],
                                  fdec->i_stride[1], chroma_width, chroma_height);
  }
  // i_frame picks the place, so pictures may come in any order: at 640x480 in 4:2:0 each takes
  // 460800 bytes, and frame 3 starts at 1382400.
  auto place = static_cast<off_t>(picture.size()) * fdec->i_frame;
  for (size_t written = 0; written < picture.size();) {
    const ssize_t count =
        pwrite(h->i_dump_file, picture.data() + written, picture.size() - written, place);
    if (count <= 0) return;
    written += count;
    place += count;
  }
}

void h264_frame_dump_close(h264_t* h) {
  if (h->i_dump_file >= 0) close(h->i_dump_file);
  h->i_dump_file = -1;
}

}  // namespace OrvanRTC
