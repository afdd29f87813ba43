#pragma once
// Functions that are made for the exact type of a container or a pair, which its general member type doesn't know.
#include <cstdint>
#include <string>
#include <utility>

namespace Qv {
class Entity;
class MemberMetaType;
class TemplatizedFunctions;
class Visitor;
class VisitorContext;

using TargetTest = bool (*)(Entity*);  // returns whether a reference with a declared class may refer to the entity

// The types of a collection's elements, or of the two halves of a pair. This object owns the functions.
class NestedTypeInfo {
public:
  NestedTypeInfo() = default;
  ~NestedTypeInfo();
  NestedTypeInfo(const NestedTypeInfo&) = delete;
  NestedTypeInfo& operator=(const NestedTypeInfo&) = delete;

  MemberMetaType* valueMetaType = nullptr;
  TemplatizedFunctions* valueTemplatizedFunctions = nullptr;
  MemberMetaType* keyMetaType = nullptr;
  TemplatizedFunctions* keyTemplatizedFunctions = nullptr;
  TargetTest valueAcceptsTarget = nullptr;
  TargetTest keyAcceptsTarget = nullptr;
};

// One object serves all objects of a class, and all threads read it. When `variable` is true, the field at p is a
// pointer to the elements.
class TemplatizedFunctions {
public:
  using Table = const TemplatizedFunctions&;
  using Context = const VisitorContext&;
  struct Callbacks {
    std::uint64_t (*size)(std::uint32_t count, bool variable) = nullptr;
    void* (*construct)(void* p, std::uint32_t count, bool variable) = nullptr;
    void (*destruct)(void* p, std::uint32_t count, bool variable) = nullptr;
    void (*instances)(Table, const void* p, Context, bool variable, Visitor*) = nullptr;
    std::uint64_t (*elements)(Table, const void* p, Context, bool variable) = nullptr;
    void (*populate)(Table, void* p, std::uint64_t count, Context, bool variable) = nullptr;
    void (*pair)(Table, const void* p, std::pair<void*, void*>&, Context, bool variable) = nullptr;
    void (*postLoad)(Table, void* p, Context, bool variable) = nullptr;     // may be null
    void (*postProcess)(Table, void* p, Context, bool variable) = nullptr;  // may be null
    // The first element. Null unless the elements lie in one block.
    void* (*block)(const void* p, bool variable) = nullptr;
  };

  TemplatizedFunctions() = default;
  explicit TemplatizedFunctions(const Callbacks& callbacks) : m_callbacks(callbacks) {}
  TemplatizedFunctions(const TemplatizedFunctions&) = delete;
  TemplatizedFunctions& operator=(const TemplatizedFunctions&) = delete;

  void fixedArraySize(std::uint32_t size) { m_fixedArraySize = size; }
  void countId(const std::string& id) { m_countId = id; }  // the id of the member that holds the number of elements
  void setPrivatePointer() { m_bPrivatePointer = true; }
  std::uint32_t fixedArraySize() const { return m_fixedArraySize; }
  const std::string& countId() const { return m_countId; }
  bool isPrivatePointer() const { return m_bPrivatePointer; }
  bool variableArray() const { return m_bPrivatePointer || !m_countId.empty(); }
  const NestedTypeInfo* nestedTypeInfo() const { return &m_nestedTypeInfo; }
  NestedTypeInfo* nestedTypeInfo() { return &m_nestedTypeInfo; }
  const Callbacks& callbacks() const { return m_callbacks; }
  // The size of a fixed array, the value of the count member, or the number behind an owned pointer (0 or 1).
  std::uint32_t arraySize(Context context) const;
  void clearCount(Context context) const;  // sets the count member to 0

  std::uint64_t templatizedSize(Context context) const;
  void* templatizedConstruct(void* p, Context context) const;
  void templatizedDestruct(void* p, Context context) const;
  std::uint64_t templatizedElements(const void* p, Context context) const;
  void templatizedInstances(const void* p, Context context, Visitor* visitor) const;
  void templatizedPair(const void* p, std::pair<void*, void*>& halves, Context context) const;
  void templatizedPopulate(void* p, std::uint64_t count, Context context) const;
  void templatizedPostLoad(void* p, Context context) const;
  void templatizedPostProcess(void* p, Context context) const;
  // The functions call this to show one element to the visitor.
  void visitElement(void* p, std::uint32_t index, Visitor* visitor) const;

private:
  Callbacks m_callbacks;
  NestedTypeInfo m_nestedTypeInfo;
  std::uint32_t m_fixedArraySize = 0;
  std::string m_countId;
  bool m_bPrivatePointer = false;
};
}
