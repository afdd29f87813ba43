// Walks over the members of small objects: a name, an integer, a double and a list of numbers each.
#include "Bench/Bench.h"
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Streams/ZipPackage.h"

using namespace Qv;

namespace {
struct Small {
  std::wstring name;
  int number = 0;
  double width = 0;
  std::vector<int> numbers;
  static ConcreteValueMetaType<Small>* s_metaType() {
    static ConcreteValueMetaType<Small> type("Bench.Small", 0, "Small");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* pSet) {
    pSet->addNewMember("name", &name);
    pSet->addNewMember("number", &number);
    pSet->addNewMember("width", &width);
    pSet->addNewMember("numbers", &numbers);
  }
};

class StreamVisitor : public Visitor {
public:
  StreamVisitor(std::vector<NestedMember>& nodes, const IBinaryReadStream* pRead, IBinaryWriteStream* pWrite)
      : m_pRead(pRead), m_pWrite(pWrite) {
    for (NestedMember& node : nodes) visitable(&node);
    readsDirectlyFrom(pRead);
    writesDirectlyTo(pWrite);
  }
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(NestedMember* p, bool back) override {
    if (m_pRead) back ? p->meta()->postLoad(p->data(), context()) : p->meta()->load(p->data(), m_pRead, context());
    if (m_pWrite) back ? p->meta()->postSave(p->data(), context()) : p->meta()->save(p->data(), m_pWrite, context());
    return {};
  }
  VisitorResult onVisit(Member*, bool) override { return {}; }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
  const IBinaryReadStream* m_pRead;
  IBinaryWriteStream* m_pWrite;
};

std::vector<NestedMember> nodes(std::vector<Small>& values) {
  std::vector<NestedMember> nodes;
  for (Small& value : values) nodes.emplace_back(&value, Small::s_metaType(), false, 0);
  return nodes;
}

}

QV_BENCH(members, 200000) {
  std::vector<Small> values(n), copies(n);
  for (unsigned int i = 0; i < n; ++i) {
    values[i] = {L"Member " + std::to_wstring(i), static_cast<int>(i), i / 7.0, {1, 2, 3}};
  }
  Status status;
  const auto package = ZipPackage::create({}, status);
  ZipPart* const pPart = package->getRoot()->createPart(L"Members", 0, 0x20000);
  auto sources = nodes(values), targets = nodes(copies);
  StreamVisitor save(sources, nullptr, pPart), load(targets, pPart, nullptr);
  Bench::report("write", Bench::best(3, [&] { pPart->seek(0), save.visit(); }));
  Bench::report("read", Bench::best(3, [&] { pPart->seek(0), load.visit(); }));
}
