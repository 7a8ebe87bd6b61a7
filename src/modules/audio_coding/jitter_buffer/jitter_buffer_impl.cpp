// Creation, settings and reports. Insertion, production, decoding and the signal operations have
// files of their own.
#include "modules/audio_coding/jitter_buffer/jitter_buffer_impl.h"

#include <algorithm>

#include "common_audio/signal_processing/signal_processing.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMaxDelayMs = 9999;
constexpr int kLbrPackets = 150;
// Floor for SetExternalJitterInfo, applied to the single report as well as to the final result.
constexpr int kMinJitterMs = 100;

// Turns the database's result into the public code for LastError(). Both ways of registering use
// it; a result without a counterpart becomes kOtherError.
int RegistrationError(int result) {
  switch (result) {
    case DecoderDatabase::kInvalidPayloadType:
      return kInvalidRtpPayloadType;
    case DecoderDatabase::kUnsupportedCodec:
      return kCodecNotSupported;
    case DecoderDatabase::kBadSampleRate:
      return kInvalidSampleRate;
    case DecoderDatabase::kAlreadyRegistered:
      return kDecoderExists;
    default:
      return kOtherError;
  }
}

}  // namespace

std::unique_ptr<JitterBuffer> JitterBuffer::Create(const Config& config, const Clock* clock) {
  return std::make_unique<JitterBufferImpl>(config, clock ? clock : Clock::SystemClock());
}

JitterBufferImpl::JitterBufferImpl(const Config& config, const Clock* clock)
    : crit_sect_(CriticalSectionWrapper::Create()),
      clock_(*clock),
      background_noise_mode_(config.background_noise_mode),
      recap_max_packets_(config.recap_max_packets),
      recap_seconds_(config.recap_seconds),
      delay_manager_(config.max_packets_in_buffer, &delay_peak_detector_, clock),
      dtmf_buffer_(config.sample_rate_hz),
      packet_buffer_(config.max_packets_in_buffer),
      lbr_stream_(kLbrPackets),
      timestamp_scaler_(decoder_database_),
      last_block_ms_(clock->NowMs()) {
  int fs_hz = config.sample_rate_hz;
  // An unsupported rate does not make creation fail: the object starts at 8000 Hz instead.
  if (!RateSupported(fs_hz)) {
    ENGINE_LOG(kLogError) << "Sample rate " << fs_hz << " Hz not supported. "
                          << "Changing to 8000 Hz.";
    fs_hz = 8000;
  }
  ENGINE_LOG(kLogVerbose) << "Create JitterBufferImpl object with fs = " << fs_hz << ".";
  SplInit();
  delay_manager_.SetMaximumDelay(config.max_delay_ms);
  // Marks each entry as unused; FlushBuffers does the same.
  duplicate_table_.fill(kNoTimestamp);
  rtcp_.Init(0);
  local_cng_.Init();
  // Builds the parts that depend on rate and channels. The methods below use sync_buffer_, expand_
  // and decision_logic_ without a null check and rely on this call.
  SetSampleRateAndChannels(fs_hz, 1);
  // Must follow the call above, which sets fs_mult_. The span is 20 ms, 320 samples at 16000 Hz;
  // SetSampleRateAndChannels itself leaves it alone.
  packet_span_samples_ = 160 * fs_mult_;
}

JitterBufferImpl::~JitterBufferImpl() {
  ENGINE_LOG(kLogDebug) << "Deleting JitterBufferImpl object.";
}

// Replaces the signal-processing objects with new ones for this rate and channel count. They are
// built around local objects first and those move into the members afterwards, so the order of the
// steps matters. Packets, registered decoders and the playout mode stay as they are.
void JitterBufferImpl::SetSampleRateAndChannels(int fs_hz, int channels) {
  ENGINE_LOG(kLogVerbose) << "OrvanRTC::JitterBufferImpl::SetSampleRateAndChannels: fs_hz=" << fs_hz
                          << ", channels=" << channels;
  fs_hz_ = fs_hz;
  // 1 at 8000 Hz, 6 at 48000 Hz. The output block is then 80 or 480 samples, 10 ms in both cases,
  // and the frame length starts out as 20 ms.
  fs_mult_ = fs_hz / 8000;
  output_size_samples_ = 80 * fs_mult_;
  decoder_frame_length_ = 160 * fs_mult_;
  NumberFramesBy(decoder_frame_length_);
  last_mode_ = kModeNormal;
  // One factor for each channel, with the same start value as mute_factor in Expand.
  mute_factor_array_.assign(channels, 16384);
  if (AudioDecoder* cng_decoder = decoder_database_.GetActiveCngDecoder()) cng_decoder->Init();
  vad_.Init(fs_hz);

  // The timing goes on in the new buffer.
  const uint32_t end_timestamp = sync_buffer_ ? sync_buffer_->end_timestamp() : 0;
  // The length grows with the rate: 11520 samples at 8000 Hz, 69120 at 48000 Hz, 1.44 s in both
  // cases. On the first call there is no old buffer and the end timestamp is 0.
  auto sync_buffer = std::make_unique<SyncBuffer>(channels, 11520 * fs_mult_);
  sync_buffer->AdvanceEndTimestamp(end_timestamp);
  auto background_noise = std::make_unique<BackgroundNoise>(channels);
  background_noise->set_mode(background_noise_mode_);
  random_vector_.Reset();
  // Comes before Merge, Normal and the preemptive expansion, which need this object or its overlap
  // length.
  auto expand = expand_factory_.Create(background_noise.get(), sync_buffer.get(), &random_vector_,
                                       fs_hz, channels);
  merge_ = std::make_unique<Merge>(fs_hz, channels, expand.get(), sync_buffer.get());
  normal_ = std::make_unique<Normal>(fs_hz, &decoder_database_, *background_noise, expand.get());
  accelerate_ = accelerate_factory_.Create(fs_hz, channels, *background_noise);
  preemptive_expand_ = preemptive_expand_factory_.Create(fs_hz, channels, *background_noise,
                                                         expand->overlap_length());
  comfort_noise_ = std::make_unique<ComfortNoise>(&decoder_database_);
  // By now merge_ and normal_ have been replaced, so the old Expand can go without leaving them a
  // dangling pointer. Moving a unique_ptr keeps the object's address, so what the new objects were
  // given stays valid.
  expand_ = std::move(expand);
  sync_buffer_ = std::move(sync_buffer);
  background_noise_ = std::move(background_noise);
  // Reads the members, so both the new Expand and the new sync buffer must have moved in.
  RestoreLookAhead();

  algorithm_buffer_ = std::make_unique<AudioMultiVector>(channels);
  scratch_ = std::make_unique<AudioMultiVector>(channels);
  // Room from the start, so that audio production does not allocate.
  algorithm_buffer_->Reserve(AudioDecoder::kMaxFrameSize);
  scratch_->Reserve(AudioDecoder::kMaxFrameSize);
  decoded_capacity_ = AudioDecoder::kMaxFrameSize * channels;
  decoded_buffer_.resize(2 * decoded_capacity_);

  // A later call keeps the existing logic and with it the mode set by SetPlayoutMode; it just
  // learns the new rate.
  if (!decision_logic_) CreateDecisionLogic(kPlayoutOn);
  decision_logic_->SetSampleRate(fs_hz, output_size_samples_);
  stats_.SetOutputBlockSize(output_size_samples_);
  if (recap_enabled_) recap_->SetSampleRate(fs_hz, channels);
}

// Needs fs_hz_ and output_size_samples_ to be set. The previous logic is destroyed together with
// its state, including the packet length that NetworkStatistics reads.
void JitterBufferImpl::CreateDecisionLogic(JitterBufferPlayoutMode mode) {
  decision_logic_ = DecisionLogic::Create(fs_hz_, output_size_samples_, mode, &decoder_database_,
                                          packet_buffer_, &delay_manager_, &buffer_level_filter_);
}

// The last samples count as unplayed again, so that there is something to fade from.
void JitterBufferImpl::RestoreLookAhead() {
  // With a size of 11520 and an overlap of 5 the next index is 11515, which leaves 5 samples to
  // play.
  sync_buffer_->SetNextIndex(sync_buffer_->Size() - expand_->overlap_length());
}

int JitterBufferImpl::RegisterPayloadType(int decoder_type, uint8_t rtp_payload_type) {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "OrvanRTC::JitterBufferImpl::RegisterPayloadType: "
                             "static_cast<int>(rtp_payload_type)="
                          << int{rtp_payload_type} << ", codec=" << decoder_type;
  const int result = decoder_database_.RegisterPayload(rtp_payload_type, decoder_type);
  if (result != DecoderDatabase::kOK) {
    ENGINE_LOG(kLogWarning) << "RegisterPayload failed: rtp_payload_type=" << int{rtp_payload_type}
                            << ", codec=" << decoder_type;
    error_code_ = RegistrationError(result);
    return -1;
  }
  // An enabled recap follows along, but not before the database has accepted the type.
  if (recap_enabled_) recap_->RegisterPayload(rtp_payload_type, decoder_type);
  return 0;
}

int JitterBufferImpl::RegisterExternalDecoder(AudioDecoder* decoder, int decoder_type,
                                              uint8_t rtp_payload_type) {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "OrvanRTC::JitterBufferImpl::RegisterExternalDecoder: "
                             "static_cast<int>(rtp_payload_type)="
                          << int{rtp_payload_type} << ", codec=" << decoder_type;
  // Turned away before the database or the recap can see it.
  if (!decoder) {
    ENGINE_LOG(kLogError) << "Cannot register external decoder with NULL pointer";
    return -1;
  }
  // The caller gives no sample rate; it follows from the decoder type.
  const int result = decoder_database_.InsertExternal(rtp_payload_type, decoder_type,
                                                      CodecSampleRateHz(decoder_type), decoder);
  if (result != DecoderDatabase::kOK) {
    ENGINE_LOG(kLogWarning) << "InsertExternal failed: rtp_payload_type=" << int{rtp_payload_type}
                            << ", codec=" << decoder_type;
    error_code_ = RegistrationError(result);
    return -1;
  }
  // Recap is told the type alone and does not get the caller's decoder object.
  if (recap_enabled_) recap_->RegisterPayload(rtp_payload_type, decoder_type);
  return 0;
}

int JitterBufferImpl::RemovePayloadType(uint8_t rtp_payload_type) {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "OrvanRTC::JitterBufferImpl::RemovePayloadType: "
                             "static_cast<int>(rtp_payload_type)="
                          << int{rtp_payload_type};
  // Done whatever the database answers below.
  if (recap_enabled_) recap_->Remove(rtp_payload_type);
  const int result = decoder_database_.Remove(rtp_payload_type);
  if (result != DecoderDatabase::kOK) {
    error_code_ = result == DecoderDatabase::kNotFound ? kDecoderNotFound : kOtherError;
    ENGINE_LOG(kLogWarning) << "Remove failed: rtp_payload_type=" << int{rtp_payload_type};
    return -1;
  }
  // Otherwise the current types could go on naming a payload type that the database no longer has.
  if (current_rtp_payload_type_ == rtp_payload_type) current_rtp_payload_type_ = kNoPayloadType;
  if (current_cng_rtp_payload_type_ == rtp_payload_type) {
    current_cng_rtp_payload_type_ = kNoPayloadType;
  }
  return 0;
}

bool JitterBufferImpl::SetMinimumDelay(uint32_t delay_ms) {
  std::lock_guard lock(*crit_sect_);
  // Checked while still unsigned, so the conversion to int cannot overflow.
  if (delay_ms > kMaxDelayMs) return false;
  if (!delay_manager_.SetMinimumDelay(static_cast<int>(delay_ms))) return false;
  // Remembered after success alone. SetExternalJitterInfo uses it as a floor, so that jitter
  // reports do not undercut the host's wish.
  host_minimum_ms_ = static_cast<int>(delay_ms);
  return true;
}

bool JitterBufferImpl::SetMaximumDelay(uint32_t delay_ms) {
  std::lock_guard lock(*crit_sect_);
  // A value above the limit never reaches the delay manager.
  return delay_ms <= kMaxDelayMs && delay_manager_.SetMaximumDelay(static_cast<int>(delay_ms));
}

bool JitterBufferImpl::SetNoiseGeneratorMode(int mode) {
  std::lock_guard lock(*crit_sect_);
  // Any mode other than 3 turns the fade off; none is rejected.
  local_cng_.SetFade(mode == 3);
  return true;
}

// Turns jitter reports into a minimum delay in three steps: limit the rise, smooth, then apply the
// floors. While an urgent report is held, the delay rises quickly and falls slowly.
bool JitterBufferImpl::SetExternalJitterInfo(int delay_ms, bool urgent) {
  std::lock_guard lock(*crit_sect_);
  // An urgent report sets 4 and the next four count 3, 2, 1, 0, all still held; the fifth reaches
  // -1 and ends the hold. This comes before the test for a negative delay, so such a report counts
  // too.
  if (urgent) {
    jitter_hold_ = 4;
  } else if (jitter_hold_ >= 0) {
    --jitter_hold_;
  }
  if (delay_ms < 0) return false;

  const bool fast = jitter_hold_ >= 0;
  const int step_limit_ms = fast ? 1600 : 800;
  // With 100 ms as the last value, a report of 3000 ms is cut to 900, or to 1700 during a hold.
  const int jitter_ms = std::min(std::max(delay_ms, kMinJitterMs), last_jitter_ms_ + step_limit_ms);
  const float newest = static_cast<float>(jitter_ms);
  const float smoothed = static_cast<float>(smoothed_jitter_ms_);
  if (!fast) {
    // From 100 ms towards 200 ms this gives 120; the branch for a rise during a hold gives 150.
    smoothed_jitter_ms_ = static_cast<int>(0.8f * smoothed + 0.2f * newest);
  } else if (jitter_ms > smoothed_jitter_ms_) {
    smoothed_jitter_ms_ = static_cast<int>(0.5f * newest + 0.5f * smoothed);
  } else {
    // From 200 ms down to 100 ms this gives 192, where the normal weights would give 180.
    smoothed_jitter_ms_ = static_cast<int>(0.08f * newest + 0.92f * smoothed);
  }
  // Keeps the limited value and not the smoothed one, so a lasting high jitter can climb by a full
  // step with each report.
  last_jitter_ms_ = jitter_ms;
  // Smoothed jitter of 150 ms with a host minimum of 300 ms asks for 300.
  return delay_manager_.SetMinimumDelay(
      std::max({smoothed_jitter_ms_, kMinJitterMs, host_minimum_ms_}));
}

int JitterBufferImpl::LeastRequiredDelayMs() const {
  std::lock_guard lock(*crit_sect_);
  return delay_manager_.least_required_delay_ms();
}

void JitterBufferImpl::SetPlayoutMode(JitterBufferPlayoutMode mode) {
  std::lock_guard lock(*crit_sect_);
  // Setting the same mode again must not cost the logic its state.
  if (decision_logic_->playout_mode() != mode) CreateDecisionLogic(mode);
}

JitterBufferPlayoutMode JitterBufferImpl::PlayoutMode() const {
  std::lock_guard lock(*crit_sect_);
  return decision_logic_->playout_mode();
}

int JitterBufferImpl::NetworkStatistics(JitterBufferNetworkStatistics* stats) {
  std::lock_guard lock(*crit_sect_);
  // Counts both what waits undecoded in packets and what is decoded but not yet played.
  const int samples_in_buffers =
      packet_buffer_.NumSamplesInBuffer(&decoder_database_, decoder_frame_length_) +
      sync_buffer_->UnplayedLength();
  stats_.GetNetworkStatistics(fs_hz_, samples_in_buffers, delay_manager_,
                              decision_logic_->state.packet_length_samples, stats);
  return 0;
}

void JitterBufferImpl::WaitingTimes(std::vector<int>* waiting_times) {
  std::lock_guard lock(*crit_sect_);
  stats_.WaitingTimes(waiting_times);
}

void JitterBufferImpl::GetRtcpStatistics(RtcpStatistics* stats) {
  std::lock_guard lock(*crit_sect_);
  // A null pointer also leaves the reporting period running, since nothing is read.
  if (stats) rtcp_.GetStatistics(/*no_reset=*/false, stats);
}

void JitterBufferImpl::GetRtcpStatisticsNoReset(RtcpStatistics* stats) {
  std::lock_guard lock(*crit_sect_);
  if (stats) rtcp_.GetStatistics(/*no_reset=*/true, stats);
}

void JitterBufferImpl::EnableVad() {
  std::lock_guard lock(*crit_sect_);
  vad_.Enable();
}

void JitterBufferImpl::DisableVad() {
  std::lock_guard lock(*crit_sect_);
  vad_.Disable();
}

bool JitterBufferImpl::GetPlayoutTimestamp(uint32_t* timestamp) {
  std::lock_guard lock(*crit_sect_);
  // Holds after FlushBuffers too, which sets first_packet_ again. The timestamp is then left
  // untouched.
  if (first_packet_) return false;
  *timestamp = timestamp_scaler_.ToExternal(playout_timestamp_);
  return true;
}

int JitterBufferImpl::LastError() const {
  std::lock_guard lock(*crit_sect_);
  return error_code_;
}

int JitterBufferImpl::LastDecoderError() const {
  std::lock_guard lock(*crit_sect_);
  return decoder_error_code_;
}

// Drops waiting packets and unplayed sound and returns to the state before the first packet.
// Registered decoders, delays and the playout mode remain.
void JitterBufferImpl::FlushBuffers() {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "OrvanRTC::JitterBufferImpl::FlushBuffers: ";
  packet_buffer_.Flush();
  sync_buffer_->Flush();
  // Has to follow the flush, because it places the index relative to the buffer's size.
  RestoreLookAhead();
  first_packet_ = true;
  // The timeline continues from the end of the emptied sync buffer.
  timestamp_ = sync_buffer_->end_timestamp();
  duplicate_table_.fill(kNoTimestamp);
  lbr_stream_.Flush();
}

void JitterBufferImpl::PacketBufferStatistics(int* packets, int* capacity) const {
  std::lock_guard lock(*crit_sect_);
  packet_buffer_.BufferStat(packets, capacity);
}

int JitterBufferImpl::DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const {
  std::lock_guard lock(*crit_sect_);
  // A negative number means that nothing has been decoded; the outputs then keep their values.
  if (decoded_sequence_number_ < 0) return -1;
  *sequence_number = decoded_sequence_number_;
  *timestamp = timestamp_scaler_.ToExternal(decoded_packet_timestamp_);
  return 0;
}

int JitterBufferImpl::EnableRecap() {
  std::lock_guard lock(*crit_sect_);
  // Enabling twice keeps the running recap. Enabling after DisableRecap builds a new one from the
  // decoders registered by then, so changes made in between are not lost.
  if (!recap_enabled_) {
    recap_ = std::make_unique<Recap>(fs_hz_, recap_max_packets_, recap_seconds_, decoder_database_);
    recap_enabled_ = true;
  }
  return 0;
}

int JitterBufferImpl::DisableRecap() {
  std::lock_guard lock(*crit_sect_);
  // The object stays allocated until it is replaced or the buffer is destroyed, so recap_enabled_
  // and not the pointer tells whether it may be used.
  recap_enabled_ = false;
  return 0;
}

int JitterBufferImpl::StartRecap() {
  std::lock_guard lock(*crit_sect_);
  return recap_enabled_ ? recap_->Start() : 1;
}

int JitterBufferImpl::StopRecap() {
  std::lock_guard lock(*crit_sect_);
  return recap_enabled_ ? recap_->Stop(/*flush=*/true) : 1;
}

int JitterBufferImpl::GetRecapAvailability(uint8_t* slots) {
  std::lock_guard lock(*crit_sect_);
  // Here -1 stands for recap being off, unlike the 1 of StartRecap and StopRecap.
  return recap_enabled_ ? recap_->AvailabilityMap(slots) : -1;
}

int JitterBufferImpl::GetBufferInfo(int* packets, int* capacity, int* frame_length,
                                    int* last_operation) const {
  std::lock_guard lock(*crit_sect_);
  packet_buffer_.BufferStat(packets, capacity);
  *frame_length = decoder_frame_length_;
  *last_operation = last_operation_;
  return 0;
}

int JitterBufferImpl::GetBufferTimestampSpan(uint32_t* newest, uint32_t* oldest) const {
  std::lock_guard lock(*crit_sect_);
  packet_buffer_.TimestampSpan(newest, oldest);
  // Also the answer for an empty buffer, so a caller has to preset the outputs to recognise that
  // case.
  return 0;
}

int JitterBufferImpl::GetExtractedSequenceRange(int* last, int* first) {
  std::lock_guard lock(*crit_sect_);
  *last = first_packet_ ? -1 : last_extracted_sequence_;
  *first = first_packet_ ? -1 : first_extracted_sequence_;
  if (first_packet_) return -1;
  // Reading starts a new range; a second call with no extraction in between reports -1 for both
  // ends.
  last_extracted_sequence_ = -1;
  first_extracted_sequence_ = -1;
  return 0;
}

int JitterBufferImpl::GetBufferedSpan(int* span) const {
  std::lock_guard lock(*crit_sect_);
  if (first_packet_) return 0;
  *span = 0;
  const RTPHeader* newest = packet_buffer_.NewestRtpHeader();
  // While the sender pauses and comfort noise plays, the distance to the newest packet is no
  // delay, so the span stays 0.
  if (newest && !(dtx_mode_ == kDtxMode && IsComfortNoiseMode(last_mode_))) {
    // The signed difference survives the timestamp wrap and turns negative when playout has passed
    // the newest packet, which then counts as 0. With 3 packets of 160 samples at 8000 Hz the
    // limit is 480 + 4000: 480 ahead is reported as it is, 5000 ahead as 0.
    const int32_t ahead = static_cast<int32_t>(newest->timestamp - playout_timestamp_);
    // At the beginning nobody knows yet which packets are left over from an earlier call. What lies
    // between two such times is no delay.
    const int32_t stored = packet_buffer_.NumPacketsInBuffer() * decoder_frame_length_;
    *span = ahead > stored + fs_hz_ / 2 ? 0 : std::max(ahead, 0);
  }
  return 0;
}

bool JitterBufferImpl::SetPacketTiming(int span_samples, int repeat_threshold, int interleave) {
  std::lock_guard lock(*crit_sect_);
  // Rejected before anything has changed.
  if (span_samples < 1) return false;
  repeat_threshold_ = repeat_threshold;
  packet_span_samples_ = span_samples;
  // Repetitions counted against the old threshold say nothing about the new one.
  repeated_sequence_count_ = 0;
  stats_.SetPacketTiming(span_samples, interleave);
  return true;
}

int JitterBufferImpl::SetDtxMode(int mode) {
  std::lock_guard lock(*crit_sect_);
  dtx_mode_ = mode;
  return 0;
}

const SyncBuffer* JitterBufferImpl::GetSyncBuffer() const {
  std::lock_guard lock(*crit_sect_);
  // The lock covers just the reading of the pointer. The buffer still belongs to this object and
  // is destroyed when SetSampleRateAndChannels builds another.
  return sync_buffer_.get();
}

// Takes no lock, unlike the methods above, so the caller must already hold it. The type is derived
// from the last mode, and the voice detector matters just for modes without a case of their own.
JitterBufferOutputType JitterBufferImpl::LastOutputType() const {
  switch (last_mode_) {
    case kModeRfc3389Cng:
    case kModeCodecInternalCng:
      return kOutputCNG;
    case kModeExpand:
      // Once concealment has faded to nothing it is reported as having passed into comfort noise.
      // The first channel decides for all.
      return expand_->MuteFactor(0) == 0 ? kOutputPLCtoCNG : kOutputPLC;
    default:
      // Wideband music and the like are never called passive.
      if (fs_hz_ > 16000) return kOutputNormal;
      // With the detector off, speech is assumed.
      return vad_.running() && !vad_.active_speech() ? kOutputVADPassive : kOutputNormal;
  }
}

}  // namespace OrvanRTC
