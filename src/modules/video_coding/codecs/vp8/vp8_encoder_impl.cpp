/*
 * Encodes a call's pictures as VP8, either as one standard stream or, in the custom mode, as a
 * main stream with a small one beside it. Encode checks the frame, may swap in a test picture,
 * lets host_rate_ or control_ hold it back, and passes it on with the flags from ChooseFlags. Both
 * modes then go through Code, CollectData and Deliver to the callback. The streams share encoded_
 * and info_, so a main picture has to be delivered before its small one is coded. InitEncode has
 * to come before the first picture, and Release undoes it.
 */
#include "modules/video_coding/codecs/vp8/vp8_encoder_impl.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "common_video/scaler.h"
#include "common_video/video_stats.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/vp8/encoder_config.h"
#include "modules/video_coding/codecs/vp8/temporal_layers.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

// Picture ids have 15 bits: 32767 is followed by 0.
constexpr uint16_t kPictureIdMask = 0x7FFF;
constexpr uint32_t kTicksPerSecond = 90000;
constexpr uint32_t kRealTime = 1;  // deadline
// A reference_kind in the encoder's record; Deliver marks such main pictures as special.
constexpr int32_t kNoReferenceItself = 4;
constexpr int32_t kSparingQuantiser = 110;
constexpr int32_t kMostlyNewPercent = 90;
constexpr int32_t kLongPictureMs = 250;  // at the encoder's rate
constexpr int32_t kCoarsestQuantiser = 124;
constexpr int32_t kProtectedQuantiser = 60;  // leaves room for the parity
constexpr int32_t kAloneQuantiser = 40;      // finer ones need more than anybody asks for
constexpr int64_t kAsksAgainMs = 5000;       // whoever has lost a key picture

uint32_t NowMs() { return static_cast<uint32_t>(TickTime::NowMs()); }

// Null settings are refused before anything is read from them. A max_bitrate of 0 sets no bound
// for the start rate.
bool IsValid(const VideoCodec* settings, int32_t cores) {
  return settings && settings->max_frame_rate > 0 &&
         (settings->max_bitrate == 0 || settings->max_bitrate >= settings->start_bitrate) &&
         settings->width > 0 && settings->height > 0 && cores > 0 &&
         settings->vp8.temporal_layers <= kMaxTemporalStreams && settings->vp8.resilience != 2;
}

// The result borrows the picture's memory and copies no samples, so the picture has to outlive it.
vid_image_t ImageOf(const I420VideoFrame& picture) {
  vid_image_t image;
  // The encoder denoises small pictures where they are; nobody else needs them any more.
  const auto samples = [&](PlaneType plane) { return const_cast<uint8_t*>(picture.Buffer(plane)); };
  vid_img_wrap(&image, VID_IMG_FMT_I420, static_cast<uint32_t>(picture.Width()),
               static_cast<uint32_t>(picture.Height()), 1, samples(kYPlane));
  image.d_w = static_cast<uint32_t>(picture.Width());
  image.d_h = static_cast<uint32_t>(picture.Height());
  // vid_img_wrap lays the planes out as if they were one block; the picture's own addresses and
  // strides take their place.
  for (const PlaneType plane : {kYPlane, kUPlane, kVPlane}) {
    image.planes[plane] = samples(plane);
    image.stride[plane] = picture.Stride(plane);
  }
  return image;
}

}  // namespace

VP8EncoderImpl::VP8EncoderImpl(const vid_codec_iface_t* codec)
    : CallEncoder(true, VP8FrameControl::kTraits),
      codec_(codec),
      random_(static_cast<uint32_t>(TickTime::NowMs())) {}

VP8EncoderImpl::~VP8EncoderImpl() { Release(); }

// --- Start and end ---

int32_t VP8EncoderImpl::InitEncode(const VideoCodec* settings, int32_t cores, uint32_t) {
  if (!IsValid(settings, cores)) return kVcmParameterError;
  // Copied before Release, so that nothing it clears can change the settings about to be used.
  const VideoCodec copy = *settings;
  const int32_t released = Release();
  if (released < 0) return released;

  settings_ = copy;
  custom_mode_ = CustomCodecModeFlag;
  pts_ = 0;
  host_rate_ = HostRate(settings_.max_frame_rate);
  picture_id_ = static_cast<uint16_t>(random_() & kPictureIdMask);
  references_.Reset();
  static const TemporalLayersFactory built_in;
  const TemporalLayersFactory& factory =
      settings_.temporal_layers_factory ? *settings_.temporal_layers_factory : built_in;
  // A setting of 0 layers counts as 1. The base layer's count starts at random, as the picture ids
  // do.
  temporal_layers_ = factory.Create(std::max<int>(settings_.vp8.temporal_layers, 1),
                                    static_cast<uint8_t>(random_()));
  const int32_t opened = OpenEncoders(cores);
  if (opened != kVcmOk) {
    // One of the encoders may be open already; Release closes whichever has an interface.
    Release();
    return opened;
  }
  initialised_ = true;
  return kVcmOk;
}

// Both configs start from the codec's defaults. Just the main one is then filled with the call's
// settings and layer rates; the small one gets half of each side, 320 x 180 beside 640 x 360.
int32_t VP8EncoderImpl::OpenEncoders(int32_t cores) {
  for (Stream* const stream : {&main_, &second_}) {
    if (vid_codec_enc_config_default(codec_, &stream->config, 0) != VID_CODEC_OK) return kVcmError;
  }
  FillVP8Config(settings_, cores, &main_.config);
  temporal_layers_->SetLayerRates(settings_.start_bitrate, &main_.config);
  second_.config.g_w = settings_.width / 2;
  second_.config.g_h = settings_.height / 2;

  uint32_t flags = VID_CODEC_USE_OUTPUT_PARTITION;
  flags |= custom_mode_ ? VID_CODEC_FRAME_ID_MODE : VID_CODEC_STANDARD_MODE;
  if (VideoStreamType == 1) flags |= VID_CODEC_RESIZE_INTER_FRAMES;
  // May lower settings_.max_frame_rate, so it has to run before VP8MaxIntraPercent reads that
  // below: 90 lowered to 15 gives 450 percent in place of 2700.
  if (custom_mode_) control_.Start(&settings_);
  if (vid_codec_enc_init(&main_.context, codec_, &main_.config, flags) != VID_CODEC_OK) {
    return kVcmUninitialized;
  }
  // Only the custom mode has a second stream.
  if (custom_mode_ &&
      vid_codec_enc_init(&second_.context, codec_, &second_.config, flags) != VID_CODEC_OK) {
    return kVcmUninitialized;
  }
  const std::pair<vp8_enc_control_id, int> controls[] = {
      {VP8E_SET_STATIC_THRESHOLD, 1},
      {VP8E_SET_CPU_USED, VP8Speed(settings_.vp8.complexity)},
      {VP8E_SET_TOKEN_PARTITIONS, 0},
      {VP8E_SET_NOISE_SENSITIVITY, settings_.vp8.denoising},
      {VP8E_SET_MAX_INTRA_BITRATE_PCT, VP8MaxIntraPercent(settings_.max_frame_rate)}};
  for (const auto& [id, value] : controls) vid_codec_control(&main_.context, id, value);
  return kVcmOk;
}

// Can be called again, or after a start that failed halfway: a context without an interface is
// skipped, and a closed one is emptied so that it is not destroyed twice.
int32_t VP8EncoderImpl::Release() {
  initialised_ = false;
  for (Stream* const stream : {&main_, &second_}) {
    if (stream->context.iface && vid_codec_destroy(&stream->context) != VID_CODEC_OK) {
      return kVcmMemory;
    }
    stream->context = {};
  }
  temporal_layers_.reset();
  return ClearStreams();
}

// --- Frames ---

int32_t VP8EncoderImpl::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                               const std::vector<VideoFrameType>& types) {
  // Counted before the checks, so calls that are refused are included.
  counters_.OnCall();
  if (!initialised_) return kVcmUninitialized;
  if (frame.IsZeroSize()) return kVcmParameterError;
  if (!callback_) return kVcmUninitialized;
  if (!AcceptSize(frame.Width(), frame.Height())) return kVcmError;

  const I420VideoFrame* picture = &test_picture_;
  // With kRead and kBegunAnew the test picture is coded, but the timestamps still come from the
  // frame.
  switch (test_input_.Read(frame.Width(), frame.Height(), &test_picture_)) {
    case YuvTestInput::Result::kOff:
      picture = &frame;
      break;
    case YuvTestInput::Result::kTooLarge:
      return kVcmError;
    case YuvTestInput::Result::kBegunAnew:
      if (observer_) observer_->OnTestInputRestart();
      break;
    case YuvTestInput::Result::kRead:
      break;
  }

  const bool key_frame_wanted = !types.empty() && types.front() == kKeyFrame;
  if (!custom_mode_) {
    // Paced by the rate in main_.config, which setMaxBitrate may have changed since the last
    // frame.
    if (!host_rate_.Allows(TickTime::NowMs(), main_.config.rc_target_kbps)) {
      counters_.OnWithheld();
      return kVcmFrameWithheld;
    }
    const bool key_frame = key_frame_wanted || host_rate_.KeyPicturePays();
    return EncodeStandard(frame, *picture, ChooseFlags(key_frame, info, frame.Timestamp()));
  }
  main_is_unseen_ = !BeginMainPicture();
  // A main picture that is to leave although all receivers take the small stream is asked for as a
  // key picture, which needs no earlier ones.
  const bool for_onlookers = !main_is_unseen_ && receivers_.AllTakeSmallStream();
  // Decide writes a new rate straight into main_.config, and the next call starts from it.
  const VP8FrameControl::Decision decision = control_.Decide(
      TickTime::NowMs(), key_frame_wanted || for_onlookers, &main_.config.rc_target_kbps);
  if (decision.total_kbps >= 0) BcManager::GetInstance()->SetTotalRate(decision.total_kbps);
  if (decision.withheld) {
    counters_.OnWithheld();
    // While the main stream pauses, a small picture may still go out if both streams are taken.
    if (pictures_.IsConnected() && receivers_.AreBothStreamsTaken()) {
      EncodeSecondAlone(frame, *picture);
    }
    // Both answers let a request for a key frame stand. Only for the very first frame it's no
    // error.
    return std::exchange(has_withheld_, true) ? kVcmError : kVcmFrameWithheld;
  }
  return EncodeCustom(frame, *picture, ChooseFlags(decision.key_frame, info, frame.Timestamp()));
}

// Tries the new size on a copy, so that main_.config stays as it was if the encoder refuses. The
// small stream keeps the size it was opened with, and EncodeSecond scales to that.
bool VP8EncoderImpl::AcceptSize(int32_t width, int32_t height) {
  if (width == settings_.width && height == settings_.height) return true;
  vid_codec_enc_cfg_t config = main_.config;
  config.g_w = static_cast<uint32_t>(width);
  config.g_h = static_cast<uint32_t>(height);
  if (vid_codec_enc_config_set(&main_.context, &config) != VID_CODEC_OK) {
    // No frame that gets here is 0 wide, so the next one sets its size anew, even if it is the old
    // one.
    settings_.width = 0;  // the encoder may have lost the old size, too
    return false;
  }
  main_.config = config;
  settings_.width = static_cast<uint16_t>(width);
  settings_.height = static_cast<uint16_t>(height);
  host_rate_ = HostRate(settings_.max_frame_rate);
  pictures_.SetSize(width * height);
  return true;
}

// The layer pattern steps on even for a key frame, or where feedback replaces its flags, because
// FillCodecInfo later reads the place it has reached. It must therefore be called once for each
// picture to be coded, and not for withheld ones.
uint32_t VP8EncoderImpl::ChooseFlags(bool key_frame, const CodecSpecificInfo* info,
                                     uint32_t timestamp) {
  const uint32_t flags = temporal_layers_->FlagsForFrame();
  if (key_frame) return VP8_EFLAG_FORCE_KEY;
  if (!settings_.vp8.feedback_mode || !info || info->codec_type != kVideoCodecVP8) return flags;
  const CodecSpecificInfoVP8& feedback = info->vp8;
  // Confirmations go in first, so that this very frame can build on them. picture_id_ is the id
  // that DeliverMain will give it.
  if (feedback.has_received_rpsi) references_.OnRpsiReceived(feedback.picture_id_rpsi);
  const bool refresh = feedback.has_received_sli && references_.OnSliReceived(timestamp);
  return references_.FlagsForFrame(picture_id_, refresh, timestamp);
}

int32_t VP8EncoderImpl::EncodeStandard(const I420VideoFrame& frame, const I420VideoFrame& picture,
                                       uint32_t flags) {
  // A new rate counts from here on.
  if (vid_codec_enc_config_set(&main_.context, &main_.config) != VID_CODEC_OK) return kVcmError;
  if (!Code(&main_, picture, pts_, flags)) return kVcmError;
  return DeliverMain(frame);
}

int32_t VP8EncoderImpl::EncodeCustom(const I420VideoFrame& frame, const I420VideoFrame& picture,
                                     uint32_t flags) {
  vid_codec_extra_t& record = main_.context.extra;
  // Code moves pts_ on, so the time is kept for a second try and for the small picture.
  const int64_t pts = pts_;
  control_.OnEncodeAttempt(NowMs());
  // This applies to the main picture alone; the small one is scaled from the picture as it came.
  const I420VideoFrame& main_picture = detail_.Limit(picture);
  bool coded = Code(&main_, main_picture, pts, flags);
  // There is one second try at most, and its size is not weighed again. MustCodeAgain has supplied
  // its number and quantiser; clearing ids_supplied afterwards lets the encoder number the next
  // picture itself.
  if (coded && control_.MustCodeAgain()) {
    coded = Code(&main_, main_picture, pts, flags);
    record.ids_supplied = 0;
  }
  if (!coded) {
    // OnEncoded does this for pictures that were coded, but a failed one does not get there.
    pictures_.ForgetConfirmations();
    return kVcmError;
  }
  const bool key_frame = record.frame_type == 0;
  const bool kept = control_.OnEncoded(TickTime::NowMs());
  // Done for a picture taken back, too, or its proposal would be left over for a later one.
  FollowLadderStep();
  if (!kept) {
    counters_.OnWithheld();
    return kVcmOk;
  }
  receivers_.ReportEncoded(static_cast<uint32_t>(record.frame_id), record.frame_quantiser);
  const int32_t result = DeliverMain(frame);
  if (!BcManager::IsDualStreamMode()) return result;
  // Asked beside each main picture that was kept, even where the next line then skips the small
  // one.
  const bool due = TakeSmallStreamTurn();
  // A key picture, or a small stream with an interval of its own, overrides the skip that Decide
  // chose.
  if (!due || (record.skip_second_stream && !key_frame && small_interval_ms_ == 0)) return result;
  second_.context.extra.skip_second_stream = 0;
  const int32_t second_result =
      EncodeSecond(frame, picture, pts, key_frame ? VP8_EFLAG_FORCE_KEY : flags);
  // An error of the main stream goes before one of the small stream.
  return result == kVcmOk ? second_result : result;
}

// While the way of those who take the main stream is full the others go on. Nothing builds on such
// a picture, and its number is left out of the main stream.
void VP8EncoderImpl::EncodeSecondAlone(const I420VideoFrame& frame, const I420VideoFrame& picture) {
  constexpr int32_t kKeptForLong = 64;  // by receivers: each main picture with such a number
  vid_codec_extra_t& main = main_.context.extra;
  // Beside main pictures every other one has a small one, too.
  const int64_t since_last_ms = TickTime::NowMs() - last_second_ms_;
  // At 15 frames a second the last small picture has to be at least 117 ms old. The turn is asked
  // for last, so none is taken when one of the other conditions already rules the picture out.
  if (since_last_ms * settings_.max_frame_rate < 1750 ||
      (main.frame_id + 1 - main.ref2_frame_id) % kKeptForLong == 0 || !TakeSmallStreamTurn()) {
    return;
  }
  ++main.frame_id;
  receivers_.ReportEncoded(static_cast<uint32_t>(main.frame_id), main.frame_quantiser, false);
  second_.context.extra.skip_second_stream = 1;
  // Code moves pts_ for the main stream alone, so the next main picture still gets this time.
  EncodeSecond(frame, picture, pts_, 0);
}

// With the numbers and references of the main stream, so that the reports on one hold for both.
int32_t VP8EncoderImpl::EncodeSecond(const I420VideoFrame& frame, const I420VideoFrame& picture,
                                     int64_t pts, uint32_t flags) {
  last_second_ms_ = TickTime::NowMs();
  // Whoever has no room for all of them reports on none.
  if (!small_stream_is_sparing_) small_key_ms_ = 0;
  // Noted before flags may be replaced: a key picture that the small stream makes on its own is
  // protected differently below.
  const bool with_main_key = (flags & VP8_EFLAG_FORCE_KEY) != 0;
  // A key picture from before says nothing to somebody who begins to take this stream.
  const bool somebody_begins = receivers_.SmallStreamBeganMs() > second_key_ms_;
  // TakeSmallKeyTurn is asked just when nobody begins and the stream is sparing.
  if (somebody_begins || (small_stream_is_sparing_ && TakeSmallKeyTurn()))
    flags = VP8_EFLAG_FORCE_KEY;
  const vid_codec_extra_t& main = main_.context.extra;
  vid_codec_extra_t& second = second_.context.extra;
  second.ids_supplied = 1;
  second.frame_id = main.frame_id;
  second.last_ref_frame_id = main.last_ref_frame_id;
  second.ref2_frame_id = main.ref2_frame_id;
  // The first reason that holds decides. They are ordered from the coarsest floor, 124, down to
  // none.
  const int32_t least_quantiser = small_stream_floods_                   ? kCoarsestQuantiser
                                  : small_stream_is_sparing_             ? kSparingQuantiser
                                  : receivers_.SmallStreamFecLevel() > 0 ? kProtectedQuantiser
                                  : main_is_unseen_                      ? kAloneQuantiser
                                                                         : 0;
  // Once the stream was too much, a key picture or a sparing stream sets this to at least 110.
  // Each later picture gives one step back, so after ten of them it is 100. When the receivers no
  // longer report it, the value drops to 0 at once.
  if (!receivers_.WasSmallStreamTooMuch()) {
    spared_quantiser_ = 0;
  } else if (small_stream_is_sparing_ || flags == VP8_EFLAG_FORCE_KEY) {
    spared_quantiser_ = std::max(least_quantiser, kSparingQuantiser);
  } else {
    spared_quantiser_ = std::max(spared_quantiser_ - 1, 0);
  }
  // A turned page is sent anew until everybody has confirmed it, which takes the longer the larger
  // it is here.
  const bool is_new_page = main.frame_type != 0 && main.new_percent > kMostlyNewPercent &&
                           main.frame_statistic > kLongPictureMs * main.target_bitrate;
  // The largest wins, so the small picture is not finer than the main one. At a target of 200 kbps
  // a new page has to exceed 250 * 200 = 50000 bits to count as long.
  second.frame_quantiser = std::max({main.frame_quantiser, least_quantiser, spared_quantiser_,
                                     is_new_page ? kSparingQuantiser : 0});
  second.frame_rate = main.frame_rate;

  // The first step that fails ends this before second_key_ms_ is set, so a key picture that was
  // not made does not count as sent.
  Scaler scaler;
  if (scaler.Set(picture.Width(), picture.Height(), static_cast<int>(second_.config.g_w),
                 static_cast<int>(second_.config.g_h), kVideoI420, kVideoI420, kScaleBox) != 0 ||
      scaler.Scale(picture, &second_picture_) != 0 ||
      !Code(&second_, second_picture_, pts, flags)) {
    return kVcmError;
  }
  const std::optional<uint32_t> coded = CollectData(&second_);
  if (!coded) return kVcmError;
  // Beside a main key picture, or with a FEC mode set, the level comes from BcManager; otherwise
  // it follows the small stream's receivers. A sparing stream gets none in either case.
  const bool as_main = with_main_key || receivers_.FecMode() != 0;
  // What a narrow way loses would be no less with more packets.
  const int32_t fec_level = small_stream_is_sparing_ ? 0
                            : as_main                ? BcManager::GetInstance()->GetFecRatioLevel()
                                                     : receivers_.SmallStreamFecLevel();
  const bool key_frame = (*coded & VID_FRAME_IS_KEY) != 0;
  // A key picture 3 s after the last one is taken as an answer to its loss, one after 5 s or more
  // is not. This has to be worked out before second_key_ms_ is renewed.
  const bool after_lost = key_frame && last_second_ms_ - second_key_ms_ < kAsksAgainMs;
  const PacketPlan packets = PlanSmallStream(encoded_.size(), key_frame, fec_level, after_lost);
  if (key_frame) {
    second_key_ms_ = last_second_ms_;
    pictures_.OnSendingSmallKey(packets, main.frame_id, last_second_ms_);
  }
  return Deliver(frame, key_frame, main.frame_id, 1, packets);
}

// Runs the encoder once for either stream and counts the time it took, also when it fails. After a
// failure pts_ has not moved, so the next picture takes the same time.
bool VP8EncoderImpl::Code(Stream* stream, const I420VideoFrame& picture, int64_t pts,
                          uint32_t flags) {
  const vid_image_t image = ImageOf(picture);
  const double interval_ms =
      custom_mode_ ? 1000.0 / settings_.max_frame_rate : host_rate_.IntervalMs();
  // At 10 frames a second, 100 ms make 9000 ticks.
  const auto duration = static_cast<uint32_t>(kTicksPerSecond * interval_ms / 1000);
  const int64_t start_ms = TickTime::NowMs();
  const vid_codec_err_t error =
      vid_codec_encode(&stream->context, &image, pts, duration, flags, kRealTime);
  counters_.OnEncodeTime(TickTime::NowMs() - start_ms);
  if (error != VID_CODEC_OK) {
    kTrace.Error(">>>>Error");
    return false;
  }
  // Counted from the given pts and not added to pts_, so two tries move it by one duration.
  if (stream == &main_) pts_ = pts + duration;  // also when it is coded again
  return true;
}

// Joins the pieces of one picture in encoded_, replacing what was there. The flags of the last
// piece stand for the whole. If the encoder put out no bytes the answer is empty, which the
// callers turn into kVcmError.
std::optional<uint32_t> VP8EncoderImpl::CollectData(Stream* stream) {
  encoded_.clear();
  uint32_t flags = 0;
  vid_codec_iter_t iterator = nullptr;
  while (const vid_codec_out_packet_t* packet =
             vid_codec_get_cx_data(&stream->context, &iterator)) {
    if (packet->kind != VID_CODEC_CX_FRAME_PKT) continue;
    const auto* const bytes = static_cast<const uint8_t*>(packet->frame.buf);
    encoded_.insert(encoded_.end(), bytes, bytes + packet->frame.sz);
    flags = packet->frame.flags;
    // A packet that is no fragment ends the picture.
    if (!(flags & VID_FRAME_IS_FRAGMENT)) break;
  }
  if (encoded_.empty()) return std::nullopt;
  VideoStatsIncrement(stream == &main_ ? kStatsEncOutFramesMaster : kStatsEncOutFramesSmall);
  return flags;
}

int32_t VP8EncoderImpl::DeliverMain(const I420VideoFrame& frame) {
  const std::optional<uint32_t> coded = CollectData(&main_);
  if (!coded) return kVcmError;
  const bool key_frame = (*coded & VID_FRAME_IS_KEY) != 0;
  // Has to come before picture_id_ moves on, or a confirmation of this key frame would not match.
  if (key_frame) references_.OnKeyFrameEncoded(picture_id_);
  PacketPlan packets;
  if (!custom_mode_) packets = host_rate_.OnSent(encoded_.size(), key_frame);
  // Stays in place for the small picture, which is delivered with the same info.
  info_ = {};
  info_.codec_type = kVideoCodecVP8;
  info_.vp8.picture_id = static_cast<int16_t>(picture_id_);
  info_.vp8.non_reference = (*coded & VID_FRAME_IS_DROPPABLE) != 0;
  temporal_layers_->FillCodecInfo(key_frame, frame.Timestamp(), &info_.vp8);
  // Moves on even if the picture does not leave.
  picture_id_ = (picture_id_ + 1) & kPictureIdMask;

  static std::atomic<int32_t> next_number{0};  // of all encoders in the standard mode
  const int32_t number = custom_mode_ ? main_.context.extra.frame_id : next_number++;
  receivers_.ReportFrameNumber(static_cast<uint32_t>(number));
  // It is encoded all the same: the small stream has its numbers and references.
  const bool leaves = key_frame || !main_is_unseen_;
  // Key pictures leave even while the main stream is unseen. This runs before Deliver, so that
  // BcManager has the picture's protection level and reference kind by the time the callback gets
  // it.
  ReportDelivery(leaves);
  if (custom_mode_ && leaves) {
    packets = PlanMainStream(control_.LastFrame(), encoded_.size());
  }
  const int32_t result = leaves ? Deliver(frame, key_frame, number, 0, packets) : kVcmOk;
  receivers_.NotifyFrameSent();
  return result;
}

// What the sending half of the engine learns of a frame, and the statistics.
void VP8EncoderImpl::ReportDelivery(bool leaves) {
  const int64_t now_ms = TickTime::NowMs();
  EncoderCounters::DeliveredFrame delivered;
  delivered.has_left = leaves;
  // 0 for the first picture, which has none before it.
  delivered.interval_ms = static_cast<int32_t>(now_ms - last_delivery_ms_.value_or(now_ms));
  delivered.target_rate_kbps = static_cast<int32_t>(main_.config.rc_target_kbps);
  last_delivery_ms_ = now_ms;
  if (custom_mode_) {
    const vid_codec_extra_t& record = main_.context.extra;
    const std::shared_ptr<BcManager>& own = BcManager::GetInstance();
    own->SetFrameFecLevel(record.fec_level, pictures_.IsConnected(), receivers_.FecIntervalMs());
    own->SetReferenceKind(record.reference_kind);
    delivered.round_trip_ms = pictures_.MinRoundTripMs();
    delivered.loss_percent = pictures_.LossPercent();
    delivered.quantiser = record.frame_quantiser;
    // In the custom mode the whole rate, protection included, takes the place of the encoder's
    // own.
    delivered.target_rate_kbps = own->GetTotalRate();
    if (receivers_.FecMode() == 0) delivered.fec_level = record.fec_level;
    delivered.max_bandwidth_kbps = receivers_.MaxVideoBandwidth();
    if (observer_) observer_->OnSendBitrate(delivered.target_rate_kbps);
  }
  counters_.OnDelivered(delivered);
}

// Wraps encoded_ for the callback and passes its answer back. stream is 0 for the main stream and
// 1 for the small one, whose number is that of the main stream's record.
int32_t VP8EncoderImpl::Deliver(const I420VideoFrame& frame, bool key_frame, int32_t number,
                                int32_t stream, const PacketPlan& packets) {
  EncodedImage image;
  image.encoded_width = settings_.width;
  image.encoded_height = settings_.height;
  image.timestamp = frame.Timestamp();
  image.capture_time_ms = frame.RenderTimeMs();
  image.frame_type = key_frame ? kKeyFrame : kDeltaFrame;
  // The small stream leaves out what nothing builds on, and begins with key pictures of its own.
  if (stream == 0 && custom_mode_ && main_.context.extra.reference_kind == kNoReferenceItself) {
    image.frame_type = kSpecialFrame;
  }
  image.data = encoded_;
  image.complete_frame = true;
  image.packets = packets;
  return callback_->Encoded(image, &info_, nullptr, number, stream);
}

// The encoder proposes another picture size; the engine decides.
void VP8EncoderImpl::FollowLadderStep() {
  vid_codec_extra_t& record = main_.context.extra;
  // Taken out of the record, so that one proposal is followed at most once.
  const int32_t step = std::exchange(record.ladder_step, 0);
  const auto& widths = record.ladder_widths;
  const auto found = std::find(std::begin(widths), std::end(widths), settings_.width);
  if (!observer_ || step == 0 || found == std::end(widths)) return;
  const auto now = static_cast<int32_t>(found - widths);
  // A positive step leads to a larger picture. With widths of 640, 452, 320 and 226 and 452 in
  // use, 1 leads to 640 and -1 to 320; steps beyond either end stop there.
  const int32_t next = std::clamp(now - step, 0, static_cast<int32_t>(std::size(widths)) - 1);
  // A rung that was not filled has a width of 0, as when the ladder is off.
  if (next == now || widths[next] == 0) return;
  observer_->onRequestVideoFrameResize(widths[next], record.ladder_heights[next]);
}

// --- Settings ---

int32_t VP8EncoderImpl::CheckSetting() const {
  // The setters take any answer other than 0 for a refusal, so kVcmOk has to be 0.
  if (!initialised_) return kVcmUninitialized;
  return main_.context.err == VID_CODEC_OK ? kVcmOk : kVcmError;
}

int32_t VP8EncoderImpl::setMaxBitrate(int32_t kbps) {
  kTrace.Info("VP8EncoderImpl setMaxBitrate");
  if (const int32_t refused = CheckSetting()) return refused;
  receivers_.SetMaxBitrate(kbps);
  // In the standard mode the rate holds from the next frame on, when EncodeStandard passes the
  // config to the encoder; 0 or less brings kStandardStartKbps. In the custom mode just receivers_
  // learns of the limit here.
  if (!custom_mode_) {
    main_.config.rc_target_kbps = static_cast<uint32_t>(kbps > 0 ? kbps : kStandardStartKbps);
    temporal_layers_->SetLayerRates(main_.config.rc_target_kbps, &main_.config);
  }
  return kVcmOk;
}

int32_t VP8EncoderImpl::SetSendFecLevel(int32_t level) {
  kTrace.Info("SetSendFecLevel: %d", level);
  if (const int32_t refused = CheckSetting()) return refused;
  level = std::clamp(level, 0, kMaxFecLevel);
  receivers_.SetSendFecLevel(level);
  // Only the engine's own transport adds this protection.
  if (custom_mode_ && level > 0) {
    // Level 3 with 400 kbps in all leaves 3 * 400 / 4 = 300 for the encoder and the rest for
    // protection. The product is taken in 64 bits so that it cannot overflow. Level 0 leaves the
    // rate as it is.
    main_.config.rc_target_kbps =
        static_cast<uint32_t>(level * int64_t{pictures_.TotalKbps()} / (level + 1));
  }
  return kVcmOk;
}

int32_t VP8EncoderImpl::SetFecMode(int32_t mode, int32_t interval_ms) {
  kTrace.Info("SetFecMode: %d, interval %d", mode, interval_ms);
  if (const int32_t refused = CheckSetting()) return refused;
  receivers_.SetFecMode(mode, interval_ms);
  return kVcmOk;
}

int32_t VP8EncoderImpl::SetChannelParameters(uint32_t, int32_t round_trip_ms) {
  // InitEncode resets the selector and this time with it, so it has to be given again after a new
  // start.
  references_.SetRoundTripTime(round_trip_ms);
  return kVcmOk;
}

int32_t VP8EncoderImpl::StartYuvTestInput(const char* path) {
  // Encode asks this input at each frame that passes its checks, and codes what was read in place
  // of the frame's own picture.
  test_input_.Start(path);
  return kVcmOk;
}

int32_t VP8EncoderImpl::StopYuvTestInput() {
  test_input_.Stop();
  return kVcmOk;
}

int32_t VP8EncoderImpl::SetEncoderMode(int32_t mode) {
  ChangeMode(mode);
  return kVcmOk;
}

}  // namespace OrvanRTC
