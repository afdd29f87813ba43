// The commands of the group "Segment" that show what a segment holds.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/TextCommands/TextCmdSegment.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/PropertyReport.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/Visitor/DataTraversalVisitor.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/Entity.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <unordered_set>

namespace Qv {
namespace {
// Collects the entities that can be reached from the segment's roots. The set holds plain
// pointers, which add no references, and the visitor is gone on return, so the set doesn't raise
// the counts that appendDetails() prints. The pointers are valid only while something else keeps
// the entities alive.
std::unordered_set<const Entity*> reachableIn(Segment* segment) {
  ReachableEntitiesVisitor visitor(segment);
  visitor.calculateResults(/*withLeaked*/ false);
  std::unordered_set<const Entity*> reachable;
  for (const StrongRef<Entity>& entity : visitor.reachableEntities()) reachable.insert(entity.target());
  return reachable;
}

// Adds two lists to the text: the roots by name, then all entities, with a mark on those that no
// root reaches. A root entity appears in both.
void appendDetails(Segment* segment, bool withRefCounts, std::wstring& text) {
  // With counts asked for, an entity whose use_count() is 3 at this point is shown with 2.
  // Otherwise this just ends the line.
  const auto endLine = [&](const StrongRef<Entity>& entity) {
    // The count doesn't include the reference that this listing holds.
    if (withRefCounts) text += formatText(L" refCount: %1%", entity->use_count() - 1);
    text += L"\r\n";
  };
  const std::unordered_set<const Entity*> reachable = reachableIn(segment);
  text += L",    Root Entities\r\n===============\r\n";
  std::vector<std::string> names;
  segment->rootEntityIds(names);
  for (const std::string& name : names) {
    const StrongRef<Entity> root = segment->rootEntity(name);
    text += formatText(L"   , Root Entity Id: %1%, Root Entity: %2%", name, root->toString());
    endLine(root);
  }
  text += L"    Entities\r\n===============\r\n";
  std::vector<StrongRef<Entity>> entities;
  segment->entities(entities);
  // The vector holds the one reference that endLine() subtracts. A copy made by the loop would add
  // another, and each printed count would be one too high.
  for (const StrongRef<Entity>& entity : entities) {
    text += formatText(L"   , Entity Id: %1%, %2% Details: %3%, ", entity->id(),
                       reachable.count(entity.target()) ? "" : "!!Not Reachable!!", entity->toString());
    endLine(entity);
  }
}

// Without parameters this takes the active segment, otherwise the one whose handle is the first
// parameter. It throws when there is none, so callers needn't test for null.
Segment* segmentOfHandle(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) {
    std::wstring error;
    Segment* const current = Utility::getActiveSegment(error);
    if (!current) throw Exception(error);
    return current;
  }
  Segment* const segment = CommandHandles<Segment>::find(parameters[0]);
  if (!segment) throw Exception(L"No segment found for the specified sessionWideID");
  return segment;
}

// Chooses where a traversal starts: at the roots by default, at all entities with /All, or at a
// single entity given by its id. The id is searched among all entities even without /All, so an
// entity that isn't a root is found too.
std::vector<StrongRef<Entity>> startsOfTraversal(const Segment& segment, const TextCommandParameters& parameters) {
  std::vector<StrongRef<Entity>> entities;
  if (parameters.hasFlag(L"All") || parameters.parameters() != 0)
    segment.entities(entities);
  else
    segment.rootEntities(entities);
  if (parameters.parameters() == 0) return entities;
  uint64 id = 0;
  // Text that isn't a number, such as "abc", makes this false. Then every entity is erased and the
  // command ends with the same exception as for an unknown id. Without the flag, id would be
  // compared although no valid number was read.
  const bool isId = boost::conversion::try_lexical_convert(parameters[0], id);
  std::erase_if(entities, [&](const StrongRef<Entity>& entity) { return !isId || entity->id() != id; });
  if (entities.empty()) throw Exception(L"No entity found with the given info");
  return entities;
}
}

TextCmdSegmentList::TextCmdSegmentList()
    : TextCommand(L"Segment", L"List",
                  L"[/Full] [/RefCounts] [Path] Lists all the segments in the specific or default document") {}

TextCommandResult TextCmdSegmentList::onExecute(const TextCommandParameters& parameters) {
  const Document* document = Utility::getLatestDocument();
  if (!document) return {1, L"No document exists!"};
  // A path replaces the default document, so the pointer has to be tested again afterwards.
  if (parameters.parameters() != 0) document = DocumentMgr::get()->document(parameters[0]);
  if (!document) return {1, L"No document matches that path"};
  std::wstring text = L"Segments in document " + document->displayName() + L"\r\n";
  for (unsigned int a = 0; a < document->assets(); ++a) {
    const Asset* const asset = document->asset(a);
    text += L"===============\r\nAsset Name: " + asset->name();
    for (unsigned int s = 0; s < asset->segments(); ++s) {
      Segment* const segment = asset->segment(s);
      text += L" [" + segment->toString();
      text += formatText(L", Segment ID: %1%, entities: %2%, rootEntities: %3%, \r\n", segment->id(),
                         segment->entities(), segment->rootEntities());
      // /RefCounts has an effect only together with /Full, since the counts are part of the
      // details.
      if (parameters.hasFlag(L"Full")) appendDetails(segment, parameters.hasFlag(L"RefCounts"), text);
      text += L"]";
    }
  }
  return {0, std::move(text)};
}

TextCmdSegmentGetProperties::TextCmdSegmentGetProperties()
    : TextCommand(L"Segment", L"GetProperties",
                  L"[sessionWideID] [/limited {/propertyKeys}] get the properities of the segment with the given "
                  L"session wide Id or the active one") {}

TextCommandResult TextCmdSegmentGetProperties::onExecute(const TextCommandParameters& parameters) {
  const Segment* const segment = segmentOfHandle(parameters);
  PropertyReport report(parameters);
  // A standalone segment can be without an asset, and then the id is reported as 0. In the same
  // way a segment without a type gives an empty segmentType.
  report.add("assetSessionWideID", segment->asset() ? segment->asset()->sessionWideID() : 0);
  report.add("userName", segment->userName());
  report.add("segmentType", segment->segmentType() ? segment->segmentType()->identifier() : std::string());
  report.add("isTransient", segment->isTransient());
  report.add("isStandalone", segment->isStandalone());
  report.add("sessionWideID", segment->sessionWideID());
  report.add("transacting", segment->isTransacting());
  report.add("uniqueName", segment->uniqueName());
  report.add("isBulkLoaded", segment->isBulkLoaded());
  return report.result();
}

TextCmdSegmentAnalyzeEntities::TextCmdSegmentAnalyzeEntities()
    : TextCommand(L"Segment", L"AnalyzeEntities",
                  L"Display all the entities reachable from the roots and leaked entities in the default segment") {}

TextCommandResult TextCmdSegmentAnalyzeEntities::onExecute(const TextCommandParameters&) {
  SegmentFinder::useExistingAsset(nullptr);
  const SegmentFinder finder(SegmentFinder::useExisting());
  if (!finder.primarySegment()) return {1, L"No default segment"};
  ReachableEntitiesVisitor visitor(finder.primarySegment());
  // The leaked entities must be asked for here, because the answer lists them. The details of the
  // List command do without them and mark what is missing from the reachable set.
  visitor.calculateResults(/*withLeaked*/ true);
  if (visitor.visitorStatus().isError()) return {1, visitor.visitorStatus().toString()};
  std::wstring text = L"Reachable entities: \r\n" + visitor.reachableEntitiesTraversed();
  text += L"Leaked entities: \r\n" + visitor.leakedEntitiesTraversed();
  return {0, std::move(text)};
}

TextCmdSegmentTraverseData::TextCmdSegmentTraverseData()
    : TextCommand(L"Segment", L"TraverseData",
                  L"[/All] [/NoStrongRefs] [/PassiveRefs] [Id] Display data for root, all or a single entity in the "
                  L"primary segment[/Seg0] or secondary segment[/Seg1]") {}

TextCommandResult TextCmdSegmentTraverseData::onExecute(const TextCommandParameters& parameters) {
  const SegmentFinder finder(SegmentFinder::useExisting());
  Segment* const segment = finder.primarySegment();
  if (!segment) return {1, L"No default segment"};
  // These strong references keep the entities alive while the visitor works with the bare pointers
  // in visitables, so the vector must last until the traversal is over.
  const std::vector<StrongRef<Entity>> entities = startsOfTraversal(*segment, parameters);
  std::vector<IVisitable*> visitables;
  for (const StrongRef<Entity>& entity : entities) visitables.push_back(Entity::extractIVisitable(entity.target()));
  DataTraversalVisitor visitor(visitables, segment);
  // Strong references are followed unless a flag turns that off, passive ones only if a flag asks
  // for it. Both choices have to be made before dataTraversed() is called.
  visitor.followStrongRefs(!parameters.hasFlag(L"NoStrongRefs"));
  visitor.followPassiveRefs(parameters.hasFlag(L"PassiveRefs"));
  std::wstring text = visitor.dataTraversed();
  // The status is read after dataTraversed(), so that an error met during that call is reported in
  // place of the text.
  if (visitor.visitorStatus().isError()) return {1, visitor.visitorStatus().toString()};
  return {0, std::move(text)};
}
}
