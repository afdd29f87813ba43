/*
 * Turns the parameters and the current state of the application into the objects that a command
 * works on, and guards their changes. The plain lookups report a failure by null, and entityOf and
 * its like turn that into an exception. A command that changes something goes through
 * prepareChange first and calls markChanged afterwards. The current handles take precedence over
 * the manager's list, which is searched from its end.
 */
#include "DataModel/Utility/TextCommandUtility.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/MetaType.h"

#include <boost/filesystem/operations.hpp>

namespace Qv::Utility {
Asset* getActiveAsset(std::wstring& error) {
  auto* asset = CommandHandles<Asset>::current();
  if (!asset) error = L"There is no active asset to use";
  return asset;
}

Segment* getActiveSegment(std::wstring& error) {
  auto* segment = CommandHandles<Segment>::current();
  if (!segment) error = L"There is no active segment to use";
  return segment;
}

Document* getLatestDocument() {
  const unsigned documents = DocumentMgr::get()->documents();
  // The index is tested before it is decremented, so the unsigned counter stops at 0. If A and B
  // are open and C was then opened for reference only, C is skipped and B returned.
  for (unsigned i = documents; i-- > 0;) {
    Document* const document = DocumentMgr::get()->document(i);
    if (!document->openedForReference() || document->openedForReferenceinXA()) return document;
  }
  // Reached only when the list is empty or the loop has skipped all of it.
  return documents == 0 ? nullptr : DocumentMgr::get()->document(documents - 1);
}

Document* getDefaultDocument(std::wstring& error) {
  Document* document = CommandHandles<Document>::current();
  if (!document) document = getLatestDocument();
  if (!document) error = L"No document exists!";
  return document;
}

Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, unsigned index, std::wstring& error) {
  if (index >= parameters.parameters()) {
    error = L"Not enough inputs";
    return nullptr;
  }
  int id = 0;
  // A text that is no number makes the conversion throw. It is caught here, so that this function
  // reports all its failures through error.
  try {
    id = parameters.parameterAsInt(index);
  } catch (const std::exception&) {
    error = L"The given sessionWideId is invalid";
    return nullptr;
  }
  Document* const document = CommandHandles<Document>::find(id);
  if (!document) error = L"No document matches that sessionWideId";
  return document;
}

StrongRef<Entity> getEntityRefParameter(const TextCommandParameters& parameters, unsigned index, std::wstring& error) {
  if (index >= parameters.parameters()) {
    error = L"No parameter for the entity ref";
    return {};
  }
  StrongRef<Entity> entity = EntityRefConvertor::StringToEntityRef(parameters[index]);
  if (!entity) error = L"Invalid entity ref";
  return entity;
}

Segment* getLastDesignSegment() {
  const Document* const document = getLatestDocument();
  Asset* const asset = document ? document->activeAsset() : nullptr;
  // Comes before the segment is fetched, since the asset may have to be initialised first. It can
  // throw, although a missing document or asset gives null.
  prepareChange(asset);
  return asset ? asset->segment(SegmentType::eDesign) : nullptr;
}

std::wstring getDocumentSessionWideId(const std::wstring& path) {
  const Document* document = DocumentMgr::get()->document(path);
  return document ? std::to_wstring(document->sessionWideID()) : std::wstring();
}

StrongRef<Entity> entityOf(const TextCommandParameters& parameters) {
  std::wstring error;
  StrongRef<Entity> entity = getEntityRefParameter(parameters, 0, error);
  // The lookup sets the error whenever it returns null, so the exception has a text.
  if (!entity) throw Exception(error);
  return entity;
}

StrongRef<Entity> entityToChange(const TextCommandParameters& parameters) {
  StrongRef<Entity> entity = entityOf(parameters);
  // Tested before prepareChange, so a refused entity doesn't cause its asset to be initialised.
  if (entity->isScheduledForDeletion()) throw Exception(L"The entity is being deleted");
  prepareChange(entity->asset());
  return entity;
}

JSONNode propertiesOf(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) throw Exception(L"There is no parameter to specify the JSON");
  JSONNode properties(ToHString(parameters[0]));
  // Valid JSON of another kind, such as the array [1], is refused here too.
  if (!properties.ref().isObject()) throw Exception(L"The parameter is not valid JSON");
  return properties;
}

std::string metaTypeNameOf(const std::wstring& text) {
  const std::string name = ToHString(text);
  const MetaType* type = MetaTypeMgr::get()->firstMetaTypeByName(name);
  // The suffix is tried only for a text that doesn't contain it, so "PersonMetaType" is looked up
  // once. An exact match wins over the longer name.
  if (!type && name.find("MetaType") == name.npos) type = MetaTypeMgr::get()->firstMetaTypeByName(name + "MetaType");
  if (!type) throw Exception(L"Invalid meta type identifier specified as parameter; see MetaTypes.List for more info");
  return type->name();
}

Document* findOrOpenDocument(const std::wstring& path) {
  DocumentMgr* const mgr = DocumentMgr::get();
  // With an error code the test doesn't throw for a file system error. Such a path counts as no
  // file.
  boost::system::error_code ignored;
  const bool isFile = boost::filesystem::is_regular_file(path, ignored);
  // For an existing file only its own document will do. A similar one that happens to be open must
  // not be returned in its place.
  if (Document* const open = isFile ? mgr->document(path) : mgr->bestDocument(path)) return open;
  // Tested after the search, so bestDocument also gets to see an empty path.
  if (path.empty()) throw Exception(L"No path specified on command line");
  Status status;
  Document* const opened = mgr->open(path, status, nullptr);
  if (!opened) throw Exception(status.toString());
  return opened;
}

void initializeAsset(Asset* asset) {
  if (!asset || asset->fullyInitialized()) return;
  Status status;
  asset->fullyInitializeIfNeeded(status);
  if (status.isError()) throw Exception(status.toString());
}

namespace {
// An empty refusal means that the operation is allowed.
void throwIfAny(const std::wstring& refusal) {
  if (!refusal.empty()) throw Exception(refusal);
}
}

void requireChangeable(const Document* document) { throwIfAny(Occupation::refusal(Occupation::eEdit, document)); }
void requireClosable(const Document* document) { throwIfAny(Occupation::refusal(Occupation::eClose, document)); }
void requireUnused(const Document* document) { throwIfAny(Occupation::refusal(Occupation::eTakeAway, document)); }

void requireAllUnused() {
  // The first document that refuses ends the loop by its exception, so the answer names that one's
  // reason alone.
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) requireUnused(DocumentMgr::get()->document(i));
}

void prepareChange(Asset* asset) {
  if (!asset) return;
  // The order matters: the later steps use the asset, so it must first be known to exist still.
  // The refusal comes before the initialising, so that an asset which can't be changed isn't
  // loaded for nothing.
  if (!AssetUtil::isValidAsset(asset, /*inUseOnly*/ true)) throw Exception(L"The asset has been deleted");
  throwIfAny(Occupation::refusal(Occupation::eEdit, asset));
  initializeAsset(asset);
}

void markChanged(Asset* asset) {
  if (asset) asset->markDirty(/*newRevision*/ true);
}

TextCommandResult resultOf(const Status& status) { return {status.exitCode(), status.toString()}; }
}
