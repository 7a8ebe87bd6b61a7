// Keeps the payloads of the last seconds, and on request decodes them once more and plays them
// faster than real time until they have caught up with the live stream.
#include "modules/audio_coding/jitter_buffer/recap.h"

#include <algorithm>
#include <vector>

#include "common/numbers.h"
#include "common/wrapping.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"
#include "modules/audio_coding/jitter_buffer/payload_splitter.h"
#include "modules/audio_coding/jitter_buffer/recap_chime.h"
#include "modules/audio_coding/jitter_buffer/recap_compressor.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {

// Guarded by the jitter buffer's lock.
struct Recap::State {
  // One 20 ms piece of the history, or whatever SetStep says.
  struct Slot {
    bool used = false;
    uint32_t timestamp = 0;
  };

  State(int rate, int max_packets, int history_seconds)
      : seconds(std::max(history_seconds, 1)), packets(max_packets), slots(seconds * 100) {
    SetFormat(rate, 1);
    SetStep(rate / 1000 * 20);
  }

  void SetFormat(int rate, int channels);
  void SetStep(int samples);
  void Anchor(uint32_t timestamp);
  void Forget();
  bool InHistory(uint32_t timestamp) const {
    return !anchored || static_cast<int32_t>(timestamp - oldest_timestamp) >= 0;
  }
  void Stop();
  // Samples in decoded, or -1.
  int Decode(const Packet& packet);
  void AddChime(int16_t* output, int samples_per_channel);

  const int seconds;
  int sample_rate_hz = 0;
  int num_channels = 0;
  DecoderDatabase decoders;
  PacketBuffer packets;

  // The history. Without an anchor the next packet starts it, whatever its timestamp.
  bool anchored = false;
  uint32_t newest_timestamp = 0;
  uint32_t oldest_timestamp = 0;  // still kept
  uint32_t ssrc = 0;
  int step = 0;
  int used_slots = 0;
  std::vector<Slot> slots;

  // The replay.
  bool active = false;
  uint32_t playout_timestamp = 0;
  RecapCompressor compressor;
  std::vector<int16_t> decoded;
  std::vector<int16_t> pending;  // compressed and not yet played
  int chime_frames = 0;          // played of the chime, at the current rate
};

void Recap::State::SetFormat(int rate, int channels) {
  sample_rate_hz = rate;
  num_channels = channels;
  decoded.resize(AudioDecoder::kMaxFrameSize * channels);
  compressor.Reset(rate, channels, static_cast<int>(decoded.size()));
  pending.clear();
  // A block that is not yet full, and what one packet can add to it.
  pending.reserve(rate / 100 * channels + decoded.size() + 2 * compressor.output_per_step());
}

void Recap::State::SetStep(int samples) {
  if (samples < 80) return;
  step = samples;
  used_slots = std::clamp(sample_rate_hz * seconds / step, 1, static_cast<int>(slots.size()));
}

void Recap::State::Anchor(uint32_t timestamp) {
  anchored = true;
  newest_timestamp = timestamp;
  oldest_timestamp = timestamp - static_cast<uint32_t>(seconds * sample_rate_hz);
  packets.DiscardOldPackets(oldest_timestamp);
}

void Recap::State::Forget() {
  packets.Flush();
  anchored = false;
  std::fill(slots.begin(), slots.end(), Slot());
}

void Recap::State::Stop() {
  active = false;
  anchored = false;
  pending.clear();
  chime_frames = 0;
}

int Recap::State::Decode(const Packet& packet) {
  const uint8_t payload_type = packet.header.payloadType;
  AudioDecoder* decoder = decoders.GetDecoder(payload_type);
  if (decoder == nullptr) {
    ENGINE_LOG(kLogWarning) << "GetDecoder failed: payload_type=" << static_cast<int>(payload_type);
    return -1;
  }
  bool new_decoder = false;
  decoders.SetActiveDecoder(payload_type, &new_decoder);
  const int rate = decoders.GetDecoderInfo(payload_type)->fs_hz;
  if (rate != sample_rate_hz || decoder->channels() != num_channels) {
    SetFormat(rate, decoder->channels());
  }
  ENGINE_LOG(kLogVerbose) << "Recap Decoding packet: ts=" << packet.header.timestamp
                          << ", sn=" << packet.header.sequenceNumber
                          << ", pt=" << static_cast<int>(payload_type)
                          << ", ssrc=" << packet.header.ssrc << ", len=" << packet.payload_length;
  AudioDecoder::SpeechType speech_type;
  const int length =
      decoder->Decode(packet.payload.get(), packet.payload_length, decoded.data(), &speech_type);
  if (length < 0) {
    ENGINE_LOG(kLogWarning) << "Decode failed: decode_length=" << length
                            << ", packet->payload_length=" << packet.payload_length;
  }
  return length;
}

void Recap::State::AddChime(int16_t* output, int samples_per_channel) {
  for (int i = 0; i < samples_per_channel; ++i, ++chime_frames) {
    const int position = chime_frames * kRecapChimeRateHz / sample_rate_hz;
    if (position >= kRecapChimeLength) return;
    for (int channel = 0; channel < num_channels; ++channel) {
      int16_t& sample = output[i * num_channels + channel];
      sample = SaturateToInt16(sample + kRecapChime[position]);
    }
  }
}

Recap::Recap(int sample_rate_hz, int max_packets, int seconds,
             const DecoderDatabase& decoder_database)
    : state_(std::make_unique<State>(sample_rate_hz, max_packets, seconds)) {
  for (int payload_type = 0; payload_type < 128; ++payload_type) {
    const auto type = static_cast<uint8_t>(payload_type);
    const DecoderDatabase::DecoderInfo* const info = decoder_database.GetDecoderInfo(type);
    if (info != nullptr) RegisterPayload(type, info->codec_type);
  }
}

Recap::~Recap() = default;

void Recap::RegisterPayload(uint8_t rtp_payload_type, int codec_type) {
  state_->decoders.RegisterPayload(rtp_payload_type, codec_type);
}

void Recap::Remove(uint8_t rtp_payload_type) { state_->decoders.Remove(rtp_payload_type); }

void Recap::InsertPacket(const RTPHeader& rtp_header, uint32_t internal_timestamp,
                         const uint8_t* payload, int length, uint32_t /*arrival_timestamp*/) {
  State& state = *state_;
  // An empty payload stands for a pause.
  if (payload == nullptr || length <= 0) return;
  auto packet = std::make_unique<Packet>();
  packet->header.payloadType = rtp_header.payloadType;
  packet->header.sequenceNumber = rtp_header.sequenceNumber;
  packet->header.timestamp = internal_timestamp;
  packet->header.ssrc = rtp_header.ssrc;
  if (!packet->SetPayload(payload, length)) {
    ENGINE_LOG(kLogError) << "OrvanRTC::Recap::InsertPacket: Payload pointer is NULL.";
    return;
  }
  if (state.decoders.IsRed(rtp_header.payloadType)) {
    PacketList blocks;
    blocks.push_back(std::move(packet));
    PayloadSplitter::SplitRed(&blocks);
    if (blocks.empty() || !blocks.front()->primary) return;
    packet = std::move(blocks.front());
  }

  // Only speech that has room in the decoded buffer; telephone events have no decoder.
  const uint8_t payload_type = packet->header.payloadType;
  if (state.decoders.IsComfortNoise(payload_type)) return;
  AudioDecoder* const decoder = state.decoders.GetDecoder(payload_type);
  if (decoder == nullptr || decoder->PacketDuration(packet->payload.get(), packet->payload_length) >
                                AudioDecoder::kMaxFrameSize) {
    return;
  }

  if (packet->header.ssrc != state.ssrc) {
    state.Forget();
    state.ssrc = packet->header.ssrc;
  }
  if (!state.anchored || IsNewerTimestamp(internal_timestamp, state.newest_timestamp)) {
    state.Anchor(internal_timestamp);
  }
  if (!state.InHistory(internal_timestamp)) return;
  state.slots[internal_timestamp / state.step % state.used_slots] = {true, internal_timestamp};
  int count, capacity;
  state.packets.BufferStat(&count, &capacity);
  if (count >= capacity) state.packets.DiscardNextPacket();  // else all would go
  state.packets.InsertPacket(std::move(packet));
}

void Recap::FollowLeap(uint32_t timestamp) {
  if (!state_->InHistory(timestamp)) state_->Forget();
}

void Recap::set_playout_timestamp(uint32_t timestamp) { state_->playout_timestamp = timestamp; }

int Recap::GetAudio(int max_samples, int16_t* output, int* samples_per_channel, int* num_channels) {
  State& state = *state_;
  if (!state.active) return 0;
  while (static_cast<int>(state.pending.size()) < state.sample_rate_hz / 100 * state.num_channels) {
    const std::unique_ptr<Packet> packet = state.packets.CopyPacketAtCursor(1);
    if (packet == nullptr ||
        static_cast<int32_t>(packet->header.timestamp - state.playout_timestamp) >= 0) {
      state.Stop();  // nothing is left that was not heard live
      return 0;
    }
    const int length = state.Decode(*packet);
    if (length < 0) {
      state.Stop();
      return -1;
    }
    bool more = state.compressor.Process(state.decoded.data(), length, &state.pending);
    while (more) more = state.compressor.Process(nullptr, 0, &state.pending);
  }

  const int block = state.sample_rate_hz / 100;
  const int total = block * state.num_channels;
  if (total > max_samples) return 0;
  std::copy_n(state.pending.begin(), total, output);
  state.pending.erase(state.pending.begin(), state.pending.begin() + total);
  state.AddChime(output, block);
  *samples_per_channel = block;
  *num_channels = state.num_channels;
  return 0;
}

void Recap::SetStep(int samples) { state_->SetStep(samples); }

void Recap::SetSampleRate(int sample_rate_hz, int num_channels) {
  state_->SetFormat(sample_rate_hz, num_channels);
}

int Recap::Start() {
  State& state = *state_;
  if (state.packets.Empty()) return 0;
  state.Stop();
  state.SetFormat(state.sample_rate_hz, state.num_channels);
  state.packets.ResetCursor();
  state.active = true;
  return 0;
}

int Recap::Stop(bool flush) {
  state_->Stop();
  if (flush) state_->Forget();
  return 0;
}

int Recap::AvailabilityMap(uint8_t* slots) {
  const State& state = *state_;
  for (int i = 0; i < state.used_slots; ++i) {
    slots[i] = state.slots[i].used && state.InHistory(state.slots[i].timestamp) ? 1 : 0;
  }
  return state.used_slots;
}

}  // namespace OrvanRTC
