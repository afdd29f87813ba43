/*
 * Registers a small add-in with one document type and one asset type, so that tests can work on
 * real documents, and fails a test that leaves library objects in memory. The fixture's
 * constructor counts the live objects and sees that the registrations exist; its destructor closes
 * the documents and compares the counts. In between, the add-in gives each asset that is created
 * or loaded an adapter. Add-in and adapter report their calls through g_onAddInHook, by which a
 * test can watch them or throw.
 */
#include "Tests/DataModel/Documents.h"

#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionPacket.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Objects/AddIn.h"

namespace Qv {
namespace {
// The result is true so that a hook with a bool answer can report and consent in one expression,
// as onCanDirtyAsset does. Exceptions of the test's function pass through to the library, which
// lets a test play a failing add-in.
bool tell(const char* hook) {
  if (g_onAddInHook) g_onAddInHook(hook);
  return true;
}

class Adapter : public AssetAdapter {
public:
  explicit Adapter(Asset* asset) : AssetAdapter(asset) {}

protected:
  void onCreateSpecialSerializers() override { tell("onCreateSpecialSerializers"); }
  void onReleaseSpecialSerializers() override { tell("onReleaseSpecialSerializers"); }
  void onPostStartTransacting(TransactionMgr* mgr) override {
    AssetAdapter::onPostStartTransacting(mgr);
    tell("onPostStartTransacting");
  }
  void onPreDelete() override { tell("onPreDelete"); }
  void onPostAssetSave() const override { tell("onPostAssetSave"); }
  bool onCanDirtyAsset() const override { return tell("onCanDirtyAsset"); }
  void onMarkChange(EChangeType, bool) override { tell("onMarkChange"); }
  void onSavePreview() override { tell("onSavePreview"); }
  bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
};

class TestAddIn : public Object, public IAddInInitializeAsset {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  void postCreateAsset(Asset* asset, Status&) override {
    // The pointer isn't stored here. The base class gets the asset, and later code reaches the
    // adapter as asset->adapter(), as postFullyInitializeAsset does.
    new Adapter(asset);
    asset->initDefaultSegments();
    tell("postCreateAsset");
  }
  void postLoadAsset(Asset* asset, Status&) override {
    new Adapter(asset);
    tell("postLoadAsset");
  }
  void postFullyInitializeAsset(Asset* asset, Status&) override {
    asset->initDefaultSegments();
    asset->adapter()->fullyInitializeLoadedAsset();
    tell("postFullyInitializeAsset");
  }
};
QV_IMPLEMENT_INTERFACE(TestAddIn, "Test::AddIn", Object, IAddInInitializeAsset)

struct Types {
  Types() {
    AddInMgr::get()->setDefaultServerAddIns(&server, nullptr);
    AddInMgr::get()->registerAddIn(&addIn);
  }
  // Declared before addIn, whose factory returns the address of this object. Members are destroyed
  // in reverse order, so the object outlives the add-in that hands it out.
  TestAddIn object;
  AddIn server{{.identifier = "VeBase",
                .docTypeId = "VelkornDocument",
                .assetTypeId = "VelkornAsset",
                .assetTypeAddinId = "VeBase",
                .defaultDocType = "VelkornDocument",
                .docTypeExt = L".vkn",
                .assetTypeName = L"VelkornAsset"}};
  AddIn addIn{{.identifier = "TestAddIn"}, [this](Status&) -> Object* { return &object; }};
  DocumentType document{"DesignDocType", L".design", L"Design", L"", "TestAddIn", "DesignAssetType", nullptr, nullptr};
  AssetType asset{L"Design",   "DesignAssetType", "VelkornAsset",
                  "TestAddIn", "DesignDocType",   {SegmentType::eBrowser, SegmentType::eDesign, SegmentType::eZOR},
                  false,       nullptr,           false};
  SegmentType design{&asset, SegmentType::eDesign, true};
  SegmentType browser{&asset, SegmentType::eBrowser, true};
  SegmentType zor{&asset, SegmentType::eZOR, true};
};

// Built at the first call and then shared by the fixtures of the process, so that the types are
// registered once however many tests run.
Types& types() {
  static Types types;
  return types;
}
}

DocumentsTest::DocumentsTest() : m_liveBefore(liveObjects()) { types(); }

DocumentsTest::~DocumentsTest() {
  // Closing comes before counting. A test may therefore end with open documents, and what fails it
  // is an object that outlives them.
  EXPECT_TRUE(DocumentMgr::get()->impl()->closeAll());
  EXPECT_EQ(liveObjects(), m_liveBefore);
}

DocumentsTest::Counts DocumentsTest::liveObjects() {
  return {{"documents", Document::getObjectCount()},       {"assets", Asset::getObjectCount()},
          {"segments", Segment::getObjectCount()},         {"entities", Entity::getObjectCount()},
          {"transactions", Transaction::getObjectCount()}, {"global transactions", GlobalTransaction::getObjectCount()},
          {"bulletins", Bulletin::getObjectCount()},       {"packets", TransactionPacket::getObjectCount()},
          {"transactors", ITransactor::getObjectCount()},  {"blobs", Blob::getObjectCount()}};
}

AssetType* DocumentsTest::assetType() { return &types().asset; }

Document* DocumentsTest::createDocument() {
  Status status;
  Document* const document = DocumentMgr::get()->create(assetType(), status, L"");
  EXPECT_TRUE(status.isOk()) << status.toString().c_str();
  return document;
}

Asset* DocumentsTest::createAsset(Document* document, const std::wstring& name) {
  return Asset::create(document, name, assetType());
}
}
