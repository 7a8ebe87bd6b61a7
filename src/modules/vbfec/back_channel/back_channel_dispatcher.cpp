/*
 * Puts a little-endian header of magic, type and 16-bit length before each payload, and takes it
 * off again on receipt to find the handler of the type. The handler runs in the caller's thread
 * after the lock is released, so it may register handlers itself.
 */
#include "modules/vbfec/back_channel/back_channel_dispatcher.h"

#include <algorithm>
#include <vector>

#include "common/byte_order.h"
#include "modules/vbfec/back_channel/message_outlet.h"

namespace OrvanRTC {

int32_t BackChannelDispatcher::RegisterHandler(uint8_t type, BackChannelHandler* handler) {
  std::lock_guard guard(lock_);
  handlers_[type & kBackChannelTypeMask] = handler;
  return 0;
}

int32_t BackChannelDispatcher::Send(int32_t destination, const BackChannelMessage& message) {
  if (message.payload.size() > UINT16_MAX) return -1;
  std::vector<uint8_t> bytes(kBackChannelHeaderSize + message.payload.size());
  LittleEndianWriter writer(bytes);
  writer.Write16(kBackChannelMagic);
  writer.Write8(message.type);
  writer.Write16(static_cast<uint16_t>(message.payload.size()));
  writer.WriteBytes(message.payload);
  SendThroughNewestOutlet(destination, bytes);
  return 0;
}

int32_t BackChannelDispatcher::OnReceivedData(std::span<const uint8_t> data) {
  LittleEndianReader reader(data);
  const uint16_t magic = reader.Read16();
  const uint8_t type = reader.Read8();
  const size_t length = reader.Read16();
  // One check covers all three reads, so a header cut short ends here.
  if (reader.Failed() || magic != kBackChannelMagic) return -1;

  BackChannelHandler* handler;
  {
    std::lock_guard guard(lock_);
    handler = handlers_[type & kBackChannelTypeMask];
  }
  if (!handler) return -1;
  // A sender may announce more than it sent.
  const auto payload = reader.ReadBytes(std::min(length, reader.Remaining()));
  // The type is passed on as received, without the mask, so a handler has to mask it again.
  handler->OnMessage({type, {payload.begin(), payload.end()}});
  return 0;
}

}  // namespace OrvanRTC
