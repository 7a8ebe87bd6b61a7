/*
 * Links heap-allocated nodes in both directions between a first and a last pointer, which are both
 * null when the list is empty. A node without a neighbour on one side is the end there, so each
 * change updates either the neighbour's link or the list's own pointer.
 */
#include "system_wrappers/list_wrapper.h"

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

ListWrapper::ListWrapper() : lock_(CriticalSectionWrapper::Create()) {}

ListWrapper::~ListWrapper() {
  // Only the nodes are deleted below; what they point to is left alone, hence the trace.
  if (!Empty()) {
    Tracer(kModulePlatform).Memory("Potential memory leak in ListWrapper");
  }
  while (first_) Erase(first_);
}

int ListWrapper::PushBack(void* item) {
  auto* added = new ListItem(item);
  std::lock_guard guard(*lock_);
  added->previous_ = last_;
  (last_ ? last_->next_ : first_) = added;
  last_ = added;
  ++size_;
  return 0;
}

int ListWrapper::PushFront(void* item) {
  auto* added = new ListItem(item);
  std::lock_guard guard(*lock_);
  added->next_ = first_;
  (first_ ? first_->previous_ : last_) = added;
  first_ = added;
  ++size_;
  return 0;
}

// The item must belong to this list. Erasing the only one sets both ends to null.
int ListWrapper::Erase(ListItem* item) {
  if (!item) return -1;
  (item->previous_ ? item->previous_->next_ : first_) = item->next_;
  (item->next_ ? item->next_->previous_ : last_) = item->previous_;
  --size_;
  delete item;
  return 0;
}

}  // namespace OrvanRTC
