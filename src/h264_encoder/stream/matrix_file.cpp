/*
 * Reads custom quantisation matrices from a text file into h->param. Comments are blanked first,
 * then each list is looked up by its key and parsed on its own, so the lists may stand in any
 * order in the file. Weights are written in place as they are read, so a failure can leave the
 * parameters partly changed.
 */
#include "h264_encoder/stream/matrix_file.h"

#include <algorithm>
#include <charconv>
#include <span>
#include <string>
#include <string_view>

#include "h264_encoder/common/text_file.h"
#include "h264_encoder/stream/parameter_sets.h"

namespace OrvanRTC {
namespace {

void BlankComments(std::string* text) {
  // Spaces replace the comment up to its newline or the end of the text. The search can go on from
  // the same place, as the '#' there is gone.
  for (size_t at = text->find('#'); at != std::string::npos; at = text->find('#', at)) {
    const size_t end = std::min(text->find('\n', at), text->size());
    text->replace(at, end - at, end - at, ' ');
  }
}

// The next number of a list, which ends where the next one begins.
bool ReadWeight(std::string_view* list, int* weight) {
  const size_t digit = list->find_first_of("0123456789");
  if (digit == std::string_view::npos) return false;
  list->remove_prefix(digit);
  // Everything but digits separates numbers: "= 6, 13" gives 6 and leaves ", 13". A number too
  // large for int is reported as an error.
  const auto [end, error] = std::from_chars(list->data(), list->data() + list->size(), *weight);
  list->remove_prefix(end - list->data());
  return error == std::errc();
}

bool ParseList(std::string_view text, std::string_view key, std::span<uint8_t> weights,
               const uint8_t* standard) {
  constexpr int kFlat = 16;
  // A list that the file doesn't name stays flat and is no failure.
  std::fill(weights.begin(), weights.end(), uint8_t{kFlat});
  const size_t at = text.find(key);
  if (at == std::string_view::npos) return true;
  std::string_view list = text.substr(at + key.size());
  // All keys begin with "INT", so the list ends before the next one; otherwise a short list would
  // go on with the digits of a key such as INTRA4X4_CHROMA.
  list = list.substr(0, list.find("INT"));
  for (size_t i = 0; i < weights.size(); ++i) {
    int weight;
    if (!ReadWeight(&list, &weight)) return false;
    // A leading 0 asks for the standard list and ends the reading; a 0 further on is an error.
    if (i == 0 && weight == 0) {
      std::copy_n(standard, weights.size(), weights.begin());
      return true;
    }
    if (weight < 1 || weight > 255) return false;
    weights[i] = static_cast<uint8_t>(weight);
  }
  return true;
}

}  // namespace

int h264_cqm_parse_file(h264_t* h, const char* path) {
  std::optional<std::string> text = h264_slurp_file(path);
  if (!text) return -1;
  BlankComments(&*text);
  h264_param_t& param = h->param;
  param.i_cqm_preset = H264_CQM_CUSTOM;
  const struct {
    const char* key;
    std::span<uint8_t> weights;
    const uint8_t* standard;
  } kLists[] = {
      {"INTRA4X4_LUMA", param.cqm_4iy, h264_cqm_jvt4[0]},
      {"INTER4X4_LUMA", param.cqm_4py, h264_cqm_jvt4[1]},
      {"INTRA4X4_CHROMA", param.cqm_4ic, h264_cqm_jvt4[0]},
      {"INTER4X4_CHROMA", param.cqm_4pc, h264_cqm_jvt4[1]},
      {"INTRA8X8_LUMA", param.cqm_8iy, h264_cqm_jvt8[0]},
      {"INTER8X8_LUMA", param.cqm_8py, h264_cqm_jvt8[1]},
      {"INTRA8X8_CHROMA", param.cqm_8ic, h264_cqm_jvt8[0]},
      {"INTER8X8_CHROMA", param.cqm_8pc, h264_cqm_jvt8[1]},
  };
  const bool large_chroma = (param.i_csp & H264_CSP_MASK) >= H264_CSP_I444;
  // The last two lists, 8x8 chroma, are read only for 4:4:4 and otherwise keep their values, so
  // they must stay at the end of kLists. The first bad list stops the rest.
  return std::all_of(std::begin(kLists), std::end(kLists) - (large_chroma ? 0 : 2),
                     [&text](const auto& list) {
                       return ParseList(*text, list.key, list.weights, list.standard);
                     })
             ? 0
             : -1;
}

}  // namespace OrvanRTC
