/*
 * Registers the add-ins, document types, asset type and segment types that the program works with,
 * and supplies the callbacks that set up assets and answer questions about documents. The
 * registered objects are function-local statics, because their addresses are handed on and must
 * stay valid after the functions return. Types refer to each other by text ids, so an id has to be
 * spelled the same wherever it occurs. registerAddIns runs first and supplies the add-in ids that
 * the types then name.
 */
#include "Host/Types.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentType.h"
#include "Platform/Objects/AddIn.h"

namespace Host {
namespace {
using namespace Qv;

// Overrides the hooks for previews and thumbnails so that saving produces neither.
class Adapter : public AssetAdapter {  // the adapter attaches itself to the asset, which owns it
public:
  explicit Adapter(Asset* asset) : AssetAdapter(asset) {}

protected:
  void onSavePreview() override {}
  bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
};

// Prepares assets at three moments: a new one gets its adapter and segments at once, a loaded one
// only its adapter, and full initialization adds the rest.
class OrvidaAddIn : public Object, public IAddInInitializeAsset {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  void postCreateAsset(Asset* asset, Status&) override {
    new Adapter(asset);
    asset->initDefaultSegments();
  }
  void postLoadAsset(Asset* asset, Status&) override { new Adapter(asset); }  // the segments are loaded when needed
  void postFullyInitializeAsset(Asset* asset, Status&) override {
    asset->initDefaultSegments();
    // Relies on the adapter that postCreateAsset or postLoadAsset attached before.
    asset->adapter()->fullyInitializeLoadedAsset();
  }
};
QV_IMPLEMENT_INTERFACE(OrvidaAddIn, "Host::OrvidaAddIn", Object, IAddInInitializeAsset)

class DocMgmtHandler : public IDocMgmtHandler {  // nobody can be asked at a console
protected:
  EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return eProceed; }
  EDocMgmtOpCode onClosingDirtyDocuments(const Documents&, DocumentText) override { return eProceed; }
};

void registerAddIns() {
  static AddIn server({.identifier = "VeBase",
                       .docTypeId = "VelkornDocument",
                       .assetTypeId = "VelkornAsset",
                       .assetTypeAddinId = "VeBase",
                       .defaultDocType = "VelkornDocument",
                       .docTypeExt = L".vkn",
                       .docTypeName = L"Velkorn Model",
                       .docTypeDesc = L"Velkorn Model",
                       .assetTypeName = L"VelkornAsset"});
  // The server's address is passed on, which is why it is static.
  AddInMgr::get()->setDefaultServerAddIns(&server, nullptr);

  static OrvidaAddIn object;
  // The function returns the address of the one static object, so repeated calls create nothing
  // new.
  static AddIn orvida({.identifier = "Orvida"}, [](Status&) -> Object* { return &object; });
  AddInMgr::get()->registerAddIn(&orvida);
}
}

void registerTypes() {
  registerAddIns();
  // Both document types name the same asset type; the asset type in turn names the design type,
  // not the drawing type.
  static DocumentType design("OrvidaDesignDocType", L".ovx", L"Orvida Design", L"Orvida Design", "Orvida",
                             "OrvidaAssetType", nullptr, nullptr);
  static DocumentType drawing("OrvidaDrawingDocType", L".ovp", L"Orvida Drawing", L"Orvida Drawing", "Orvida",
                              "OrvidaAssetType", nullptr, nullptr);
  static AssetType asset(L"OrvidaAssetName", "OrvidaAssetType", "VelkornAsset", "Orvida", "OrvidaDesignDocType",
                         {SegmentType::eBrowser, SegmentType::eDesign, SegmentType::eZOR}, /*hidden*/ false, nullptr,
                         /*builtIn*/ false);
  // These three take the address of the asset type, so it must be constructed before them. They
  // match the three kinds in its list; a kind added there needs its own object here.
  static SegmentType designSegment(&asset, SegmentType::eDesign, /*transacting*/ true);
  static SegmentType browserSegment(&asset, SegmentType::eBrowser, /*transacting*/ true);
  static SegmentType zorSegment(&asset, SegmentType::eZOR, /*transacting*/ true);
  static DocMgmtHandler handler;
}
}
