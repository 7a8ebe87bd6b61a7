// Encoders opened with a parameter record of the caller's own: whether a decoder shows what they
// hold, for every option that changes how pictures are coded.
#ifndef TOOLS_H264_JUDGE_RECORDS_H_
#define TOOLS_H264_JUDGE_RECORDS_H_

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "h264_encoder/common/encoder.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

struct H264RecordVerdict {
  int coded = 0;
  int shown = 0;
  int different = 0;    // from what the encoder holds, or from the source where nothing may be lost
  int out_of_time = 0;  // decoded too late or too early, by the times of the pictures
  int without_room = 0;  // in the buffer that the stream promises to do with
  std::map<int, int> types;
  std::vector<uint8_t> stream;
  h264_stat_t stat = {};

  // What is wrong, in words; empty when each of so many pictures came out as it should.
  std::string Faults(int pictures) const;
};

struct H264RecordTrial {
  h264_param_t param;
  std::function<DrawnPicture(int)> film;
  int pictures = 100;
  std::function<void(h264_picture_t*)> prepare = nullptr;  // before each is coded
  std::function<void(const h264_t&, const h264_picture_t& out)> on_picture = nullptr;
};

// Nothing is coded when the record is refused.
H264RecordVerdict JudgeRecord(const H264RecordTrial& trial);

// 200 kbit/s, and everything as simple as it comes.
h264_param_t PlainRecord(int width, int height);
// With two B pictures in a row.
h264_param_t PlainRecordOfB(int width, int height);

struct H264Record {
  std::string name;
  std::function<void(h264_param_t*)> change;  // to a plain record
  // What has to occur in one of several clips.
  std::function<int64_t(const H264RecordVerdict&)> occurs = nullptr;
};
const std::vector<H264Record>& H264Records();
// Changes to one with B pictures.
const std::vector<H264Record>& H264RecordsOfB();

}  // namespace OrvanRTC

#endif  // TOOLS_H264_JUDGE_RECORDS_H_
