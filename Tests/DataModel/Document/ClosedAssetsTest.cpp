// An asset that is closed while its document stays open belongs to the document as it was last saved.
#include "DataModel/AutoSave/AutoSavedFileInfo.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/FailingCall.h"

namespace Qv {
namespace {
using EntityTests::Node;

// Checks that assets closed while their document stays open still reach whatever is written next,
// with binary persistence switched on and off. openTop() writes a few documents that reference
// each other, closes them and reopens the top, so a test starts from data read from files. The
// tests then close assets, write, close the document and compare the text that contents() makes of
// the reopened file. Data left only in memory can't satisfy that comparison.
class ClosedAssetsTest : public BlobsTest, public testing::WithParamInterface<bool> {
protected:
  static StrongRef<Node> root(const Asset* asset) { return design(asset)->rootEntity("root"); }
  static void addNode(Asset* asset, const std::string& name, const StrongRef<Node>& child = {}) {
    const StrongRef<Node> node = Node::make(design(asset));
    node->child(child);
    design(asset)->addRoot(node, name);
    asset->markDirty(/*newRevision*/ true);
  }
  // Takes away what B uses of other assets, without the markDirty() that addNode() ends with. The
  // tests close B right afterwards, and the written file must still show the references, because
  // closing drops such a change instead of saving it.
  static void dropReferences(Asset* asset) {
    root(asset)->deleteValue("bolt");
    for (const char* const user : {"toA", "toPart"}) design(asset)->removeRoot(user);
    asset->clearAssetRefs();
  }
  // Makes two dependencies at once: the asset reference, and a node whose child is the target's
  // root. text() shows "+" for that node only if the child is found.
  static void use(Asset* asset, Asset* target, const std::string& name) {
    asset->addAssetRef(target, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative);
    addNode(asset, name, root(target));
  }
  Asset* part(const std::string& name) const {
    Status status;
    Asset* const asset = DocumentMgr::get()->openForReference(path(name), status, nullptr)->asset(0u);
    asset->fullyInitializeIfNeeded(status);
    return asset;
  }
  Document* create(const std::string& name) const {
    Document* const document = createDocument();
    document->path(path(name));
    addNode(document->asset(0u), "root");
    return document;
  }

  // Opens the top. Its asset B has a note inside the package and one beside it. B references A, a part, and by an
  // indirect link the part's bolt.
  Document* openTop() const {
    // The documents are made bottom up, since part() opens the file of the one that is referenced:
    // bolt, then part, then top.
    save(create("bolt.design"));
    Document* document = create("part.design");
    use(document->asset(0u), part("bolt.design"), "bolt");
    save(document);
    document = create("top.design");
    // KeepWhatTheyNeed makes a second generator from the same text "B" in order to get this
    // asset's identifier again.
    Asset* const b = Asset::create(document, L"B", assetType(), new DataModelUuidGenerator(L"B"));
    for (Asset* const asset : {b, createAsset(document, L"C")}) addNode(asset, "root");
    for (const bool external : {false, true}) addNote(b, external ? "out" : "in", "note", external);
    use(b, document->asset(0u), "toA");
    use(b, part("part.design"), "toPart");
    // B gets no asset reference of its own to the bolt, which is reached as the first asset that
    // the part references. It is held as a value and not as a child, so text() has to look for it
    // separately.
    root(b)->setValue("bolt", new PassiveRef<Entity>(root(part("part.design")->refdAsset(0u)).target()));
    save(document);
    DocumentMgr::get()->impl()->closeAll();
    return open(path("top.design"));
  }

  // Gives "=" and the text for a note, "+" for a node whose child or bolt is found, "?" for a bolt
  // that is set but not found, and nothing for a plain node. B's root thus reads "root+" through
  // its bolt, and "toA+" through its child.
  static std::string text(const StrongRef<Entity>& entity) {
    if (const auto* const note = dynamic_cast<Note*>(entity.target())) return "=" + note->storedText();
    auto* const node = dynamic_cast<Node*>(entity.target());
    if (node->child().getTarget()) return "+";
    const PassiveRef<Entity>* const bolt = node->getValue<PassiveRef<Entity>>("bolt");
    return !bolt ? "" : bolt->getTarget() ? "+" : "?";
  }
  static std::string contents(Document* document) {
    std::string all;
    for (unsigned i = 0; i < document->allAssets(); ++i) {
      std::vector<std::string> names;
      design(document->allAsset(i))->rootEntityIds(names);
      // Sorted so that the result doesn't depend on the order of the identifiers; the assets keep
      // the order of the document.
      std::ranges::sort(names);
      all += ToHString(document->allAsset(i)->name()) + ":";
      for (const std::string& name : names) all += " " + name + text(design(document->allAsset(i))->rootEntity(name));
      all += "; ";
    }
    return all;
  }
  // Leaves the document open, which the check of the active asset relies on. A file that can't be
  // opened gives an empty text, so the comparison fails without a null access.
  std::string contents(const std::string& name) const {
    Document* const document = open(path(name));
    return document ? contents(document) : "";
  }
};

INSTANTIATE_TEST_SUITE_P(, ClosedAssetsTest, testing::Bool(),
                         [](const auto& test) { return std::string(test.param ? "binary" : "xml"); });

TEST_P(ClosedAssetsTest, AreInAllThatIsWritten) {
  const BinaryPersistenceSwitch binary(GetParam());
  const Backups backups;
  Status status;
  // With the original and its blobs gone, the new file can only pass if it holds the closed assets
  // itself and doesn't lead back to the old file.
  const auto moveAway = [this] {
    for (const char* const name : {"top.design", "top.Blobs"}) std::filesystem::remove_all(path(name));
  };
  // Each way writes the document and returns the name of the file to be checked.
  const std::pair<const char*, std::function<std::string(Document*)>> ways[] = {
      {"save", [&](Document* top) { return save(top), "top.design"; }},
      {"save as", [&](Document* top) { return top->saveAs(path("other.design"), status), moveAway(), "other.design"; }},
      {"save copy as",
       [&](Document* top) {
         top->saveCopyAs(path("copy.design"), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
         return moveAway(), "copy.design";
       }},
      {"backup",
       [&](Document* top) {
         Backups::force(top);
         AutoSaveController* const controller = AutoSaveController::get();
         // Closing during a termination has to leave the backup behind; records.at(0) would throw
         // if none were found.
         controller->remoteTermination(true);
         DocumentMgr::get()->impl()->closeAll();
         controller->remoteTermination(false);
         std::vector<AutoSavedFileInfo> records;
         controller->getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
         // Recovery must do without the saved document. B is then closed once more, so the save
         // that follows has to take B from what was recovered.
         std::filesystem::remove(path("top.design"));
         Document* const recovered = controller->recover(records.at(0), status);
         Asset* const b = recovered->asset(L"B");
         b->fullyInitializeIfNeeded(status);
         dropReferences(b);
         EXPECT_TRUE(b->close());
         save(recovered);
         return "top.design";
       }},
  };
  // The order matters: kinds below eAll leave other assets open, those from eAll on close all
  // three. eKinds only ends the loop.
  enum EClosed { eOne, eOneWithChanges, eAll, eAllUnloaded, eKinds };
  for (const auto& [name, write] : ways)
    for (int closed = eOne; closed < eKinds; ++closed) {
      SCOPED_TRACE(name + std::to_string(closed));
      Document* top = openTop();
      // Here the assets are closed without having been initialized by the opening.
      if (closed == eAllUnloaded) {
        DocumentMgr::get()->impl()->closeAll();
        top = open(path("top.design"), /*initialize*/ false);
      }
      if (closed == eOneWithChanges) dropReferences(top->asset(L"B"));
      // C is closed further down as well, yet the written file must still name it as the active
      // asset.
      if (closed >= eAll) top->activeAsset(top->asset(L"C"));
      EXPECT_TRUE(top->asset(L"B")->close());
      if (closed < eAll) {
        // Gives the open asset a change to be written. With no asset left open, the document
        // itself is marked instead.
        addNode(top->asset(0u), "new");
      } else {
        Alerts alerts;  // there is an alert, since no asset is left for the document's own entity
        for (const wchar_t* const last : {L"C", L"Design"}) EXPECT_TRUE(top->asset(last)->close());
        top->markDirty(/*newVersion*/ true);
      }
      const std::string file = write(top);
      DocumentMgr::get()->impl()->closeAll();
      // For eOne this is "Design: new root; B: in=note ...". B reads the same for eOneWithChanges,
      // although its references were dropped before it was closed.
      EXPECT_EQ(contents(file), std::string("Design: ") + (closed < eAll ? "new " : "") +
                                    "root; B: in=note out=note root+ toA+ toPart+; C: root; ");
      EXPECT_EQ(DocumentMgr::get()->document(path(file))->activeAsset()->name(), closed < eAll ? L"Design" : L"C");
      DocumentMgr::get()->impl()->closeAll();
    }
  EXPECT_TRUE(status.isOk()) << status.toString();
}

TEST_P(ClosedAssetsTest, MayBeAllThatTheDocumentHas) {
  const BinaryPersistenceSwitch binary(GetParam());
  Document* const top = openTop();
  {
    Alerts alerts;  // there is an alert, since no asset is left for the document's own entity
    for (const wchar_t* const name : {L"B", L"C", L"Design"}) EXPECT_TRUE(top->asset(name)->close());
  }
  top->markDirty(/*newVersion*/ true);
  // No asset is open at this point, so everything in the new file has to come from the earlier
  // one.
  save(top);
  EXPECT_TRUE(top->close());
  EXPECT_EQ(contents("top.design"), "Design: root; B: in=note out=note root+ toA+ toPart+; C: root; ");
}

TEST_P(ClosedAssetsTest, KeepWhatTheyNeed) {
  const BinaryPersistenceSwitch binary(GetParam());
  Document* const top = openTop();
  Asset *const a = top->asset(0u), *const c = top->asset(L"C");
  // Read before B is closed, as the asset can't be asked for it later.
  const boost::uuids::uuid guid = top->asset(L"B")->guid();
  EXPECT_TRUE(top->asset(L"B")->close());
  top->activeAsset(c);
  // B is closed, but its target, its identifier and its link names are still taken. Calls that
  // report a refusal by a null result or an alert add the error themselves, so the loop can check
  // the status alone.
  const std::pair<const char*, std::function<void(Status&)>> refused[] = {
      {"erase what it references", [&](Status& status) { a->erase(status); }},
      {"delete what it references", [&](Status& status) { a->markForDelete(status); }},
      {"make another one with its identifier",
       [&](Status& status) {
         Alerts alerts;
         DataModelUuidGenerator same(L"B");
         if (!Asset::create(top, L"D", assetType(), &same)) status.addError(L"refused");
       }},
      {"make a copy with its identifier",
       [&](Status& status) {
         DocumentMgr::get()->copyAssetsToDocument({c}, top, status, /*includeHidden*/ false, false, false,
                                                  AssetUuidGenerator::make({{c, guid}}));
       }},
      {"rename its link",
       [&](Status& status) {
         Alerts alerts;
         LinkMgr* const links = LinkMgr::get(top);
         links->updateLinkName(links->allLinkInfos().begin()->second, L"new");
         if (!alerts.take().empty()) status.addError(L"refused");
       }},
  };
  for (const auto& [name, change] : refused) {
    Status status;
    change(status);
    EXPECT_TRUE(status.isError()) << name;
  }

  // An asset with data that only memory has can't be closed before the next save.
  Status status;
  // Each entry brings about one reason and returns the asset that must then refuse to close. The
  // save at the end of each round removes the reason before the next one.
  const std::pair<const char*, std::function<Asset*()>> reasons[] = {
      {"it was copied here",
       [&] { return DocumentMgr::get()->copyAssetsToDocument({c}, top, status, false, false, false, nullptr).at(0); }},
      {"a save has failed",
       [&] {
         addNode(c, "new");
         Alerts alerts;
         const FailingCall call(1);
         Status failure;
         EXPECT_FALSE(top->save(failure));
         return c;
       }},
      {"another program has written over the file",
       [&] {
         // This destroys the only stored form of the closed B. The next save still succeeds, but
         // reports "The asset B" in the status, and B is absent from the final contents.
         writeFile("top.design", "no package");
         addNode(a, "new");
         return a;
       }},
  };
  for (const auto& [name, happens] : reasons) {
    SCOPED_TRACE(name);
    Asset* const asset = happens();
    {
      Alerts alerts;
      EXPECT_FALSE(asset->close());
      EXPECT_EQ(alerts.take().size(), 1u);
    }
    EXPECT_TRUE(top->save(status));
  }
  EXPECT_TRUE(a->close());
  EXPECT_NE(status.toString().find(L"The asset B"), std::wstring::npos) << status.toString();
  DocumentMgr::get()->impl()->closeAll();
  EXPECT_EQ(contents("top.design"), "Design: new root; C: new root; C_2: root; ");
}
}
}
