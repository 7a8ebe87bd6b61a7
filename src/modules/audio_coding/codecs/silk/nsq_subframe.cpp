/*
 * Supplies the portable side of the delayed-decision quantiser: a vector of four plain integers
 * with the operations that the sample loop template needs. InitNsq picks the loop built on it or
 * the SSE4.1 one, and either hands decided samples to WriteNsqDecision, which turns a ring entry
 * into a pulse, an output sample and history values.
 */
#include "modules/audio_coding/codecs/silk/nsq_subframe.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

// The definition that every other kind of vector must match.
struct PlainVector {
  // Lane k belongs to path k in every operation; only LaneCopy moves data across lanes.
  int32_t lane[kNsqPaths];

  static PlainVector Load(const NsqRow& row) {
    PlainVector v;
    std::copy_n(row, kNsqPaths, v.lane);
    return v;
  }
  static PlainVector Set(int32_t value) { return {{value, value, value, value}}; }
  // Keeps the low 16 bits with their sign, so a word that packs two coefficients can be passed
  // unmasked.
  static PlainVector Coefficient(int32_t value) { return Set(static_cast<int16_t>(value)); }
  void Store(NsqRow& row) const { std::copy_n(lane, kNsqPaths, row); }

  struct LaneCopy {
    LaneCopy(int to, int from) : to_(to), from_(from) {}
    void operator()(NsqRow& row) const { row[to_] = row[from_]; }
    void operator()(PlainVector* v) const { v->lane[to_] = v->lane[from_]; }

   private:
    int to_, from_;
  };
};

// Calls the operation lane by lane; one-operand shifts pass the same vector twice and ignore the
// second value.
template <typename Operation>
PlainVector Each(const PlainVector& a, const PlainVector& b, Operation operation) {
  PlainVector result;
  for (int k = 0; k < kNsqPaths; ++k) result.lane[k] = operation(a.lane[k], b.lane[k]);
  return result;
}

PlainVector operator+(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x + y; });
}
PlainVector operator-(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x - y; });
}
PlainVector operator^(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x ^ y; });
}
PlainVector operator|(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x | y; });
}
PlainVector Mul(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x * y; });
}
// The product is shifted down by 16: 65536 times a coefficient of 16384 gives 16384.
PlainVector MulQ16(const PlainVector& a, const PlainVector& coefficient) {
  return Each(a, coefficient, [](int32_t x, int32_t c) { return SMULWB(x, c); });
}
PlainVector Min(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return std::min(x, y); });
}
PlainVector Max(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return std::max(x, y); });
}
// All bits set where it holds.
PlainVector Less(const PlainVector& a, const PlainVector& b) {
  return Each(a, b, [](int32_t x, int32_t y) { return x < y ? -1 : 0; });
}
// Takes a where the mask is nonzero, b elsewhere; masks come from Less, possibly joined with |.
PlainVector Select(const PlainVector& mask, const PlainVector& a, const PlainVector& b) {
  PlainVector result;
  for (int k = 0; k < kNsqPaths; ++k) result.lane[k] = mask.lane[k] != 0 ? a.lane[k] : b.lane[k];
  return result;
}
template <int kCount>
PlainVector ShiftLeft(const PlainVector& a) {
  return Each(a, a, [](int32_t x, int32_t) { return x << kCount; });
}
// The shift is arithmetic and rounds down, so -1 stays -1; a shift by 31 therefore spreads the
// sign over the lane, which the dither relies on.
template <int kCount>
PlainVector ShiftRight(const PlainVector& a) {
  return Each(a, a, [](int32_t x, int32_t) { return x >> kCount; });
}

}  // namespace

void WriteNsqDecision(const NsqPaths& paths, int path, int age, const NsqOutput& out, int index) {
  // The ring is filled downwards, so older entries lie at higher indices: position 30 and age 5
  // give slot 3.
  const int position = (paths.position + age) & (kNsqMaxDelay - 1);
  const NsqPaths::Decision& decision = paths.decisions[position];
  out.pulses[index] = static_cast<int8_t>(decision.value_Q10[path] >> 10);
  // Uses the gain stored with the decision, because the sample may belong to the subframe before
  // the current one.
  out.output[index] = SAT16(RSHIFT_ROUND(
      SMULWW(decision.reconstruction_Q10[path], paths.decision_gain_Q16[position]), 10));
  out.shaping_Q10[index] = decision.shaping_Q10[path];
  out.ltp_Q16[index] = decision.excitation_Q16[path];
}

// The plain loop is the default and is replaced only when the CPU reports SSE4.1.
void InitNsq(NsqTable* table, CpuFeatures features) {
  table->quantize_subframe = QuantizeSubframe<PlainVector>;
  if ((features & kCpuSse41) != 0) table->quantize_subframe = QuantizeSubframeSse41;
}

}  // namespace OrvanRTC
