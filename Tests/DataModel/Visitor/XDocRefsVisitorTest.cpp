/*
 * Builds two documents whose entities refer to each other and checks which references
 * XDocRefsVisitor finds between them. The fixture links a chief, a deputy and a worker. find()
 * runs the visitor for one context and packs the result into a short string, so a test line can
 * state the names and the counts together. Other tests build their own entities: a long ownership
 * chain, a reference into a closed document, and a document that can't close because another one
 * still holds an entity of it. Results may be read only after calculate() has run.
 */
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/XDocRefsVisitor.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"

namespace Qv::XDocRefsTests {
using EntityTests::Node;

// The fixture's entities live in the design segment of a document's first asset.
Segment* designSegment(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }

StrongRef<Manager> makeManager(Segment* segment, const std::wstring& name, const StrongRef<Manager>& above) {
  return Manager::make(segment, name, "", true, 40, {}, 1, L"", above);
}

// The chief owns a deputy in its own document. The deputy manages a worker in another document, who observes the deputy
// and refers back to it.
class XDocRefs : public DocumentsTest {
protected:
  // Only the chief becomes a root. The deputy is reached through the chief that manages it, and
  // the worker through the deputy.
  XDocRefs() { designSegment(m_pHome)->addRoot(m_chief, "chief"); }
  // The chief's root keeps the deputy alive after the members are gone, so the deputy's strong
  // reference into the other document must be ended here.
  ~XDocRefs() override { m_deputy->removeManages(m_worker); }

  // The names of the entities that were found, and the numbers of strong references, passive references and observers.
  static std::wstring find(RefsVisitorContext&& context) {
    // The references are collected before the visitor gets the context.
    context.collectRefs(true);
    XDocRefsVisitor visitor(context, /*observers*/ true, /*perTarget*/ false);
    visitor.calculate();
    std::wstring report;
    // The set sorts the names and drops repeats, so the text doesn't depend on the order in which
    // the visitor finds entities.
    std::set<std::wstring> names;
    for (const StrongRef<Person> person : visitor.entitiesReferencingGivenContext(report)) names.insert(person->name());
    std::wstring text;
    for (const std::wstring& name : names) text += name + L" ";
    // "deputy 101" means that the deputy was found, with one strong reference, no passive one and
    // one observer pair.
    return text + formatText(L"%1%%2%%3%", visitor.strongRefs().size(), visitor.passiveRefs().size(),
                             visitor.subObsPairs().size());
  }

  // The order of these members matters: the documents must exist before their segments are used,
  // and a manager before those who are made below it.
  Document* const m_pHome = createDocument();
  Document* const m_pAway = createDocument();
  const StrongRef<Manager> m_chief = makeManager(designSegment(m_pHome), L"chief", nullptr);
  const StrongRef<Manager> m_deputy = makeManager(designSegment(m_pHome), L"deputy", m_chief);
  const StrongRef<Worker> m_worker =
      Worker::make(designSegment(m_pAway), L"worker", "", true, 30, {}, 1, L"", m_deputy);
};

TEST_F(XDocRefs, EachContextFindsItsReferences) {
  using Outgoing = XDocOutgoingRefsVisitorContext;
  const std::set<StrongRef<Entity>> worker{m_worker}, chief{m_chief}, deputy{m_deputy};
  EXPECT_EQ(find(RefsVisitorContext(designSegment(m_pAway))), L"deputy 101");
  // This context doesn't report the worker's passive reference to the deputy. The next case, which
  // names the deputy itself, does.
  EXPECT_EQ(find(RefsVisitorContext(designSegment(m_pHome))), L"000");
  EXPECT_EQ(find(XSegRefsVisitorContext(designSegment(m_pHome), deputy)), L"worker 010");
  EXPECT_EQ(find(XSegRefsVisitorContext(designSegment(m_pHome), chief)), L"000");
  EXPECT_EQ(find(XDocIncomingRefsVisitorContext(m_pAway)), L"deputy 101");
  EXPECT_EQ(find(XDocIncomingRefsVisitorContext(m_pHome)), L"worker 010");
  EXPECT_EQ(find(Outgoing(m_pHome, {})), L"deputy 101");
  // The third argument leaves out targets in the away document, which removes the one match of the
  // case above.
  EXPECT_EQ(find(Outgoing(m_pHome, {}, {m_pAway})), L"000");
  // With the home document as the target, the chief's strong reference to its deputy counts,
  // although it stays inside one document.
  EXPECT_EQ(find(Outgoing(m_pHome, {m_pHome})), L"chief 100");
  // Only the chief is given, yet the deputy is found, because the search follows what the chief
  // owns.
  EXPECT_EQ(find(Outgoing(chief, {m_pAway})), L"deputy 101");
  EXPECT_EQ(find(Outgoing(worker, {})), L"worker 010");
}

TEST_F(XDocRefs, ReportNamesBothEndsAndLongChainsAreFollowed) {
  StrongRef<Node> top = Node::make(designSegment(m_pHome));
  const StrongRef<Node> last = top, target = Node::make(designSegment(m_pAway));
  last->child(target);
  for (int i = 0; i < 50000; ++i) {
    const StrongRef<Node> next = Node::make(designSegment(m_pHome));
    // The exchange makes the old top the child of the new node and the new node the top. The chain
    // grows upwards, and "last" stays 50000 links below the top.
    next->child(std::exchange(top, next));
  }
  // The context names the top alone, so "last" can be found only by walking the whole chain.
  const XDocOutgoingRefsVisitorContext context(std::set<StrongRef<Entity>>{top}, {});
  XDocRefsVisitor visitor(context, /*observers*/ false, /*perTarget*/ true);
  visitor.calculate();
  std::wstring report;
  EXPECT_EQ(visitor.entitiesReferencingGivenContextWithNoLinks(report), XDocRefsVisitor::Entities{last});
  EXPECT_EQ(visitor.entitiesReferencingPerTarget().at(target), XDocRefsVisitor::Entities{last});
  EXPECT_EQ(report, formatText(L"[Reffing Entity: type NodeMetaType, id: %1%, Asset: Design, Document: %2%, path: , "
                               L"Member name: child, Refd Entity: type NodeMetaType, id: %3%, Asset: Design, Document: "
                               L"%4%, path: ]\r\n",
                               last->id(), m_pHome->displayName(), target->id(), m_pAway->displayName()));
}

TEST_F(XDocRefs, PassiveReferenceIntoAClosedDocumentIsCorrupt) {
  Document* const closed = createDocument();
  // The new manager is held by nothing but a passive reference once this statement ends, so its
  // document can close.
  m_chief->managedBy(makeManager(designSegment(closed), L"gone", nullptr));
  ASSERT_TRUE(closed->close());
  // Leaving out the away document hides the deputy's reference to the worker. What remains is the
  // chief's passive reference, whose target is gone.
  EXPECT_EQ(find(XDocOutgoingRefsVisitorContext(m_pHome, {}, {m_pAway})), L"chief 010");
}

TEST_F(XDocRefs, LeakReportNamesWhoHoldsTheEntity) {
  Document* const leaking = createDocument();
  StrongRef<Employee> held = makeManager(designSegment(leaking), L"held", m_chief);
  // The exchange gives up the test's own strong reference, so the chief in the home document is
  // what keeps the entity alive and makes close() fail.
  const Employee* const leaked = std::exchange(held, nullptr).target();
  std::wstring log;
  Alerts alerts;
  AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) { log += entry.text; });
  EXPECT_FALSE(leaking->close());
  // The receiver refers to the local log, so it is removed before that goes out of scope.
  AppLogMgr::receiver({});
  EXPECT_NE(log.find(L"referencing the leaking entities: [Reffing Entity: type ManagerMetaType, id: " +
                     std::to_wstring(m_chief->id())),
            log.npos);
  // Once the chief lets go, nothing holds the entity and the same document can close.
  m_chief->removeManages(leaked);
  EXPECT_TRUE(leaking->close());
}
}
