// Short films drawn by arithmetic, on which video encoders are tried: the same pictures on every
// machine.
#ifndef TOOLS_DRAWN_CLIPS_DRAWN_CLIPS_H_
#define TOOLS_DRAWN_CLIPS_DRAWN_CLIPS_H_

#include <cstdint>
#include <string>
#include <vector>

namespace OrvanRTC {

// Planes without gaps between rows. Chroma is halved so often in each direction, and rounded up:
// clips are I420.
struct DrawnPicture {
  DrawnPicture() = default;
  DrawnPicture(int width, int height, int h_shift = 1, int v_shift = 1);

  int ChromaWidth() const { return (width + h_shift) >> h_shift; }
  int ChromaHeight() const { return (height + v_shift) >> v_shift; }
  bool operator==(const DrawnPicture&) const = default;

  int width = 0;
  int height = 0;
  int h_shift = 1;
  int v_shift = 1;
  std::vector<uint8_t> plane[3];
};

// pan: a camera sweeps over a textured scene, in which a disc moves another way; fade: the same,
// growing dark and light again; cut: another scene every 20 pictures; noise: nothing in common from
// one picture to the next, from the tenth on (still before); still: one picture of the scene;
// black.
inline const std::vector<std::string> kDrawnClips = {"pan",   "fade",  "cut",
                                                     "noise", "still", "black"};

class DrawnClip {
 public:
  // A name of the list above, or the program ends with a message.
  DrawnClip(const std::string& name, int width, int height);

  DrawnPicture Draw(int index) const;

 private:
  void DrawScene(int scene, double x, double y, double disc_x, double disc_y,
                 DrawnPicture* picture) const;

  enum class Kind { kPan, kFade, kCut, kNoise, kStill, kBlack };
  Kind kind_;
  int width_;
  int height_;
};

// Over all luma samples, in dB; 100 for equal pictures.
double LumaPsnr(const DrawnPicture& a, const DrawnPicture& b);

}  // namespace OrvanRTC

#endif  // TOOLS_DRAWN_CLIPS_DRAWN_CLIPS_H_
