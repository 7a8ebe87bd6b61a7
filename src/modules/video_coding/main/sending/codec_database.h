// The settings of the send codec and the encoder that serves them.
#ifndef MODULES_VIDEO_CODING_MAIN_SENDING_CODEC_DATABASE_H_
#define MODULES_VIDEO_CODING_MAIN_SENDING_CODEC_DATABASE_H_

#include <cstdint>
#include <memory>

#include "modules/video_coding/main/sending/generic_encoder.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// No lock: the owner sees to it that one thread calls at a time, and that nothing is encoded while
// an operation replaces or deletes the encoder.
class VCMCodecDatabase {
 public:
  explicit VCMCodecDatabase(int32_t id) : trace_(kModuleVideoCoding, id << 16) {}

  // Whether SetSendCodec may be asked for these.
  static bool Accepts(const VideoCodec& settings, int32_t cores);
  enum class Encoder { kNone, kKept, kNew };
  // Keeps the encoder as it is where the settings allow it. Answers what there is afterwards.
  Encoder SetSendCodec(const VideoCodec& settings, int32_t cores, uint32_t max_payload_size,
                       VCMEncodedFrameCallback* callback);
  const VideoCodec& SendCodec() const { return send_codec_; }  // counts while there is an encoder
  VCMGenericEncoder* GetEncoder() const { return encoder_.get(); }

  // Used from the next SetSendCodec of this payload type on.
  void RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type, bool internal_source);
  bool IsExternalEncoder(uint8_t payload_type) const;
  // Deletes the encoder when it serves this payload type.
  void DeregisterExternalEncoder(uint8_t payload_type);

  void SetPeriodicKeyFrames(bool enable) { periodic_key_frames_ = enable; }  // of a new encoder
  void ResetSender();

 private:
  bool NeedsNewEncoder(const VideoCodec& settings) const;
  bool CreateEncoder(VCMEncodedFrameCallback* callback);

  const Tracer trace_;
  int32_t cores_ = 0;
  uint32_t max_payload_size_ = 1440;  // bytes
  bool periodic_key_frames_ = false;
  bool encoder_reset_pending_ = true;
  VideoCodec send_codec_;
  uint8_t external_payload_type_ = 0;
  VideoEncoder* external_encoder_ = nullptr;
  bool external_has_internal_source_ = false;
  std::unique_ptr<VCMGenericEncoder> encoder_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_SENDING_CODEC_DATABASE_H_
