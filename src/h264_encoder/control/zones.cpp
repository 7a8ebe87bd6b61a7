/*
 * Gives ranges of pictures their own QP, bitrate factor or settings. h264_zones_init copies the
 * zones it is handed or parses them from a string, then tries out each set of settings. After that
 * h264_zone_enter switches settings as pictures move between zones, and h264_zone_qscale bends the
 * quantiser; both find the zone through h264_zone_of. Without zones h->zones stays null, and both
 * leave things as they are.
 */
#include "h264_encoder/control/zones.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/param_options.h"
#include "h264_encoder/control/ratecontrol.h"

namespace OrvanRTC {

struct h264_zones_t {
  std::vector<h264_zone_t> zones;
  // Zones and `current` point into this, so it has to be a container that doesn't move its
  // elements as it grows at the end.
  std::deque<h264_param_t> records;  // The first one has the settings outside of them.
  const h264_param_t* current = nullptr;
};

namespace {

// Without the end character it takes all that is left. The separator is dropped, and the minimum
// keeps from removing more than there is.
std::string_view TakeUpTo(std::string_view* text, char end) {
  const std::string_view part = text->substr(0, text->find(end));
  text->remove_prefix(std::min(part.size() + 1, text->size()));
  return part;
}

bool ParseOptions(std::string_view text, h264_param_t* param) {
  while (!text.empty()) {
    std::string_view option = TakeUpTo(&text, ',');
    const std::string name(TakeUpTo(&option, '='));
    const std::string value(option);
    // An option without a value, or with an empty one, passes null.
    if (h264_param_parse(param, name.c_str(), value.empty() ? nullptr : value.c_str()) != 0)
      return false;
  }
  return true;
}

// "START,END", then "q=QP" or "b=FACTOR", then options.
bool ParseZone(const std::string& text, h264_zones_t* all) {
  h264_zone_t zone = {};
  zone.f_bitrate_factor = 1;
  int length = 0;
  if (std::sscanf(text.c_str(), "%d,%d%n", &zone.i_start, &zone.i_end, &length) < 2) return false;
  // This view reaches to the end of the string and its closing zero, which sscanf needs below. For
  // "0,99,q=20,ref=3" the length is 4 and `more` is 5, which leaves ",ref=3".
  std::string_view rest = std::string_view(text).substr(length);
  int more = 0;
  if (std::sscanf(rest.data(), ",q=%d%n", &zone.i_qp, &more) == 1) {
    zone.b_force_qp = 1;
  } else if (std::sscanf(rest.data(), ",b=%f%n", &zone.f_bitrate_factor, &more) != 1) {
    more = 0;
  }
  rest.remove_prefix(more);
  if (!rest.empty()) {
    if (rest.front() != ',') return false;
    rest.remove_prefix(1);
    // Starts from the settings outside of zones, so options change only what they name.
    h264_param_t& record = all->records.emplace_back(all->records.front());
    if (!ParseOptions(rest, &record)) return false;
    zone.param = &record;
  }
  all->zones.push_back(zone);
  return true;
}

// Zones may share a record, which is released once.
void CopyZones(const h264_param_rc_t& rc, h264_zones_t* all) {
  // The entry for null lets zones without settings pass through with none.
  std::map<const h264_param_t*, const h264_param_t*> copies = {{nullptr, nullptr}};
  for (const h264_zone_t* zone = rc.zones; zone < rc.zones + rc.i_zones; ++zone) {
    if (!copies.contains(zone->param)) {
      copies[zone->param] = &all->records.emplace_back(*zone->param);
      // Released only after it was copied; from here on just the copy is used.
      if (zone->param->param_free) zone->param->param_free(const_cast<h264_param_t*>(zone->param));
    }
    all->zones.push_back(*zone);
    all->zones.back().param = copies[zone->param];
  }
}

bool MakesSense(const h264_zone_t& zone) {
  if (zone.i_start < 0 || zone.i_end < zone.i_start) return false;
  if (zone.b_force_qp) return zone.i_qp >= 0 && zone.i_qp <= QP_MAX;
  // h264_zone_qscale divides by the factor, so zero, infinity and NaN are refused.
  return std::isfinite(zone.f_bitrate_factor) && zone.f_bitrate_factor > 0;
}

}  // namespace

int h264_zones_init(h264_t* h) {
  const h264_param_rc_t& rc = h->param.rc;
  const bool given = rc.zones && rc.i_zones > 0;
  if (!given && !rc.psz_zones) return 0;
  h->zones = new h264_zones_t;
  h264_zones_t& all = *h->zones;
  // Has to come before any zone, as ParseZone copies this first record.
  all.records.push_back(h->param);
  all.current = &all.records.front();
  // Zones given as an array win over the string.
  if (given) {
    CopyZones(rc, &all);
  } else {
    for (std::string_view rest = rc.psz_zones; !rest.empty();) {
      if (!ParseZone(std::string(TakeUpTo(&rest, '/')), &all)) return -1;
    }
  }
  if (!std::all_of(all.zones.begin(), all.zones.end(), MakesSense)) return -1;
  // Rather now than in the midst of a film.
  const h264_param_t before = h->param;
  // Each record is applied once to see whether the encoder takes it; the settings from before are
  // then put back.
  const bool fit = std::all_of(all.records.begin(), all.records.end(), [h](const auto& record) {
    return h264_encoder_reconfig(h, record) == 0;
  });
  return fit ? h264_encoder_reconfig(h, before) : -1;
}

void h264_zones_delete(h264_t* h) {
  delete h->zones;
  h->zones = nullptr;
}

const h264_zone_t* h264_zone_of(const h264_t* h, int i_frame) {
  if (!h->zones) return nullptr;
  const std::vector<h264_zone_t>& zones = h->zones->zones;
  // Searched from the back, so the later of two overlapping zones wins. Both ends belong to a
  // zone.
  for (auto zone = zones.rbegin(); zone != zones.rend(); ++zone) {
    if (i_frame >= zone->i_start && i_frame <= zone->i_end) return &*zone;
  }
  return nullptr;
}

int h264_zone_enter(h264_t* h, int i_frame) {
  if (!h->zones) return 0;
  const h264_zone_t* const zone = h264_zone_of(h, i_frame);
  // A zone with just a QP or factor runs on the settings outside of zones, so entering it changes
  // nothing here.
  const h264_param_t* const wanted = zone && zone->param ? zone->param : &h->zones->records.front();
  if (wanted == h->zones->current) return 0;
  h->zones->current = wanted;
  return h264_encoder_reconfig(h, *wanted);
}

double h264_zone_qscale(const h264_t* h, int i_frame, double qscale) {
  const h264_zone_t* const zone = h264_zone_of(h, i_frame);
  if (!zone) return qscale;
  // A forced QP replaces the qscale altogether. Otherwise a factor of 2 halves it, which means
  // finer quantisation and more bits.
  return zone->b_force_qp ? qp2qscale(static_cast<float>(zone->i_qp))
                          : qscale / zone->f_bitrate_factor;
}

}  // namespace OrvanRTC
