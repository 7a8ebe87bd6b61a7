/*
 * Turns one option, given as a name and a text, into a change of the parameter record.
 * h264_param_parse brings both into one form, folding a leading "no" into an inverted switch, and
 * looks for the name in a table that pairs it with a small setter. The setter reads the text
 * through a Value, which remembers whether anything about it was unreadable, and the parser asks
 * for that afterwards. Setters write as they read, so a refused option can still have changed the
 * record. Options apply one by one, so their order matters where several touch the same field.
 */
#include "h264_encoder/control/param_options.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "h264_encoder/kernels/cpu_flags.h"

namespace OrvanRTC {
namespace {

// Compares without regard to case, and the lengths have to match too. The casts are needed because
// std::tolower isn't defined for negative characters.
bool SameWord(std::string_view a, std::string_view b) {
  const auto same = [](char x, char y) {
    return std::tolower(static_cast<unsigned char>(x)) ==
           std::tolower(static_cast<unsigned char>(y));
  };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), same);
}

std::optional<bool> ToBool(std::string_view text) {
  for (const char* const word : {"1", "true", "yes"}) {
    if (SameWord(text, word)) return true;
  }
  for (const char* const word : {"0", "false", "no"}) {
    if (SameWord(text, word)) return false;
  }
  return std::nullopt;
}

// A value on its way into the record. What can't be read counts as 0 and is remembered.
class Value {
 public:
  // given is false when the caller passed no value at all. The text is then the word true, or
  // false after a "no" prefix, and Fits accepts that only from a switch.
  Value(std::string text, bool given) : text_(std::move(text)), given_(given) {}

  const std::string& text() const { return text_; }
  bool Contains(const char* word) const { return text_.find(word) != std::string::npos; }
  bool Is(const char* word) const { return SameWord(text_, word); }
  void Refuse() { bad_ = true; }
  // Only a switch does without a value.
  bool Fits() const { return !bad_ && (given_ || switch_); }

  // Base 0 also reads 0x10 as 16 and 010 as 8. Empty text or anything after the number is refused,
  // yet the digits before it still come back: 12x gives 12.
  int Int() {
    char* end;
    const long number = std::strtol(text_.c_str(), &end, 0);
    if (end == text_.c_str() || *end) Refuse();
    return static_cast<int>(number);
  }
  // Unlike strtod, std::from_chars doesn't depend on the locale, so the decimal point is a dot
  // everywhere. It takes no leading blank or plus sign.
  double Real() {
    double number = 0;
    const char* const end = text_.data() + text_.size();
    const auto [rest, error] = std::from_chars(text_.data(), end, number);
    if (error != std::errc() || rest != end) Refuse();
    return number;
  }
  float Float() { return static_cast<float>(Real()); }
  int Bool() {
    switch_ = true;
    const std::optional<bool> value = ToBool(text_);
    if (!value) Refuse();
    return value.value_or(false);
  }
  // Nothing if it isn't one.
  std::optional<bool> MaybeBool() {
    const std::optional<bool> value = ToBool(text_);
    if (value) switch_ = true;
    return value;
  }
  // The place in the list is the number stored. An empty word holds a number that can't be chosen:
  // among the colour primaries bt709 is 1, undef is 2 and bt470m is 4.
  std::optional<int> MaybeWord(std::initializer_list<const char*> words) const {
    int place = 0;
    for (const char* const word : words) {
      if (*word && Is(word)) return place;
      ++place;
    }
    return std::nullopt;
  }
  void Word(int32_t* field, std::initializer_list<const char*> words) {
    const std::optional<int> place = MaybeWord(words);
    if (place) *field = *place;
    if (!place) Refuse();
  }
  // For the life of the process: copies of a record share their texts, and there are few.
  const char* Copy() const {
    // One set for the process, hence the lock. Its nodes don't move when others come in, so the
    // pointers handed out stay valid, and equal texts share one entry.
    static std::mutex mutex;
    static std::set<std::string> texts;
    const std::lock_guard lock(mutex);
    return texts.insert(text_).first->c_str();
  }
  // How many numbers one of these patterns finds; the others are left as they are.
  template <typename... Numbers>
  int Scan(std::initializer_list<const char*> patterns, Numbers*... numbers) const {
    // A pattern counts only if it fills all the numbers. One that stops halfway has already stored
    // its first ones, and text after a full match isn't looked at.
    for (const char* const pattern : patterns) {
      const int found = std::sscanf(text_.c_str(), pattern, numbers...);
      if (found == static_cast<int>(sizeof...(numbers))) return found;
    }
    return 0;
  }

  // The same list of weights for several matrices.
  template <size_t size, typename... Lists>
  void Matrix(h264_param_t* param, Lists&... lists) {
    param->i_cqm_preset = H264_CQM_CUSTOM;
    uint8_t weights[size];
    const char* p = text_.c_str();
    // Collects the weights aside first, so that the lists change only after the whole text was
    // readable. The last weight has to end the text: 17 numbers for a 4x4 matrix are refused just
    // as 15 are.
    for (size_t i = 0; i < size; ++i) {
      char* end;
      const long weight = std::strtol(p, &end, 10);
      const char after = i + 1 < size ? ',' : '\0';
      if (end == p || *end != after || weight < 1 || weight > 255) return Refuse();
      weights[i] = static_cast<uint8_t>(weight);
      p = end + 1;
    }
    (std::copy_n(weights, size, lists), ...);
  }

 private:
  const std::string text_;
  const bool given_;
  bool bad_ = false;
  bool switch_ = false;
};

void SetCpu(h264_param_t* param, Value* v) {
  // A digit first means a number of flags, but only if nothing follows it; otherwise the text is
  // tried as names.
  if (std::isdigit(static_cast<unsigned char>(v->text()[0]))) {
    char* end;
    param->cpu = static_cast<uint32_t>(std::strtoul(v->text().c_str(), &end, 0));
    if (!*end) return;
  } else if (const std::optional<bool> wanted = v->MaybeBool(); wanted || v->Is("auto")) {
    param->cpu = wanted.value_or(true) ? h264_cpu_detect() : 0;
    return;
  }
  param->cpu = 0;
  for (std::string_view rest = v->text(); !rest.empty();) {
    const std::string_view name = rest.substr(0, rest.find(','));
    rest.remove_prefix(std::min(name.size() + 1, rest.size()));
    // The table ends with an empty name. An empty item, as in a doubled comma, matches nothing
    // before that end and is refused.
    const h264_cpu_flag_name_t* known = h264_cpu_flag_names;
    while (known->name[0] && !SameWord(known->name, name)) ++known;
    if (!known->name[0]) return v->Refuse();
    param->cpu |= known->flags;
  }
  if ((param->cpu & kH264CpuSsse3) && !(param->cpu & kH264CpuSse2Slow))
    param->cpu |= kH264CpuSse2Fast;
}

void SetLevel(h264_param_t* param, Value* v) {
  double level;
  if (v->text() == "1b") {
    param->i_level_idc = 9;
  } else if (v->Scan({"%lf"}, &level) && level < 6) {
    param->i_level_idc = static_cast<int>(10 * v->Real() + 0.5);
  } else {
    param->i_level_idc = v->Int();
  }
}

void SetFps(h264_param_t* param, Value* v) {
  // Times 1000 this is 2147483647, the largest signed 32-bit number.
  constexpr double kLargest = 2147483.647;
  double fps;
  if (v->Scan({"%u/%u"}, &param->i_fps_num, &param->i_fps_den)) return;
  if (v->Scan({"%lf"}, &fps) && fps > 0 && fps <= kLargest) {
    // 29.97 becomes 29970/1000. A number beyond the limit goes to the branch below, which reads
    // whole numbers only.
    param->i_fps_num = static_cast<uint32_t>(fps * 1000 + 0.5);
    param->i_fps_den = 1000;
  } else {
    param->i_fps_num = static_cast<uint32_t>(v->Int());
    param->i_fps_den = 1;
  }
}

// Numbers are tried before a switch: 2:1 sets the offsets one by one, 2 sets both to 2, and 0
// means offsets of 0 with the filter on. Words such as false turn it off.
void SetDeblocking(h264_param_t* param, Value* v) {
  int32_t& alpha = param->i_deblocking_filter_alphac0;
  int32_t& beta = param->i_deblocking_filter_beta;
  if (v->Scan({"%d:%d", "%d,%d"}, &alpha, &beta)) {
    param->b_deblocking_filter = 1;
  } else if (v->Scan({"%d"}, &alpha)) {
    beta = alpha;
    param->b_deblocking_filter = 1;
  } else {
    param->b_deblocking_filter = v->Bool();
  }
}

void SetPartitions(h264_param_t* param, Value* v) {
  constexpr uint32_t kAll = ~0u;
  const struct {
    const char* word;
    uint32_t flags;
  } kParts[] = {{"all", kAll},
                {"i4x4", H264_ANALYSE_I4x4},
                {"i8x8", H264_ANALYSE_I8x8},
                {"p8x8", H264_ANALYSE_PSUB16x16},
                {"p4x4", H264_ANALYSE_PSUB8x8},
                {"b8x8", H264_ANALYSE_BSUB16x16}};
  // The text names the complete set, so the old one goes first. Parts are found anywhere in it,
  // with any separator, and words not in the table are passed over: none leaves 0.
  param->analyse.inter = 0;
  for (const auto& part : kParts) {
    if (v->Contains(part.word)) param->analyse.inter |= part.flags;
  }
}

void SetPsy(h264_param_t* param, Value* v) {
  float& rd = param->analyse.f_psy_rd;
  float& trellis = param->analyse.f_psy_trellis;
  if (v->Scan({"%f:%f", "%f,%f", "%f|%f"}, &rd, &trellis)) return;
  // One number leaves trellis at 0. Text without a number sets both to 0 and isn't refused.
  if (!v->Scan({"%f"}, &rd)) rd = 0;
  trellis = 0;
}

using Set = void (*)(h264_param_t* p, Value* v);

struct Option {
  const char* names;  // apart by a blank
  Set set;
};

// Each of these makes a lambda without captures, which converts to the plain function pointer in
// Option. The matrix ones take whole expressions, so their arguments have to call the record p,
// like the parameter.
#define INT(field) [](h264_param_t* p, Value* v) { p->field = v->Int(); }
#define REAL(field) [](h264_param_t* p, Value* v) { p->field = v->Float(); }
#define BOOL(field) [](h264_param_t* p, Value* v) { p->field = v->Bool(); }
#define NOT(field) [](h264_param_t* p, Value* v) { p->field = !v->Bool(); }
#define TEXT(field) [](h264_param_t* p, Value* v) { p->field = v->Copy(); }
#define WORD(field, ...) [](h264_param_t* p, Value* v) { v->Word(&p->field, {__VA_ARGS__}); }
#define MATRIX4(...) [](h264_param_t* p, Value* v) { v->Matrix<16>(p, __VA_ARGS__); }
#define MATRIX8(...) [](h264_param_t* p, Value* v) { v->Matrix<64>(p, __VA_ARGS__); }

// Searched from the front. Names are written with hyphens, since h264_param_parse has replaced
// underscores. No name may begin with the letters "no", as they are cut off before the search;
// n-deterministic is what then remains of non-deterministic, with its value inverted.
const Option kOptions[] = {
    {"asm", SetCpu},
    {"threads", [](h264_param_t* p, Value* v) { p->i_threads = v->Is("auto") ? 0 : v->Int(); }},
    {"lookahead-threads",
     [](h264_param_t* p, Value* v) { p->i_lookahead_threads = v->Is("auto") ? 0 : v->Int(); }},
    {"sliced-threads", BOOL(b_sliced_threads)},
    {"sync-lookahead",
     [](h264_param_t* p, Value* v) { p->i_sync_lookahead = v->Is("auto") ? -1 : v->Int(); }},
    {"deterministic n-deterministic", BOOL(b_deterministic)},
    {"cpu-independent", BOOL(b_cpu_independent)},
    {"level level-idc", SetLevel},
    {"bluray-compat", BOOL(b_bluray_compat)},
    {"avcintra-class", INT(i_avcintra_class)},
    {"sar",
     [](h264_param_t* p, Value* v) {
       if (!v->Scan({"%d:%d", "%d/%d"}, &p->vui.i_sar_width, &p->vui.i_sar_height)) v->Refuse();
     }},
    {"overscan", WORD(vui.i_overscan, "undef", "show", "crop")},
    {"videoformat",
     WORD(vui.i_vidformat, "component", "pal", "ntsc", "secam", "mac", "undef")},
    {"fullrange", WORD(vui.b_fullrange, "off", "on")},
    {"colorprim", WORD(vui.i_colorprim, "", "bt709", "undef", "", "bt470m", "bt470bg", "smpte170m",
                       "smpte240m", "film", "bt2020")},
    {"transfer", WORD(vui.i_transfer, "", "bt709", "undef", "", "bt470m", "bt470bg", "smpte170m",
                      "smpte240m", "linear", "log100", "log316", "iec61966-2-4", "bt1361e",
                      "iec61966-2-1", "bt2020-10", "bt2020-12")},
    {"colormatrix", WORD(vui.i_colmatrix, "GBR", "bt709", "undef", "", "fcc", "bt470bg",
                         "smpte170m", "smpte240m", "YCgCo", "bt2020nc", "bt2020c")},
    {"chromaloc",
     [](h264_param_t* p, Value* v) {
       p->vui.i_chroma_loc = std::atoi(v->text().c_str());
       if (p->vui.i_chroma_loc < 0 || p->vui.i_chroma_loc > 5) v->Refuse();
     }},
    {"fps", SetFps},
    {"ref frameref", INT(i_frame_reference)},
    {"dpb-size", INT(i_dpb_size)},
    {"keyint",
     [](h264_param_t* p, Value* v) {
       p->i_keyint_max = v->Contains("infinite") ? H264_KEYINT_INFINITE : v->Int();
     }},
    {"min-keyint keyint-min",
     [](h264_param_t* p, Value* v) {
       p->i_keyint_min = v->Int();
       // Raises the longest interval if needed: a minimum of 300 lifts a maximum of 250 to 300. A
       // keyint given later sets the maximum without such a check.
       p->i_keyint_max = std::max(p->i_keyint_max, p->i_keyint_min);
     }},
    {"scenecut",
     [](h264_param_t* p, Value* v) {
       // 0, false and no turn it off. Other text has to be a number, so a bare scenecut is
       // refused, as its text is then true.
       p->i_scenecut_threshold = v->MaybeBool() == false ? 0 : v->Int();
     }},
    {"intra-refresh", BOOL(b_intra_refresh)},
    {"bframes", INT(i_bframe)},
    {"b-adapt",
     [](h264_param_t* p, Value* v) {
       const std::optional<bool> on = v->MaybeBool();
       p->i_bframe_adaptive = on ? *on : v->Int();
     }},
    {"b-bias", INT(i_bframe_bias)},
    {"b-pyramid",
     [](h264_param_t* p, Value* v) {
       const std::optional<int> kind = v->MaybeWord({"none", "strict", "normal"});
       p->i_bframe_pyramid = kind ? *kind : v->Int();
     }},
    {"open-gop", BOOL(b_open_gop)},
    {"nf", NOT(b_deblocking_filter)},
    {"filter deblock", SetDeblocking},
    {"slice-max-size", INT(i_slice_max_size)},
    {"slice-max-mbs", INT(i_slice_max_mbs)},
    {"slice-min-mbs", INT(i_slice_min_mbs)},
    {"slices", INT(i_slice_count)},
    {"slices-max", INT(i_slice_count_max)},
    {"cabac", BOOL(b_cabac)},
    {"cabac-idc", INT(i_cabac_init_idc)},
    {"interlaced", BOOL(b_interlaced)},
    {"tff", [](h264_param_t* p, Value* v) { p->b_interlaced = p->b_tff = v->Bool(); }},
    {"bff",
     [](h264_param_t* p, Value* v) {
       // On gives interlaced without top field first; off sets both the other way round, whatever
       // stood there before.
       p->b_interlaced = v->Bool();
       p->b_tff = !p->b_interlaced;
     }},
    {"constrained-intra", BOOL(b_constrained_intra)},
    {"cqm",
     [](h264_param_t* p, Value* v) {
       // Anything without flat or jvt in it counts as a file name and is only noted here. A file
       // called flat.cfg would choose the flat preset.
       if (v->Contains("flat")) {
         p->i_cqm_preset = H264_CQM_FLAT;
       } else if (v->Contains("jvt")) {
         p->i_cqm_preset = H264_CQM_JVT;
       } else {
         p->psz_cqm_file = v->Copy();
       }
     }},
    {"cqmfile", TEXT(psz_cqm_file)},
    {"cqm4", MATRIX4(p->cqm_4iy, p->cqm_4py, p->cqm_4ic, p->cqm_4pc)},
    {"cqm8", MATRIX8(p->cqm_8iy, p->cqm_8py, p->cqm_8ic, p->cqm_8pc)},
    {"cqm4i", MATRIX4(p->cqm_4iy, p->cqm_4ic)},
    {"cqm4p", MATRIX4(p->cqm_4py, p->cqm_4pc)},
    {"cqm4iy", MATRIX4(p->cqm_4iy)},
    {"cqm4ic", MATRIX4(p->cqm_4ic)},
    {"cqm4py", MATRIX4(p->cqm_4py)},
    {"cqm4pc", MATRIX4(p->cqm_4pc)},
    {"cqm8i", MATRIX8(p->cqm_8iy, p->cqm_8ic)},
    {"cqm8p", MATRIX8(p->cqm_8py, p->cqm_8pc)},
    {"log", INT(i_log_level)},
    {"dump-yuv", TEXT(psz_dump_yuv)},
    {"analyse partitions", SetPartitions},
    {"8x8dct", BOOL(analyse.b_transform_8x8)},
    {"weightb weight-b", BOOL(analyse.b_weighted_bipred)},
    {"weightp", INT(analyse.i_weighted_pred)},
    {"direct direct-pred",
     WORD(analyse.i_direct_mv_pred, "none", "spatial", "temporal", "auto")},
    {"chroma-qp-offset", INT(analyse.i_chroma_qp_offset)},
    {"me", WORD(analyse.i_me_method, "dia", "hex", "umh", "esa", "tesa")},
    {"merange me-range", INT(analyse.i_me_range)},
    {"mvrange mv-range", INT(analyse.i_mv_range)},
    {"mvrange-thread mv-range-thread", INT(analyse.i_mv_range_thread)},
    {"subme subq", INT(analyse.i_subpel_refine)},
    {"psy-rd", SetPsy},
    {"psy", BOOL(analyse.b_psy)},
    {"chroma-me", BOOL(analyse.b_chroma_me)},
    {"mixed-refs", BOOL(analyse.b_mixed_references)},
    {"trellis", INT(analyse.i_trellis)},
    {"fast-pskip", BOOL(analyse.b_fast_pskip)},
    {"dct-decimate", BOOL(analyse.b_dct_decimate)},
    {"deadzone-inter", INT(analyse.i_luma_deadzone[0])},
    {"deadzone-intra", INT(analyse.i_luma_deadzone[1])},
    {"nr", INT(analyse.i_noise_reduction)},
    {"bitrate",
     [](h264_param_t* p, Value* v) {
       p->rc.i_bitrate = v->Int();
       // Each of bitrate, qp and crf picks its own method, so the last one given decides.
       p->rc.i_rc_method = H264_RC_ABR;
     }},
    {"qp",
     [](h264_param_t* p, Value* v) {
       p->rc.i_qp_constant = v->Int();
       p->rc.i_rc_method = H264_RC_CQP;
     }},
    {"crf",
     [](h264_param_t* p, Value* v) {
       p->rc.f_rf_constant = v->Float();
       p->rc.i_rc_method = H264_RC_CRF;
     }},
    {"crf-max", REAL(rc.f_rf_constant_max)},
    {"rc-lookahead", INT(rc.i_lookahead)},
    {"qpmin qp-min", INT(rc.i_qp_min)},
    {"qpmax qp-max", INT(rc.i_qp_max)},
    {"qpstep qp-step", INT(rc.i_qp_step)},
    {"ratetol",
     [](h264_param_t* p, Value* v) {
       // Float would read inf as infinity; this keeps the tolerance finite.
       p->rc.f_rate_tolerance = v->text().starts_with("inf") ? 1e9f : v->Float();
     }},
    {"vbv-maxrate", INT(rc.i_vbv_max_bitrate)},
    {"vbv-bufsize", INT(rc.i_vbv_buffer_size)},
    {"vbv-init", REAL(rc.f_vbv_buffer_init)},
    {"ipratio ip-factor", REAL(rc.f_ip_factor)},
    {"pbratio pb-factor", REAL(rc.f_pb_factor)},
    {"aq-mode", INT(rc.i_aq_mode)},
    {"aq-strength", REAL(rc.f_aq_strength)},
    {"pass",
     [](h264_param_t* p, Value* v) {
       const int pass = std::clamp(v->Int(), 0, 3);
       // Bit 0 writes statistics and bit 1 reads them: 1 writes, 2 reads and 3 does both.
       p->rc.b_stat_write = pass & 1;
       p->rc.b_stat_read = pass >> 1;
     }},
    {"stats",
     [](h264_param_t* p, Value* v) {
       p->rc.psz_stat_in = v->Copy();
       p->rc.psz_stat_out = v->Copy();
     }},
    {"qcomp", REAL(rc.f_qcompress)},
    {"mbtree", BOOL(rc.b_mb_tree)},
    {"qblur", REAL(rc.f_qblur)},
    {"cplxblur cplx-blur", REAL(rc.f_complexity_blur)},
    {"zones", TEXT(rc.psz_zones)},
    {"crop-rect",
     [](h264_param_t* p, Value* v) {
       h264_crop_rect_t& crop = p->crop_rect;
       if (!v->Scan({"%u,%u,%u,%u"}, &crop.i_left, &crop.i_top, &crop.i_right, &crop.i_bottom))
         v->Refuse();
     }},
    {"psnr", BOOL(analyse.b_psnr)},
    {"ssim", BOOL(analyse.b_ssim)},
    {"aud", BOOL(b_aud)},
    {"sps-id", INT(i_sps_id)},
    {"global-header", NOT(b_repeat_headers)},
    {"repeat-headers", BOOL(b_repeat_headers)},
    {"annexb", BOOL(b_annexb)},
    {"force-cfr", NOT(b_vfr_input)},
    {"nal-hrd", WORD(i_nal_hrd, "none", "vbr", "cbr")},
    {"filler", BOOL(rc.b_filler)},
    {"pic-struct", BOOL(b_pic_struct)},
    {"fake-interlaced", BOOL(b_fake_interlaced)},
    {"frame-packing", INT(i_frame_packing)},
    {"stitchable", BOOL(b_stitchable)},
    // Everything runs on the processor.
    {"opencl", [](h264_param_t*, Value* v) { v->Bool(); }},
    {"opencl-clbin", [](h264_param_t*, Value*) {}},
    {"opencl-device", [](h264_param_t*, Value* v) { v->Int(); }},
    {"usage",
     [](h264_param_t* p, Value* v) {
       // Other texts are accepted and change nothing.
       if (v->Contains("broadcast")) p->i_usage = kH264UsageBroadcast;
     }},
    {"broadcast",
     [](h264_param_t* p, Value* v) {
       if (v->Contains("smallp")) p->i_usage = kH264UsageBroadcast;
     }},
    {"numsmallp", INT(ext.i_numsmallp)},
    {"pre-denoise", BOOL(ext.settings.b_pre_denoise)},
    {"syncinterval", INT(ext.i_syncinterval)},
    {"bcmltnum", INT(ext.i_bcmltnum)},
    {"bcmltinterval", INT(ext.i_bcmltinterval)},
};

// Compares whole names, so ref isn't found inside frameref. Case counts here, unlike in values.
bool HasName(std::string_view names, std::string_view name) {
  while (!names.empty()) {
    const std::string_view first = names.substr(0, names.find(' '));
    if (first == name) return true;
    names.remove_prefix(std::min(first.size() + 1, names.size()));
  }
  return false;
}

}  // namespace

int h264_param_parse(h264_param_t* param, const char* name, const char* value) {
  if (!name) return H264_PARAM_BAD_NAME;
  std::string key = name;
  std::replace(key.begin(), key.end(), '_', '-');
  std::string text = value ? value : "true";
  // Lets a caller that cut name=value right after the name pass =value as it is.
  if (text.starts_with('=')) text.erase(0, 1);
  bool bad = false;
  if (key.starts_with("no")) {
    key.erase(0, key.starts_with("no-") ? 3 : 2);
    // A "no" prefix needs a switch as its value: no-cabac alone has the text true, which becomes
    // false, and no-cabac=0 turns CABAC on. Other text is bad whatever the option makes of it.
    const std::optional<bool> on = ToBool(text);
    bad = !on;
    text = on.value_or(false) ? "false" : "true";
  }
  for (const Option& option : kOptions) {
    if (!HasName(option.names, key)) continue;
    Value parsed(text, value != nullptr);
    option.set(param, &parsed);
    return bad || !parsed.Fits() ? int{H264_PARAM_BAD_VALUE} : 0;
  }
  return H264_PARAM_BAD_NAME;
}

}  // namespace OrvanRTC
