// The messages by which the receiver of a video tells its sender what arrived. On the wire: the
// magic, the type, the payload's length with the lower byte first, the payload.
#ifndef MODULES_VBFEC_BACK_CHANNEL_MESSAGES_H_
#define MODULES_VBFEC_BACK_CHANNEL_MESSAGES_H_

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace OrvanRTC {

constexpr uint16_t kBackChannelMagic = 0xAAAA;
constexpr size_t kBackChannelHeaderSize = 5;

enum BackChannelMessageType : uint8_t {
  kMessageIntraRequest = 3,
  kMessageNetworkStatistics = 4,
  kMessageGoodBadPictures = 8,
  kMessageSetFrameRate = 9,
  kMessageAskForLocation = 10,
  kMessageLocationInfo = 12,
  kMessageCameraSwitch = 13,
};
constexpr uint8_t kBackChannelTypeMask = 0x7F;  // some senders set the top bit; receivers ignore it

// Tags inside of a network-statistics message; receivers ignore their lowest bit.
constexpr size_t kNetworkStatisticsSize = 18;
constexpr uint8_t kPacketLossRate = 0x0B;
constexpr uint8_t kPacketLossBurst = 0x0D;
constexpr uint8_t kBandwidthIndicate = 0x0E;

// The last frames of earlier picture reports that each report repeats.
constexpr int kPictureHistoryFrames = 7;

struct BackChannelMessage {
  uint8_t type = 0;              // as on the wire, with its top bit
  std::vector<uint8_t> payload;  // up to 65,535 bytes
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_BACK_CHANNEL_MESSAGES_H_
