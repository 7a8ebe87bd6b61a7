// Which header extension travels under which one-byte id.
#ifndef MODULES_RTP_RTCP_RTP_HEADER_EXTENSION_MAP_H_
#define MODULES_RTP_RTCP_RTP_HEADER_EXTENSION_MAP_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

enum class RTPExtensionType : int32_t {
  None = 0,
  TransmissionTimeOffset = 1,
  AudioLevel = 2,
  AbsoluteSendTime = 3,
  VideoOrientation = 4,
};

// A small value: copy it instead of locking it. One type may have several ids; unless said
// otherwise the lowest counts. Results are 0 or -1.
class RtpHeaderExtensionMap {
 public:
  int32_t Register(RTPExtensionType type, uint8_t id);  // ids 1 to 14, each for one type
  int32_t Deregister(RTPExtensionType type);            // 0 also when there was none
  int32_t GetType(uint8_t id, RTPExtensionType* type) const;
  int32_t GetId(RTPExtensionType type, uint8_t* id) const;

  // Of the whole extension as the sender writes it; 0 when it writes none.
  uint16_t GetTotalLengthInBytes() const;
  // From the extension's start to the element of this type; kNotRegistered when there is none.
  uint16_t GetLengthUntilBlockStartInBytes(RTPExtensionType type) const;
  static constexpr uint16_t kNotRegistered = 65535;

  // In the order of their ids.
  RTPExtensionType First() const;
  RTPExtensionType Next(RTPExtensionType type) const;

  // Ids that the target uses already stay as they are there.
  void GetCopy(RtpHeaderExtensionMap* target) const;
  void Erase() { types_.fill(RTPExtensionType::None); }

 private:
  uint8_t LowestId(RTPExtensionType type) const;  // 0: none
  RTPExtensionType FirstFrom(uint8_t id) const;

  std::array<RTPExtensionType, 16> types_ = {};  // by id; 0 and 15 stay unused
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_HEADER_EXTENSION_MAP_H_
