// Codes a clip with a parameter record of the test's own, has each picture shown by a decoder, and
// takes the stream apart.
#ifndef TESTS_H264_ENCODER_RECORD_TRIAL_H_
#define TESTS_H264_ENCODER_RECORD_TRIAL_H_

#include <functional>
#include <string>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

inline constexpr int kRecordWidth = 100;
inline constexpr int kRecordHeight = 52;

// One reference, no B pictures, 200 kbit/s at 15 pictures a second; the rest as it comes.
h264_param_t TrialRecord();

// Shows the planes of `source`, which has to stay: I420, I422 or I444.
h264_picture_t PictureOf(DrawnPicture* source);

struct CodedUnit {
  int type;
  int ref_idc;
  size_t size;                   // as sent
  std::vector<uint8_t> payload;  // without escapes
};

struct CodedPicture {
  h264_picture_t out;  // Its planes are gone.
  int slice_qp;        // of the last slice
  std::vector<uint8_t> bytes;
  DrawnPicture held;  // what the encoder predicts from
  h264_frame_stat_t stat;
  std::vector<CodedUnit> units;

  std::vector<CodedUnit> Of(int type) const;
  // Payloads of all messages of a type.
  std::vector<std::vector<uint8_t>> Messages(int sei_type) const;
};

struct RecordTrial {
  h264_param_t param = TrialRecord();
  std::string clip = "pan";
  int pictures = 10;
  std::function<DrawnPicture(int i)> film = nullptr;  // in place of the clip
  std::function<void(int i, h264_picture_t* picture)> prepare = nullptr;
};

// In the order of coding, up to the last one that waited; none when the record is refused. Fails
// the test when a decoder shows anything else than the encoder holds.
std::vector<CodedPicture> Code(const RecordTrial& trial);

// Reads fields from the front.
class BitReader {
 public:
  explicit BitReader(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}
  uint32_t Bits(int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i, ++at_) {
      const uint8_t byte = at_ / 8 < bytes_.size() ? bytes_[at_ / 8] : uint8_t{0};
      value = value << 1 | (byte >> (7 - at_ % 8) & 1);
    }
    return value;
  }
  uint32_t Ue() {
    int zeros = 0;
    while (zeros < 32 && Bits(1) == 0) ++zeros;
    return (1u << zeros) - 1 + Bits(zeros);
  }

 private:
  const std::vector<uint8_t> bytes_;
  size_t at_ = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_H264_ENCODER_RECORD_TRIAL_H_
