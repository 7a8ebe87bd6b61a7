// A parsed JSON document, or a view of one of its members, with typed getters and a deep merge.
#ifndef ENGINE_PROFILE_JSON_NODE_H_
#define ENGINE_PROFILE_JSON_NODE_H_

#include <cstdint>
#include <string>

struct cJSON;

namespace OrvanRTC {

// Names are compared without regard to case. A view (from GetObject, GetArray, FirstChild, Next)
// must not outlive the node that it was taken from, nor a merge or replacement of that node.
class JsonNode {
 public:
  enum Type { kFalse, kTrue, kNull, kNumber, kString, kArray, kObject };

  JsonNode() = default;
  explicit JsonNode(const char* text);  // empty when the text does not parse
  JsonNode(cJSON* item, bool owns) : item_(item), owns_(owns) {}
  JsonNode(JsonNode&& other) noexcept;
  JsonNode& operator=(JsonNode&& other) noexcept;
  ~JsonNode();

  void ReplaceText(const char* text);
  // Non-empty objects are merged member by member and non-empty arrays are joined; every other
  // member takes the place of the one before, so an empty object empties a section. A text that
  // does not parse changes nothing.
  void MergeText(const char* text);
  // Merges the other document, which is empty afterwards.
  void Merge(JsonNode&& other);
  std::string ToString(bool formatted) const;

  // A member of another type counts as absent.
  bool GetBool(const char* name, bool default_value) const;
  int32_t GetInt(const char* name, int32_t default_value) const;
  int64_t GetInt64(const char* name, int64_t default_value) const;
  const char* GetString(const char* name, const char* default_value) const;  // owned by the tree
  Type GetType(const char* name) const;                                      // kNull when absent
  bool Has(const char* name) const;
  bool HasObject(const char* name) const;
  JsonNode GetObject(const char* name, bool create);
  JsonNode GetArray(const char* name) const;
  bool TryGetBool(const char* name, bool* value) const;  // anything but true is false
  bool TryGetInt(const char* name, int32_t* value) const;
  // User ids: the low 32 bits, so that -1 is 4294967295.
  bool TryGetUInt(const char* name, uint32_t* value) const;

  bool IsValid() const { return item_ != nullptr; }
  bool IsArray() const;
  bool IsObject() const;
  JsonNode FirstChild() const;
  JsonNode Next() const;
  const char* Name() const;
  int32_t GetIntAt(int index, int32_t default_value) const;
  const char* GetStringAt(int index, const char* default_value) const;

  // Appended behind an existing member of that name, which lookups go on finding.
  void Set(const char* name, bool value);
  void Set(const char* name, int32_t value);
  void Set(const char* name, const char* text);
  void AddItem(const char* name, cJSON* item);  // takes the item over

 private:
  cJSON* Find(const char* name) const;
  void Clear();

  cJSON* item_ = nullptr;
  bool owns_ = true;
};

}  // namespace OrvanRTC

#endif  // ENGINE_PROFILE_JSON_NODE_H_
