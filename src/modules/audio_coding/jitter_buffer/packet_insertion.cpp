// The way of a received payload into the packet buffer. The order of the steps matters: statistics,
// duplicates and new streams depend on it.

#include <algorithm>
#include <utility>

#include "common/wrapping.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer_impl.h"
#include "modules/audio_coding/jitter_buffer/payload_splitter.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

// The flag sits in the same byte as the type, so it is tested first and masked off before a type
// is looked up: 0x80 | 111 = 239 is a copy of type 111.
constexpr uint8_t kRedundantCopyFlag = 0x80;  // in the payload type: a copy at a low bit rate
constexpr uint8_t kSyncPayload[] = {'s', 'y', 'n', 'c'};

// What an empty payload becomes.
uint8_t CngPayloadType(int fs_hz) {
  // 8000 gives 13, 16000 gives 98, and every other rate falls to 99.
  if (fs_hz == 8000) return 13;
  return fs_hz == 16000 ? 98 : 99;
}

}  // namespace

// Returns 1 when the packet came too late to be played, 0 when it is in time and -1 on failure,
// with the reason in error_code_. Duplicates and dropped packets count as success.
int JitterBufferImpl::InsertPacket(const RTPHeader& rtp_header, const uint8_t* payload, int length,
                                   uint32_t receive_timestamp) {
  // Held for the whole insertion: InsertPacketInternal and the steps below take no lock of their
  // own and must be called with it.
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "InsertPacket: ts=" << rtp_header.timestamp
                          << ", sn=" << rtp_header.sequenceNumber
                          << ", pt=" << (rtp_header.payloadType & 0x7F)
                          << ", ssrc=" << rtp_header.ssrc << ", len=" << length;
  // Preset because InsertPacketInternal returns without an internal timestamp for redundant copies
  // and for packets dropped as far ahead, yet the lateness test below still reads the value.
  uint32_t timestamp = rtp_header.timestamp;
  const int error = InsertPacketInternal(rtp_header, payload, length, receive_timestamp,
                                         /*is_sync=*/false, &timestamp);
  if (error != kNoError) {
    ENGINE_LOG(kLogWarning) << "InsertPacketInternal failed: error=" << error;
    error_code_ = error;
    return -1;
  }
  return IsLate(timestamp, sync_buffer_->end_timestamp()) || IsLate(timestamp, playout_timestamp_);
}

int JitterBufferImpl::InsertSyncPacket(const RTPHeader& rtp_header, uint32_t receive_timestamp) {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "InsertPacket-Sync: ts=" << rtp_header.timestamp
                          << ", sn=" << rtp_header.sequenceNumber
                          << ", pt=" << int{rtp_header.payloadType} << ", ssrc=" << rtp_header.ssrc;
  uint32_t timestamp;
  // The placeholder's four bytes matter only by not being empty: with length 0, WrapPayload would
  // turn the packet into comfort noise.
  const int error = InsertPacketInternal(rtp_header, kSyncPayload, sizeof(kSyncPayload),
                                         receive_timestamp, /*is_sync=*/true, &timestamp);
  if (error != kNoError) {
    ENGINE_LOG(kLogWarning) << "InsertPacketInternal failed: error=" << error;
    error_code_ = error;
    return -1;
  }
  return 0;
}

// First come the checks that may turn the packet away, then the clock and the arrival count, then
// splitting and storing, and the delay statistics last. Each stage relies on state left by the one
// before, so a step can't be moved without looking at its neighbours.
int JitterBufferImpl::InsertPacketInternal(const RTPHeader& rtp_header, const uint8_t* payload,
                                           int length, uint32_t receive_timestamp, bool is_sync,
                                           uint32_t* internal_timestamp) {
  // A null payload is refused even with length 0, so an empty packet still needs a valid pointer.
  if (!payload || length < 0) {
    ENGINE_LOG(kLogError) << "OrvanRTC::JitterBufferImpl::InsertPacketInternal: payload == NULL";
    return kInvalidPointer;
  }
  // Asked before anything is changed, so a refused placeholder leaves the stream as it was.
  if (is_sync && !AcceptsSyncPacket(rtp_header)) return kSyncPacketNotAccepted;
  if (rtp_header.payloadType & kRedundantCopyFlag) {
    return InsertRedundantCopy(rtp_header, payload, length);
  }

  const uint8_t payload_type = rtp_header.payloadType;
  bool starts_over = first_packet_ || rtp_header.ssrc != ssrc_;
  if (!is_sync && !starts_over) {
    // A far timestamp together with another speech codec is taken for a codec change, not for a
    // stray, and goes on.
    const bool far_ahead = IsFarAhead(rtp_header.timestamp) &&
                           !IsOtherSpeechCodec(CodecPayloadType(payload_type, payload, length));
    if (HasStartedAgain(rtp_header.timestamp, far_ahead)) {
      starts_over = true;
      // The renewed sender may come upon timestamps that are still in the table, and its later
      // packets would be dropped as duplicates.
      duplicate_table_.fill(kNoTimestamp);
    } else if (far_ahead) {
      // The stray is dropped as a success and enters no statistics. Only the counters in
      // HasStartedAgain remember it.
      return kNoError;
    }
  }

  // Needs the final starts_over, because a new start resets the scaler before the timestamp is
  // converted.
  const uint32_t timestamp = FollowClock(rtp_header, payload, length, starts_over);
  *internal_timestamp = timestamp;
  // Frames are numbered on when the timestamps wrap.
  unwrapped_timestamp_ += static_cast<int32_t>(timestamp - unwrapped_timestamp_);
  // The signed 32-bit difference above carries the count over a wrap: from 0xFFFFFFF0 to
  // 0x00000010 it adds 32. A packet that comes out of order moves it back in the same way.
  const auto frame_index = static_cast<uint32_t>(FrameIndex());
  // A placeholder has not arrived: the packet itself may still come and take its place.
  if (!is_sync && !CountArrival(rtp_header.sequenceNumber, payload_type, timestamp, starts_over)) {
    return kNoError;
  }
  // Duplicates have returned above, so a repeated sequence number leads here only when it comes
  // with a new timestamp.
  if (repeated_sequence_count_ >= repeat_threshold_) dtx_mode_ = kDtxMode;
  if (length == 0 && IsStereo(payload_type)) return kNoError;  // comfort noise is mono

  PacketList packet_list = WrapPayload(rtp_header, payload, length);
  if (packet_list.empty()) return kInvalidPointer;
  packet_list.front()->sync_packet = is_sync;
  // Read from the wrapped packet and not from rtp_header, since an empty payload has been given a
  // comfort-noise type.
  uint8_t main_payload_type = packet_list.front()->header.payloadType;
  if (starts_over) {
    // Has to come before StorePackets: it flushes the packet buffer and would throw away the
    // packet that starts the stream.
    StartStream(rtp_header.ssrc, main_payload_type, timestamp, frame_index);
    newest_rtp_timestamp_ = rtp_header.timestamp;
    packets_elsewhere_ = 0;
  }
  if (!is_sync) rtcp_.Update(static_cast<uint16_t>(frame_index), timestamp, receive_timestamp);

  const int split_error = SplitPackets(&packet_list, &main_payload_type);
  if (split_error != kNoError) return split_error;
  // The list is empty when the payload held nothing but DTMF events, which have moved to
  // dtmf_buffer_.
  if (!packet_list.empty() && !is_sync) {
    const Packet& first = *packet_list.front();
    if (AudioDecoder* decoder = decoder_database_.GetDecoder(main_payload_type)) {
      decoder->IncomingPacket(first.payload.get(), first.payload_length,
                              static_cast<uint16_t>(frame_index), first.header.timestamp,
                              receive_timestamp);
    }
  }

  if (PlayoutStands()) DiscardMissedPackets();
  // Taken after the discarding, so that the difference below shows what this payload added. After
  // a flush it may be zero or negative, and then no packet length is derived from it.
  const int packets_before = packet_buffer_.NumPacketsInBuffer();
  const int result = StorePackets(&packet_list);
  // kFlushed is a success too: the old packets are gone, but the new ones are stored.
  if (result != PacketBuffer::kOK && result != PacketBuffer::kFlushed) return kOtherError;
  const bool leaps = starts_over || result == PacketBuffer::kFlushed;
  // Looks at the next packet in the buffer, so it can run only once the packets are stored.
  if (leaps) AdaptToNextPacket();

  // Samples to milliseconds: 960 at 48000 Hz give 20. The product is formed in 64 bits, as 32
  // would overflow beyond some 2.1 million samples.
  delay_manager_.SetRequiredDelay(static_cast<int>(int64_t{packet_span_samples_} * 1000 / fs_hz_));
  if (recap_enabled_ && !is_sync && length > 0) {
    // The leap is announced before the packet that caused it is handed over.
    if (leaps) recap_->FollowLeap(timestamp);
    recap_->InsertPacket(rtp_header, timestamp, payload, length, receive_timestamp);
  }
  if (const auto* info = decoder_database_.GetDecoderInfo(main_payload_type)) {
    delay_manager_.LastDecoderType(info->codec_type);
  }
  UpdateDelayStatistics(timestamp, static_cast<uint16_t>(frame_index),
                        packet_buffer_.NumPacketsInBuffer() - packets_before);
  return kNoError;
}

// Of the copies nothing is counted, and they wait with the sender's own timestamps.
int JitterBufferImpl::InsertRedundantCopy(const RTPHeader& rtp_header, const uint8_t* payload,
                                          int length) {
  // Until a regular packet has started the stream, copies are dropped without an error.
  if (first_packet_) return kNoError;
  if (length == 0 && IsStereo(rtp_header.payloadType & 0x7F)) return kNoError;
  PacketList packet_list = WrapPayload(rtp_header, payload, length);
  if (packet_list.empty()) return kInvalidPointer;
  // A copy whose type has no decoder is dropped silently as well. The flag is already gone from
  // this type, because WrapPayload masks it.
  if (decoder_database_.GetDecoder(packet_list.front()->header.payloadType)) {
    lbr_stream_.InsertPacketList(&packet_list);
  }
  return kNoError;
}

// One packet, or none when memory is short.
PacketList JitterBufferImpl::WrapPayload(const RTPHeader& rtp_header, const uint8_t* payload,
                                         int length) const {
  PacketList packet_list;
  packet_list.push_back(std::make_unique<Packet>());
  Packet& packet = *packet_list.back();
  packet.header.payloadType =
      length == 0 ? CngPayloadType(fs_hz_) : static_cast<uint8_t>(rtp_header.payloadType & 0x7F);
  packet.header.sequenceNumber = rtp_header.sequenceNumber;
  // Still in the sender's clock. The offsets of RED blocks are subtracted from it first, and
  // SplitPackets converts the whole list afterwards.
  packet.header.timestamp = rtp_header.timestamp;
  packet.header.ssrc = rtp_header.ssrc;
  if (!packet.SetPayload(payload, length)) {
    ENGINE_LOG(kLogError) << "OrvanRTC::JitterBufferImpl::InsertPacketInternal: "
                             "Payload pointer is NULL.";
    packet_list.clear();
  }
  return packet_list;
}

// The packet's time in output samples, whatever clock its codec has.
uint32_t JitterBufferImpl::FollowClock(const RTPHeader& rtp_header, const uint8_t* payload,
                                       int length, bool starts_over) {
  if (starts_over) timestamp_scaler_.Reset();
  const uint8_t codec_type = CodecPayloadType(rtp_header.payloadType, payload, length);
  // Another codec may count over timestamps that were there before, as G.722 does with its slower
  // clock: these are no duplicates.
  if (length > 0 && IsOtherSpeechCodec(codec_type)) duplicate_table_.fill(kNoTimestamp);
  // For RED the clock is that of the primary block's codec, not that of the wrapper. If the
  // payload can't be parsed, the RED type itself is passed.
  return timestamp_scaler_.ToInternal(rtp_header.timestamp, codec_type);
}

// What the packet buffer answers.
int JitterBufferImpl::StorePackets(PacketList* packet_list) {
  for (auto& packet : *packet_list) packet->arrival_ms = clock_.NowMs();
  // Both current types are passed in and updated here. The next packets are measured against them
  // in AcceptsSyncPacket, IsOtherSpeechCodec and UpdateDelayStatistics.
  const int result = packet_buffer_.InsertPacketList(
      packet_list, decoder_database_, &current_rtp_payload_type_, &current_cng_rtp_payload_type_);
  // A flush takes the waiting low-rate copies along. Setting new_codec_ also keeps this packet's
  // arrival time out of the delay manager, as it does after StartStream.
  if (result == PacketBuffer::kFlushed) {
    lbr_stream_.Flush();
    new_codec_ = true;
    ENGINE_LOG(kLogWarning) << "OrvanRTC::JitterBufferImpl::InsertPacketInternal: "
                               "Packet buffer flushed";
  } else if (result != PacketBuffer::kOK) {
    ENGINE_LOG(kLogWarning) << "InsertPacketList failed: packet_list.size()="
                            << packet_list->size();
  }
  return result;
}

bool JitterBufferImpl::AcceptsSyncPacket(const RTPHeader& rtp_header) const {
  const uint8_t payload_type = rtp_header.payloadType;
  if (decoder_database_.IsDtmf(payload_type) || decoder_database_.IsRed(payload_type) ||
      decoder_database_.IsComfortNoise(payload_type)) {
    ENGINE_LOG(kLogError) << "OrvanRTC::JitterBufferImpl::InsertPacketInternal: "
                             "Sync-packet with an unacceptable payload type "
                          << int{payload_type};
    return false;
  }
  // A placeholder only continues the running speech stream. InsertPacketInternal can therefore
  // count on starts_over being false for it.
  if (first_packet_ || payload_type != current_rtp_payload_type_ || rtp_header.ssrc != ssrc_) {
    ENGINE_LOG(kLogError) << "OrvanRTC::JitterBufferImpl::InsertPacketInternal: "
                             "Changing codec, SSRC or first packet with sync-packet.";
    return false;
  }
  return true;
}

// Of a RED payload the type of its primary block.
uint8_t JitterBufferImpl::CodecPayloadType(uint8_t payload_type, const uint8_t* payload,
                                           int length) const {
  if (!decoder_database_.IsRed(payload_type)) return payload_type;
  std::vector<RedBlock> blocks;
  // After a successful parse there is at least one block, and the last one is the primary, so
  // back() is valid. Otherwise the RED type is returned unchanged.
  return ParseRed(payload, length, &blocks) ? blocks.back().payload_type : payload_type;
}

bool JitterBufferImpl::IsOtherSpeechCodec(uint8_t payload_type) const {
  // Comfort noise and DTMF come in between speech without replacing its codec. Before a current
  // type is known, nothing counts as a change.
  return current_rtp_payload_type_ != kNoPayloadType && payload_type != current_rtp_payload_type_ &&
         !decoder_database_.IsComfortNoise(payload_type) && !decoder_database_.IsDtmf(payload_type);
}

bool JitterBufferImpl::IsStereo(uint8_t payload_type) {
  const AudioDecoder* decoder = decoder_database_.GetDecoder(payload_type);
  // Either side suffices: an output that already has several channels, or a decoder that delivers
  // them. A type without a decoder adds nothing.
  return sync_buffer_->Channels() > 1 || (decoder && decoder->channels() > 1);
}

// Neither a delay nor a gap explains such a packet: it was left over from an earlier call, or its
// timestamp is damaged. Stored, it would count as a delay of seconds, and be played in the next
// gap.
bool JitterBufferImpl::IsFarAhead(uint32_t rtp_timestamp) const {
  // The sender's timestamp that playout has reached by now, with the noise generated meanwhile and
  // the time since the last block included.
  const uint32_t due = timestamp_scaler_.ToExternal(sync_buffer_->end_timestamp() +
                                                    decision_logic_->state.generated_noise_samples +
                                                    SamplesSinceLastBlock());
  const int32_t limit = 2 * fs_hz_;
  // Both distances must exceed the limit. At 16000 Hz it is 32000: after a long silence a packet
  // may be 40000 past the newest one, but it is kept if it is only 20000 past what is due. The
  // signed differences hold across a wrap.
  return static_cast<int32_t>(rtp_timestamp - newest_rtp_timestamp_) > limit &&
         static_cast<int32_t>(rtp_timestamp - due) > limit;
}

// A sender that began anew under its old name counts from elsewhere, and nothing that it sends
// would be heard in time. Strays come alone or all at once, so it takes some packets and some time.
bool JitterBufferImpl::HasStartedAgain(uint32_t rtp_timestamp, bool far_ahead) {
  // True once the packets in a row that lie elsewhere are enough in number and in time. Until then
  // the caller drops those far ahead, while those far behind go on the usual way.
  constexpr int32_t kWellBehind = 1600;
  constexpr int kPackets = 5;
  constexpr int64_t kMs = 400, kLongestPacketMs = 300;
  const int64_t now_ms = clock_.NowMs();
  // Every call moves last_arrival_ms_, ordinary packets included, so the step is the time since
  // the previous packet of any kind that came here.
  const int64_t step_ms = now_ms - std::exchange(last_arrival_ms_, now_ms);
  const int32_t behind = static_cast<int32_t>(newest_rtp_timestamp_ - rtp_timestamp);
  // Only moves forward, and never to a far-ahead timestamp, or a single stray would make the
  // genuine packets look well behind.
  if (behind < 0 && !far_ahead) newest_rtp_timestamp_ = rtp_timestamp;
  // One packet in the usual range ends the suspicion, and the count begins again.
  if (!far_ahead && behind <= kWellBehind) {
    packets_elsewhere_ = 0;
    return false;
  }
  // The first packet elsewhere starts at 0 ms. Steps are capped at 300, so one long silence can't
  // fill the 400 alone. Five packets 100 ms apart reach 0, 100, 200, 300, 400 and pass; at 20 ms
  // apart it takes 21.
  ms_elsewhere_ = packets_elsewhere_ == 0 ? 0 : ms_elsewhere_ + std::min(step_ms, kLongestPacketMs);
  return ++packets_elsewhere_ >= kPackets && ms_elsewhere_ >= kMs;
}

// False for a duplicate, which ends here.
bool JitterBufferImpl::CountArrival(uint16_t sequence_number, uint8_t payload_type,
                                    uint32_t timestamp, bool starts_over) {
  if (starts_over || IsNewerSequenceNumber(sequence_number, newest_sequence_number_)) {
    // A negative count marks that a repetition has just ended. With a threshold of 3, three
    // repeats bring it to 3, the next new number sets -3, and the one after that sets 0.
    repeated_sequence_count_ =
        repeated_sequence_count_ < repeat_threshold_ ? 0 : -repeat_threshold_;
    newest_sequence_number_ = sequence_number;
  } else if (sequence_number == newest_sequence_number_) {
    ++repeated_sequence_count_;
  }
  const bool repeat = sequence_number == newest_sequence_number_ && repeated_sequence_count_ < 0;
  const bool comfort_noise = decoder_database_.IsComfortNoise(payload_type);
  // At a new start the sync buffer still ends where the old stream did, so a comparison would mean
  // nothing.
  const bool late = !starts_over && IsLate(timestamp, sync_buffer_->end_timestamp());
  // Duplicates are counted as received too, but only packets that pass the table below are counted
  // as accepted.
  stats_.PacketReceived(sequence_number, repeat, comfort_noise);
  stats_.PacketTimeliness(late);

  // With a frame length of 160 and a table of 100, timestamp 32160 is frame 201 and goes to slot
  // 1. The slot holds the full timestamp, so another one that falls on it is not mistaken for a
  // duplicate but replaces it. The frame length must not be zero.
  uint32_t& slot = duplicate_table_[timestamp / numbered_frame_length_ % duplicate_table_.size()];
  if (slot == timestamp && !starts_over) {
    stats_.DuplicateDropped(comfort_noise || repeat);
    return false;
  }
  slot = timestamp;
  stats_.PacketAccepted(late);
  return true;
}

void JitterBufferImpl::StartStream(uint32_t ssrc, uint8_t payload_type, uint32_t timestamp,
                                   uint32_t frame_index) {
  rtcp_.Init(static_cast<uint16_t>(frame_index));
  first_packet_ = false;
  packet_buffer_.Flush();
  dtmf_buffer_.Flush();
  lbr_stream_.Flush();
  ssrc_ = ssrc;
  // Needs the old timestamp_, so it precedes the assignment. If the stream moves from 1000 to
  // 5000, the end moves by 4000 too, and audio not yet played keeps its distance.
  sync_buffer_->AdvanceEndTimestamp(timestamp - timestamp_);
  timestamp_ = timestamp;
  current_rtp_payload_type_ = payload_type;
  new_codec_ = true;
  playout_timestamp_ = timestamp;
  playout_position_ = timestamp;
}

// Leaves speech and comfort-noise packets with internal timestamps, ready to be stored. Of a RED
// payload the type inside becomes the main one.
int JitterBufferImpl::SplitPackets(PacketList* packet_list, uint8_t* main_payload_type) {
  const auto failed = [packet_list](const char* step, int result) {
    ENGINE_LOG(kLogWarning) << step << " failed: packet_list.size()=" << packet_list->size();
    switch (result) {
      case PayloadSplitter::kNoMemory:
        return kInvalidPointer;
      case PayloadSplitter::kUnknownPayloadType:
        return kUnknownRtpPayloadType;
      case PayloadSplitter::kRedLengthMismatch:
        return kRedundancySplitError;
      default:
        return kOtherError;
    }
  };

  if (decoder_database_.IsRed(packet_list->front()->header.payloadType)) {
    int result = PayloadSplitter::SplitRed(packet_list);
    // SplitRed unpacks one layer only. A block that is RED again would find no further step to
    // open it, so the payload is refused.
    for (const auto& block : *packet_list) {
      if (decoder_database_.IsRed(block->header.payloadType)) {
        result = PayloadSplitter::kRedLengthMismatch;
      }
    }
    if (result != PayloadSplitter::kOK) return failed("SplitRed", result);
    // Neither list nor front can be missing afterwards: a parsed payload has its primary block
    // first, and the first speech type is kept.
    PayloadSplitter::CheckRedPayloads(packet_list, decoder_database_);
    *main_payload_type = packet_list->front()->header.payloadType;
  }
  // Checked before any step that looks up a decoder or cuts by codec.
  if (decoder_database_.CheckPayloadTypes(*packet_list) != DecoderDatabase::kOK) {
    trace_.Error("CheckPayloadTypes error, DecoderNotFound");
    return kUnknownRtpPayloadType;
  }
  // Follows the RED split, whose offsets are in the sender's clock, and precedes the DTMF and FEC
  // steps, which work with the converted timestamps.
  timestamp_scaler_.ToInternal(packet_list);
  const int dtmf_error = TakeOutDtmfEvents(packet_list);
  if (dtmf_error != kNoError) return dtmf_error;

  int result = PayloadSplitter::SplitFec(packet_list, &decoder_database_);
  if (result != PayloadSplitter::kOK) return failed("SplitFec", result);
  result = PayloadSplitter::SplitAudio(packet_list, decoder_database_);
  if (result != PayloadSplitter::kOK) return failed("SplitAudio", result);
  return kNoError;
}

int JitterBufferImpl::TakeOutDtmfEvents(PacketList* packet_list) {
  for (auto it = packet_list->begin(); it != packet_list->end();) {
    const Packet& packet = **it;
    if (!decoder_database_.IsDtmf(packet.header.payloadType)) {
      ++it;
      continue;
    }
    DtmfEvent event;
    const int result = DtmfBuffer::ParseEvent(packet.header.timestamp, packet.payload.get(),
                                              packet.payload_length, &event);
    if (result != DtmfBuffer::kOK) {
      ENGINE_LOG(kLogWarning) << "ParseEvent failed: ret=" << result
                              << ", current_packet->payload_length=" << packet.payload_length;
      // Events taken out before the faulty one stay in dtmf_buffer_, while the rest of the payload
      // is given up by the caller.
      return kDtmfParsingError;
    }
    if (dtmf_buffer_.InsertEvent(event) != DtmfBuffer::kOK) {
      ENGINE_LOG(kLogWarning) << "InsertEvent failed";
      return kDtmfInsertError;
    }
    // The reference packet ends with this erase; the event was copied out of it before.
    it = packet_list->erase(it);
  }
  return kNoError;
}

// After a start the buffer takes the rate and the channels of what will be played first.
void JitterBufferImpl::AdaptToNextPacket() {
  const RTPHeader* next = packet_buffer_.NextRtpHeader();
  // Nothing is stored when the payload held only DTMF events, and rate and channels then stay as
  // they are.
  if (!next) return;
  const auto* info = decoder_database_.GetDecoderInfo(next->payloadType);
  const AudioDecoder* decoder = decoder_database_.GetDecoder(next->payloadType);
  if (info && decoder && RateSupported(info->fs_hz) &&
      (info->fs_hz != fs_hz_ || decoder->channels() != sync_buffer_->Channels())) {
    SetSampleRateAndChannels(info->fs_hz, decoder->channels());
  }
}

// A new length counts from the last packet on, so that the numbers don't leap.
void JitterBufferImpl::NumberFramesBy(int frame_length) {
  const int64_t last_index = FrameIndex();
  numbered_frame_length_ = frame_length;
  // If FrameIndex() gives 60 with the old length and 30 with the new one, the offset grows by 30
  // to make up for it.
  frame_index_offset_ += last_index - FrameIndex();
}

// Delay is counted in packets, and what is known of it is lost when their length changes. Of a
// voice that sends short and long ones in turns, the short ones count.
void JitterBufferImpl::FollowPacketLength(int packet_length) {
  constexpr int kLongerForGood = 5;
  int& counted_length = decision_logic_->state.packet_length_samples;
  // A shorter length is taken at once, a longer one only at the fifth packet: with 160 counted,
  // four packets of 320 return here and the next sets 320. An equal or shorter one resets the
  // count.
  if (counted_length > 0 && packet_length > counted_length && ++longer_packets_ < kLongerForGood) {
    return;
  }
  longer_packets_ = 0;
  // Done even when the packet length is unchanged, because the decoder's frame length may differ.
  NumberFramesBy(decoder_frame_length_);
  if (packet_length == counted_length) return;
  counted_length = packet_length;
  delay_manager_.SetPacketAudioLength(static_cast<int>(int64_t{packet_length} * 1000 / fs_hz_));
}

void JitterBufferImpl::UpdateDelayStatistics(uint32_t timestamp, uint16_t frame_index,
                                             int new_packets) {
  // Without a comfort-noise type, a pause can be told only from the repeated sequence numbers that
  // CountArrival counts.
  const bool dtx_hold = dtx_mode_ == kDtxMode && current_cng_rtp_payload_type_ == kNoPayloadType;
  const bool repetition_ended = repeated_sequence_count_ < 0;
  const bool repeating = repeated_sequence_count_ >= repeat_threshold_;
  const int last_packet = delay_manager_.last_pack_cng_or_dtmf();

  if (last_packet == DelayManager::kSpeech && !(dtx_hold && (repetition_ended || repeating))) {
    // A payload cut into two frames of 160 samples counts as one packet of 320.
    if (new_packets > 0) FollowPacketLength(new_packets * decoder_frame_length_);
    // After a start or a flush the previous arrival belongs to something else, so the interval is
    // not measured.
    if (!new_codec_ && !PlayoutStands()) {  // the time between packets is counted in blocks
      const bool late = IsLate(timestamp, timestamp_);
      if (late) decision_logic_->state.lateness += StreamState::kLatePacket;
      delay_manager_.Update(frame_index, timestamp, fs_hz_, late);
    }
  } else if (last_packet == DelayManager::kSpeechAgain) {
    // The first speech after a pause says nothing about the network.
    delay_manager_.set_last_pack_cng_or_dtmf(DelayManager::kSpeech);
    delay_manager_.ResetPacketIatCount();
  } else if (dtx_hold && repetition_ended) {
    // The pause itself must not count as a delay. While the number is still being repeated, no
    // branch applies and the statistics rest.
    delay_manager_.ResetPacketIatCount();
  }
}

}  // namespace OrvanRTC
