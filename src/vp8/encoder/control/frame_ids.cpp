/*
 * Keeps the bookkeeping of the frame-id mode over 16 frame buffers: which decoded frames may still
 * serve as references, and which one the next frame is predicted from. For each picture
 * vp8_read_extra takes in ids, acknowledgements and rates, then vp8_start_frame_id frees old slots
 * and picks a reference or falls back to a key frame. After coding, a frame is either entered with
 * vp8_keep_frame_as_reference or withdrawn with vp8_take_back_frame_id, which must undo exactly
 * what the start has counted. The caller can choose the ids itself, and then nothing is counted or
 * withdrawn here. A short list of sent sizes tells which dimensions a receiver may still hold.
 */
#include "vp8/encoder/control/frame_ids.h"

#include <algorithm>
#include <span>

#include "vp8/encoder/control/compressor.h"
#include "vp8/encoder/control/partial_frame.h"
#include "vp8/encoder/control/reference_frames.h"

namespace OrvanRTC {
namespace {

constexpr int kSlots = 16;  // the last frame buffer takes no part
constexpr int kLongestDistance = 256;
constexpr int kGrid = 64;
constexpr int kCallerChooses = 1;

std::span<yv12_buffer_config> Slots(vp8_common* cm) { return {cm->yv12_fb, kSlots}; }

// Widened before the subtraction, so ids at opposite ends of the 32-bit range can't overflow.
int64_t Distance(int32_t from, int32_t to) { return int64_t{to} - from; }

// With a key frame of id 10 the grid is 10, 74, 138 and so on, so a new key frame moves the grid.
bool IsOnGrid(const vp8_common& cm, const yv12_buffer_config& slot) {
  return Distance(cm.key_frame_id, slot.frame_id) % kGrid == 0;
}

bool InUse(const yv12_buffer_config& slot) { return (slot.flags & VP8_IN_USE_FLAG) != 0; }

// Only the marks go. The samples stay in the buffer until another frame is written there.
void Release(yv12_buffer_config* slot) {
  slot->flags &= ~VP8_IN_USE_FLAG;
  slot->acked = 0;
}

// Every id points at the frame itself and all slots are freed, so nothing later can reach behind
// it. The new buffer becomes usable only once vp8_keep_frame_as_reference marks it.
void MakeKeyFrame(vp8_common* cm) {
  cm->frame_type = VP8_KEY_FRAME;
  cm->key_frame_id = cm->ref2_frame_id = cm->last_ref_frame_id = cm->frame_id;
  cm->lst_fb_idx = cm->new_fb_idx;
  cm->unacknowledged_count = 0;
  cm->reference_kind = 0;
  for (yv12_buffer_config& slot : Slots(cm)) Release(&slot);
}

// A full set of slots gives its oldest ordinary frame away.
void ReleaseOldest(vp8_common* cm) {
  // One free slot is enough to stop the search. Frames on the grid are passed over, whatever their
  // age.
  yv12_buffer_config* oldest = nullptr;
  for (yv12_buffer_config& slot : Slots(cm)) {
    if (!InUse(slot)) return;
    if (!IsOnGrid(*cm, slot) && (!oldest || slot.frame_id < oldest->frame_id)) oldest = &slot;
  }
  if (oldest) Release(oldest);
}

// The newest slot that `is_eligible`, or -1. The new frame's own slot is none.
template <typename Condition>
int NewestSlot(const vp8_common& cm, const Condition& is_eligible) {
  // Newest means the highest id, not the order of the slots. The new frame's buffer is left out
  // because its samples are about to be overwritten.
  int newest = -1;
  for (int i = 0; i < kSlots; ++i) {
    const yv12_buffer_config& slot = cm.yv12_fb[i];
    if (i == cm.new_fb_idx || !InUse(slot) || !is_eligible(slot)) continue;
    if (newest < 0 || slot.frame_id > cm.yv12_fb[newest].frame_id) newest = i;
  }
  return newest;
}

int SlotOfId(const vp8_common& cm, int32_t id) {
  return NewestSlot(cm, [id](const yv12_buffer_config& slot) { return slot.frame_id == id; });
}

// A distance of 256 still passes, 257 does not.
bool CanReach(const vp8_common& cm, int32_t id) {
  return Distance(id, cm.frame_id) <= kLongestDistance;
}

void PredictFrom(vp8_common* cm, int slot) {
  cm->lst_fb_idx = slot;
  cm->last_ref_frame_id = cm->yv12_fb[slot].frame_id;
}

// Relies on the ids that vp8_read_extra has stored. With a key frame 0, ref2_frame_id 64,
// last_ref_frame_id 192 and frame 201, slots below 64 are passed, and slot 128 is skipped as 192
// lies 9 frames back. For frame 200 the distance is 8, and slot 128 stays.
void StartChosenByCaller(vp8_common* cm) {
  if (cm->frame_type == VP8_KEY_FRAME) {
    MakeKeyFrame(cm);
    return;
  }
  for (yv12_buffer_config& slot : Slots(cm)) {
    const int32_t id = slot.frame_id;
    const bool passed = id < cm->ref2_frame_id;
    const bool skipped = IsOnGrid(*cm, slot) && id > cm->ref2_frame_id &&
                         id < cm->last_ref_frame_id &&
                         Distance(cm->last_ref_frame_id, cm->frame_id) > 8;
    if (passed || skipped) Release(&slot);
  }
  ReleaseOldest(cm);

  int slot = SlotOfId(*cm, cm->last_ref_frame_id);
  // The caller may name a frame that was skipped here.
  if (slot < 0) slot = NewestSlot(*cm, [](const yv12_buffer_config&) { return true; });
  // Neither the named frame nor a substitute is held, or it is too old: only a key frame can be
  // decoded then.
  if (slot < 0 || !CanReach(*cm, cm->yv12_fb[slot].frame_id)) {
    MakeKeyFrame(cm);
    return;
  }
  PredictFrom(cm, slot);
  cm->ref2_frame_id = std::min(cm->ref2_frame_id, cm->last_ref_frame_id);
}

// The caller didn't send the last frame.
void ForgetUnsent(vp8_comp* cpi) {
  // The common frame_id must still be that of the unsent frame, so this runs before vp8_read_extra
  // stores the new one.
  for (yv12_buffer_config& slot : Slots(&cpi->common)) {
    if (InUse(slot) && slot.frame_id == cpi->common.frame_id) Release(&slot);
  }
  vp8_rate_control& rc = cpi->rc;
  // The frame's size comes back and one average share goes: 30000 bits against an average of 20000
  // raise the level by 10000.
  rc.bits_off_target += rc.projected_frame_size - rc.average_frame_bandwidth;
}

// An acknowledgement counts only if its frame still has a slot. Without a match both maxima stay
// at -1, and the tests below release nothing with an id of 0 or more.
void TakeAcknowledgements(vp8_comp* cpi) {
  vp8_common* const cm = &cpi->common;
  int32_t newest = -1;
  int32_t newest_on_grid = -1;
  for (int i = 0; i < cm->ack_count; ++i) {
    const int32_t id = cm->acked_frame_ids[i];
    for (yv12_buffer_config& slot : Slots(cm)) {
      if (!InUse(slot) || slot.frame_id != id) continue;
      slot.acked = 1;
      newest = std::max(newest, id);
      if (IsOnGrid(*cm, slot) && id > newest_on_grid) newest_on_grid = cm->ref2_frame_id = id;
    }
  }
  vp8_sent_sizes& sent = cpi->sent_sizes;
  // An acknowledged frame at or after first_id proves that the last size has arrived, so the
  // earlier sizes are forgotten.
  if (sent.count > 1 && newest >= sent.first_id) {
    sent.sizes[0] = sent.sizes[sent.count - 1];
    sent.count = 1;
  }
  for (yv12_buffer_config& slot : Slots(cm)) {
    if (!InUse(slot)) continue;
    // Say the key frame is 0 and 64 and 70 are acknowledged: 65 to 69 go as older than 70, 0 goes
    // as older than the grid frame 64, while 64, 70 and everything newer stay.
    const bool outdated = slot.frame_id < newest && !(IsOnGrid(*cm, slot) && slot.acked);
    if (outdated || slot.frame_id < newest_on_grid) Release(&slot);
  }
}

void StartChosenHere(vp8_comp* cpi) {
  vp8_common* const cm = &cpi->common;
  // Counted up before anything else, as the distances below are measured from the new id.
  // vp8_take_back_frame_id counts it down again.
  ++cm->frame_id;
  if (cm->frame_type == VP8_KEY_FRAME) {
    MakeKeyFrame(cm);
    return;
  }
  TakeAcknowledgements(cpi);

  const int limit = cm->unacknowledged_limit;
  // Frames that nothing builds on can push the count past the limit, and the limit itself may have
  // been lowered by the caller.
  cm->unacknowledged_count = std::min(cm->unacknowledged_count, limit);
  // With a limit of 2, two frames in a row may build on any slot. The third needs an acknowledged
  // one, after which the count restarts at 0. A limit of 0 demands an acknowledged reference each
  // time.
  const bool any = cm->unacknowledged_count < limit || cm->non_reference;
  const int slot = NewestSlot(
      *cm, [any](const yv12_buffer_config& candidate) { return any || candidate.acked; });
  if (slot < 0 || !CanReach(*cm, cm->yv12_fb[slot].frame_id) || !CanReach(*cm, cm->ref2_frame_id)) {
    MakeKeyFrame(cm);
    return;
  }
  // A frame that nothing builds on shares the reference of the one before it, while that is there.
  const yv12_buffer_config& last = cm->yv12_fb[cm->lst_fb_idx];
  // The buffer may have been released or refilled since, so its flag and its id are both compared
  // before it is used again.
  const bool keeps_last = cm->non_reference && cm->lst_fb_idx != cm->new_fb_idx && InUse(last) &&
                          last.frame_id == cm->last_ref_frame_id && CanReach(*cm, last.frame_id);
  if (!keeps_last) PredictFrom(cm, slot);
  ++cm->unacknowledged_count;
  if (cm->unacknowledged_count > limit && !cm->non_reference) cm->unacknowledged_count = 0;
  // 4 when the last-frame reference isn't renewed, otherwise 2 for an acknowledged reference and 3
  // for one that isn't. Key frames have 0.
  cm->reference_kind = !cm->refresh_last_frame ? 4 : cm->yv12_fb[cm->lst_fb_idx].acked ? 2 : 3;
}

}  // namespace

void vp8_read_extra(vp8_comp* cpi, const vid_codec_extra_t& extra, int64_t area) {
  vp8_common& cm = cpi->common;
  vp8_rate_control& rc = cpi->rc;
  if (area > 0) {
    struct Step {
      int64_t above;
      int32_t buffer, worst_quality;
    };
    static constexpr Step kSteps[] = {{889856, 600000, 83}, {444416, 420000, 75},
                                      {214656, 300000, 67}, {107520, 210000, 59},
                                      {49856, 150000, 51},  {0, 120000, 43}};
    // The steps descend and the last one starts above 0, so a positive area finds its step without
    // a check for the end.
    const Step& step = *std::find_if(std::begin(kSteps), std::end(kSteps),
                                     [area](const Step& s) { return area > s.above; });
    rc.maximum_buffer_size = step.buffer;
    rc.optimal_buffer_level = step.buffer / 2;
    // On narrow ways more pictures are worth more than finer ones: below 100 kbit/s for 640x360,
    // and less and less up to twice that.
    constexpr int kCoarsest = 115;
    const double excess = static_cast<double>(extra.target_bitrate) * 2304 / area - 1;
    const int more = kCoarsest - step.worst_quality;
    // For 230400 samples the step gives 67. At 150 kbit/s the excess is 0.5 and the limit 115 - 24
    // = 91; from 200 kbit/s on it is 67.
    rc.worst_quality = kCoarsest - static_cast<int>(more * std::clamp(excess, 0.0, 1.0));
  }

  cm.unacknowledged_limit = extra.adaptive_length;
  // The count is held to the 16 entries that are copied, since TakeAcknowledgements indexes by it.
  cm.ack_count = std::clamp(extra.ack_count, 0, 16);
  std::copy_n(extra.acked_frame_ids, 16, cm.acked_frame_ids);
  // The first count upwards then gives id 0.
  if (cm.frame_count == 0) cm.frame_id = -1;
  rc.target_bandwidth = int64_t{std::max(extra.target_bitrate, 50)} * 1000;
  vp8_new_framerate(cpi, extra.frame_rate);

  cm.reference_mode = extra.ids_supplied;
  cm.non_reference = extra.skip_second_stream != 0;
  cpi->codes_again = false;
  if (cm.reference_mode == kCallerChooses) {
    // The same id again means that the last frame is replaced. After a drop it is the following id
    // that counts as the repetition, and there is no coded frame to forget.
    cpi->codes_again = extra.frame_id == cm.frame_id + (cm.drop_count > 0);
    if (cpi->codes_again && cm.drop_count == 0) ForgetUnsent(cpi);
    cm.frame_id = extra.frame_id;
    cm.last_ref_frame_id = extra.last_ref_frame_id;
    cm.ref2_frame_id = extra.ref2_frame_id;
    cm.base_qindex = std::clamp(extra.frame_quantiser, 0, 127);
    if (cpi->codes_again && extra.part_percent > 0) {
      const int slot = SlotOfId(cm, cm.last_ref_frame_id);
      if (slot >= 0) vp8_begin_partial_frame(cpi, cm.yv12_fb[slot], extra.part_percent);
    }
  } else if (cm.frame_count > 0) {
    // The caller can move the ids forward but not back, which keeps them rising.
    cm.frame_id = std::max(cm.frame_id, extra.frame_id);
  }
}

void vp8_write_extra(const vp8_comp* cpi, vid_codec_extra_t* extra) {
  const vp8_common& cm = cpi->common;
  extra->frame_id = cm.frame_id;
  extra->last_ref_frame_id = cm.last_ref_frame_id;
  extra->ref2_frame_id = cm.ref2_frame_id;
  extra->frame_dropped = cm.drop_count;
  extra->frame_statistic = cpi->rc.projected_frame_size;
  extra->frame_quantiser = cm.base_qindex;
  extra->frame_type = cm.last_frame_type;
  extra->reference_kind = cm.reference_kind;
  extra->new_percent = vp8_new_percent(*cpi);
}

void vp8_start_frame_id(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  if (cm.reference_mode == kCallerChooses) {
    StartChosenByCaller(&cm);
  } else {
    StartChosenHere(cpi);
  }
  // The id is written now, but the slot can't be chosen until it is marked as in use.
  cm.yv12_fb[cm.new_fb_idx].frame_id = cm.frame_id;
}

void vp8_keep_frame_as_reference(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  yv12_buffer_config& slot = cm.yv12_fb[cm.new_fb_idx];
  slot.flags |= VP8_IN_USE_FLAG;
  // A key frame counts as acknowledged at once. Otherwise the frames that need an acknowledged
  // reference would find none right after it and become key frames too.
  slot.acked = cm.frame_type == VP8_KEY_FRAME;
  ReleaseOldest(&cm);
}

bool vp8_take_back_oversized_frame(vp8_comp* cpi, int size_in_bits) {
  vp8_common& cm = cpi->common;
  // With an empty buffer every picture has to save something.
  const int64_t budget = cpi->rc.per_frame_bandwidth;
  // With 20000 bits per frame, more than 100000 is too much, or more than 20000 once the buffer
  // level is negative.
  const int64_t most = cpi->rc.buffer_level < 0 ? budget : 5 * budget;
  const bool oversized =
      cm.frame_type != VP8_KEY_FRAME && cm.reference_mode != kCallerChooses && size_in_bits > most;
  // Goes 0, 1, 2 and back to 0, so the third oversized frame in a row passes.
  cm.drop_count = oversized && cm.drop_count < 2 ? cm.drop_count + 1 : 0;
  if (cm.drop_count == 0) {
    cpi->sent_qindex = cm.base_qindex;
    cpi->careful_frames = std::max(cpi->careful_frames - 1, 0);
    return false;
  }
  // A still scene, such as a slide, became finer by more than one frame can bring: it would be
  // taken back again and again.
  if (vp8_is_still(*cpi)) cpi->careful_frames = 30;
  vp8_take_back_frame_id(cpi);
  return true;
}

void vp8_take_back_frame_id(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  if (cm.reference_mode == kCallerChooses) return;
  --cm.frame_id;
  Release(&cm.yv12_fb[cm.new_fb_idx]);
  // The mirror of StartChosenHere: where the count had passed the limit and restarted at 0, it
  // falls to -1 here and returns to the limit.
  if (--cm.unacknowledged_count < 0) cm.unacknowledged_count = cm.unacknowledged_limit;
}

void vp8_remember_sent_size(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  vp8_sent_sizes& sent = cpi->sent_sizes;
  if (sent.count > 0) {
    const auto& last = sent.sizes[sent.count - 1];
    if (last.width == cm.width && last.height == cm.height) return;
  }
  // When the list is full the last entry is overwritten. The count stays at kMost, and
  // vp8_receivers_may_have_size then says yes to every size, since one has been lost from the
  // list.
  if (sent.count < vp8_sent_sizes::kMost) ++sent.count;
  sent.sizes[sent.count - 1] = {cm.width, cm.height};
  sent.first_id = cm.frame_id;
}

bool vp8_receivers_may_have_size(const vp8_comp* cpi, int width, int height) {
  const vp8_sent_sizes& sent = cpi->sent_sizes;
  return sent.count == vp8_sent_sizes::kMost ||
         std::any_of(sent.sizes, sent.sizes + sent.count, [=](const auto& size) {
           return size.width == width && size.height == height;
         });
}

}  // namespace OrvanRTC
