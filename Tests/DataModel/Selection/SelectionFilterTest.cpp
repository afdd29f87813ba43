/*
 * Checks how filters turn a picked selection into a result, how they are found and listed, and how
 * categories are matched. A KindFilter climbs from the candidate through its ancestors, and each
 * step goes through the context, which remembers popped parents and the filters already run. Event
 * sites may veto or replace what the filter found.
 */
#include "DataModel/Selection/EnumerableSelectionFilter.h"
#include "DataModel/Selection/SelectionFilter.h"
#include "DataModel/Selection/SelectionFilterEvent.h"
#include "DataModel/Selection/SelectionFilterFinder.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

namespace Qv::Shapes {
namespace {
class SelectionFilterTest : public ShapesTest {
protected:
  Shape* const group = add(nullptr, L"group");
  Shape* const edge = add(group, L"edge", Shape::eSegment, {0, 0, 0, 1, 0, 0});
  KindFilter groups{Shape::eGroup, L"Groups"}, edges{Shape::eSegment, L"edges"};
  // Although const, it gathers state during a test, so earlier filter calls show in its list and
  // its cache.
  const SelectionFilterContext context{SelectionFilterContext::eCheckIfFiltersAreEnabled, false};
};

TEST_F(SelectionFilterTest, TheResultTakesOverTheLatestHit) {
  const auto candidate = select(edge);
  candidate->hitInfo({1, 2, 3}, {}, LogicalSelection::eLatest);
  const StrongRef<LogicalSelection> result = groups.filter(candidate, &context);
  ASSERT_EQ(result, select(group));
  EXPECT_EQ(result->localHitPoint(LogicalSelection::eLatest), (TqGePoint3d{1, 2, 3}));
  EXPECT_FALSE(edges.filter(result, &context));
  // The candidate is an edge itself, so onFilter would return it without touching the context; a
  // null context is refused before that.
  EXPECT_FALSE(edges.filter(candidate, nullptr));

  edges.category.enable(false, /*alsoAtCommandStart*/ false);
  EXPECT_FALSE(edges.filter(candidate, &context));
  const SelectionFilterContext heedless(0, false);
  EXPECT_EQ(edges.filter(candidate, &heedless), candidate);
  // edges ran twice with this context but is listed once, and the order is that of the first runs.
  EXPECT_EQ(context.alreadyProcessedFilters(), (std::vector<const SelectionFilter*>{&groups, &edges}));
}

TEST_F(SelectionFilterTest, ASiteVetoesOrReplacesTheResultsOfItsFilter) {
  struct Site : SelectionFilterEventSite {
    void selectionFilterEvent(SelectionFilterEvent* event) override {
      auto& query = dynamic_cast<SecondaryFilteringQueryEvent&>(*event);
      query.permitted(!vetoes);
      query.selection(query.originalSelection());
    }
    bool vetoes = false;
  } site;
  SelectionFilterEventSource::get()->subscribe(&site, &groups);
  EXPECT_EQ(groups.filter(select(edge), &context), select(edge));
  site.vetoes = true;
  EXPECT_FALSE(groups.filter(select(edge), &context));
  EXPECT_TRUE(edges.filter(select(edge), &context));
  SelectionFilterEventSource::get()->unsubscribe(&site, &groups);
  EXPECT_EQ(groups.filter(select(edge), &context), select(group));
}

TEST_F(SelectionFilterTest, APassMakesEachAncestorOnce) {
  StrongRef<Selection> first = select(textOf(edge) + "+1+0");
  const StrongRef<Selection> second = select(textOf(edge) + "+2+0");
  const int before = Shape::selectionsMade;
  for (const auto& face : {first, second, first}) EXPECT_EQ(shapeOf(groups.filter(face, &context)), group);
  // The first climb makes selections of edge and group. second has the same parents and first
  // comes again, so both later climbs take them from the cache: 2 are made instead of up to 6.
  EXPECT_EQ(Shape::selectionsMade - before, 2);
  const SelectionFilterContext copy = context;
  // The copy starts without the cached parents, so this pop makes edge's selection anew and the
  // count rises to 3.
  copy.popWithCaching(second);
  EXPECT_EQ(Shape::selectionsMade - before, 3);

  // The same happens when new objects get the addresses of dead ones.
  LogicalSelection::retireAll(edge);
  EXPECT_EQ(shapeOf(context.popWithCaching(select(textOf(edge) + "+1+0"))), edge);

  SelectionPopCache cache;
  first = select(textOf(edge) + "+3+0");
  const int references = cache.pop(first)->use_count();
  cache.evictIfUnique(first);
  EXPECT_FALSE(first);
  EXPECT_EQ(select(edge)->use_count(), references - 1);
}

TEST_F(SelectionFilterTest, CompositesListTheirFiltersAndCategories) {
  struct Composite : EnumerableSelectionFilter, SelectionFilterFinder {
    explicit Composite(std::vector<SelectionFilter*> own) : children(std::move(own)) {}
    StrongRef<Selection> onFilter(const StrongRef<Selection>&, const SelectionFilterContext*) const override {
      return {};
    }
    void onGetChildSelectionFilters(std::vector<SelectionFilter*>& all) override { all = children; }
    SelectionFilter* onFindFilter(const UniqueString* name) override { return name == interfaceId() ? this : nullptr; }
    void onAddNames(std::vector<UniqueString*>& names) override { names.push_back(UniqueString::find("name", true)); }
    std::vector<SelectionFilter*> children;
  };
  // The optional lets inner die before outer. The null child has to be skipped when the children
  // are listed.
  std::optional<Composite> inner(std::in_place, std::vector<SelectionFilter*>{&edges, nullptr, &groups});
  Composite outer({&*inner, &edges});
  std::vector<SwitchableSelectionFilter*> switchable;
  outer.getSwitchableSelectionFilters(switchable);
  EXPECT_EQ(switchable, (std::vector<SwitchableSelectionFilter*>{&edges, &groups, &edges}));
  std::vector<SelectionCategory*> categories;
  EnumerableSelectionFilter::getSortedSelectionCategories({&outer}, categories);
  // edges is reached twice but its category is listed once. Groups comes first, although ignoring
  // case would put it last.
  EXPECT_EQ(categories, (std::vector<SelectionCategory*>{&groups.category, &edges.category}));
  EXPECT_FALSE(outer.getPrioritySelectionFilter());

  std::vector<UniqueString*> names;
  SelectionFilterFinder::addNames(names);
  EXPECT_EQ(names.size(), 2u);
  // Both composites answer to this name; the one constructed first wins until it is destroyed.
  EXPECT_EQ(SelectionFilterFinder::findFilter(Composite::interfaceId()), &*inner);
  inner.reset();
  EXPECT_EQ(SelectionFilterFinder::findFilter(Composite::interfaceId()), &outer);
  EXPECT_FALSE(SelectionFilterFinder::findFilter(names[0]));
}

TEST(SelectionCategory, CategoriesAreFoundByTheStartOfTheirNames) {
  SelectionCategory face(L"Face"), faces(L"Faces");
  // Both names begin with "face", and matching one of them in full does not settle it, so nothing
  // is returned.
  EXPECT_FALSE(SelectionCategory::bestMatch(L"face"));
  EXPECT_EQ(SelectionCategory::bestMatch(L"FACES"), &faces);
  SelectionCategory* const construction = SelectionCategory::workGeometryCategory();
  EXPECT_EQ(SelectionCategory::bestMatch(L"construction g"), construction);
  face.enable(false, /*alsoAtCommandStart*/ false);
  faces.enable(false, /*alsoAtCommandStart*/ true);
  face.setEnableAtCommandStart(true);
  faces.setEnableAtCommandStart(true);
  // Both were switched off and then got the same call. Only Face comes back on, so
  // alsoAtCommandStart decides whether the switch-off outlasts setEnableAtCommandStart(true).
  EXPECT_NE(SelectionCategory::allStrings().find(L"Face enabled\r\nFaces disabled\r\n"), std::wstring::npos);
}
}
}
