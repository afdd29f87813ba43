// Shapes in groups of 16 below one root: selected, renamed and deleted. The first three steps are those of the bench
// "edit", as the yardstick for the others.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/RenameRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "Platform/Base/Status.h"
#include "Tests/DataModel/Selection/Picking.h"

#include <malloc.h>
#include <map>

namespace Qv::Bench {
namespace {
using Shapes::Shape;

// One object serves one run in a document of its own. prepare() appends to m_paths, so a second
// call would leave paths of both rounds in it; the bench therefore makes a new object for each
// call of a public method.
class SelectionRun {
public:
  explicit SelectionRun(unsigned int count) : m_count(count) {
    if (!m_pAsset->isTransacting()) m_pAsset->startTransacting();
  }

  // The steps build on each other. select() needs the paths from prepare(), "deleteOthers" has to
  // run while the shapes are still selected, and timeFaces() needs the empty selection that
  // "delete" leaves behind.
  std::map<std::string, double> run() {
    prepare();
    // The allocator's bytes in use, before and after. The difference is turned into a double
    // before the division, so a fraction of a byte per shape is kept.
    const std::size_t bytesBefore = mallinfo2().uordblks;
    time("select", [&] { select(m_paths); });
    m_figures["selectionSize"] = double(mallinfo2().uordblks - bytesBefore) / m_count;
    timeIntersect();
    timeRenames();
    timeEdit("deleteOthers", [&] { removeOthers(); });
    // Removing a shape must also take its selection out of m_picked, or this loop wouldn't end.
    // The front is read anew each time because the removal changes the list.
    timeEdit("delete", [&] {
      while (!m_picked.empty()) Shapes::shapeOf(m_picked.selections().front())->remove();
    });
    timeFaces();
    return m_figures;
  }

  // The step "deleteOthers" after the same history, but with nothing selected.
  double deleteOthersWithoutSelection() {
    prepare();
    timeRenames();
    // Calls seconds() and not time(), since the figure is returned and doesn't go into m_figures.
    return seconds([&] { edit([&] { removeOthers(); }); });
  }

private:
  // Yardstick first, shapes last: timeYardstickModify() casts whatever the segment holds to
  // SampleEntity, so no shape may exist yet. The second, untimed batch of entities is what
  // "deleteOthers" removes later.
  void prepare() {
    timeEdit("yardstickCreate", [&] { SampleEntity::makeMany(m_pSegment, m_count, 16); });
    timeYardstickModify();
    timeEdit("yardstickDelete", [&] { removeOthers(); });
    edit([&] { SampleEntity::makeMany(m_pSegment, m_count, 16); });
    edit([&] { addShapes(); });
  }
  template <class Work>
  void time(const std::string& step, Work work) {
    m_figures[step] = seconds(work);
  }
  void execute(TransactedRequestProcessor& processor, const RequestPtr& request) {
    if (!processor.execute(request.get())) throw Exception(request->status().toString());
  }
  // The work becomes one request in a processor of its own. The request holds `work` by reference,
  // so it has to be executed before edit() returns. A failure surfaces as the exception from
  // execute().
  void edit(const std::function<void()>& work) {
    TransactedRequestProcessor processor(m_pAsset, "Edit");
    execute(processor, GenericRequest::make(m_pAsset, [&](Status&) { work(); }));
  }
  void timeEdit(const std::string& step, const std::function<void()>& work) {
    time(step, [&] { edit(work); });
  }

  // The entities are collected before the clock starts, so only the changes are timed.
  void timeYardstickModify() {
    std::vector<StrongRef<Entity>> parts;
    m_pSegment->entities(parts);
    timeEdit("yardstickModify", [&] {
      for (const StrongRef<Entity>& part : parts) static_cast<SampleEntity*>(part.target())->number(2);
    });
  }
  // The names are gathered first, because removeRoot() changes the set of roots. Roots whose
  // identifier begins with "shape" stay.
  void removeOthers() {
    std::vector<std::string> names;
    m_pSegment->rootEntityIds(names);
    for (const std::string& name : names)
      if (!name.starts_with("shape")) m_pSegment->removeRoot(name);
  }
  // The group changes at i = 0, 16, 32 and so on, so `group` is set before its first use. 100000
  // points make 6250 groups. Only the points enter m_paths; the groups and the root are neither
  // selected nor renamed.
  void addShapes() {
    Shape* const root = Shape::add(m_pSegment, nullptr, L"Root", Shape::eGroup, {0, 0, 0, 0});
    Shape* group = nullptr;
    for (unsigned int i = 0; i < m_count; ++i) {
      if (i % 16 == 0) group = Shape::add(m_pSegment, root, L"Group", Shape::eGroup, {0, 0, 0, 0});
      m_paths.push_back(Shape::add(m_pSegment, group, L"Point", Shape::ePoint, {1, 2, 3})->path());
    }
  }
  void select(const std::vector<ObjectPath>& paths) {
    const SelectionFilterContext context(SelectionFilterContext::eCheckIfFiltersAreEnabled, false);
    for (const ObjectPath& path : paths) {
      // One context serves the whole loop, so what it has noted about a path is cleared before the
      // next one.
      m_picked.add(m_points.filter(LogicalSelection::make(path), &context), /*skipMembershipTest*/ false);
      context.clearSelectionProcessedFilter();
    }
  }
  void timeIntersect() {
    SelectionSet::Selections halves[2];
    bool isOdd = false;
    // The flag flips before it is used as the index: of five members, the first, third and fifth
    // go to halves[1], the second and fourth to halves[0]. Intersecting with halves[0] drops the
    // others and toggling halves[1] brings them back, so "delete" finds the full selection again.
    for (const StrongRef<Selection>& member : m_picked.selections()) halves[isOdd = !isOdd].push_back(member);
    time("intersect", [&] {
      m_picked.intersection(halves[0]);
      m_picked.toggle(halves[1]);
    });
  }
  // The same shapes twice: "rename" puts all the names into one request, "requests" executes one
  // request per shape within a single processor. RenameRequest gets a name for each path, so both
  // lists have m_count items.
  void timeRenames() {
    const std::vector<std::wstring> names(m_count, L"Renamed");
    time("rename", [&] {
      TransactedRequestProcessor processor(m_pAsset, "Rename");
      execute(processor, RequestPtr(RenameRequest::make(m_pAsset, m_paths, names)));
    });
    time("requests", [&] {
      TransactedRequestProcessor processor(m_pAsset, "Rename each");
      for (const ObjectPath& path : m_paths)
        execute(processor,
                GenericRequest::make(m_pAsset, [&](Status&) { static_cast<Shape*>(path.leaf())->rename(L"Again"); }));
    });
  }
  void timeFaces() {
    Shape* body = nullptr;
    edit([&] { body = Shape::add(m_pSegment, nullptr, L"Body", Shape::ePoint, {1, 2, 3}); });
    // Every path leads to the same body, and only the leaf qualifier, 1 to m_count, tells them
    // apart. Removing that one shape therefore has to clear m_count selections.
    std::vector<ObjectPath> faces(m_count, body->path());
    for (unsigned int i = 0; i < m_count; ++i) faces[i].leafQualifier(i + 1);
    time("faces", [&] {
      select(faces);
      edit([&] { body->remove(); });
    });
    if (!m_picked.empty()) throw Exception(L"Selections have outlived their shape");
  }

  const unsigned int m_count;
  // The order of the members matters: the asset and the segment are taken from the document, so it
  // is built before them. It is also destroyed after the selections and paths declared below it.
  const SampleSegment m_document;
  Asset* const m_pAsset = m_document.asset();
  Segment* const m_pSegment = m_document.primarySegment();
  const Shapes::KindFilter m_points{Shape::ePoint, L"Points"};
  Shapes::PickedSet m_picked;
  std::vector<ObjectPath> m_paths;
  std::map<std::string, double> m_figures;
};
}
}

// Each round uses two new documents, one with a selection and one without, so no round inherits
// the history of another. After sorting, index 5 / 2 = 2 is the third of five figures, the median.
QV_BENCH(selection, 100000) {
  constexpr int runs = 5;
  std::map<std::string, std::vector<double>> figures;
  for (int run = 0; run < runs; ++run) {
    for (const auto& [step, figure] : Qv::Bench::SelectionRun(n).run()) figures[step].push_back(figure);
    figures["deleteOthersWithoutSelection"].push_back(Qv::Bench::SelectionRun(n).deleteOthersWithoutSelection());
  }
  for (auto& [step, all] : figures) {
    std::ranges::sort(all);
    Qv::Bench::report(step, all[runs / 2], step == "selectionSize" ? "bytes" : "s");
  }
}
