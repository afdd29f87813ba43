/*
 * Collects the state of an open document or asset into a manifest record and writes that record to
 * a stream of the package. The static manifest() functions build the record without writing it, so
 * the XML form shares them with doSave(). A document's links aren't in the record: doSave() gives
 * write() a callback that saves them. An asset's references are in it, taken either from the asset
 * itself or from a SaveContext. The property stream is separate and holds a single text.
 */
#include "DataModel/Document/Impl/Package/ManifestSavers.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Graph/Geometry.h"

namespace Qv {
namespace {
// While data still waits for its migration, the old numbers are kept. Otherwise the next open would not run the
// migration.
MigratorNumbers migratorNumbers(MigratorNumbers numbers, const MaxMigratorNumbers& ofType, bool awaitsMigrators) {
  // Raises numbers that are already listed, but adds no modules. With {A: 3} stored and {A: 5, B:
  // 2} in the type, the result is {A: 5}. A stored 7 stays 7, since the larger number wins. If
  // migrators are still awaited, the 3 is returned unchanged.
  if (!awaitsMigrators)
    for (auto& [module, number] : numbers)
      if (const auto latest = ofType.find(module); latest != ofType.end()) number = std::max(number, latest->second);
  return numbers;
}
}

IManifestSaver::~IManifestSaver() = default;

// ---- Documents ----

void DocumentManifestSaver::doSave(Status& status) {
  // The record has to be complete before the write starts, because the callback passes its
  // persisted version on to saveLinks(). The callback refers to local variables, so it may only
  // run while write() is running.
  DocumentManifest manifest = this->manifest(m_pDocument);
  manifest.write(m_pStream,
                 [&] { return m_pDocument->impl()->saveLinks(m_pStream, manifest.m_nPersistedVersion, status); });
}

// With a null type the id becomes empty and the app module gets the number 1, while the name,
// extension and description stay as they were in the record. With a type, its whole map replaces
// that single entry.
void DocumentManifestSaver::setType(DocumentManifest& manifest, const DocumentType* type) {
  manifest.m_docTypeId = type ? type->identifier() : "";
  manifest.m_maxMigratorNumbers = {{DocumentMigrationInfo::appModuleName(), 1}};
  if (!type) return;
  manifest.m_docTypeName = type->name();
  manifest.m_docTypeExtension = type->extension();
  manifest.m_docTypeDescription = type->description();
  manifest.m_maxMigratorNumbers = type->maxMigratorNumbers();
}

DocumentManifest DocumentManifestSaver::manifest(const Document* of) {
  DocumentImpl* const document = of->impl();
  DocumentManifest manifest;
  manifest.m_geLibVersion = geLibVersionToHString(TqGeLibVersion::kRelease3_2);
  const DocumentType* const type = document->documentType();
  // For an unknown type, the four recorded texts are written back as they are. Going through
  // setType() instead would lose them, because it takes everything from the registered type.
  if (const auto& unknown = document->unknownType()) {
    manifest.m_docTypeId = unknown->identifier;
    manifest.m_docTypeName = unknown->name;
    manifest.m_docTypeExtension = unknown->extension;
    manifest.m_docTypeDescription = unknown->description;
  } else {
    setType(manifest, type);
  }
  manifest.m_docIdentifier = document->identifier();
  manifest.m_versionGuid = document->currentVersion();
  manifest.m_softwareVersion = document->lastSavedSoftwareVersion();
  manifest.m_nPersistedVersion = Document::latestPersistedVersion();
  // Replaces the numbers that setType() has set. They are raised to the type's latest ones only if
  // the type is registered and no migration is pending. Otherwise there is nothing valid to raise
  // them to, and the document's own numbers are kept.
  manifest.m_maxMigratorNumbers = type && !document->unknownType()
                                      ? migratorNumbers(document->migrators().maxNumbers(), type->maxMigratorNumbers(),
                                                        document->migrators().isPending())
                                      : document->migrators().maxNumbers();
  manifest.m_previousVersions = document->previouslySavedVersions();
  // If no open asset is to be saved as the active one, the closed assets supply the guid.
  if (const Asset* const active = document->toBeSavedActiveAsset())
    manifest.m_activeAssetGuid = active->guid();
  else
    manifest.m_activeAssetGuid = document->closedAssets().active();
  for (const Asset* const asset : document->assets()) manifest.m_visibleAssetNames.push_back(asset->name());
  for (const Asset* const asset : document->hiddenAssets()) manifest.m_hiddenAssetNames.push_back(asset->name());
  // Closed assets contribute to the same two lists, so their names stay in the manifest although
  // they aren't among the assets visited above.
  document->closedAssets().addNames(manifest.m_visibleAssetNames, /*hidden*/ false);
  document->closedAssets().addNames(manifest.m_hiddenAssetNames, /*hidden*/ true);
  manifest.m_bNameFollowsFile = document->nameFromPath();
  manifest.m_documentName = document->documentName();
  manifest.m_lineageSnapshot = document->lineageUrl();
  if (manifest.m_lineageSnapshot.empty()) manifest.m_lineageSnapshot = L"NA_OFFLINESAVE";
  return manifest;
}

// The text is made here and not in doSave(), so changes to the properties after construction
// aren't written.
PropertyStreamSaver::PropertyStreamSaver(IBinaryWriteStream* stream, Document* document)
    : IManifestSaver(stream), m_text(document ? document->getPropertiesData().stringify(/*indented*/ false) : "") {}

void PropertyStreamSaver::doSave(Status&) {
  // Writes from the start of the part, wherever the stream stood before.
  m_pStream->seek(0);
  write(m_pStream, m_text);
}

// ---- Assets ----

namespace {
using Reference = AssetManifest::Reference;

// The target is a parameter because the two callers find it in different ways. The values must
// stand in the order of the fields of Reference.
Reference reference(const XAssetRef* ref, const boost::uuids::uuid& target) {
  return {ref->linkName(),
          target,
          ref->toBeSavedTargetRevisionGuid(),
          ref->useCount(),
          unsigned(ref->linkType()),
          ref->lastSavedPhysicalChangeGuid()};
}

std::vector<Reference> ownReferences(const Asset* asset) {
  std::vector<Reference> references;
  for (unsigned i = 0; i < asset->refdAssets(); ++i) {
    XAssetRef* const ref = asset->xAssetRef(i);
    // Both updates must come before reference(), which reads the saved guids. So building the
    // record changes the references, even though the asset is const here.
    ref->updateSavedTargetRevisionGuid();
    ref->updateSavedTargetPhysicalChangeGuid();
    references.push_back(reference(ref, ref->targetAssetGuid()));
  }
  return references;
}

std::vector<Reference> recordedReferences(SaveContext* context, Asset* asset) {
  std::vector<Reference> references;
  // The saved guids are used as they stand, without the updates that ownReferences() makes. A
  // loaded target gets its guid from guidForSave(), as the target's own manifest does, so the two
  // agree. An unloaded target has only the guid that the reference holds.
  for (const XAssetRef* const ref : context->xAssetRefs(asset))
    references.push_back(
        reference(ref, ref->target() ? SaveContext::guidForSave(ref->target()) : ref->targetAssetGuid()));
  return references;
}
}

void AssetManifestSaver::doSave(Status&) { manifest(m_pAsset, /*context*/ nullptr).write(m_pStream); }

// The asset must have a type, since it is dereferenced at once. The context decides only where the
// references come from; all other fields are filled in the same way.
AssetManifest AssetManifestSaver::manifest(Asset* of, SaveContext* context) {
  AssetImpl* const asset = of->impl();
  const AssetType& type = *of->assetType();
  AssetManifest manifest;
  manifest.name = of->name();
  manifest.guid = SaveContext::guidForSave(of);
  manifest.revisionGuid = of->revisionGuid();
  manifest.typeId = type.identifier();
  manifest.persistedVersion = Document::latestPersistedVersion();
  manifest.maxMigratorNumbers =
      migratorNumbers(asset->migrators().maxNumbers(), type.maxMigratorNumbers(), asset->awaitsMigrators());
  manifest.baseServerTypeId = type.baseServerIdentifier();
  manifest.isHidden = asset->isHidden();
  // A visible asset may have a parent too, and its guid is then recorded. A hidden asset must have
  // one: without it the check reports a bug and parentGuid keeps its initial value.
  if (const Asset* const parent = of->parentAsset())
    manifest.parentGuid = SaveContext::guidForSave(parent);
  else
    QV_CHECK(!asset->isHidden() || of->parentAsset());
  // An asset that ignores its sub type is stored with the default one. If there is no sub type at
  // all, the check reports it and the id isn't set.
  const auto subType = of->ignoreSubType() ? AssetSubTypeMgr::get().defaultSubType() : of->assetSubType();
  if (QV_CHECK(subType)) manifest.subTypeId = subType->identifier();
  manifest.properties.insert(asset->properties().begin(), asset->properties().end());
  manifest.references = context ? recordedReferences(context, of) : ownReferences(of);
  // Passing false only looks at the next id. Incrementing it would use up an id with each save.
  manifest.nextSegmentId = asset->nextAvailableSegmentId(/*increment*/ false);
  // Segments that aren't persisted get no entry, so the list can be shorter than the asset's
  // segments.
  for (unsigned i = 0; i < of->segments(); ++i)
    if (const Segment* const segment = of->segment(i); SegmentSaver::isPersisted(segment))
      manifest.segments.push_back({segment->id(), segment->userName(), segment->impl()->storedType().identifier});
  return manifest;
}
}
