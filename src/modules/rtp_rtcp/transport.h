// The way out: whoever sends packets hands them to a Transport.
#ifndef MODULES_RTP_RTCP_TRANSPORT_H_
#define MODULES_RTP_RTCP_TRANSPORT_H_

#include <cstdint>

namespace OrvanRTC {

class Transport {
 public:
  // frame_type is a FrameType. A packet that belongs to no numbered frame comes as a key frame's
  // with frame number -1 and 0 packets. The receiver may write into the packet. stream: 0 the main
  // one, else the low-bit-rate one. pace_kbps: how fast it may leave; 0: at once.
  virtual int32_t SendPacket(int32_t channel, void* data, int32_t length, int32_t frame_type,
                             int32_t frame_number, int32_t packet_count, int32_t packet_index,
                             int32_t stream, int32_t pace_kbps) = 0;
  // Messages of the back channel; the channel is the user who shall get them. Above 0: sent.
  virtual int32_t SendRTCPPacket(int32_t channel, const void* data, int32_t length) = 0;
  virtual ~Transport() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_TRANSPORT_H_
