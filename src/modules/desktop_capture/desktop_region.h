// A set of pixels, held as rectangles.
#ifndef MODULES_DESKTOP_CAPTURE_DESKTOP_REGION_H_
#define MODULES_DESKTOP_CAPTURE_DESKTOP_REGION_H_

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "modules/desktop_capture/desktop_geometry.h"

namespace OrvanRTC {

// for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) Use(it.rect());
class DesktopRegion {
 private:
  struct Span {
    int32_t left;
    int32_t right;
    friend bool operator==(const Span&, const Span&) = default;
  };
  // Spans are sorted and do not touch. Rows that touch have different spans; none is empty.
  struct Row {
    int32_t top;
    int32_t bottom;
    std::vector<Span> spans;
  };
  using Rows = std::map<int32_t, Row>;  // by the bottom

 public:
  DesktopRegion() = default;
  explicit DesktopRegion(const DesktopRect& rect) { AddRect(rect); }

  void Clear() { rows_.clear(); }
  void Swap(DesktopRegion* other) { rows_.swap(other->rows_); }
  bool IsEmpty() const { return rows_.empty(); }

  void AddRect(const DesktopRect& rect);
  void AddRegion(const DesktopRegion& region);
  // Neither of the two is this region itself.
  void Intersect(const DesktopRegion& region1, const DesktopRegion& region2);
  void IntersectWith(const DesktopRegion& region);
  void IntersectWith(const DesktopRect& rect) { IntersectWith(DesktopRegion(rect)); }

  // Rectangles as high as their pixels' runs go, from the top and from the left.
  class Iterator {
   public:
    explicit Iterator(const DesktopRegion& region);
    bool IsAtEnd() const { return row_ == rows_.end(); }
    void Advance();
    const DesktopRect& rect() const { return rect_; }

   private:
    void FindRect();  // from the present span on

    const Rows& rows_;
    Rows::const_iterator row_;
    Rows::const_iterator previous_row_;
    size_t span_ = 0;
    DesktopRect rect_;
  };

 private:
  static void AddSpan(Row* row, int32_t left, int32_t right);
  static std::vector<Span> CommonSpans(const std::vector<Span>& spans1,
                                       const std::vector<Span>& spans2);
  static bool HasSpan(const Row& row, const Span& span);
  void MergeWithPreceding(Rows::iterator row);

  Rows rows_;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_DESKTOP_REGION_H_
