// Which codec each payload type of a remote user means, and the decoder in use.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODER_DATABASE_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODER_DATABASE_H_

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "modules/video_coding/main/receiving/generic_decoder.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The settings have a lock of their own, which is never held during a call of a decoder.
class VCMDecoderDatabase {
 public:
  explicit VCMDecoderDatabase(int32_t id);

  // Any thread. New settings of the codec in use give the next frame a new decoder.
  bool RegisterReceiveCodec(const VideoCodec& settings, int32_t cores, bool require_key_frame);
  bool DeregisterReceiveCodec(uint8_t payload_type);
  bool RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                               bool internal_render_timing);
  bool ReceiveCodec(VideoCodec* settings) const;  // false without a decoder
  VideoCodecType ReceiveCodecType() const;        // kVideoCodecUnknown without a decoder
  bool HasReceiveCodecs() const;

  // The thread that decodes, or while none does.
  bool DeregisterExternalDecoder(uint8_t payload_type);  // ends the decoder if it is in use
  // Makes the decoder when the payload type is another than before; 0 takes the one in use. Null
  // when there is none. It lives until the next call that replaces it.
  VCMGenericDecoder* GetDecoder(uint8_t payload_type, VCMDecodedFrameCallback* callback);
  VCMGenericDecoder* CurrentDecoder() const { return decoder_.get(); }
  // The decoder in use goes on in the other one's state; nothing happens without one.
  void CopyDecoder(const VCMGenericDecoder& other);
  std::unique_ptr<VCMGenericDecoder> CreateDecoderCopy() const;
  bool SupportsRenderScheduling() const;
  void ResetReceiver();

 private:
  struct DecoderSettings {
    VideoCodec codec;
    int32_t cores;
    bool require_key_frame;  // read by nobody
  };
  struct ExternalDecoder {
    VideoDecoder* decoder;
    bool internal_render_timing;
  };

  void SetCurrent(std::unique_ptr<VCMGenericDecoder> decoder, const VideoCodec& codec);

  const Tracer trace_;
  std::unique_ptr<VCMGenericDecoder> decoder_;

  mutable std::mutex lock_;  // of all that follows
  bool has_decoder_ = false;
  VideoCodec receive_codec_;
  std::map<uint8_t, DecoderSettings> settings_;
  std::map<uint8_t, ExternalDecoder> external_decoders_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODER_DATABASE_H_
