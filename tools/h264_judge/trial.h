// Codes a clip with the H.264 encoder as a call would, decodes it again, and compares what a viewer
// sees with what the encoder believes.
#ifndef TOOLS_H264_JUDGE_TRIAL_H_
#define TOOLS_H264_JUDGE_TRIAL_H_

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "h264_encoder/control/instance.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

struct H264Trial {
  std::string clip = "pan";
  std::vector<DrawnPicture> film = {};  // In place of the clip, unless empty.
  int width = 640;
  int height = 360;
  int pictures = 100;
  int usage = kH264UsageCall;
  int speed_level = 3;
  bool any_speed = false;  // Another level every second.
  int fps = 15;
  int bitrate = 600;   // kbit/s
  int qp = 0;          // Held, unless 0.
  int loss = 0;        // Per cent of the access units.
  uint32_t cpu = ~0u;  // Flags that the encoder may use.
  bool decode = true;
  std::function<void(const h264enc_t&, std::span<const uint8_t> unit)> on_picture = nullptr;
};

struct H264Verdict {
  int coded = 0;
  int left_out = 0;   // Dropped or skipped.
  int undecoded = 0;  // Decodable by all that was received, but no picture came out.
  int different = 0;  // From the reconstruction.
  int rows_again = 0;
  int64_t bytes = 0;
  double kbps = 0;
  double psnr = 0;  // Mean of the decoded pictures; of the reconstructions without decoding.
  double pictures_per_second = 0;
  double slowest_percent = 0;  // Time of the slowest 1 % over the average.
  h264_stat_t stat = {};
};

// Times pass on a clock of the calling thread. Ends the program with a message when the encoder
// refuses to open.
H264Verdict Judge(const H264Trial& trial);

// An open encoder of these settings, which takes a picture whenever it is asked.
h264enc_t* OpenForTrial(const H264Trial& trial);
void PassTime(int milliseconds);

// The picture that the encoder holds for the last one coded.
DrawnPicture Reconstruction(const h264enc_t& enc);

h264enc_image_t ImageOf(const DrawnPicture& picture);

// A clip with the chroma of a colour space (h264_csp). Where that isn't I420, chroma moves like
// luma and has as much detail.
class DrawnColourClip {
 public:
  DrawnColourClip(const std::string& name, int width, int height, int csp);

  DrawnPicture Draw(int index) const;

 private:
  const int format_;
  const DrawnClip luma_;
  const DrawnClip chroma_;
};

}  // namespace OrvanRTC

#endif  // TOOLS_H264_JUDGE_TRIAL_H_
