#pragma once
// A kind of persisted value: how values are created, loaded, saved, visited, printed, and converted to and from JSON.
#include "Platform/Objects/MetaType.h"

#include <cstdint>
#include <string>
#include <tuple>

namespace Qv {
class IReadStreamBase;
class IWriteStreamBase;
class JSONGetStream;
class JSONSetStream;
class Member;
class NestedMember;
class TemplatizedFunctions;
class Visitor;
class VisitorContext;

// There is one object of each member type in the process. It has no state, and any thread may use it. The parameter p
// is always the address of a value of this type.
class MemberMetaType : public MetaType {
public:
  enum EType : std::uint32_t { eIntrinsic, eCollection, ePair, eValueType, eStrongRef, ePassiveRef };

  // Finds the member type with this identifier. Null when none is registered. The identifier must not be that of
  // another kind of meta type.
  static MemberMetaType* find(const UniqueString* identifier);
  // The node that is being visited: (true, member, null) or (false, null, nested member).
  static std::tuple<bool, Member*, NestedMember*> currentTarget(const VisitorContext& context);
  // The callbacks of the collection or pair that is being visited.
  static TemplatizedFunctions* currentTemplatizedFunctions(const VisitorContext& context);

  EType type() const { return m_type; }
  bool isIntrinsic() const { return m_type == eIntrinsic; }
  bool isCollection() const { return m_type == eCollection; }
  bool isPair() const { return m_type == ePair; }
  bool isValueType() const { return m_type == eValueType; }
  bool isStrongRef() const { return m_type == eStrongRef; }
  bool isPassiveRef() const { return m_type == ePassiveRef; }

  std::uint64_t sizeInBytes(const VisitorContext& context) { return doSizeInBytes(context); }
  void* construct() { return doConstruct(); }  // makes a value on the heap, which destruct() deletes
  // Makes a value in the storage at p.
  void* construct(void* p, const VisitorContext& context) { return doConstruct(p, context); }
  void load(void* p, const IReadStreamBase* stream, const VisitorContext& context) { doLoad(p, stream, context); }
  void save(const void* p, IWriteStreamBase* stream, const VisitorContext& context) { doSave(p, stream, context); }
  void visitChildren(void* p, Visitor* visitor, const VisitorContext& context) { doVisitChildren(p, visitor, context); }
  std::wstring toString(const void* p, const VisitorContext& context) { return doToString(p, context); }
  void postLoad(void* p, const VisitorContext& context) { doPostLoad(p, context); }
  void postProcess(void* p, const VisitorContext& context) { doPostProcess(p, context); }
  void postSave(const void* p, const VisitorContext& context) { doPostSave(p, context); }
  void postMigrate(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
    doPostMigrate(p, stream, context);
  }
  void destruct(void* p) { doDestruct(p); }
  bool implementJSON(void* p, const VisitorContext& context) { return doImplementJSON(p, context); }
  bool includeJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
    return doIncludeJSON(p, stream, context);
  }
  void startGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
    doStartGetJSON(p, stream, context);
  }
  void getJSON(void* p, JSONGetStream* stream, const VisitorContext& context) { doGetJSON(p, stream, context); }
  void endGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) { doEndGetJSON(p, stream, context); }
  void startSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
    doStartSetJSON(p, stream, context);
  }
  void setJSON(void* p, JSONSetStream* stream, const VisitorContext& context) { doSetJSON(p, stream, context); }
  void endSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) { doEndSetJSON(p, stream, context); }

protected:
  MemberMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                 const UniqueString* baseIdentifier, EType type, const std::string& addInIdentifier = {})
      : MetaType(identifier, name, version, baseIdentifier, addInIdentifier), m_type(type) {}
  MemberMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version, EType type,
                 const std::string& addInIdentifier = {})
      : MetaType(identifier, name, version, nullptr, addInIdentifier), m_type(type) {}

  virtual std::uint64_t doSizeInBytes(const VisitorContext& context) = 0;
  virtual void* doConstruct() = 0;
  virtual void* doConstruct(void* p, const VisitorContext& context) = 0;
  virtual void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) = 0;
  virtual void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) = 0;
  virtual void doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) = 0;
  virtual std::wstring doToString(const void* p, const VisitorContext& context) = 0;
  virtual void doPostLoad(void*, const VisitorContext&) {}
  virtual void doPostProcess(void*, const VisitorContext&) {}
  virtual void doPostSave(const void*, const VisitorContext&) {}
  virtual void doPostMigrate(void*, const IReadStreamBase*, const VisitorContext&) {}
  virtual void doDestruct(void* p) = 0;
  virtual bool doImplementJSON(void*, const VisitorContext&) { return true; }
  virtual bool doIncludeJSON(void*, JSONGetStream*, const VisitorContext&) { return true; }
  virtual void doStartGetJSON(void*, JSONGetStream*, const VisitorContext&) {}
  virtual void doGetJSON(void*, JSONGetStream*, const VisitorContext&) {}
  virtual void doEndGetJSON(void*, JSONGetStream*, const VisitorContext&) {}
  virtual void doStartSetJSON(void*, JSONSetStream*, const VisitorContext&) {}
  virtual void doSetJSON(void*, JSONSetStream*, const VisitorContext&) {}
  virtual void doEndSetJSON(void*, JSONSetStream*, const VisitorContext&) {}

private:
  EType m_type;
};
}
