#include "modules/desktop_capture/desktop_region.h"

#include <algorithm>
#include <utility>

namespace OrvanRTC {

void DesktopRegion::AddRect(const DesktopRect& rect) {
  if (rect.IsEmpty()) return;
  int32_t top = rect.top;
  auto row = rows_.upper_bound(top);
  while (top < rect.bottom) {
    if (row == rows_.end() || top < row->second.top) {
      const int32_t bottom =
          row == rows_.end() ? rect.bottom : std::min(rect.bottom, row->second.top);
      row = rows_.emplace_hint(row, bottom, Row{top, bottom, {}});
    } else if (top > row->second.top) {  // the part above stays as it is
      rows_.emplace_hint(row, top, Row{row->second.top, top, row->second.spans});
      row->second.top = top;
    }
    if (rect.bottom < row->second.bottom) {  // and so does the part below
      const auto upper =
          rows_.emplace_hint(row, rect.bottom, Row{top, rect.bottom, row->second.spans});
      row->second.top = rect.bottom;
      row = upper;
    }
    AddSpan(&row->second, rect.left, rect.right);
    top = row->second.bottom;
    MergeWithPreceding(row++);
  }
  if (row != rows_.end()) MergeWithPreceding(row);
}

void DesktopRegion::AddSpan(Row* row, int32_t left, int32_t right) {
  auto& spans = row->spans;
  const auto first = std::find_if(spans.begin(), spans.end(),
                                  [&](const Span& span) { return span.right >= left; });
  const auto end =
      std::find_if(first, spans.end(), [&](const Span& span) { return span.left > right; });
  if (first == end) {
    spans.insert(first, {left, right});
    return;
  }
  *first = {std::min(left, first->left), std::max(right, (end - 1)->right)};
  spans.erase(first + 1, end);
}

void DesktopRegion::MergeWithPreceding(Rows::iterator row) {
  if (row == rows_.begin()) return;
  const auto preceding = std::prev(row);
  if (preceding->second.bottom != row->second.top || preceding->second.spans != row->second.spans) {
    return;
  }
  row->second.top = preceding->second.top;
  rows_.erase(preceding);
}

void DesktopRegion::AddRegion(const DesktopRegion& region) {
  if (&region == this) return;
  for (Iterator it(region); !it.IsAtEnd(); it.Advance()) AddRect(it.rect());
}

std::vector<DesktopRegion::Span> DesktopRegion::CommonSpans(const std::vector<Span>& spans1,
                                                            const std::vector<Span>& spans2) {
  std::vector<Span> common;
  auto span1 = spans1.begin();
  auto span2 = spans2.begin();
  while (span1 != spans1.end() && span2 != spans2.end()) {
    const int32_t left = std::max(span1->left, span2->left);
    const int32_t right = std::min(span1->right, span2->right);
    if (left < right) common.push_back({left, right});
    const bool first_ends = span1->right == right;
    if (span2->right == right) ++span2;
    if (first_ends) ++span1;
  }
  return common;
}

void DesktopRegion::Intersect(const DesktopRegion& region1, const DesktopRegion& region2) {
  rows_.clear();
  auto row1 = region1.rows_.begin();
  auto row2 = region2.rows_.begin();
  while (row1 != region1.rows_.end() && row2 != region2.rows_.end()) {
    const int32_t top = std::max(row1->second.top, row2->second.top);
    const int32_t bottom = std::min(row1->second.bottom, row2->second.bottom);
    if (top < bottom) {
      std::vector<Span> spans = CommonSpans(row1->second.spans, row2->second.spans);
      if (!spans.empty()) {
        MergeWithPreceding(
            rows_.emplace_hint(rows_.end(), bottom, Row{top, bottom, std::move(spans)}));
      }
    }
    const bool first_ends = row1->second.bottom == bottom;
    if (row2->second.bottom == bottom) ++row2;
    if (first_ends) ++row1;
  }
}

void DesktopRegion::IntersectWith(const DesktopRegion& region) {
  DesktopRegion old;
  old.Swap(this);
  Intersect(old, &region == this ? old : region);
}

bool DesktopRegion::HasSpan(const Row& row, const Span& span) {
  const auto found = std::lower_bound(row.spans.begin(), row.spans.end(), span.left,
                                      [](const Span& a, int32_t left) { return a.left < left; });
  return found != row.spans.end() && *found == span;
}

DesktopRegion::Iterator::Iterator(const DesktopRegion& region)
    : rows_(region.rows_), row_(rows_.begin()), previous_row_(rows_.end()) {
  if (!IsAtEnd()) FindRect();
}

void DesktopRegion::Iterator::Advance() {
  ++span_;
  FindRect();
}

void DesktopRegion::Iterator::FindRect() {
  while (!IsAtEnd()) {
    if (span_ == row_->second.spans.size()) {
      previous_row_ = row_++;
      span_ = 0;
      continue;
    }
    const Span span = row_->second.spans[span_];
    const bool is_covered = previous_row_ != rows_.end() &&
                            previous_row_->second.bottom == row_->second.top &&
                            HasSpan(previous_row_->second, span);
    if (!is_covered) {
      int32_t bottom = row_->second.bottom;
      for (auto next = std::next(row_);
           next != rows_.end() && next->second.top == bottom && HasSpan(next->second, span);
           ++next) {
        bottom = next->second.bottom;
      }
      rect_ = {span.left, row_->second.top, span.right, bottom};
      return;
    }
    ++span_;
  }
}

}  // namespace OrvanRTC
