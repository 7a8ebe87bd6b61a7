/*
 * Cuts received payloads into packets that can be decoded one by one, working on the packet list
 * in place. RED payloads are opened first, then blocks of a foreign codec are removed, then
 * payloads with built-in FEC get an earlier companion, and long sample-based payloads are cut
 * last. New packets are inserted before the one being worked on, so a loop doesn't meet them
 * again. On an error the list may be left partly split, and the caller has to give it up.
 */
#include "modules/audio_coding/jitter_buffer/payload_splitter.h"

#include <algorithm>
#include <utility>

#include "common/byte_order.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"

namespace OrvanRTC {
namespace {

// A part of the packet, or all of it, as a packet of its own; null when there is no memory.
std::unique_ptr<Packet> CopyPart(const Packet& source, int start, int length, uint32_t timestamp,
                                 bool primary) {
  // Only header, timestamp, primary mark and payload are set. Other fields, such as waiting_time,
  // have to be carried over by the caller.
  auto part = std::make_unique<Packet>();
  part->header = source.header;
  part->header.timestamp = timestamp;
  part->primary = primary;
  if (!part->SetPayload(source.payload.get() + start, length)) return nullptr;
  return part;
}

// Codecs whose payloads are plain samples and may be cut anywhere between them.
struct SampleGeometry {
  int codec_type;
  int bytes_per_ms;
  int timestamps_per_ms;
};
// Bytes divided by timestamps give the smallest unit that may be cut: 80 / 8 = 10 for five
// channels of two bytes. A codec that isn't listed is never cut.
constexpr SampleGeometry kSampleGeometries[] = {
    {kDecoderPCMu, 8, 8},
    {kDecoderPCMa, 8, 8},
    {kDecoderPCMu_2ch, 16, 8},
    {kDecoderPCMa_2ch, 16, 8},
    {kDecoderPCM16B, 16, 8},
    {kDecoderPCM16Bwb, 32, 16},
    {kDecoderPCM16Bswb32kHz, 64, 32},
    {kDecoderPCM16Bswb48kHz, 96, 48},
    {kDecoderPCM16B_2ch, 32, 8},
    {kDecoderPCM16Bwb_2ch, 64, 16},
    {kDecoderPCM16Bswb32kHz_2ch, 128, 32},
    {kDecoderPCM16Bswb48kHz_2ch, 192, 48},
    {kDecoderPCM16B_5ch, 80, 8},
    {kDecoderG722, 8, 16},
};

}  // namespace

// Fills blocks in payload order, with the primary one last. On false it holds only the blocks that
// were complete before the data ran out, or none if the headers did.
bool ParseRed(const uint8_t* payload, int length, std::vector<RedBlock>* blocks) {
  blocks->clear();
  BigEndianReader reader({payload, static_cast<size_t>(std::max(length, 0))});
  for (bool primary = false; !primary;) {
    const uint8_t type = reader.Read8();
    primary = (type & 0x80) == 0;
    // Fourteen bits of timestamp offset, then ten of length: 0x0F0050 gives an offset of 960 and a
    // length of 80. The primary header is a single byte without them.
    const uint32_t offset_and_length = primary ? 0 : reader.Read24();
    blocks->push_back({static_cast<uint8_t>(type & 0x7F), offset_and_length >> 10, 0,
                       static_cast<int>(offset_and_length & 0x3FF), primary});
  }
  if (reader.Failed()) {
    blocks->clear();  // where the data would begin is not known
    return false;
  }
  // The data follows all headers, in their order; the primary block takes what is left.
  for (auto block = blocks->begin(); block != blocks->end(); ++block) {
    block->start = static_cast<int>(reader.Position());
    if (block->primary) block->length = static_cast<int>(reader.Remaining());
    reader.Skip(static_cast<size_t>(block->length));
    if (reader.Failed()) {
      // The primary block is last, so it is always among those lost here.
      blocks->erase(block, blocks->end());
      return false;
    }
  }
  return true;
}

int PayloadSplitter::SplitRed(PacketList* packet_list) {
  int result = kOK;
  std::vector<RedBlock> blocks;
  for (auto it = packet_list->begin(); it != packet_list->end(); it = packet_list->erase(it)) {
    const Packet& red = **it;
    // A damaged payload still yields its complete blocks, and the error is reported at the end.
    if (!ParseRed(red.payload.get(), red.payload_length, &blocks)) result = kRedLengthMismatch;
    // The primary block comes first, then the redundant ones from the newest on.
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
      // Unsigned arithmetic, so the offset may reach back over a wrap: 48000 - 960 = 47040, and
      // 100 - 960 wraps.
      auto packet = CopyPart(red, block->start, block->length,
                             red.header.timestamp - block->timestamp_offset, block->primary);
      if (!packet) return kNoMemory;
      packet->header.payloadType = block->payload_type;
      packet_list->insert(it, std::move(packet));
    }
  }
  return result;
}

int PayloadSplitter::CheckRedPayloads(PacketList* packet_list,
                                      const DecoderDatabase& decoder_database) {
  int main_payload_type = -1;
  return static_cast<int>(packet_list->remove_if([&](const auto& packet) {
    const uint8_t payload_type = packet->header.payloadType;
    if (decoder_database.IsDtmf(payload_type) || decoder_database.IsComfortNoise(payload_type)) {
      return false;
    }
    // The first speech type in the list wins. For types 111, 13, 0, 111, with 13 as comfort noise,
    // only the 0 is removed and the result is 1.
    if (main_payload_type < 0) main_payload_type = payload_type;
    return payload_type != main_payload_type;
  }));
}

int PayloadSplitter::SplitFec(PacketList* packet_list, DecoderDatabase* decoder_database) {
  for (auto it = packet_list->begin(); it != packet_list->end(); ++it) {
    const Packet& packet = **it;
    const auto* info = decoder_database->GetDecoderInfo(packet.header.payloadType);
    if (!info) return kUnknownPayloadType;
    // A placeholder's bytes are no codec data and must not reach the decoder's parser.
    if (packet.sync_packet) continue;
    AudioDecoder* decoder = decoder_database->GetDecoder(packet.header.payloadType);
    if (!decoder) return kUnknownPayloadType;
    const uint8_t* payload = packet.payload.get();
    if (!decoder->PacketHasFec(payload, packet.payload_length)) continue;
    if (info->codec_type != kDecoderOpus && info->codec_type != kDecoderOpus_2ch) {
      return kFecSplitError;
    }
    const int duration = decoder->RedundantDuration(payload, packet.payload_length);
    // The copy keeps the whole payload, and only primary tells it from the original. With a
    // duration of 960, a packet at 48000 gets a companion at 47040, placed before it.
    auto copy = CopyPart(packet, 0, packet.payload_length, packet.header.timestamp - duration,
                         /*primary=*/false);
    if (!copy) return kNoMemory;
    copy->waiting_time = packet.waiting_time;
    packet_list->insert(it, std::move(copy));
  }
  return kOK;
}

int PayloadSplitter::SplitAudio(PacketList* packet_list, const DecoderDatabase& decoder_database) {
  for (auto it = packet_list->begin(); it != packet_list->end();) {
    const Packet& packet = **it;
    const auto* info = decoder_database.GetDecoderInfo(packet.header.payloadType);
    if (!info) return kUnknownPayloadType;
    const auto geometry = std::find_if(
        std::begin(kSampleGeometries), std::end(kSampleGeometries),
        [info](const SampleGeometry& entry) { return entry.codec_type == info->codec_type; });
    if (packet.sync_packet || geometry == std::end(kSampleGeometries)) {
      ++it;
      continue;
    }
    PacketList chunks;
    // The chunks are gathered apart, so on failure the original is still in the list.
    const int result =
        SplitBySamples(packet, geometry->bytes_per_ms, geometry->timestamps_per_ms, &chunks);
    if (result != kOK) return result;
    packet_list->splice(it, chunks);
    it = packet_list->erase(it);
  }
  return kOK;
}

int PayloadSplitter::SplitBySamples(const Packet& packet, int bytes_per_ms, int timestamps_per_ms,
                                    PacketList* new_packets) {
  int chunk_size = packet.payload_length;
  while (chunk_size >= 40 * bytes_per_ms) chunk_size /= 2;
  // Never cut between the bytes of a sample or between channels.
  if (chunk_size < packet.payload_length) {
    // PCM16B with 1300 bytes is halved to 650 and 325, as the limit is 640, and rounded down to
    // 324. For G.722 the quotient is 0, so 1 is used.
    chunk_size -= chunk_size % std::max(bytes_per_ms / timestamps_per_ms, 1);
  }
  const int timestamps_per_chunk = chunk_size * timestamps_per_ms / bytes_per_ms;

  uint32_t timestamp = packet.header.timestamp;
  int start = 0;
  // An empty payload gives no chunks, and SplitAudio then removes the packet altogether.
  while (start < packet.payload_length) {
    const int left = packet.payload_length - start;
    // The last chunk takes the remainder, so no tiny piece is left over: 1300 bytes become 324,
    // 324, 324 and 328.
    const int size = left >= 2 * chunk_size ? chunk_size : left;
    auto chunk = CopyPart(packet, start, size, timestamp, packet.primary);
    if (!chunk) return kNoMemory;
    new_packets->push_back(std::move(chunk));
    start += size;
    timestamp += timestamps_per_chunk;
  }
  return kOK;
}

}  // namespace OrvanRTC
