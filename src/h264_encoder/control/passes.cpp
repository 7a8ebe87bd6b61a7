/*
 * Writes statistics while pictures are coded and, in a later pass, reads them back to steer
 * picture types, weights, reference order and quantisers. h264_passes_init sets up h->passes and
 * reads old statistics before it opens new ones. The calls made for single pictures then find
 * their entry by frame number, and h264_passes_picture books what was coded. h264_passes_delete
 * gives complete files their final names. When the film outlasts the statistics,
 * h264_ratecontrol_slice_type drops the plan and the rest goes on at a constant quantiser.
 */
#include "h264_encoder/control/passes.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "h264_encoder/analysis/adaptive_quant.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/common/text_file.h"
#include "h264_encoder/control/film_plan.h"
#include "h264_encoder/control/param_options.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/control/statistics.h"
#include "h264_encoder/control/tree_file.h"

namespace OrvanRTC {
namespace {

// Both suffixes may add up: statistics in "a.log" have their tree in "a.log.mbtree", which is
// "a.log.mbtree.temp" until it is complete.
constexpr char kTreeSuffix[] = ".mbtree";
constexpr char kUnfinishedSuffix[] = ".temp";

// A file that gets its name when it is whole, so that an older one stays until then.
class Output {
 public:
  // Without Finish the data stays under the temporary name.
  ~Output() {
    if (file_) std::fclose(file_);
  }

  bool Open(const std::string& path) {
    path_ = path;
    file_ = std::fopen((path + kUnfinishedSuffix).c_str(), "wb");
    return file_ != nullptr;
  }
  bool IsOpen() const { return file_ != nullptr; }
  bool Write(const void* data, size_t size) { return std::fwrite(data, 1, size, file_) == size; }
  // Needs an open file. Closing writes out what is still buffered and can fail, so the final name
  // is given after it and only if no write failed either.
  void Finish() {
    const std::string unfinished = path_ + kUnfinishedSuffix;
    std::error_code error;
    const bool regular = std::filesystem::is_regular_file(unfinished, error);
    const bool whole = !std::ferror(file_) && std::fclose(file_) == 0;
    file_ = nullptr;
    if (whole && regular) std::rename(unfinished.c_str(), path_.c_str());
  }

 private:
  std::string path_;
  std::FILE* file_ = nullptr;
};

}  // namespace

// Its entries are indexed by frame number and stay empty when no statistics are read, which
// h264_passes_delete relies on.
struct h264_passes_t {
  Output statistics;
  Output tree;

  // Of the first pass, as scaled to this size.
  std::vector<ratecontrol_entry_t> entries;
  // Null unless the macroblock tree of an earlier pass is in use.
  std::unique_ptr<TreeFile> tree_in;
  // True while bits are shared out by h264_plan_film, which takes statistics and an average
  // bitrate; a constant quantiser uses the entries without a plan.
  bool planned = false;
  double expected_bits_sum = 0;  // of the pictures coded so far, at the quantisers they got

  // Of P pictures so far, for what lies behind the first pass.
  double p_qp_sum = 0;
  int p_pictures = 0;
  int coded = 0;
};

namespace {

// What a stream is made of has to be the same in both passes.
bool Matches(const h264_statistics_t& statistics, h264_param_t* param) {
  // An option the old statistics lack is let through; one with another value is not.
  const auto same = [&statistics](const char* name, const std::string& value) {
    const std::optional<std::string> there = h264_statistics_option(statistics, name);
    return !there || *there == value;
  };
  h264_statistics_t now = {};
  // The present settings take the same way through text and lookup as the old ones, so both sides
  // are spelled alike.
  now.options = " " + h264_param2string(*param);
  for (const char* const name : {"bitdepth", "weightp", "bframes", "b_pyramid", "intra_refresh",
                                 "open_gop", "bluray_compat", "interlaced", "keyint"}) {
    if (!same(name, h264_statistics_option(now, name).value_or("0"))) return false;
  }
  // Unlike the options above, this one must be present.
  if (!h264_statistics_option(statistics, "timebase") ||
      !same("timebase", *h264_statistics_option(now, "timebase"))) {
    return false;
  }
  const std::string b_adapt = h264_statistics_option(statistics, "b_adapt").value_or("");
  // Not compared but taken over, so the record ends up with the mode of the first pass. Anything
  // but a single digit from 0 to 2 is refused.
  if (param->i_bframe) {
    if (b_adapt.size() != 1 || b_adapt[0] < '0' || b_adapt[0] > '2') return false;
    param->i_bframe_adaptive = b_adapt[0] - '0';
  }
  return true;
}

// A larger picture takes more bits, but not as many more as it has samples.
void ScaleEntries(const h264_t* h, h264_statistics_t* statistics) {
  // From 1280x720 to 1920x1080 there are 2.25 times the samples. The three counts grow by that
  // factor, the bits by 2.25 to the power of 0.7, about 1.76.
  const double samples = static_cast<double>(h->param.i_width) * h->param.i_height /
                         (static_cast<double>(statistics->i_width) * statistics->i_height);
  const double bits = std::pow(samples, 0.7);
  for (ratecontrol_entry_t& entry : statistics->entries) {
    for (double* const value : {&entry.tex_bits, &entry.mv_bits, &entry.misc_bits}) *value *= bits;
    for (double* const value : {&entry.i_count, &entry.p_count, &entry.s_count}) *value *= samples;
  }
}

void SetInitialQp(h264_t* h, const std::vector<ratecontrol_entry_t>& entries) {
  if (h->param.b_stitchable) return;
  double sum = 0;
  for (const ratecontrol_entry_t& entry : entries) sum += entry.qp_aq;
  const double mean = sum / static_cast<double>(entries.size());
  // Rounds to the nearest quantiser, 23.6 to 24.
  h->pps.i_pic_init_qp = std::min(static_cast<int>(mean + 0.5), QP_MAX_SPEC);
}

int Read(h264_t* h) {
  h264_param_t& param = h->param;
  // CRF aims at no size, so there is nothing to plan with statistics.
  if (param.rc.i_rc_method == H264_RC_CRF || !param.rc.psz_stat_in) return -1;
  const std::optional<std::string> text = h264_slurp_file(param.rc.psz_stat_in);
  if (!text) return -1;
  std::optional<h264_statistics_t> statistics = h264_statistics_parse(*text);
  if (!statistics || !Matches(*statistics, &param)) return -1;
  const auto count = static_cast<int>(statistics->entries.size());
  // Fewer pictures than announced are refused at once; if no total was announced, a shortage shows
  // up later in h264_ratecontrol_slice_type.
  if (count < param.i_frame_total) return -1;

  h264_passes_t& passes = *h->passes;
  if (param.rc.b_mb_tree) {
    passes.tree_in = std::make_unique<TreeFile>();
    const std::string path = std::string(param.rc.psz_stat_in) + kTreeSuffix;
    // Has to come before the entries are moved out of the statistics below, as the tree file is
    // opened with them.
    if (!passes.tree_in->Open(path, *statistics, param.i_width, param.i_height)) return -1;
  }
  ScaleEntries(h, &*statistics);
  passes.entries = std::move(statistics->entries);
  SetInitialQp(h, passes.entries);
  passes.planned = param.rc.i_rc_method == H264_RC_ABR;
  return passes.planned ? h264_plan_film(h, &passes.entries) : 0;
}

int StartWriting(h264_t* h) {
  const h264_param_rc_t& rc = h->param.rc;
  if (!rc.psz_stat_out) return -1;
  h264_passes_t& passes = *h->passes;
  const std::string path = rc.psz_stat_out;
  if (!passes.statistics.Open(path)) return -1;
  // A pass that reads statistics writes no tree of its own, even while it writes new statistics.
  if (rc.b_mb_tree && !rc.b_stat_read && !passes.tree.Open(path + kTreeSuffix)) return -1;
  const std::string head = "#options: " + h264_param2string(h->param) + "\n";
  return passes.statistics.Write(head.data(), head.size()) ? 0 : -1;
}

ratecontrol_entry_t* EntryOf(const h264_t* h, int i_frame) {
  // Callers get null without passes, for a negative number and beyond the last entry.
  if (!h->passes || i_frame < 0 || static_cast<size_t>(i_frame) >= h->passes->entries.size()) {
    return nullptr;
  }
  return &h->passes->entries[i_frame];
}

// The film is longer than the first pass knew.
void GoOnWithoutPlan(h264_t* h) {
  h264_passes_t& passes = *h->passes;
  // One above the average of the P pictures so far: 26.4 becomes 27.4, and rounding gives 27.
  // Without any P picture it is 24.
  const double mean = passes.p_pictures ? passes.p_qp_sum / passes.p_pictures + 1 : 24;
  h264_param_t& param = h->param;
  param.rc.i_rc_method = H264_RC_CQP;
  // At least 1, since quantiser 0 would mean lossless coding.
  param.rc.i_qp_constant = std::clamp(static_cast<int>(mean + 0.5), 1, QP_MAX_SPEC);
  // From now on h264_ratecontrol_slice_type returns early, so this switch happens once.
  param.rc.b_stat_read = 0;
  param.rc.b_mb_tree = 0;
  param.i_bframe_adaptive = 0;
  param.i_scenecut_threshold = 0;
  param.i_bframe = std::min(param.i_bframe, 1);
  passes.planned = false;
  h->rc->b_vbv = 0;
  h264_ratecontrol_set_constants(h);
}

}  // namespace

int h264_passes_init(h264_t* h) {
  const h264_param_rc_t& rc = h->param.rc;
  if (!rc.b_stat_read && !rc.b_stat_write) return 0;
  h->passes = new h264_passes_t;
  // After a failure h->passes stays allocated, for h264_passes_delete to free.
  if (rc.b_stat_read && Read(h) < 0) return -1;
  return rc.b_stat_write ? StartWriting(h) : 0;
}

void h264_passes_delete(h264_t* h) {
  if (!h->passes) return;
  h264_passes_t& passes = *h->passes;
  // In a first pass there are no entries, so one coded picture is enough. With 100 entries and 60
  // pictures coded, the new files keep their temporary names and older statistics remain.
  const bool whole = passes.coded > 0 && passes.coded >= static_cast<int>(passes.entries.size());
  for (Output* const output : {&passes.statistics, &passes.tree}) {
    if (whole && output->IsOpen()) output->Finish();
  }
  delete h->passes;
  h->passes = nullptr;
}

bool h264_pass2_plans(const h264_t* h) { return h->passes && h->passes->planned; }

int h264_ratecontrol_slice_type(h264_t* h, int i_frame) {
  if (!h->param.rc.b_stat_read) return H264_TYPE_AUTO;
  const ratecontrol_entry_t* const entry = EntryOf(h, i_frame);
  if (entry) return entry->FrameType();
  GoOnWithoutPlan(h);
  return H264_TYPE_AUTO;
}

// Running out of memory is turned into -1 here, so no exception leaves this function.
int h264_macroblock_tree_read(h264_t* h, h264_frame_t* frame, const float* quant_offsets) try {
  const ratecontrol_entry_t* const entry = EntryOf(h, frame->i_frame);
  const bool kept = entry && h->passes->tree_in && entry->IsReference();
  // Runs for pictures outside the tree as well; for references the tree file then supplies
  // f_qp_offset.
  h264_adaptive_quant_frame(h, frame, quant_offsets);
  if (!kept) return 0;
  if (!h->passes->tree_in->Read(frame->i_frame, frame->f_qp_offset)) return -1;
  for (int mb = 0; mb < h->mb.i_mb_count; ++mb) {
    const float offset = frame->f_qp_offset[mb];
    // Derived from the offsets just read, or the two arrays would contradict each other.
    frame->i_inv_qscale_factor[mb] = static_cast<uint16_t>(h264_exp2fix8(offset));
  }
  return 0;
} catch (const std::bad_alloc&) {
  return -1;
}

// Null past the end of the statistics. h264_pass2_bits and h264_pass2_qscale use the result
// unchecked, so they may be called only for pictures with an entry.
const ratecontrol_entry_t* h264_pass2_entry(const h264_t* h) {
  return EntryOf(h, h->fenc->i_frame);
}

char h264_pass2_direct_mode(const h264_t* h) {
  const ratecontrol_entry_t* const entry = h264_pass2_entry(h);
  return entry ? entry->direct_mode : '-';
}

void h264_ratecontrol_set_weights(h264_t* h) {
  const ratecontrol_entry_t* const entry = h264_pass2_entry(h);
  if (!entry) return;
  for (int plane = 0; plane < 3; ++plane) {
    // The two chroma planes share the second denominator.
    const int denominator = entry->i_weight_denom[plane > 0];
    h264_weight_t* const weight = &h->fenc->weight[0][plane];
    *weight = {};
    weight->scale = 1;
    // A negative denominator marks a plane without weights, which keeps scale 1 and offset 0.
    if (denominator < 0) continue;
    weight->denominator = denominator;
    weight->scale = entry->weight[plane][0];
    weight->offset = entry->weight[plane][1];
    h->mc.weight_cache(&h->mc, weight);
  }
}

int h264_reference_build_list_optimal(h264_t* h) {
  const ratecontrol_entry_t* const entry = h264_pass2_entry(h);
  const int count = h->i_ref[0];
  // Counts from a list of another length can't be matched to these references, so the list stays
  // as it is.
  if (!entry || entry->refcount.size() != static_cast<size_t>(count)) return -1;
  int order[H264_REF_MAX];
  for (int i = 0; i < count; ++i) order[i] = i;
  // The first reference keeps its place, the others follow by falling count, and equal counts keep
  // their order. Counts of 5, 1, 9 and 4 give the order 0, 2, 3, 1.
  std::stable_sort(order + 1, order + count,
                   [entry](int a, int b) { return entry->refcount[a] > entry->refcount[b]; });

  h264_frame_t* frames[H264_REF_MAX];
  h264_weight_t weights[H264_REF_MAX][3];
  // The lists are rewritten in place below, so they are read from copies.
  std::copy_n(h->fref[0], count, frames);
  std::copy_n(&h->fenc->weight[0][0], 3 * H264_REF_MAX, &weights[0][0]);
  // Compared with the old position throughout. With the order 0, 2, 3, 1 and a duplicate at 2, it
  // moves to 1; tested against the new value, the old reference 1 would then match by mistake.
  const int blind = h->mb.ref_blind_dupe;
  for (int i = 1; i < count; ++i) {
    h->fref[0][i] = frames[order[i]];
    std::copy_n(weights[order[i]], 3, h->fenc->weight[i]);
    if (order[i] == blind) h->mb.ref_blind_dupe = i;
  }
  return 0;
}

double h264_pass2_bits(const h264_t* h, double qscale) {
  return qscale2bits(*h264_pass2_entry(h), qscale);
}

double h264_pass2_qscale(h264_t* h) {
  const h264_passes_t& passes = *h->passes;
  const ratecontrol_entry_t& entry = *h264_pass2_entry(h);
  h264_ratecontrol_t* const rc = h->rc;
  const auto pictures = static_cast<double>(passes.entries.size());
  const int64_t* const sizes = h->stat.i_frame_size;
  const auto bits = static_cast<double>(8 * (sizes[0] + sizes[1] + sizes[2]));

  // Towards the end less and less may be left open.
  double tolerance = 2 * std::max<double>(h->param.rc.f_rate_tolerance, 0.01) * rc->bitrate;
  const double all = std::max(passes.entries.back().expected_bits, 1.0);
  const double left = std::max(1 - entry.expected_bits / all, 0.0);
  // With a quarter of the bits left of 400 pictures the root is 10 and the factor 5; at the very
  // end the factor is 0.25.
  tolerance *= 0.5 * std::max(std::sqrt(left * pictures), 0.5);
  // Being half the tolerance over plan leaves 0.5 and doubles the scale; being a whole tolerance
  // under it halves it.
  double q = entry.new_qscale /
             std::clamp((tolerance - (bits - entry.expected_bits)) / tolerance, 0.5, 2.0);
  if (h->i_frame >= rc->fps && passes.expected_bits_sum > 0) {
    // Everything has cost more, or less, than the first pass thought.
    const double trust = std::clamp(100 * h->i_frame / pictures, 0.0, 1.0);
    q *= std::pow(bits / passes.expected_bits_sum, trust);
  }
  rc->qp_novbv = qscale2qp(static_cast<float>(q));
  rc->last_satd = h264_rc_analyse_slice(h);
  if (rc->b_vbv) {
    // The emptier the buffer is meant to be, the further q may rise: at 0.75 by a quarter, at 0.5
    // by half, and below 0.05 up to lmax.
    const double fullness = entry.expected_vbv / rc->buffer_size;
    const double most = fullness < 0.05
                            ? rc->lmax
                            : std::min(std::max(q * (2 - fullness), entry.new_qscale), rc->lmax);
    const auto fill = [&] { return rc->buffer_fill + rc->buffer_rate - qscale2bits(entry, q); };
    // Raises q in steps of 5 percent until the buffer comes near its planned level, within that
    // limit. To avoid running empty it may go beyond it, up to lmax.
    while ((fill() < entry.expected_vbv / (1 + fullness) && q < most) ||
           (fill() < 0 && q < rc->lmax)) {
      q *= 1.05;
    }
  }
  return std::clamp(q, rc->lmin, rc->lmax);
}

int h264_passes_picture(h264_t* h) try {
  if (!h->passes) return 0;
  h264_passes_t& passes = *h->passes;
  // Counted even when nothing is written, as h264_passes_delete compares it with the number of
  // entries.
  ++passes.coded;
  if (h->sh.i_type == SLICE_TYPE_P) {
    passes.p_qp_sum += h->fdec->f_qp_avg_aq;
    ++passes.p_pictures;
  }
  const ratecontrol_entry_t* const entry = h264_pass2_entry(h);
  // Priced at the quantiser used, not the planned one, so h264_pass2_qscale compares real bits
  // with what the first pass predicts for the same quantisers.
  if (passes.planned && entry)
    passes.expected_bits_sum += qscale2bits(*entry, qp2qscale(h->rc->qp_start));
  if (!passes.statistics.IsOpen()) return 0;
  const std::string record = h264_statistics_record(h, h->param.rc.b_stat_read ? entry : nullptr);
  if (!passes.statistics.Write(record.data(), record.size())) return -1;
  // As the notes tell references: by the type alone.
  if (!passes.tree.IsOpen() || h->fenc->i_type == H264_TYPE_B) return 0;
  // Records follow in coding order, one for each picture not of type B.
  const std::vector<uint8_t> offsets = h264_tree_record(h);
  return passes.tree.Write(offsets.data(), offsets.size()) ? 0 : -1;
} catch (const std::bad_alloc&) {
  return -1;
}

}  // namespace OrvanRTC
