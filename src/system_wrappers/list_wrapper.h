// A doubly linked list of pointers that it does not own.
#ifndef SYSTEM_WRAPPERS_LIST_WRAPPER_H_
#define SYSTEM_WRAPPERS_LIST_WRAPPER_H_

#include <cstdint>
#include <memory>

#include "system_wrappers/critical_section_wrapper.h"

namespace OrvanRTC {

class ListItem {
 public:
  explicit ListItem(void* item) : item_(item) {}
  virtual ~ListItem() = default;

  void* GetItem() const { return item_; }
  uint32_t GetUnsignedItem() const { return unsigned_item_; }

 private:
  friend class ListWrapper;

  ListItem* next_ = nullptr;
  ListItem* previous_ = nullptr;
  void* item_;
  uint32_t unsigned_item_ = 0;
};

// PushBack and PushFront lock against each other; around everything else the caller holds a lock.
class ListWrapper {
 public:
  ListWrapper();
  virtual ~ListWrapper();
  ListWrapper(const ListWrapper&) = delete;
  ListWrapper& operator=(const ListWrapper&) = delete;

  int PushBack(void* item);
  int PushFront(void* item);
  int Erase(ListItem* item);  // deletes the list's item, not what it points to; -1 for null

  bool Empty() const { return first_ == nullptr && last_ == nullptr; }
  ListItem* First() const { return first_; }
  ListItem* Next(const ListItem* item) const { return item ? item->next_ : nullptr; }
  uint32_t GetSize() const { return size_; }

 private:
  std::unique_ptr<CriticalSectionWrapper> lock_;
  ListItem* first_ = nullptr;
  ListItem* last_ = nullptr;
  uint32_t size_ = 0;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_LIST_WRAPPER_H_
