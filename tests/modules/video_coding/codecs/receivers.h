// Receivers of the local video, as their reports show them.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_RECEIVERS_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_RECEIVERS_H_

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "common/byte_order.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {

// Writes each report as the bytes that a remote user would send and passes them to its manager, so
// that a test also runs the manager's own parsing.
class Receiver {
 public:
  explicit Receiver(Clock* clock = Clock::SystemClock())
      : manager(std::make_shared<BcManager>(BcManager(clock), 1)) {}

  // On the pictures from `first` on: '1' good, '0' bad.
  void Report(uint32_t first, std::string_view pictures) const {
    // A byte for the count, four for the first number, then one bit per picture in whole bytes: 20
    // pictures take 5 + 3 = 8. The count's single byte allows at most 255 pictures.
    std::vector<uint8_t> payload(5 + (pictures.size() + 7) / 8);
    BigEndianWriter writer(payload);
    writer.Write8(static_cast<uint8_t>(pictures.size()));
    writer.Write32(first);
    for (size_t i = 0; i < pictures.size(); ++i) {
      // The first picture is the highest bit, so "1101" becomes 0xD0. Bytes start as zero, and a
      // bad picture just leaves its bit so.
      payload[5 + i / 8] |= static_cast<uint8_t>((pictures[i] == '1') << (7 - i % 8));
    }
    Send(kMessageGoodBadPictures, payload);
  }

  void ReportNetwork(uint16_t bandwidth_kbps, double loss) const {
    std::vector<uint8_t> payload(kNetworkStatisticsSize);
    BigEndianWriter writer(payload);
    writer.Write16(bandwidth_kbps);
    writer.Write8(kPacketLossRate);
    // A share of 32768: 0.1 is sent as 3276, the fraction cut off.
    writer.Write16(static_cast<uint16_t>(loss * 32768));
    writer.Write8(kPacketLossBurst);
    writer.Write24(0);
    writer.Write8(kBandwidthIndicate);
    writer.Write32(0);
    writer.Write32(0x80000000);
    Send(kMessageNetworkStatistics, payload);
  }

  void AskForKeyFrame() const { Send(kMessageIntraRequest, {}); }
  void AskForFrameRate(uint8_t frame_rate) const { Send(kMessageSetFrameRate, {frame_rate}); }

  // Shared, so that a set can keep it after the receiver has gone.
  const std::shared_ptr<BcManager> manager;

 private:
  // The header is little endian, though the payloads above are written big endian.
  void Send(uint8_t type, const std::vector<uint8_t>& payload) const {
    std::vector<uint8_t> bytes(kBackChannelHeaderSize + payload.size());
    LittleEndianWriter writer(bytes);
    writer.Write16(kBackChannelMagic);
    writer.Write8(type);
    writer.Write16(static_cast<uint16_t>(payload.size()));
    std::copy(payload.begin(), payload.end(), bytes.begin() + kBackChannelHeaderSize);
    manager->OnReceivedBackChannelData(bytes);
  }
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_RECEIVERS_H_
