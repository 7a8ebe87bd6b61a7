// Reference pictures: which ones stay, and which one the next picture predicts from.
#include "h264_encoder/control/references.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "h264_encoder/analysis/lookahead.h"
#include "h264_encoder/control/passes.h"
#include "h264_encoder/macroblock/frames.h"

namespace OrvanRTC {
namespace {

int Count(h264_frame_t* const* list) {
  int count = 0;
  while (list[count]) ++count;
  return count;
}

h264_frame_t* Remove(h264_frame_t** entry) {
  h264_frame_t* const frame = *entry;
  do {
    entry[0] = entry[1];
  } while (*entry++);
  return frame;
}

void Release(h264_t* h, h264_frame_t** entry) {
  h264_frame_t* const frame = Remove(entry);
  frame->b_kept_as_ref = 0;
  frame->b_long_term = 0;
  h264_frame_push_unused(h, frame);
}

// The decoder does the same when it has read the picture.
void ExecuteMmco(h264_t* h) {
  h264_frame_t** const set = h->frames.reference;
  const auto find = [set](auto matches) {
    h264_frame_t** entry = set;
    while (*entry && !matches(**entry)) ++entry;
    return *entry ? entry : nullptr;
  };
  const auto find_short_term = [&find](int frame_num) {
    return find([frame_num](const h264_frame_t& frame) {
      return !frame.b_long_term && frame.i_frame_num == frame_num;
    });
  };
  const auto release_long_term = [&](int index) {
    h264_frame_t** const entry = find([index](const h264_frame_t& frame) {
      return frame.b_long_term && frame.i_long_term_idx == index;
    });
    if (entry) Release(h, entry);
  };
  bool all = false;
  for (int i = 0; i < h->sh.i_mmco_command_count; ++i) {
    const h264_mmco_t& mmco = h->sh.mmco[i];
    switch (mmco.i_op) {
      case MMCO_UNMARK_SHORT_TERM:
        if (h264_frame_t** const entry = find_short_term(mmco.i_frame_num)) Release(h, entry);
        break;
      case MMCO_UNMARK_LONG_TERM:
        release_long_term(mmco.i_long_term_idx);
        break;
      case MMCO_SHORT_TO_LONG_TERM:
        release_long_term(mmco.i_long_term_idx);
        if (h264_frame_t** const entry = find_short_term(mmco.i_frame_num)) {
          h264_frame_t* const frame = Remove(entry);
          frame->b_long_term = 1;
          frame->i_long_term_idx = mmco.i_long_term_idx;
          h264_frame_push(set, frame);
        }
        break;
      case MMCO_MAX_LONG_TERM_IDX:
        h->i_max_lt_idx = mmco.i_max_long_term_idx_plus1 - 1;
        while (h264_frame_t** const entry = find([h](const h264_frame_t& frame) {
                 return frame.b_long_term && frame.i_long_term_idx > h->i_max_lt_idx;
               })) {
          Release(h, entry);
        }
        break;
      case MMCO_UNMARK_ALL:
        while (set[0]) Release(h, set);
        all = true;
        break;
      case MMCO_MARK_CURRENT_LONG_TERM:
        release_long_term(mmco.i_long_term_idx);
        h->fdec->b_long_term = 1;
        h->fdec->i_long_term_idx = mmco.i_long_term_idx;
        break;
    }
  }
  if (all) h->fdec->i_frame_num = h->fdec->i_poc = 0;
}

// Puts the picture among the references, as the plan in its slice header says.
void File(h264_t* h, h264_frame_t* frame) {
  h264_frame_t** const set = h->frames.reference;
  frame->b_acknowledged = frame->i_type == H264_TYPE_IDR;
  ExecuteMmco(h);
  if (frame->b_long_term) {
    h264_frame_push(set, frame);
  } else {
    set[Count(set)] = frame;
  }
  // A plan may name pictures that are gone already, and so remove fewer than it adds.
  while (Count(set) > h->sps.i_num_ref_frames) {
    h264_frame_t* const oldest = h264_frame_shift(set);
    if (!oldest) break;
    oldest->b_kept_as_ref = 0;
    h264_frame_push_unused(h, oldest);
  }
}

void AppendMmco(h264_t* h, const h264_mmco_t& mmco) {
  h->sh.mmco[h->sh.i_mmco_command_count++] = mmco;
}

void Unmark(h264_t* h, int frame_num) {
  h264_mmco_t mmco = {};
  mmco.i_op = MMCO_UNMARK_SHORT_TERM;
  mmco.i_frame_num = frame_num;
  mmco.i_difference_of_pic_nums_minus1 = h->i_frame_num - frame_num - 1;
  AppendMmco(h, mmco);
}

// Tells the bound of long-term indices, and remembers which picture told it: once that picture is
// acknowledged, the far end is known to have the bound.
void SetLongTermBound(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  h264_mmco_t mmco = {};
  mmco.i_op = MMCO_MAX_LONG_TERM_IDX;
  mmco.i_max_long_term_idx_plus1 = ext.i_lt_count_max;
  AppendMmco(h, mmco);
  h->fdec->i_lt_max_count = ext.i_lt_count_max;
  const int id = h->fdec->i_frame;
  ext.lt_history[static_cast<uint32_t>(id) % std::size(ext.lt_history)] = {id, ext.i_lt_count_max};
}

// Marks the current picture with the next index, which counts down through `modulus` values and
// steps over one that an acknowledged picture holds.
void MarkLongTerm(h264_t* h, int modulus) {
  int& next = h->param.ext.i_lt_next_idx;
  const auto count_down = [&next, modulus] { next = (next > 0 ? next : modulus) - 1; };
  next %= modulus;
  for (h264_frame_t* const* entry = h->frames.reference; *entry; ++entry) {
    const h264_frame_t* const frame = *entry;
    if (frame->b_long_term && frame->b_acknowledged && frame->i_long_term_idx == next) count_down();
  }
  h264_mmco_t mmco = {};
  mmco.i_op = MMCO_MARK_CURRENT_LONG_TERM;
  mmco.i_long_term_idx = next;
  AppendMmco(h, mmco);
  count_down();
}

// The spacing itself, or its largest double, quadruple... below the count.
int LongTermModulus(int count, int spacing) {
  int modulus = std::max(spacing, 2);
  while (modulus * 2 < count) modulus *= 2;
  return modulus;
}

// An intra picture starts over: everything short-term goes, and it becomes a long-term reference.
void PlanIntraMarking(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  const int references = h->param.i_frame_reference;
  ext.b_lt_mark = 1;
  ext.i_lt_frame_count = 0;
  ext.i_sync_count = ext.i_syncinterval;
  if (h->fenc->i_type != H264_TYPE_I) return;

  const bool any_long_term = h->frames.reference[0] && h->frames.reference[0]->b_long_term;
  if (ext.i_bcmltnum > 1 || !any_long_term) {
    ext.i_lt_count_max = ext.i_bcmltnum;
    SetLongTermBound(h);
    for (int i = 1; i <= references; ++i) Unmark(h, h->i_frame_num - i);
    MarkLongTerm(h, ext.i_lt_count_max);
  }
  ext.i_st_window = references - ext.i_lt_count_max;
}

// Whether the far end is known to have taken a bound of long-term indices that leaves enough room
// for short-term references.
bool BoundIsAcknowledged(const h264_t* h) {
  const int spacing = h->param.ext.i_lt_spacing;
  return std::any_of(h->frames.reference, h->frames.reference + Count(h->frames.reference),
                     [spacing](const h264_frame_t* frame) {
                       const int most = h264_is_intra_type(frame->i_type) ? spacing - 1 : spacing;
                       return frame->b_acknowledged && frame->i_lt_max_count >= 1 &&
                              frame->i_lt_max_count <= most;
                     });
}

void PlanMarking(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  h264_frame_t* const* const set = h->frames.reference;
  const int references = h->param.i_frame_reference;
  const int count = Count(set);
  ext.i_st_window = references - ext.i_ack_lt_count;
  const bool found = BoundIsAcknowledged(h);
  if (found) ext.i_st_window = references - ext.i_lt_spacing;

  // The oldest short-term picture that is still inside the window goes, with all before it.
  const h264_frame_t* oldest = nullptr;
  if (ext.b_lt_mark || (!found && count >= references)) {
    for (int i = 0; i < count && !oldest; ++i) {
      if (!set[i]->b_long_term && set[i]->i_frame_num >= h->i_frame_num - ext.i_st_window)
        oldest = set[i];
    }
  }
  if (ext.b_lt_mark) {
    SetLongTermBound(h);
    if (!oldest) {
      for (int i = 1; i <= ext.i_lt_count_max; ++i) Unmark(h, h->i_frame_num - i);
    } else {
      for (int i = 0; i < count; ++i) {
        if (!set[i]->b_long_term && set[i]->i_frame_num <= oldest->i_frame_num)
          Unmark(h, set[i]->i_frame_num);
      }
    }
    MarkLongTerm(h, LongTermModulus(ext.i_lt_count_max, ext.i_lt_spacing));
  } else if (!found && oldest) {
    SetLongTermBound(h);
    Unmark(h, oldest->i_frame_num);
  }
}

int Distance(const h264_t* h, const h264_frame_t* frame) {
  constexpr int kAlternatingViews = 5;
  const int here = h->fenc->i_frame;
  const int there = frame->i_frame;
  if (h->param.i_frame_packing != kAlternatingViews) return std::abs(here - there);
  // Two pictures make a pair; the other view is the farther one of each.
  return std::abs((here & ~1) - (there & ~1)) + ((here ^ there) & 1);
}

// Puts the reference to predict from first.
void OrderList(h264_t* h, int list_number, int count) {
  h264_frame_t** const list = h->fref[list_number];
  const auto nearer = [h](const h264_frame_t* a, const h264_frame_t* b) {
    return Distance(h, a) < Distance(h, b);
  };
  if (h->param.i_usage == kH264UsageCall) {
    const bool sync = h->param.ext.b_sync_frame;
    for (int i = 1; i < count; ++i) {
      const h264_frame_t* const head = list[0];
      const bool better =
          sync
              ? list[i]->b_acknowledged == 1 && (head->b_acknowledged != 1 || nearer(list[i], head))
              : (head->b_long_term && !head->b_acknowledged) || nearer(list[i], head);
      if (better) std::swap(list[0], list[i]);
    }
  } else if (h->param.i_usage != kH264UsageBroadcast ||
             h->i_frame % (h->param.ext.i_numsmallp + 1) != 0) {
    std::stable_sort(list, list + count, nearer);
  }
}

// Lets the first reference stand in the list once more, as the second, with other weights. Returns
// its index, or -1.
int Duplicate(h264_t* h, const h264_weight_t (&weights)[3]) {
  if (h->param.analyse.i_weighted_pred != H264_WEIGHTED_SMART || h->i_ref[0] < 2) return -1;
  h264_frame_t** const list = h->fref[0];
  h->i_ref[0] = std::min(h->i_ref[0] + 1, h->mb.i_max_ref[0]);
  for (int i = h->i_ref[0] - 1; i > 1; --i) list[i] = list[i - 1];
  list[1] = list[0];
  std::copy_n(weights, 3, h->fenc->weight[1]);
  return 1;
}

// Parts of a picture may change their light while others don't, or a little more than the rest.
void SetUpWeights(h264_t* h) {
  h264_weight_t(&weight)[3] = h->fenc->weight[0];
  if (h->param.i_usage == kH264UsageCall && h->param.ext.b_sync_frame) {
    // They were found against the picture before, which is not the reference.
    for (h264_weight_t& plane : weight) plane = {{}, {}, 0, 1, 0, nullptr};
    return;
  }
  if (!h->param.analyse.i_weighted_pred) return;
  if (h->param.rc.b_stat_read) h264_ratecontrol_set_weights(h);
  h264_weight_t darker[3] = {};
  if (!weight[0].weight_fn) {
    weight[0].denominator = 0;
    darker[0].scale = 1;
  } else {
    if (weight[0].scale == 1 << weight[0].denominator) {
      weight[0].scale = 1;
      weight[0].denominator = 0;
      h->mc.weight_cache(&h->mc, &weight[0]);
    }
    constexpr h264_weight_t kNone[3] = {};
    Duplicate(h, kNone);
    if (weight[0].offset == -128) return;
    darker[0] = weight[0];
  }
  --darker[0].offset;
  h->mc.weight_cache(&h->mc, &darker[0]);
  h->mb.ref_blind_dupe = Duplicate(h, darker);
}

// A picture that the far end decoded. Of long-term ones only the nearest stays acknowledged.
void Acknowledge(h264_t* h, h264_frame_t* frame, int status) {
  frame->b_acknowledged = status;
  if (status && frame->i_pps_written == h->i_pps_written) h->b_pps_arrived = 1;
  if (!status || !frame->b_long_term) return;
  for (h264_frame_t** entry = h->frames.reference; *entry; ++entry) {
    h264_frame_t* const other = *entry;
    if (other == frame || !other->b_long_term || !other->b_acknowledged) continue;
    if (Distance(h, other) < Distance(h, frame)) {
      frame->b_acknowledged = 0;
      return;
    }
    other->b_acknowledged = 0;
  }
}

// The delay of the newest acknowledgement of this round, or 0.
int TakeAcknowledgements(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  int shortest = INT_MAX;
  for (int i = 0; i < ext.i_ack_count; ++i) {
    const auto [id, status] = ext.ack[i];
    // The far end may tell anything.
    if (id < ext.i_key_period_start || id >= h->i_frame) continue;
    shortest = std::min(shortest, h->i_frame - id);
    const h264_lt_history_t& history =
        ext.lt_history[static_cast<uint32_t>(id) % std::size(ext.lt_history)];
    if (history.i_frame_id == id && id > ext.i_ack_lt_frame) {
      ext.i_ack_lt_frame = id;
      ext.i_ack_lt_count = history.i_lt_count;
    }
    for (h264_frame_t** entry = h->frames.reference; *entry; ++entry) {
      if ((*entry)->i_frame != id) continue;
      Acknowledge(h, *entry, status);
      break;
    }
  }
  ext.i_ack_count = 0;
  return shortest == INT_MAX ? 0 : shortest;
}

// The nearest pictures that the far end has make all before them useless. Two stay, as one may be
// taken from the list before its elders, and a long-term one, which outlasts the others.
void DropUseless(h264_t* h) {
  if (!h->half_samples) return;  // Samples are one with the tables.
  int nearest = -1;
  int second = -1;
  int long_term = -1;
  for (h264_frame_t* const* entry = h->frames.reference; *entry; ++entry) {
    const h264_frame_t* const frame = *entry;
    if (frame->b_acknowledged != 1 || frame->b_corrupt) continue;
    second = std::max(second, std::min(nearest, frame->i_frame));
    nearest = std::max(nearest, frame->i_frame);
    if (frame->b_long_term) long_term = std::max(long_term, frame->i_frame);
  }
  for (h264_frame_t* const* entry = h->frames.reference; *entry; ++entry) {
    if ((*entry)->i_frame < ((*entry)->b_long_term ? long_term : second))
      h264_frame_drop_samples(h, *entry);
  }
}

// The longer acknowledgements take, the farther apart long-term references lie.
void AdaptSpacing(h264_param_t* param, int delay) {
  h264_param_ext_t& ext = param->ext;
  ext.i_delay_class = delay <= 8 ? 1 : delay <= 24 ? 2 : 4;
  ext.i_lt_spacing = std::max(ext.i_lt_spacing, 2 * ext.i_delay_class);
  ext.i_bcmltinterval =
      ext.i_delay_class * ext.i_lt_spacing / (param->i_frame_reference - ext.i_lt_spacing);
}

// Whether the current picture becomes a long-term reference.
bool IsLongTermDue(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  const int references = h->param.i_frame_reference;
  if (Count(h->frames.reference) < references) return false;
  ++ext.i_lt_frame_count;
  if (ext.i_bcmltnum <= 1) return false;
  if (ext.i_ack_lt_count > ext.i_lt_spacing) {
    // Marks in the proportion in which the set is shared between both kinds.
    const double rest = static_cast<double>(ext.i_delay_class) * (references - ext.i_ack_lt_count);
    const double share = rest / (rest + LongTermModulus(ext.i_ack_lt_count, ext.i_lt_spacing));
    const int count = ext.i_lt_frame_count;
    return static_cast<int>((count - 1) * share) == static_cast<int>(count * share);
  }
  if (ext.i_lt_frame_count <= ext.i_bcmltinterval) return false;
  ext.i_lt_frame_count = 0;
  return true;
}

// A decoder has to keep a B picture that nobody refers to when others are shown before it.
bool AnyWaitsToBeShown(const h264_t* h) {
  for (h264_frame_t* const* next = h->lookahead->ofbuf; *next; ++next) {
    if ((*next)->i_type != H264_TYPE_B) return false;
    if ((*next)->i_coded != (*next)->i_frame + h->sps.vui.i_num_reorder_frames) return true;
  }
  return false;
}

// Makes room in the decoder: the farthest references go, once this picture is decoded.
void RemoveFromEnd(h264_t* h, int i_poc) {
  h264_frame_t* const* const set = h->frames.reference;
  h264_frame_t* before[H264_REF_MAX + 2];
  h264_frame_t** const end =
      std::copy_if(set, set + Count(set), before,
                   [i_poc](const h264_frame_t* frame) { return frame->i_poc < i_poc; });
  std::sort(before, end,
            [](const h264_frame_t* a, const h264_frame_t* b) { return a->i_frame < b->i_frame; });
  const auto count = std::min<ptrdiff_t>(h->sh.i_mmco_remove_from_end, end - before);
  for (ptrdiff_t i = 0; i < count; ++i) Unmark(h, before[i]->i_frame_num);
}

}  // namespace

void h264_frame_push(h264_frame_t** list, h264_frame_t* frame) {
  int place = Count(list);
  list[place + 1] = nullptr;
  for (; place > 0; --place) {
    const h264_frame_t* const before = list[place - 1];
    if (before->b_long_term && before->i_long_term_idx <= frame->i_long_term_idx) break;
    list[place] = list[place - 1];
  }
  list[place] = frame;
}

h264_frame_t* h264_frame_shift(h264_frame_t** list) {
  while (*list && (*list)->b_long_term) ++list;
  return *list ? Remove(list) : nullptr;
}

int h264_reference_update(h264_t* h) {
  if (h->fdec && h->fdec->b_kept_as_ref) {
    File(h, h->fdec);
    h->fdec = nullptr;
  }
  // A picture that nobody refers to makes room for the next.
  if (!h->fdec) h->fdec = h264_frame_pop_unused(h, 1);
  return h->fdec ? 0 : -1;
}

void h264_ack_process(h264_t* h) {
  if (h->param.i_usage != kH264UsageCall) return;
  h264_param_ext_t& ext = h->param.ext;
  if (const int delay = TakeAcknowledgements(h); delay > 0) AdaptSpacing(&h->param, delay);
  DropUseless(h);
  if (h264_is_intra_type(h->fenc->i_type)) return;

  ext.b_sync_frame = 0;
  ext.b_lt_mark = 0;
  if (h->fenc->b_skip_frame) return;
  if (++ext.i_sync_count >= ext.i_syncinterval) {
    ext.b_sync_frame = 1;
    ext.i_sync_count = 0;
  }
  int used = 0;
  for (h264_frame_t* const* entry = h->frames.reference; *entry; ++entry) {
    if ((*entry)->b_long_term && (*entry)->b_acknowledged) used = (*entry)->i_long_term_idx + 1;
  }
  const int count = std::max(ext.i_lt_spacing, used);
  if (ext.i_lt_count_max != count) ext.i_lt_frame_count = 0;
  ext.i_lt_count_max = count;
  if (IsLongTermDue(h)) {
    ext.b_lt_mark = 1;
    ext.i_sync_count = ext.i_syncinterval;  // The next picture is a sync picture.
  }
}

void h264_reference_reset(h264_t* h) {
  while (h->frames.reference[0]) Release(h, h->frames.reference);
  h->fenc->i_poc = h->fdec->i_poc = 0;
}

void h264_reference_hierarchy_reset(h264_t* h) {
  const bool strict = h->param.i_bframe_pyramid == H264_B_PYRAMID_STRICT;
  const int open_gop = h->frames.i_poc_last_open_gop;
  if (!strict && open_gop < 0 && !AnyWaitsToBeShown(h)) return;
  for (h264_frame_t** entry = h->frames.reference; *entry;) {
    const h264_frame_t* const frame = *entry;
    const bool before = h->sh.i_type != SLICE_TYPE_B && frame->i_poc < open_gop;
    if ((strict && frame->i_type == H264_TYPE_BREF) || before) {
      Unmark(h, frame->i_frame_num);
      Release(h, entry);
    } else {
      ++entry;
    }
  }
  if (h->sps.vui.i_num_reorder_frames > 1) {
    const int room = h->sps.vui.i_max_dec_frame_buffering - Count(h->frames.reference);
    h->sh.i_mmco_remove_from_end = std::max(2 - room, 0);
  }
}

void h264_reference_build_list(h264_t* h, int i_poc) {
  h264_param_ext_t& ext = h->param.ext;
  const bool call = h->param.i_usage == kH264UsageCall;
  const bool intra = h264_is_intra_type(h->fenc->i_type);
  h->i_ref[0] = h->i_ref[1] = 0;
  h->mb.pic.i_fref[0] = h->mb.pic.i_fref[1] = 0;
  h->mb.ref_blind_dupe = -1;
  if (h->sh.i_mmco_remove_from_end > 0) RemoveFromEnd(h, i_poc);
  if (call && intra) PlanIntraMarking(h);
  if (intra) {
    ext.i_ref_frame_id = -1;
    return;
  }

  // Those shown before this picture, and those shown after it.
  int count[2] = {};
  for (h264_frame_t** entry = h->frames.reference; *entry; ++entry) {
    h264_frame_t* const frame = *entry;
    if (frame->b_corrupt || frame->i_poc == i_poc) continue;
    const int list = frame->i_poc > i_poc;
    h->fref[list][count[list]++] = frame;
  }
  if (call && ext.i_bcmltnum > 1) PlanMarking(h);
  for (int list = 0; list < 2; ++list) {
    h->fref[list][count[list]] = nullptr;
    OrderList(h, list, count[list]);
  }

  h->i_ref[0] = std::min({count[0], h->param.i_frame_reference, h->mb.i_max_ref[0]});
  if (h->sh.i_type == SLICE_TYPE_B) {
    h->i_ref[1] = std::min(count[1], h->mb.i_max_ref[1]);
    if (h->param.b_bluray_compat)
      h->i_ref[0] = std::min(h->i_ref[0], h264_is_b_type(h->fref[0][0]->i_type) ? 2 : 1);
  } else {
    SetUpWeights(h);
  }
  if (h->param.rc.b_stat_read) h264_reference_build_list_optimal(h);
  for (int list = 0; list < 2; ++list) h->mb.pic.i_fref[list] = h->i_ref[list];
  ext.i_ref_frame_id = h->fref[0][0]->i_frame;
}

}  // namespace OrvanRTC
