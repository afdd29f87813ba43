/*
 * Wraps the library's calls for documents so that a failure becomes an exception: each status goes
 * through check before the result is used. registerTypes has to run first, because it makes the
 * types that create and open depend on. An edit loads the design segment if necessary, then runs
 * the caller's function as a request with a transaction of its own.
 */
#include "Parts.h"

#include <DataModel/Asset/Asset.h>
#include <DataModel/Asset/AssetType.h>
#include <DataModel/Document/Document.h>
#include <DataModel/Document/DocumentMgr.h>
#include <DataModel/Document/DocumentType.h>
#include <DataModel/MemberSet/MemberTypes.h>
#include <DataModel/Request/GenericRequest.h>
#include <DataModel/Request/TransactedRequestProcessor.h>
#include <DataModel/entity/EntityChange.h>
#include <Platform/Base/Text.h>
#include <Platform/Objects/AddIn.h>
#include <stdexcept>

// The add-in name must match the one in registerTypes. Files know the class by the identifier, so
// it must not change once there are documents.
QV_IMPLEMENT_ENTITY_CLASS(Bolt, Qv::Entity, "Parts", "B7E0A1D4-6C52-4F0B-9A37-1D8E5C2F7A90", 0)
void Bolt::initializeMemberSet(std::uint32_t, Qv::MemberSet* set) { set->addNewMember("length", &m_length); }

void Bolt::length(int length) {
  const Qv::EntityChange change(this);
  m_length = length;
}

class PartsAddIn : public Qv::Object, public Qv::IAddInInitializeAsset {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  void postCreateAsset(Qv::Asset* asset, Qv::Status&) override { asset->initDefaultSegments(); }
  // The same step as after a creation, since a loaded asset lacks the segments that no file holds.
  void postFullyInitializeAsset(Qv::Asset* asset, Qv::Status&) override { asset->initDefaultSegments(); }
};
QV_IMPLEMENT_INTERFACE(PartsAddIn, "PartsAddIn", Qv::Object, Qv::IAddInInitializeAsset)

Qv::AssetType* registerTypes() {
  // The objects here are static because the library goes on using them after the function has
  // returned.
  static PartsAddIn hooks;
  static Qv::AddIn addIn({.identifier = "Parts"}, [](Qv::Status&) -> Qv::Object* { return &hooks; });
  Qv::AddInMgr::get()->registerAddIn(&addIn);
  // The document type and the asset type refer to each other by name, so "PartDocument" and
  // "PartAsset" must be spelled alike in both.
  static Qv::DocumentType documentType("PartDocument", L".part", L"Part", L"A part", "Parts", "PartAsset");
  static Qv::AssetType assetType(L"Part", "PartAsset", "", "Parts", "PartDocument", {Qv::SegmentType::eDesign});
  static Qv::SegmentType segmentType(&assetType, Qv::SegmentType::eDesign, /*transacting*/ true);
  // Makes the meta type of the class before a file with bolts is opened.
  Bolt::s_metaType();
  return &assetType;
}

void check(const Qv::Status& status) {
  if (!status.isOk()) throw std::runtime_error(Qv::ToHString(status.toString()));
}

Qv::Document* create(Qv::AssetType* type, const std::wstring& path) {
  Qv::Status status;
  Qv::Document* const document = Qv::DocumentMgr::get()->create(type, status);
  check(status);
  document->path(path);
  return document;
}

Qv::Document* open(const std::wstring& path) {
  Qv::Status status;
  Qv::Document* const document = Qv::DocumentMgr::get()->open(path, status);
  check(status);
  return document;
}

Qv::Segment* designOf(const Qv::Document* document) {
  Qv::Status status;
  document->activeAsset()->fullyInitializeIfNeeded(status);
  check(status);
  return document->activeAsset()->segment(Qv::SegmentType::eDesign);
}

void edit(const Qv::Document* document, const std::string& name, const std::function<void(Qv::Segment*)>& change) {
  // Taken before the request is made, so that loading the entities isn't part of the transaction.
  Qv::Segment* const design = designOf(document);
  Qv::Asset* const asset = document->activeAsset();
  const Qv::RequestPtr request = Qv::GenericRequest::make(asset, [&](Qv::Status&) { change(design); });
  Qv::Status status;
  Qv::TransactedRequestProcessor(asset, name).execute(request.get(), status);
  check(status);
}

void save(Qv::Document* document) {
  Qv::Status status;
  const bool isSaved = document->save(status);
  // The error goes first, since its text tells more. A save that returns false with a status that
  // is ok was cancelled.
  check(status);
  if (!isSaved) throw std::runtime_error("The save was cancelled");
}
