#pragma once
// The member type of key-value pairs. The types of key and value read and write the data.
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
  void doDestruct(void*) override {}  // a pair is destroyed with its container
  void doStartGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doEndGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doStartSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;
  void doEndSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

private:
  PairMetaType();
};
}
