/*
 * Works out when each user of a call claps, and draws and finds the claps in picture and sound.
 * Claps derives all its answers from the time and its own settings, so drawing and looking need
 * share no other state. The strip is read back by the brightness of one row. The click is found by
 * comparing the sound with the shape and tone AddClick gave it.
 */
#include "clapperboard.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <vector>

namespace {

constexpr double kFlashSeconds = 0.3;  // a slow stream still has a picture of it
constexpr uint8_t kBlack = 16, kWhite = 235;

// A short tone that every speech codec lets through.
constexpr double kClickSeconds = 0.03, kClickHz = 1500, kClickLevel = 12000;

double ClickShape(double seconds) {  // from 0 to kClickSeconds
  return std::pow(std::sin(std::numbers::pi * seconds / kClickSeconds), 2);
}

}  // namespace

int Claps::Last(uint32_t user, double seconds) const {
  if (users == 0 || seconds < Time(user, 0)) return -1;
  // A user's own claps lie every * users apart. With two users, first 1 and every 3, user 2 claps
  // at 4, 10 and 16 s, so 11 s gives (11 - 4) / 6, which is 1.
  return static_cast<int>((seconds - Time(user, 0)) / (every * users));
}

bool Claps::Flashes(uint32_t user, double seconds) const {
  const int last = Last(user, seconds);
  return last >= 0 && seconds < Time(user, last) + kFlashSeconds;
}

// The middle of what DrawStrip fills: if PictureNumberRow gives 8 for a height of 360, the strip
// takes rows 344 to 359 and this is 351.
int StripRow(int height) { return height - 1 - PictureNumberRow(height); }

void DrawStrip(bool flashes, Picture* picture) {
  const auto row = static_cast<size_t>(picture->height - 2 * PictureNumberRow(picture->height));
  std::fill(picture->y.begin() + static_cast<ptrdiff_t>(row * static_cast<size_t>(picture->width)),
            picture->y.end(), flashes ? kWhite : kBlack);
}

bool IsFlash(const uint8_t* row, int width) {
  // 125 is about halfway between kBlack and kWhite, so a coded row may be well off either.
  return std::accumulate(row, row + width, 0) > 125 * width;
}

void AddClick(double seconds, Sound* sound) {
  const auto begin = static_cast<size_t>(seconds * sound->rate);
  const auto count = static_cast<size_t>(kClickSeconds * sound->rate);
  for (size_t i = 0; i < count && begin + i < sound->samples.size(); ++i) {
    const double time = static_cast<double>(i) / sound->rate;
    // Replaces what was there instead of mixing, so speech can't blur the click.
    sound->samples[begin + i] = static_cast<int16_t>(
        kClickLevel * ClickShape(time) * std::sin(2 * std::numbers::pi * kClickHz * time));
  }
}

double FindClick(const Sound& heard, double from_seconds, double to_seconds) {
  constexpr double kClear = 0.5;  // of the energy, that has to be the click's
  const auto count = static_cast<size_t>(kClickSeconds * heard.rate);
  std::vector<std::complex<double>> click(count);
  double shape_energy = 0;
  for (size_t i = 0; i < count; ++i) {
    const double time = static_cast<double>(i) / heard.rate;
    // Complex, so that the match doesn't depend on the phase in which the tone arrives.
    click[i] = std::polar(ClickShape(time), 2 * std::numbers::pi * kClickHz * time);
    shape_energy += std::norm(click[i]) / 2;
  }
  const auto end = static_cast<size_t>(std::max(0.0, to_seconds) * heard.rate);
  double best = 0, found = -1;
  for (auto begin = static_cast<size_t>(std::max(0.0, from_seconds) * heard.rate);
       begin < end && begin + count <= heard.samples.size(); begin += count / 30) {
    std::complex<double> sum = 0;
    double energy = 1;
    for (size_t i = 0; i < count; ++i) {
      const double sample = heard.samples[begin + i];
      sum += sample * click[i];
      energy += sample * sample;
    }
    const double power = std::norm(sum) / shape_energy;
    // Power equals the energy for a pure click, however loud, so kClear is a share of the window.
    // Among clear windows the strongest wins, not the first.
    if (power <= best || power < kClear * energy) continue;
    best = power;
    found = static_cast<double>(begin) / heard.rate;
  }
  return found;
}
