// The JSON node over cJSON.
#include "engine_profile/json_node.h"

#include <cjson/cJSON.h>

#include <bit>
#include <utility>

namespace OrvanRTC {
namespace {

JsonNode::Type TypeOf(const cJSON* item) {
  // cJSON numbers its types as bits in the order of JsonNode::Type; higher bits are flags.
  unsigned bits = static_cast<unsigned>(item->type) & 0x7F;
  // A number is bit 3 in cJSON and gives 3. Zero has no lowest set bit, so it is handled apart.
  return bits == 0 ? JsonNode::kNull : static_cast<JsonNode::Type>(std::countr_zero(bits));
}

// Converting a double outside the range is undefined in C++, hence the limits. The upper constant
// rounds to 2 to the power of 63 as a double, so >= is needed.
int64_t ToInt64(double value) {
  if (value >= 9223372036854775807.0) return INT64_MAX;
  if (value <= -9223372036854775808.0) return INT64_MIN;
  return static_cast<int64_t>(value);
}

// Limits in the same way and cuts off fractions: 3e9 gives 2147483647, 2.9 gives 2.
int32_t ToInt32(const cJSON* item) {
  if (item->valuedouble >= INT32_MAX) return INT32_MAX;
  if (item->valuedouble <= INT32_MIN) return INT32_MIN;
  return static_cast<int32_t>(item->valuedouble);
}

// Moves the members of source into target. Two containers of the same type that both have content
// are merged in depth; otherwise the new member replaces the one of the same name. Elements of
// arrays have no name and are appended: [1,2] and [3] become [1,2,3].
void MergeItems(cJSON* target, cJSON* source) {
  if (!target || !source || TypeOf(target) != TypeOf(source)) return;
  for (cJSON *member = source->child, *next; member; member = next) {
    // Read before the detaching, which clears the member's links.
    next = member->next;
    cJSON* counterpart = member->string ? cJSON_GetObjectItem(target, member->string) : nullptr;
    if (counterpart && counterpart->child && member->child &&
        TypeOf(counterpart) == TypeOf(member)) {
      MergeItems(counterpart, member);
      continue;
    }
    // Without this both trees would own the member and free it.
    cJSON_DetachItemViaPointer(source, member);
    if (counterpart) {
      cJSON_ReplaceItemViaPointer(target, counterpart, member);
    } else {
      // An array's way of adding keeps the member's name.
      cJSON_AddItemToArray(target, member);
    }
  }
}

}  // namespace

JsonNode::JsonNode(const char* text) { ReplaceText(text); }

JsonNode::JsonNode(JsonNode&& other) noexcept
    : item_(std::exchange(other.item_, nullptr)), owns_(std::exchange(other.owns_, true)) {}

JsonNode& JsonNode::operator=(JsonNode&& other) noexcept {
  // On a self-move, Clear would free the very item that is to be kept.
  if (this != &other) {
    Clear();
    item_ = std::exchange(other.item_, nullptr);
    owns_ = std::exchange(other.owns_, true);
  }
  return *this;
}

JsonNode::~JsonNode() { Clear(); }

void JsonNode::Clear() {
  // A borrowed node leaves the tree to its owner. Deleting an owner frees all below it, so views
  // from GetObject or FirstChild end with it.
  if (owns_) cJSON_Delete(item_);
  item_ = nullptr;
  owns_ = true;
}

void JsonNode::ReplaceText(const char* text) {
  Clear();
  if (text && *text) item_ = cJSON_Parse(text);
}

void JsonNode::MergeText(const char* text) { Merge(JsonNode(text)); }

void JsonNode::Merge(JsonNode&& other) {
  // An empty node takes over the other as a whole, whatever its type.
  if (!item_) {
    *this = std::move(other);
    return;
  }
  // Owns what is not moved over and frees it on return.
  JsonNode source = std::move(other);
  MergeItems(item_, source.item_);
}

std::string JsonNode::ToString(bool formatted) const {
  if (!item_) return {};
  char* text = formatted ? cJSON_Print(item_) : cJSON_PrintUnformatted(item_);
  if (!text) return {};
  std::string result = text;
  cJSON_free(text);
  return result;
}

cJSON* JsonNode::Find(const char* name) const {
  // cJSON_GetObjectItem ignores the case of names and returns the first match.
  return item_ && name && *name ? cJSON_GetObjectItem(item_, name) : nullptr;
}

bool JsonNode::GetBool(const char* name, bool default_value) const {
  const cJSON* member = Find(name);
  // The tests of cJSON are false for null, so an absent member gives the default like one of
  // another type.
  return cJSON_IsBool(member) ? cJSON_IsTrue(member) : default_value;
}

int32_t JsonNode::GetInt(const char* name, int32_t default_value) const {
  const cJSON* member = Find(name);
  return cJSON_IsNumber(member) ? ToInt32(member) : default_value;
}

int64_t JsonNode::GetInt64(const char* name, int64_t default_value) const {
  const cJSON* member = Find(name);
  return cJSON_IsNumber(member) ? ToInt64(member->valuedouble) : default_value;
}

const char* JsonNode::GetString(const char* name, const char* default_value) const {
  const cJSON* member = Find(name);
  // Points into the tree and lasts as long as the member does.
  return cJSON_IsString(member) ? member->valuestring : default_value;
}

JsonNode::Type JsonNode::GetType(const char* name) const {
  const cJSON* member = Find(name);
  return member ? TypeOf(member) : kNull;
}

bool JsonNode::Has(const char* name) const { return Find(name) != nullptr; }

bool JsonNode::HasObject(const char* name) const { return cJSON_IsObject(Find(name)); }

JsonNode JsonNode::GetObject(const char* name, bool create) {
  cJSON* member = Find(name);
  if (cJSON_IsObject(member)) return JsonNode(member, false);
  if (!create || !name || !*name) return {};
  // An empty owning node becomes an object here; any other root that is not an object takes no
  // members.
  if (!item_ && owns_) item_ = cJSON_CreateObject();
  if (!cJSON_IsObject(item_)) return {};
  cJSON_AddItemToObject(item_, name, cJSON_CreateObject());
  return GetObject(name, false);
}

JsonNode JsonNode::GetArray(const char* name) const {
  cJSON* member = Find(name);
  return cJSON_IsArray(member) ? JsonNode(member, false) : JsonNode();
}

bool JsonNode::TryGetBool(const char* name, bool* value) const {
  const cJSON* member = Find(name);
  // Any present member counts as found, and one that is not true gives false.
  if (member) *value = cJSON_IsTrue(member);
  return member != nullptr;
}

bool JsonNode::TryGetInt(const char* name, int32_t* value) const {
  const cJSON* member = Find(name);
  if (!cJSON_IsNumber(member)) return false;
  *value = ToInt32(member);
  return true;
}

// By way of 64 bits, so that 4294967295 arrives whole; -1 wraps to the same value.
bool JsonNode::TryGetUInt(const char* name, uint32_t* value) const {
  const cJSON* member = Find(name);
  if (!cJSON_IsNumber(member)) return false;
  *value = static_cast<uint32_t>(ToInt64(member->valuedouble));
  return true;
}

bool JsonNode::IsArray() const { return cJSON_IsArray(item_); }
bool JsonNode::IsObject() const { return cJSON_IsObject(item_); }

JsonNode JsonNode::FirstChild() const {
  return item_ && item_->child ? JsonNode(item_->child, false) : JsonNode();
}

JsonNode JsonNode::Next() const {
  return item_ && item_->next ? JsonNode(item_->next, false) : JsonNode();
}

const char* JsonNode::Name() const { return item_ ? item_->string : nullptr; }

int32_t JsonNode::GetIntAt(int index, int32_t default_value) const {
  const cJSON* element = cJSON_GetArrayItem(item_, index);
  return cJSON_IsNumber(element) ? ToInt32(element) : default_value;
}

const char* JsonNode::GetStringAt(int index, const char* default_value) const {
  const cJSON* element = cJSON_GetArrayItem(item_, index);
  return cJSON_IsString(element) ? element->valuestring : default_value;
}

void JsonNode::Set(const char* name, bool value) {
  if (item_ && name) cJSON_AddBoolToObject(item_, name, value);
}

void JsonNode::Set(const char* name, int32_t value) {
  if (item_ && name) cJSON_AddNumberToObject(item_, name, value);
}

void JsonNode::Set(const char* name, const char* text) {
  if (item_ && name && text) cJSON_AddStringToObject(item_, name, text);
}

// Takes ownership in every case: an item that cannot be added is deleted.
void JsonNode::AddItem(const char* name, cJSON* item) {
  if (!item_ || !name || !cJSON_AddItemToObject(item_, name, item)) cJSON_Delete(item);
}

}  // namespace OrvanRTC
