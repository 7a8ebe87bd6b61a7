// The Reed-Solomon code as textbooks have it, one word of 255 symbols at a time: what the packets'
// parity has to agree with, and how fast it would be without the rest.
#ifndef TESTS_MODULES_VBFEC_REFERENCE_CODE_H_
#define TESTS_MODULES_VBFEC_REFERENCE_CODE_H_

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/vbfec/encoder/galois.h"

namespace OrvanRTC {

// The generator polynomial has the roots x^1 to x^g.
class ReferenceCode {
 public:
  using Word = std::array<uint8_t, kGaloisOrder>;

  explicit ReferenceCode(int g) : g_(g), generator_(g + 1) {
    generator_[0] = 1;
    for (int root = 1; root <= g; ++root) {
      for (int i = root; i > 0; --i) {
        generator_[i] = generator_[i - 1] ^ Times(generator_[i], kGalois.power[root]);
      }
      generator_[0] = Times(generator_[0], kGalois.power[root]);
    }
  }

  // Position k of the word is the coefficient of x^k of the message; the parity goes to its end.
  void Encode(Word& word) const {
    std::vector<uint8_t> parity(g_);
    for (int k = kGaloisOrder - g_ - 1; k >= 0; --k) {
      const uint8_t feedback = word[k] ^ parity[g_ - 1];
      for (int i = g_ - 1; i > 0; --i) {
        parity[i] = parity[i - 1] ^ Times(feedback, generator_[i]);
      }
      parity[0] = Times(feedback, generator_[0]);
    }
    for (int i = 0; i < g_; ++i) word[kGaloisOrder - g_ + i] = parity[i];
  }

  // Corrects errors anywhere and the erased positions. The number of corrected symbols, or -1.
  int Decode(Word& word, std::span<const int> erasures) const {
    std::vector<uint8_t> syndromes(g_);
    bool is_codeword = true;
    for (int i = 0; i < g_; ++i) {
      for (int k = kGaloisOrder - 1; k >= 0; --k) {
        syndromes[i] = word[k] ^ Times(syndromes[i], kGalois.power[i + 1]);
      }
      is_codeword = is_codeword && syndromes[i] == 0;
    }
    if (is_codeword) return 0;
    const int erased = static_cast<int>(erasures.size());
    if (erased > g_) return -1;

    // Berlekamp and Massey, beginning with the locator of the erasures.
    std::vector<uint8_t> locator(g_ + 1);
    locator[0] = 1;
    for (int e = 0; e < erased; ++e) {
      for (int i = e + 1; i > 0; --i) {
        locator[i] ^= Times(locator[i - 1], kGalois.power[erasures[e]]);
      }
    }
    std::vector<uint8_t> previous = locator;
    int length = erased;
    for (int step = erased; step < g_; ++step) {
      uint8_t discrepancy = 0;
      for (int i = 0; i <= step; ++i) discrepancy ^= Times(locator[i], syndromes[step - i]);
      previous.insert(previous.begin(), 0);
      previous.pop_back();
      if (discrepancy == 0) continue;
      std::vector<uint8_t> next = locator;
      for (int i = 0; i <= g_; ++i) next[i] ^= Times(discrepancy, previous[i]);
      if (2 * length <= step + erased) {
        length = step + 1 + erased - length;
        for (int i = 0; i <= g_; ++i) previous[i] = Times(locator[i], Inverse(discrepancy));
      }
      locator = next;
    }

    std::vector<uint8_t> evaluator(g_);
    for (int i = 0; i < g_; ++i) {
      for (int j = 0; j <= i; ++j) evaluator[i] ^= Times(locator[j], syndromes[i - j]);
    }
    int degree = g_;
    while (degree > 0 && locator[degree] == 0) --degree;
    Word corrected = word;
    int roots = 0;
    for (int k = 0; k < kGaloisOrder; ++k) {
      const int inverse = (kGaloisOrder - k) % kGaloisOrder;
      if (Value(locator, inverse) != 0) continue;
      ++roots;
      uint8_t derivative = 0;
      for (int i = 1; i <= g_; i += 2) {
        derivative ^= Times(locator[i], kGalois.power[inverse * (i - 1) % kGaloisOrder]);
      }
      corrected[k] ^= Times(Value(evaluator, inverse), Inverse(derivative));
    }
    if (roots != degree) return -1;
    word = corrected;
    return roots;
  }

 private:
  static uint8_t Times(uint8_t a, uint8_t b) {
    return a == 0 || b == 0 ? 0 : kGalois.power[kGalois.log[a] + kGalois.log[b]];
  }
  static uint8_t Inverse(uint8_t a) { return kGalois.power[kGaloisOrder - kGalois.log[a]]; }
  static uint8_t Value(const std::vector<uint8_t>& polynomial, int log_of_point) {
    uint8_t value = 0;
    for (size_t i = 0; i < polynomial.size(); ++i) {
      value ^= Times(polynomial[i], kGalois.power[log_of_point * i % kGaloisOrder]);
    }
    return value;
  }

  const int g_;
  std::vector<uint8_t> generator_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VBFEC_REFERENCE_CODE_H_
