// A frame that uses a bolt of another file. The bolt gets longer there, and the next open of the frame has that.
// Examples/Staff tells of all that isn't about assemblies.
#include "Component.h"

#include <DataModel/Asset/Asset.h>
#include <DataModel/Asset/AssetAdapter.h>
#include <DataModel/Asset/AssetType.h>
#include <DataModel/AutoSave/AutoSaveController.h>
#include <DataModel/Document/Document.h>
#include <DataModel/Document/DocumentMgr.h>
#include <DataModel/Document/DocumentType.h>
#include <DataModel/MemberSet/MemberTypes.h>
#include <DataModel/Request/GenericRequest.h>
#include <DataModel/Request/TransactedRequestProcessor.h>
#include <DataModel/Segment/Segment.h>
#include <DataModel/Transactions/TransactionMgr.h>
#include <DataModel/entity/EntityChange.h>
#include <Platform/Base/Text.h>
#include <Platform/Objects/AddIn.h>
#include <iostream>
#include <stdexcept>

using Qv::Examples::Component;

class Bolt : public Qv::Entity {
  QV_ENTITY_CLASS(Bolt)

public:
  static Qv::StrongRefCreator<Bolt> make(Qv::Segment* segment) { return Qv::created(new Bolt(segment)); }
  int length() const { return m_length; }
  void length(int length) {
    const Qv::EntityChange change(this);
    m_length = length;
  }

private:
  explicit Bolt(Qv::Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Bolt(Qv::Segment* segment, Qv::uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return L"Bolt"; }

  int m_length = 10;
};
QV_IMPLEMENT_ENTITY_CLASS(Bolt, Qv::Entity, "Parts", "B7E0A1D4-6C52-4F0B-9A37-1D8E5C2F7A90", 0)
void Bolt::initializeMemberSet(std::uint32_t, Qv::MemberSet* set) { set->addNewMember("length", &m_length); }

class Adapter : public Qv::AssetAdapter {
public:
  explicit Adapter(Qv::Asset* asset) : AssetAdapter(asset) {}

private:
  void onSavePreview() override {}
  bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
};

class PartsAddIn : public Qv::Object, public Qv::IAddInInitializeAsset {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  void postCreateAsset(Qv::Asset* asset, Qv::Status&) override {
    new Adapter(asset);
    asset->initDefaultSegments();
  }
  void postLoadAsset(Qv::Asset* asset, Qv::Status&) override { new Adapter(asset); }
  void postFullyInitializeAsset(Qv::Asset* asset, Qv::Status&) override { asset->initDefaultSegments(); }
};
QV_IMPLEMENT_INTERFACE(PartsAddIn, "PartsAddIn", Qv::Object, Qv::IAddInInitializeAsset)

namespace {
Qv::AssetType* registerTypes() {
  static PartsAddIn hooks;
  static Qv::AddIn addIn({.identifier = "Parts"}, [](Qv::Status&) -> Qv::Object* { return &hooks; });
  Qv::AddInMgr::get()->registerAddIn(&addIn);
  static Qv::DocumentType documentType("PartDocument", L".part", L"Part", L"A part", "Parts", "PartAsset");
  static Qv::AssetType assetType(L"Part", "PartAsset", "", "Parts", "PartDocument", {Qv::SegmentType::eDesign});
  static Qv::SegmentType segmentType(&assetType, Qv::SegmentType::eDesign, /*transacting*/ true);
  Bolt::s_metaType();
  Component::s_metaType();
  return &assetType;
}

void check(const Qv::Status& status) {
  if (!status.isOk()) throw std::runtime_error(Qv::ToHString(status.toString()));
}

Qv::Segment* design(const Qv::Document* document) { return document->activeAsset()->segment(Qv::SegmentType::eDesign); }

void edit(const Qv::Document* document, const std::string& name, const std::function<void(Qv::Segment*)>& change) {
  Qv::Asset* const asset = document->activeAsset();
  const Qv::RequestPtr request = Qv::GenericRequest::make(asset, [&](Qv::Status&) { change(design(document)); });
  Qv::Status status;
  Qv::TransactedRequestProcessor(asset, name).execute(request.get(), status);
  check(status);
}

Qv::Document* open(const std::wstring& path) {
  Qv::Status status;
  Qv::Document* const document = Qv::DocumentMgr::get()->open(path, status);
  check(status);
  document->activeAsset()->fullyInitializeIfNeeded(status);
  check(status);
  return document;
}

void saveAndClose(Qv::Document* document) {
  Qv::Status status;
  document->save(status);
  check(status);
  document->close();
}

int lengthInFrame(const Qv::Document* frame) {
  const Qv::StrongRef<Component> left = design(frame)->rootEntity("Left");
  return Qv::StrongRef<Bolt>(left->part())->length();
}

void run(Qv::AssetType* part) {
  Qv::Status status;
  Qv::Document* bolt = Qv::DocumentMgr::get()->create(part, status);
  edit(bolt, "Bolt", [](Qv::Segment* segment) { segment->addRoot(Bolt::make(segment), "Bolt"); });
  bolt->path(L"bolt.part");
  saveAndClose(bolt);  // a document can only be used once it has a file

  Qv::Document* frame = Qv::DocumentMgr::get()->create(part, status);
  frame->path(L"frame.part");
  bolt = Qv::DocumentMgr::get()->openForReference(L"bolt.part", status, nullptr);  // closes with the frame
  check(status);
  bolt->activeAsset()->fullyInitializeIfNeeded(status);
  edit(frame, "Insert", [&](Qv::Segment* segment) {
    segment->addRoot(Component::make(segment, design(bolt)->rootEntity("Bolt")), "Left");
  });
  std::cout << "Inserted: " << lengthInFrame(frame) << '\n';
  saveAndClose(frame);

  bolt = open(L"bolt.part");
  edit(bolt, "Longer", [](Qv::Segment* segment) { Qv::StrongRef<Bolt>(segment->rootEntity("Bolt"))->length(20); });
  saveAndClose(bolt);

  frame = open(L"frame.part");
  std::cout << "After the change of the bolt: " << lengthInFrame(frame) << '\n';
  frame->close();
}
}

int main() {
  int code = 0;
  try {
    run(registerTypes());
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    code = 1;
  }
  Qv::AutoSaveController::get()->shutdown();
  return code;
}
