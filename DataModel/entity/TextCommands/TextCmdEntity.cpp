/*
 * Implements commands that check an entity, dump its data or list the entities that refer to it.
 * The parameters lead from a document to an asset, from there to its design segment, and then by
 * id to the entity. The helpers report a missing link in this chain by throwing an Exception, so
 * the commands can use the entity they get without testing it.
 */
#include "DataModel/entity/TextCommands/TextCmdEntity.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/Visitor/XDocRefsVisitor.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Status.h"

#include <algorithm>
#include <boost/lexical_cast/try_lexical_convert.hpp>

namespace Qv {
namespace {
// Finds the asset by its name, even if it was deleted or couldn't be closed.
Asset* findAsset(const Document* document, const std::wstring& name) {
  if (Asset* const asset = document->asset(name)) return asset;
  if (Asset* const asset = document->hiddenAsset(name)) return asset;
  // The last resort is the list of all assets in memory, including those that aren't live. It
  // isn't limited to one document, so the document must match as well as the name.
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, /*onlyLive*/ false);
  const auto found = std::find_if(assets.begin(), assets.end(), [&](const Asset* asset) {
    return asset->document() == document && asset->name() == name;
  });
  return found == assets.end() ? nullptr : *found;
}

// The number of parameters decides where to look. "12" means entity 12 in the active asset, "12
// Top" means asset Top in the current document, and "12 Top Main" means asset Top in the document
// that best fits Main.
Asset* assetOf(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) throw Exception(L"No entity information specified");
  if (parameters.parameters() == 1) {
    std::wstring error;
    if (Asset* const asset = Utility::getActiveAsset(error)) return asset;
    throw Exception(L"No asset open");
  }
  const Document* const document = parameters.parameters() == 3 ? DocumentMgr::get()->bestDocument(parameters[2])
                                                                : CommandHandles<Document>::current();
  if (!document) throw Exception(L"No document open");
  if (Asset* const asset = findAsset(document, parameters[1])) return asset;
  throw Exception(L"No asset found with the given infor");
}

// Throws an exception that tells what is missing.
StrongRef<Entity> designEntityOf(const TextCommandParameters& parameters) {
  const Segment* const design = assetOf(parameters)->segment(SegmentType::eDesign);
  std::int64_t id = 0;
  // The id is read as a signed number and then cast, so "-1" stands for 18446744073709551615. This
  // matches PEntity.ID, which prints ids as signed numbers. Text such as "12x" doesn't convert and
  // ends in the same exception as an unknown id.
  if (design && boost::conversion::try_lexical_convert(parameters[0], id))
    if (StrongRef<Entity> entity = design->entity(static_cast<uint64>(id))) return entity;
  throw Exception(L"No entity found with the given info");
}
}

TextCommandSubjectAreaEntity::TextCommandSubjectAreaEntity()
    : TextCommandSubjectArea(L"Entity", L"Commands that manipulate entities and their data", true) {}

TextCmdEntityIsValid::TextCmdEntityIsValid()
    : TextCommand(L"Entity", L"IsValid",
                  L"<EntityId> <AssetName> <DocumentDisplayName> Validate the Design Entity with the given id, with "
                  L"optional Asset/Document name") {}

TextCommandResult TextCmdEntityIsValid::onExecute(const TextCommandParameters& parameters) {
  Status status;
  // isValid() fills the status, so it must run before the text is taken from it. The text is
  // returned for a valid entity too.
  const bool valid = designEntityOf(parameters)->isValid(status);
  return {valid ? 0 : 1, status.toString()};
}

TextCmdEntityDump::TextCmdEntityDump()
    : TextCommand(
          L"Entity", L"Dump",
          L"<EntityId> <AssetName> <DocumentDisplayName> Dump data of the Design Entity with the given id, with "
          L"optional Asset/Document name") {}

TextCommandResult TextCmdEntityDump::onExecute(const TextCommandParameters& parameters) {
  return {0, designEntityOf(parameters)->toString()};
}

TextCmdEntityDumpReferencingEntities::TextCmdEntityDumpReferencingEntities()
    : TextCommand(L"Entity", L"DumpReferencingEntities",
                  L"<EntityId> <AssetName> <DocumentDisplayName> Dump all referencing entities for the given Design "
                  L"entity id and asset/document name") {}

TextCommandResult TextCmdEntityDumpReferencingEntities::onExecute(const TextCommandParameters& parameters) {
  // This command is stricter than the other two, which fall back on the active asset when only an
  // id is given.
  if (parameters.parameters() < 2) return {1, L"Need Entity Id and Asset name to be specified"};
  const std::set<StrongRef<Entity>> targets{designEntityOf(parameters)};
  // The set has exactly one element, so its first entity also supplies the segment for the
  // context.
  const XSegRefsVisitorContext context((*targets.begin())->segment(), targets);
  XDocRefsVisitor visitor(context, /*observers*/ false, /*perTarget*/ false);
  // The search has to run before the report is requested. A report that stays empty means that no
  // reference was found, and this still counts as success.
  visitor.calculate();
  std::wstring report;
  visitor.entitiesReferencingGivenContext(report);
  return {0, report.empty() ? L"No referencing entities found" : L"Referencing entities: " + report};
}
}
