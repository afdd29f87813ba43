#pragma once
// The member type of key-value pairs. It shows key and value to the visitor; their own types read and write them.
#include "DataModel/MemberSet/MemberMetaType.h"

namespace Qv {
class PairMetaType : public MemberMetaType {
public:
  static PairMetaType* get();

protected:
  std::uint64_t doSizeInBytes(const VisitorContext& context) override;
  void* doConstruct() override { return nullptr; }
  void* doConstruct(void* p, const VisitorContext& context) override;
  void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) override;
  void doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) override;
  std::wstring doToString(const void*, const VisitorContext&) override { return L"type: Pair"; }
  void doDestruct(void*) override {}  // a pair goes with its container
  void doStartGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doEndGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doStartSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;
  void doEndSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

private:
  PairMetaType();
};
}
