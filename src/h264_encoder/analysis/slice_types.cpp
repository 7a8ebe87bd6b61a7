/*
 * Turns a queue of waiting pictures into a pattern of P, B and intra pictures by comparing
 * estimated coding costs. The entry point at the end loads a Window, and its Run works in a fixed
 * order: scene cut at the first picture, B pictures by one of three methods, macroblock tree, key
 * pictures, buffer plan. The steps pass results on through the i_type of the frames, so each one
 * builds on what the earlier ones wrote. At the end, types beyond the group that was settled go
 * back to the forced ones, and a later call decides them again.
 */
#include "h264_encoder/analysis/slice_types.h"

#include <algorithm>
#include <cstring>

#include "h264_encoder/analysis/lookahead.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/analysis/mb_tree.h"

namespace OrvanRTC {
namespace {

void MakeP(h264_frame_t* frame) {
  if (!h264_is_intra_type(frame->i_type)) frame->i_type = H264_TYPE_P;
}

bool MayBeIntra(int type) { return type == H264_TYPE_AUTO || h264_is_intra_type(type); }

// What a number of pictures becomes, 'P', 'B' or 'I' for each.
struct Path {
  // types[k] belongs to frames_[k + 1], because frames_[0] is decided already. A path built by
  // Extend never ends in 'B'.
  int length;
  char types[H264_LOOKAHEAD_MAX];
};

// The pictures that wait, and before them the last one that was decided and no B picture.
class Window {
 public:
  // The count may be H264_LOOKAHEAD_MAX at most; the array has one more entry for the decided
  // picture. In all methods index 0 is that picture and 1 to count_ are the waiting ones.
  Window(h264_t* h, int count) : h_(h), param_(h->param), count_(count) {
    frames_[0] = h->lookahead->last_nonb;
    std::copy_n(h->lookahead->next, count, frames_ + 1);
  }

  void Run(bool intra);

 private:
  int Cost(int p0, int p1, int b) const {
    return h264_slicetype_frame_cost(h_, frames_, p0, p1, b);
  }
  // Of a P picture; what doesn't come from its reference stands for trouble.
  int64_t PenalisedCost(int p0, int b) const {
    // Adds up to an eighth: with a cost of 8000 and half of the scored blocks intra, the result is
    // 8500.
    const int64_t cost = Cost(p0, b, b);
    return cost + cost * frames_[b]->i_intra_mbs[b - p0] / (8 * h264_lowres_scored(h_));
  }
  bool IsB(int i) const { return h264_is_b_type(frames_[i]->i_type); }

  int64_t PicturesToKey() const;
  bool Differs(int p0, int p1) const;
  void FindFlashes(int p0, int most) const;
  bool IsSceneCut(int p0, int p1) const {
    return frames_[p1]->b_scenecut && Differs(p0, p1) && MayStartScene(p1);
  }
  // Of two views that take turns, only the first one.
  bool MayStartScene(int i) const {
    return param_.i_frame_packing != 5 || frames_[i]->i_frame % 2 == 0;
  }

  int PlaceBPictures(int last);  // Returns how many pictures keep their new type.
  void PlaceFixed(int last) const;
  void PlaceFast(int last) const;
  bool IsBetterAsP(int previous, int i) const;
  void PlaceByTrellis(int last) const;
  bool Extend(const Path& best, int bframes, Path* path) const;
  int64_t PathCost(const Path& path, int64_t threshold) const;
  void PlaceKeyPictures(int last) const;
  void PlanBuffer(int last, bool intra) const;

  h264_t* const h_;
  const h264_param_t& param_;
  const int count_;
  h264_frame_t* frames_[H264_LOOKAHEAD_MAX + 1];
};

// Before the next key picture is due.
int64_t Window::PicturesToKey() const {
  // With a longest interval of 250, the last key picture at 0 and frames_[0] at 240, this gives 9:
  // pictures 241 to 249 come before the key picture due at 250.
  const int64_t since_key = int64_t{frames_[0]->i_frame} - h_->lookahead->i_last_keyframe;
  return std::max<int64_t>(param_.i_keyint_max - since_key - 1, 0);
}

// Whether little of one picture can be predicted from the other. The closer the last key picture,
// the less it may be.
bool Window::Differs(int p0, int p1) const {
  // The inter cost must reach a share 1 - bias of the intra cost. With a threshold of 40 and
  // intervals of 25 to 250, most is 0.4 and least 0.1. The bias is then 0.025 up to 6 pictures
  // after the key picture, 0.04 at 10, 0.1 at 25, and rises from there to 0.4 at 250.
  const double cost = Cost(p0, p1, p1);
  const float most = static_cast<float>(param_.i_scenecut_threshold) / 100;
  const float least = param_.i_keyint_min == param_.i_keyint_max ? most : most / 4;
  const auto since_key =
      static_cast<float>(int64_t{frames_[p1]->i_frame} - h_->lookahead->i_last_keyframe);
  const auto shortest = static_cast<float>(param_.i_keyint_min);
  float bias = least / 4;
  if (since_key > shortest) {
    const auto longest = static_cast<float>(param_.i_keyint_max);
    bias = least + (most - least) * (since_key - shortest) / std::max(longest - shortest, 1.0f);
  } else if (since_key > static_cast<float>(param_.i_keyint_min / 4)) {
    bias = least * since_key / shortest;
  }
  if (param_.b_intra_refresh) bias = least / 4;
  return cost >= (1 - double{bias}) * frames_[p1]->i_cost_est[0][0];
}

// After a flash the old scene goes on. Looks behind it as far as B pictures could bridge it.
void Window::FindFlashes(int p0, int most) const {
  if (h_->frames.i_distance == 1) return;  // Nothing waits.
  const bool trellis = param_.i_bframe_adaptive == H264_B_ADAPT_TRELLIS;
  const int furthest = p0 + (trellis ? 1 + param_.i_bframe : 2);
  const int last = std::min(furthest, most);
  // If picture i still resembles p0, whatever lay between was no new scene, so all flags up to i
  // are cleared.
  for (int i = p0 + 1; i <= last; ++i) {
    if (Differs(p0, i)) continue;
    for (int k = p0 + 1; k <= i; ++k) frames_[k]->b_scenecut = 0;
  }
  // A flag survives only where the picture resembles the last one looked at, which means that the
  // new scene lasts. With too few pictures waiting to judge that, all flags go.
  for (int i = p0; i <= last; ++i) {
    if (furthest > count_ || (i < last && Differs(i, last))) frames_[i]->b_scenecut = 0;
  }
}

void Window::PlaceFixed(int last) const {
  // With two B pictures allowed and nothing forced, this gives B B P B B P. Intra types count as
  // an end of the run like P.
  int left = param_.i_bframe;
  for (int i = 1; i < last; ++i) {
    int32_t& type = frames_[i]->i_type;
    if (left == 0) {
      MakeP(frames_[i]);
    } else if (type == H264_TYPE_AUTO) {
      // The next picture isn't decided yet, so it is a B picture here only if that was set
      // beforehand. This one then becomes its reference.
      type = IsB(i + 1) ? H264_TYPE_P : H264_TYPE_B;
    }
    left = IsB(i) ? left - 1 : param_.i_bframe;
  }
}

// Picture i, behind others that are B pictures since the previous one that is none.
bool Window::IsBetterAsP(int previous, int i) const {
  const int scored = h264_lowres_scored(h_);
  const int64_t skipping = PenalisedCost(previous, i + 1);
  // Read for the same distance as the cost above, from `previous` to i + 1 with picture i skipped.
  const int intra = frames_[i + 1]->i_intra_mbs[i + 1 - previous];
  if (i > previous + 1) {
    // The limit per block falls with the length of the run. Without bias it is 250 for the second
    // B picture in a row, 200 for the third, and never less than 30.
    const int most = std::max(300 - (50 - param_.i_bframe_bias) * (i - previous - 1), 30);
    return skipping > int64_t{most} * scored || intra > scored / 3;
  }
  // For the first in the run both ways are priced in full: two P pictures in a row against a B
  // picture with a P picture behind it.
  return intra > scored / 2 || int64_t{Cost(previous, i, i)} + Cost(i, i + 1, i + 1) <
                                   Cost(previous, i + 1, i) + skipping;
}

void Window::PlaceFast(int last) const {
  int previous = 0;
  int left = param_.i_bframe;
  for (int i = 1; i < last; ++i) {
    // Picture i - 1 has its final type by now. If it is no B picture it becomes the new reference
    // and the run starts over.
    if (i > 1 && IsB(i - 1)) {
      --left;
    } else {
      previous = i - 1;
      left = param_.i_bframe;
    }
    int32_t& type = frames_[i]->i_type;
    if (left == 0) {
      MakeP(frames_[i]);
    } else if (type == H264_TYPE_AUTO) {
      type = IsB(i + 1) || IsBetterAsP(previous, i) ? H264_TYPE_P : H264_TYPE_B;
    }
  }
}

// Puts B pictures and a last one behind the best path so far. False when that isn't what the caller
// asked for.
bool Window::Extend(const Path& best, int bframes, Path* path) const {
  *path = best;
  // A best path of length 2 with two B pictures gets 'B' at index 2 and 3 and 'P' at index 4, so
  // its length becomes 5.
  std::memset(path->types + best.length, 'B', bframes);
  path->length = best.length + bframes + 1;
  path->types[path->length - 1] = 'P';
  bool possible = true;
  for (int i = 1; i <= path->length; ++i) {
    // Types set beforehand overrule the letters, even when the path turns out impossible, as the
    // caller may have to take it for want of a better one.
    const int type = frames_[i]->i_type;
    char& chosen = path->types[i - 1];
    if (type == H264_TYPE_AUTO) continue;
    if (h264_is_b_type(type)) {
      // The last one may still become a B picture in a longer path.
      possible = possible && (i < best.length || i == path->length || chosen == 'B');
    } else {
      possible = possible && (i <= best.length || chosen != 'B');
      chosen = h264_is_intra_type(type) ? 'I' : 'P';
    }
  }
  return possible;
}

// Gives up beyond the threshold.
int64_t Window::PathCost(const Path& path, int64_t threshold) const {
  int64_t cost = 0;
  for (int current = 0; current < path.length;) {
    // The search for the next reference ends inside the path, because its last letter isn't 'B'.
    int next = current + 1;
    while (path.types[next - 1] == 'B') ++next;
    cost += path.types[next - 1] == 'P' ? Cost(current, next, next) : Cost(next, next, next);
    // Stopping early returns a partial sum, which is enough: the caller drops whatever isn't below
    // the threshold.
    if (cost > threshold) break;
    const int bframes = next - current - 1;
    int middle = 0;  // none
    // With three B pictures after picture 0, next is 4 and middle is 2. Picture 1 is then
    // predicted from 0 and 2, and picture 3 from 2 and 4.
    if (param_.i_bframe_pyramid && bframes > 1) {
      middle = current + h264_middle_bframe(bframes);
      cost += Cost(current, next, middle);
    }
    for (int i = current + 1; i < next && cost < threshold; ++i) {
      if (middle == 0) {
        cost += Cost(current, next, i);
      } else if (i != middle) {
        cost += i < middle ? Cost(current, middle, i) : Cost(middle, next, i);
      }
    }
    current = next;
  }
  return cost;
}

// The cheapest way to each picture goes over the cheapest way to one before it.
void Window::PlaceByTrellis(int last) const {
  // A path looks back at most i_bframe + 1 lengths, so this many slots do as long as i_bframe is
  // no more than H264_BFRAME_MAX. The oldest slot may be the one for the current length, which is
  // why it is written only after the inner loop.
  constexpr int kKept = H264_BFRAME_MAX + 1;
  Path best[kKept];  // by length
  best[0].length = 0;
  for (int length = 1; length <= last; ++length) {
    int64_t least = INT64_MAX;
    bool found = false;
    Path chosen = {};
    for (int bframes = 0; bframes <= std::min(param_.i_bframe, length - 1); ++bframes) {
      Path path;
      const bool possible = Extend(best[(length - 1 - bframes) % kKept], bframes, &path);
      // A possible path beats any impossible one, whatever it costs. The first possible one resets
      // the bar; if there is none, the cheapest impossible one stays.
      if (found && !possible) continue;
      if (possible && !found) least = INT64_MAX;
      found = possible;
      const int64_t cost = PathCost(path, least);
      if (cost >= least) continue;
      least = cost;
      chosen = path;
    }
    best[length % kKept] = chosen;
  }
  for (int i = 1; i < last; ++i) {
    if (best[last % kKept].types[i - 1] != 'B') {
      MakeP(frames_[i]);
    } else if (frames_[i]->i_type == H264_TYPE_AUTO) {
      frames_[i]->i_type = H264_TYPE_B;
    }
  }
}

int Window::PlaceBPictures(int last) {
  if (param_.i_bframe == 0) {
    for (int i = 1; i <= last; ++i) MakeP(frames_[i]);
    return 1;
  }
  if (param_.i_bframe_adaptive == H264_B_ADAPT_TRELLIS) {
    PlaceByTrellis(last);
  } else if (param_.i_bframe_adaptive == H264_B_ADAPT_FAST) {
    PlaceFast(last);
  } else {
    PlaceFixed(last);
  }
  // The window has nothing behind this picture that a B picture could refer to. It also ends the
  // count of B pictures below.
  MakeP(frames_[last]);

  int bframes = 0;
  while (IsB(bframes + 1)) ++bframes;
  // No scene begins between B pictures and what they refer to.
  for (int i = 1; i <= bframes && param_.i_scenecut_threshold; ++i) {
    // Forced types are asked, because i_type has been overwritten above. The picture before the
    // new scene becomes the P picture that closes the group, so just the first i types are kept.
    if (frames_[i]->i_forced_type == H264_TYPE_AUTO && MayBeIntra(frames_[i + 1]->i_forced_type) &&
        frames_[i + 1]->b_scenecut && Differs(i, i + 1)) {
      frames_[i]->i_type = H264_TYPE_P;
      return i;
    }
  }
  return std::min(bframes + 1, last);
}

// A key picture that is due moves back to where one may stand.
void Window::PlaceKeyPictures(int last) const {
  int64_t last_key = h_->lookahead->i_last_keyframe;
  int last_possible = 0;
  for (int i = 1; i <= last; ++i) {
    if (MayBeIntra(frames_[i]->i_forced_type) &&
        (param_.b_open_gop || !h264_is_b_type(frames_[i - 1]->i_forced_type)))
      last_possible = i;
    // If picture 250 is due but can't be intra and 249 can, 249 becomes the key picture and the
    // loop goes on from there. If no place was found, the due picture is taken regardless.
    if (frames_[i]->i_frame - last_key >= param_.i_keyint_max) {
      if (last_possible) i = last_possible;
      last_possible = 0;
      if (frames_[i]->i_type != H264_TYPE_IDR)
        frames_[i]->i_type = param_.b_open_gop ? H264_TYPE_I : H264_TYPE_IDR;
    }
    h264_frame_t* const frame = frames_[i];
    if (frame->i_type == H264_TYPE_I && frame->i_frame - last_key >= param_.i_keyint_min) {
      if (param_.b_open_gop) {
        last_key = frame->i_frame;
        for (int k = i - 1; param_.b_bluray_compat && IsB(k); --k) --last_key;
      } else if (frame->i_forced_type != H264_TYPE_I) {
        frame->i_type = H264_TYPE_IDR;
      }
    }
    if (frame->i_type == H264_TYPE_IDR) {
      last_key = frame->i_frame;
      // B pictures before an IDR picture can't refer to it, so the last of them becomes the
      // reference of the others.
      if (IsB(i - 1)) frames_[i - 1]->i_type = H264_TYPE_P;
    }
  }
}

// In the order of coding, for the picture that is coded first of them.
void Window::PlanBuffer(int last, bool intra) const {
  const auto next_reference = [this, last](int i) {
    while (i < last && IsB(i)) ++i;
    return i;
  };
  int previous = 0;
  int next = next_reference(1);
  // The owner has no entry of its own in the plan, which lists what is coded after it.
  h264_frame_t* const owner = frames_[intra ? 0 : next];
  int planned = 0;
  const auto plan = [&](int p0, int p1, int b) {
    h264_frame_t* const frame = frames_[b];
    // Called for the estimates that it leaves in the frame, which are read right below; the sum
    // itself isn't needed.
    Cost(p0, p1, b);
    owner->i_planned_satd[planned] =
        param_.rc.b_mb_tree ? h264_slicetype_frame_cost_recalculate(h_, frame, b - p0, p1 - b)
                            : frame->i_cost_est_aq[b - p0][p1 - b];
    owner->i_planned_type[planned] = static_cast<uint8_t>(frame->i_type);
    owner->f_planned_cpb_duration[planned] = frame->f_duration;
    ++planned;
  };
  // Each reference is planned before the B pictures that are shown ahead of it. The group that
  // ends with the last picture stays out.
  while (next < last) {
    if (frames_[next] != owner)
      plan(h264_is_intra_type(frames_[next]->i_type) ? next : previous, next, next);
    for (int i = previous + 1; i < next; ++i) plan(previous, next, i);
    previous = next;
    next = next_reference(next + 1);
  }
  owner->i_planned_type[planned] = H264_TYPE_AUTO;
}

void Window::Run(bool intra) {
  if (count_ == 0) {
    if (param_.rc.b_mb_tree) h264_macroblock_tree(h_, frames_, 0, intra);
    return;
  }
  const bool plan = param_.rc.i_vbv_buffer_size && param_.rc.i_lookahead;
  const int to_key = param_.b_intra_refresh
                         ? count_
                         : static_cast<int>(std::min<int64_t>(count_, PicturesToKey()));
  // Types are normally settled up to the next key picture. The buffer plan, and the tree with
  // psychovisual tuning, look at all waiting pictures, and open groups take in the key picture
  // itself.
  int last = to_key;
  if (plan || (param_.analyse.b_psy && param_.rc.b_mb_tree)) {
    last = count_;
  } else if (param_.b_open_gop && to_key < count_) {
    last = to_key + 1;
  } else if (to_key == 0) {
    frames_[1]->i_type = H264_TYPE_I;
    return;
  }

  // Flashes must be ruled out first, as that clears the flags which the scene cut test reads.
  // After a cut the picture stands alone and nothing else is planned.
  if (param_.i_scenecut_threshold && MayBeIntra(frames_[1]->i_type)) {
    FindFlashes(0, to_key);
    if (IsSceneCut(0, 1)) {
      if (frames_[1]->i_type == H264_TYPE_AUTO) frames_[1]->i_type = H264_TYPE_I;
      return;
    }
  }
  for (int i = 1; i <= last; ++i) {
    if (frames_[i]->i_type == H264_TYPE_KEYFRAME)
      frames_[i]->i_type = param_.b_open_gop ? H264_TYPE_I : H264_TYPE_IDR;
  }
  // Nothing refers across an IDR picture.
  for (int i = 2; i <= last; ++i) {
    if (frames_[i]->i_type == H264_TYPE_IDR) MakeP(frames_[i - 1]);
  }
  const int kept = PlaceBPictures(last);
  // The tree needs the B pictures in place, since they determine which picture refers to which.
  if (param_.rc.b_mb_tree)
    h264_macroblock_tree(h_, frames_, std::min(last, param_.i_keyint_max), intra);
  if (!param_.b_intra_refresh) PlaceKeyPictures(last);
  // Must come before the types are reset below, because it reads those of the whole window.
  if (plan) PlanBuffer(last, intra);
  // The next call knows more.
  for (int i = intra ? 1 : kept + 1; i <= last; ++i) frames_[i]->i_type = frames_[i]->i_forced_type;
}

}  // namespace

void h264_slicetype_analyse(h264_t* h, int i_intra_minigop) {
  const h264_lookahead_t* const lookahead = h->lookahead;
  if (!lookahead->last_nonb) return;
  // The count can fall below zero when the intra picture's group is longer than the lookahead, so
  // it is raised to 0 for the window.
  const int count = std::min(
      {lookahead->i_next, H264_LOOKAHEAD_MAX, lookahead->i_slicetype_length + 1 - i_intra_minigop});
  Window(h, std::max(count, 0)).Run(i_intra_minigop != 0);
}

}  // namespace OrvanRTC
