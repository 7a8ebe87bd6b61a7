// Reads the header of a received RTP packet.
#ifndef MODULES_RTP_RTCP_RTP_HEADER_PARSER_H_
#define MODULES_RTP_RTCP_RTP_HEADER_PARSER_H_

#include <cstdint>
#include <memory>
#include <span>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtp_header_extension_map.h"

namespace OrvanRTC {

// False: no valid header; then the record's content means nothing. Without a map no extension is
// read. The padding length is the packet's own word and may exceed the packet.
bool ParseRtpHeader(std::span<const uint8_t> packet, const RtpHeaderExtensionMap* extensions,
                    RTPHeader* header);

// Extensions may be registered while another thread parses.
class RtpHeaderParser {
 public:
  static std::unique_ptr<RtpHeaderParser> Create();

  virtual ~RtpHeaderParser() = default;
  virtual bool Parse(std::span<const uint8_t> packet, RTPHeader* header) const = 0;
  virtual bool RegisterExtension(RTPExtensionType type, uint8_t id) = 0;
  virtual bool DeregisterExtension(RTPExtensionType type) = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_HEADER_PARSER_H_
