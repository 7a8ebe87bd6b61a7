/*
 * Keeps the extension types in an array indexed by id, and derives from it the lookups, the order
 * of iteration and the byte lengths that the sender needs. Questions by type go through LowestId,
 * where 0 means unregistered; walks in id order go through FirstFrom. Nothing here locks, so a map
 * shared between threads needs a guard outside.
 */
#include "modules/rtp_rtcp/rtp_header_extension_map.h"

#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kLastId = 14;
constexpr uint16_t kBlockHeaderLength = 4;

// Bytes that the sender writes for it. It writes no audio levels: the audio sender does.
uint16_t ElementLength(RTPExtensionType type) {
  return type == RTPExtensionType::None || type == RTPExtensionType::AudioLevel ? 0 : 4;
}

}  // namespace

int32_t RtpHeaderExtensionMap::Register(RTPExtensionType type, uint8_t id) {
  ENGINE_CHECK(type >= RTPExtensionType::TransmissionTimeOffset &&
               type <= RTPExtensionType::VideoOrientation);
  if (id < 1 || id > kLastId) return -1;
  // Repeating a registration answers 0; an id held by another type is refused, not overwritten.
  if (types_[id] != RTPExtensionType::None) return types_[id] == type ? 0 : -1;
  types_[id] = type;
  return 0;
}

int32_t RtpHeaderExtensionMap::Deregister(RTPExtensionType type) {
  // An unregistered type yields slot 0, which holds None anyway, so the write changes nothing.
  // With several ids only the lowest is freed.
  types_[LowestId(type)] = RTPExtensionType::None;
  return 0;
}

int32_t RtpHeaderExtensionMap::GetType(uint8_t id, RTPExtensionType* type) const {
  if (id > kLastId || types_[id] == RTPExtensionType::None) return -1;
  *type = types_[id];
  return 0;
}

int32_t RtpHeaderExtensionMap::GetId(RTPExtensionType type, uint8_t* id) const {
  const uint8_t lowest = LowestId(type);
  if (lowest == 0) return -1;
  *id = lowest;
  return 0;
}

uint16_t RtpHeaderExtensionMap::GetTotalLengthInBytes() const {
  uint16_t length = 0;
  for (const RTPExtensionType type : types_) length += ElementLength(type);
  // With TransmissionTimeOffset and AbsoluteSendTime registered: 4 + 4 + 4 = 12. AudioLevel alone
  // adds 0, so even the block header is left out.
  return length == 0 ? 0 : length + kBlockHeaderLength;
}

uint16_t RtpHeaderExtensionMap::GetLengthUntilBlockStartInBytes(RTPExtensionType type) const {
  const uint8_t id = LowestId(type);
  if (id == 0) return kNotRegistered;
  uint16_t length = kBlockHeaderLength;
  // AbsoluteSendTime at id 3, behind TransmissionTimeOffset at 1 and AudioLevel at 2, starts at 4
  // + 4 + 0 = 8.
  for (uint8_t i = 1; i < id; ++i) length += ElementLength(types_[i]);
  return length;
}

RTPExtensionType RtpHeaderExtensionMap::First() const { return FirstFrom(1); }

RTPExtensionType RtpHeaderExtensionMap::Next(RTPExtensionType type) const {
  const uint8_t id = LowestId(type);
  return id == 0 ? RTPExtensionType::None : FirstFrom(id + 1);
}

void RtpHeaderExtensionMap::GetCopy(RtpHeaderExtensionMap* target) const {
  for (uint8_t id = 1; id <= kLastId; ++id) {
    if (types_[id] != RTPExtensionType::None) target->Register(types_[id], id);
  }
}

uint8_t RtpHeaderExtensionMap::LowestId(RTPExtensionType type) const {
  if (type == RTPExtensionType::None) return 0;
  for (uint8_t id = 1; id <= kLastId; ++id) {
    if (types_[id] == type) return id;
  }
  return 0;
}

RTPExtensionType RtpHeaderExtensionMap::FirstFrom(uint8_t id) const {
  for (; id <= kLastId; ++id) {
    if (types_[id] != RTPExtensionType::None) return types_[id];
  }
  return RTPExtensionType::None;
}

}  // namespace OrvanRTC
