// Walks over small trees of nodes; each walk is one line of text.
#include "DataModel/Visitor/Visitor.h"
#include "Tests/Alerts.h"

#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>

namespace Qv {
namespace {
// A node of any kind. The letters after its name say how its visits are answered: s skips the children, r asks for a
// revisit, e adds an error, x throws.
struct Visited : IVisitable {
  std::string name, behaviour;
  EType kind;
  std::vector<Visited*> children;
  Visited(std::string n, EType k, std::vector<Visited*> c = {}, std::string b = {})
      : name(std::move(n)), behaviour(std::move(b)), kind(k), children(std::move(c)) {}
  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext&) override {
    for (Visited* child : children) visitor->visit(child);
  }
  void* identity() override { return this; }
  EType type() const override { return kind; }
  // Just entities keep track of repeated visits: a member that is revisited is written without a
  // plus.
  bool needVisitedCheck() const override { return kind == eEntity; }
};

struct VisitRecorder : Visitor {
  std::string text;
  explicit VisitRecorder(std::vector<IVisitable*> nodes) : Visitor(nodes) {}
  VisitRecorder(VisitRecorder& other, tbb::split split) : Visitor(other, split) {}
  ~VisitRecorder() override = default;
  using Visitor::context;

  // Writes the name, a plus if the node was visited before, and the indexes from the top down, or
  // a slash and the name on the way back.
  VisitorResult record(Visited* node, bool back) {
    const VisitorContext& context = visitorContext();
    if (back) return text += "/" + node->name + " ", VisitorResult();
    text += node->name + (context.hasVisited(node) ? "+" : "");
    for (const int index : context.currentIndexes()) text += std::to_string(index);
    text += " ";
    VisitorResult result;
    for (char& c : node->behaviour) {
      if (c == 's') result.set(VisitorResult::eSkipChildren);
      if (c == 'r') result.set(VisitorResult::eRevisit);
      // Overwriting the letter changes the node itself, so a test that walks it twice has to set
      // the behaviour again.
      if (c == 'r') c = ' ';  // asks for only one revisit
      if (c == 'e') addStatus(StatusCode::makeError(L"bad " + std::wstring(node->name.begin(), node->name.end())));
      if (c == 'x') throw std::runtime_error("thrown");
    }
    return result;
  }

private:
  VisitorResult onVisit(NestedMember*, bool) override { return {}; }
  VisitorResult onVisit(Member*, bool) override { return {}; }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
};

// Stands after VisitRecorder because the cast needs the complete class. The cast is unchecked, so
// these nodes must not meet another kind of visitor.
VisitorResult Visited::accept(Visitor* visitor, bool back) {
  return static_cast<VisitRecorder*>(visitor)->record(this, back);
}

TEST(VisitorTest, WalksInOrderAndNumbersTheNodes) {
  Visited shared("E", IVisitable::eEntity);
  Visited m("m", IVisitable::eMember, {&shared}), n("n", IVisitable::eMember, {&shared});
  Visited derived("S", IVisitable::eMemberSet, {&m}), base("B", IVisitable::eMemberSet, {&n});
  Visited a("A", IVisitable::eEntity, {&derived, &base}), z("Z", IVisitable::eEntity);

  // In the plain walk n is 01: 0 for A, 1 for the second member. Member sets add no index, and the
  // count of members runs on from S to B. A revisited node comes back after the roots with the
  // next top index, 2, and its child is then 20. After an error the walk still enters the siblings
  // B and Z but nothing below them, while an exception ends it at once.
  const struct {
    std::string of, m, a, expected;
    bool error;
  } cases[] = {
      {"plain", "", "", "A0 S0 m00 E000 /E /m /S B0 n01 E+010 /E /n /B /A Z1 /Z ", false},
      {"skipped", "s", "", "A0 S0 m00 /S B0 n01 E010 /E /n /B /A Z1 /Z ", false},
      {"revisited", "r", "", "A0 S0 m00 E000 /E /m /S B0 n01 E+010 /E /n /B /A Z1 /Z m2 E+20 /E /m ", false},
      {"failed", "e", "", "A0 S0 m00 B0 Z1 ", true},
      {"thrown", "x", "", "A0 S0 m00 ", true},
  };
  VisitRecorder recorder({&a, &z});
  for (const auto& c : cases) {
    m.behaviour = c.m;
    VisitRecorder fresh({&a, &z});
    fresh.visit();
    EXPECT_EQ(fresh.text, c.expected) << c.of;
    EXPECT_EQ(fresh.visitorStatus().isError(), c.error) << c.of;
    if (c.error) continue;
    recorder.text.clear();  // a second walk of the same visitor starts clean
    m.behaviour = c.m;
    recorder.visit();
    EXPECT_EQ(recorder.text, c.expected) << c.of;
  }
}

TEST(VisitorTest, EndlessChainsAreAnError) {
  Visited node("S", IVisitable::eMemberSet);
  // The node is its own child and its kind isn't checked for repeats, so the visitor must end the
  // descent by itself.
  node.children = {&node};
  VisitRecorder recorder({&node});
  recorder.visit();
  EXPECT_TRUE(recorder.visitorStatus().isError());
}

TEST(VisitorTest, ParallelBodiesKeepTheirPlaceAndJoin) {
  Visited a("A", IVisitable::eEntity), b("B", IVisitable::eEntity, {}, "x"), c("C", IVisitable::eEntity);
  VisitRecorder whole({&a, &a, &a, &b, &c});
  // Set before the split, since the body takes the option over when it is made.
  whole.followPassiveRefs(true);
  VisitRecorder body(whole, tbb::split());
  whole(tbb::blocked_range<std::size_t>(0, 2));
  body(tbb::blocked_range<std::size_t>(2, 5));  // the exception ends this range only
  EXPECT_EQ(whole.text, "A0 /A A+1 /A ");
  // The index counts from the start of the list, not of the range, so A is 2. It has no plus
  // because a body knows just its own visits. B throws, and C isn't reached.
  EXPECT_EQ(body.text, "A2 /A B3 ");
  EXPECT_TRUE(body.visitorContext().followPassiveRefs());
  EXPECT_TRUE(whole.visitorStatus().isOk());
  whole.join(body);
  EXPECT_TRUE(whole.visitorStatus().isError());
}

TEST(VisitorTest, BrokenInvariantsAreReportedAndSurvived) {
  Alerts alerts;
  Visited a("A", IVisitable::eMember), b("B", IVisitable::eMember);
  int first = 0, second = 0;
  const VisitorContext context;
  context.popRealAddress(&a);
  context.endVisitSetOrMapMetaType();
  EXPECT_FALSE(context.visitingSetOrMapMetaType());
  EXPECT_EQ(context.realAddress(&a), nullptr);
  // Popping from an empty stack, ending what wasn't begun and asking for an unknown address alert
  // once each, and the context stays usable.
  EXPECT_EQ(alerts.take().size(), 3u);
  context.pushRealAddress(&a, &first);
  context.pushRealAddress(&a, &second);
  EXPECT_EQ(context.realAddress(&a), &second);
  // The pop names the wrong node. It alerts, but still takes off the top entry, so the first
  // address of a shows again.
  context.popRealAddress(&b);
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(context.realAddress(&a), &first);
}
}
}
