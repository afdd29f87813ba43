#pragma once
// The member types of strong and passive references.
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/StrongRef.h"

namespace Qv {
template <class Ref>
class RefMetaType : public MemberMetaType {
public:
  static RefMetaType* get();

protected:
  std::uint64_t doSizeInBytes(const VisitorContext&) override { return sizeof(Ref); }
  void* doConstruct() override;
  void* doConstruct(void* p, const VisitorContext& context) override;
  void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) override;
  // Visits the target when the walk follows references.
  void doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) override;
  std::wstring doToString(const void* p, const VisitorContext& context) override;
  void doDestruct(void* p) override;
  bool doIncludeJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

private:
  RefMetaType();
};
using StrongRefMetaType = RefMetaType<StrongRefBase>;
using PassiveRefMetaType = RefMetaType<PassiveRefBase>;

// The number of references that were read from binary streams since the start or the last reset, and their bytes.
struct RefMetrics {
  uint64 strongRefs = 0, strongBytes = 0, passiveRefs = 0, passiveBytes = 0;
  static void add(const RefMetrics& read);
  static void reset();
  static std::wstring text();
};
}
