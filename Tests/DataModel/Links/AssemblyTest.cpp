// Documents that reference others are opened, saved, moved and closed: from copies and in place, with threads and
// without, in both forms.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentLocker.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/TentativeOpen.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MultiThread/DocumentOpener.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Request/ChangeBehavior.h"
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/entity/NamedValues.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Tasks.h"
#include "Tests/DataModel/Document/Listener.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include <atomic>
#include <fstream>
#include <functional>
#include <map>
#include <regex>
#include <set>
#include <thread>

namespace Qv {
namespace {
using Examples::Component;

// A view of nodes in another sheet.
class View : public Entity {
  QV_ENTITY_CLASS(View)
public:
  // Both constructors set up the member set, this one for a new entity and the other for an entity
  // whose id the caller gives.
  explicit View(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  View(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  // A std::set finds an element only while the order of its elements stays as it was when they
  // were inserted. References that compare differently once their target is loaded or deleted
  // would break that, which ASetStaysSortedAfterADeletionInAnotherAsset checks.
  std::set<StrongRef<EntityTests::Node>> nodes;
};
QV_IMPLEMENT_ENTITY_CLASS(View, Entity, "", "AssemblyTest.View", 0)
void View::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("nodes", &nodes); }

struct AssemblyOptions {
  // With copies, an assembly works with copies of its parts in a folder "_XRef_" beside them, and
  // without, with the part files themselves. In the four sets below, threads and binary are either
  // both on or both off.
  bool copies, threads, binary;
};

class AssemblyTest : public LinkedDocumentsTest, public testing::WithParamInterface<AssemblyOptions> {
protected:
  // "*" stands for the folder of the copies.
  static std::string files(const std::string& text) {
    return std::regex_replace(text, std::regex("\\*"), GetParam().copies ? "_XRef_/" : "");
  }
  // The bolt is reached by two ways, through left and through right, so that tests see whether a
  // shared part is opened, reported and closed once. The tree is "top(left(bolt) right(bolt))".
  void makeDiamond(const std::string& in) const {
    make(in + "parts/bolt");
    make(in + "left", {in + "parts/bolt"});
    make(in + "right", {in + "parts/bolt"});
    make(in + "top", {in + "left", in + "right"});
  }
  // Checks that the open gives no document and an error, and hands back the text, so that callers
  // need to look only at its wording.
  std::string failureOf(const std::string& name) const {
    Alerts alerts;
    Status status;
    EXPECT_FALSE(DocumentMgr::get()->open(path(name), status, nullptr));
    EXPECT_TRUE(status.isError());
    return ToHString(status.toString());
  }
  // Makes a binary copy of the document. Assets that nobody has loaded are taken over as they are stored, in XML, too.
  void copyUnread(const std::string& name, const std::string& copy) const {
    Status status;
    // Nothing between this open and the copy may ask for the document's entities. That would load
    // the asset, and then the copy would no longer take it over as it is stored.
    Document* const document = DocumentMgr::get()->open(path(name), status, nullptr);
    document->saveCopyAs(path(copy), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    document->close();
  }
  // Loads the target of one instance by hand and returns what the status says. Callers take an
  // empty text for success. The cast is needed because child() gives the reference as const, while
  // loading changes it.
  static std::wstring load(const Document* document, const std::string& part) {
    Status status;
    const_cast<XSegEntityRef*>(root(document, part)->child().xSegRef())->loadTarget(status);
    return status.toString();
  }

private:
  // As members, the switches are constructed after the base fixture and destroyed before it. So
  // they are in force for the whole test body, including the files that make writes there.
  const ReferenceSpecificVersionSwitch m_copies{GetParam().copies};
  const BinaryPersistenceSwitch m_binary{GetParam().binary};
  const OptionSwitch<MultiThreadOptionGroup::multiThreadLoad, MultiThreadOptionGroup::multiThreadLoad> m_threads{
      GetParam().threads};
};

INSTANTIATE_TEST_SUITE_P(, AssemblyTest,
                         testing::Values(AssemblyOptions{true, true, true}, AssemblyOptions{false, true, true},
                                         AssemblyOptions{true, false, false}, AssemblyOptions{false, false, false}),
                         [](const testing::TestParamInfo<AssemblyOptions>& test) {
                           // The names of the four runs are "copies", "inPlace",
                           // "copiesOneThreadXml" and "inPlaceOneThreadXml".
                           return std::string(test.param.copies ? "copies" : "inPlace") +
                                  (test.param.threads ? "" : "OneThreadXml");
                         });

TEST_P(AssemblyTest, ACopiedProjectKeepsToItsOwnFolder) {
  makeDiamond("old/");
  EXPECT_EQ(openFiles(), "");
  // Copies the files with the identities that are stored in them. From here on two projects exist
  // that differ only by their folder, which makes it easy to mix up their documents when both are
  // open.
  std::filesystem::copy(folder() / "old", folder() / "new", std::filesystem::copy_options::recursive);
  // The other name shows in the trees below which of the two bolts an assembly has found: bolt in
  // the old folder, screw in the new one.
  rename("new/parts/bolt", L"screw");
  Document* const old = open("old/top");
  Document* const top = open("new/top");
  EXPECT_EQ(tree(old), "top(left(bolt) right(bolt))");
  EXPECT_EQ(tree(top), "top(left(screw) right(screw))");
  save(top);
  EXPECT_TRUE(old->close());
  EXPECT_EQ(openFiles(), files("new/parts/*bolt new/*left new/*right new/top"));
  EXPECT_TRUE(top->close());
  EXPECT_EQ(openFiles(), "");
  // Without the old folder, a link that still led there would now fail, so this open proves that
  // the save has written links within the new folder.
  std::filesystem::remove_all(folder() / "old");
  EXPECT_EQ(tree(open("new/top")), "top(left(screw) right(screw))");
}

TEST_P(AssemblyTest, AnAssemblyThatHasMovedToItsPartMovesOnWithIt) {
  make("parts/bolt");
  make("tops/top", {"parts/bolt"});
  // The stored link is "../parts/bolt.design". It happens to lead to the bolt from the folder
  // "parts", too, so the open below succeeds without any change of the link.
  std::filesystem::rename(file("tops/top"), file("parts/top"));
  Document* const top = open("parts/top");
  save(top);
  top->close();
  // Now "../parts" no longer exists. The part is found only if the save above has written the link
  // anew from the new place of the assembly, as a path to a file beside it.
  std::filesystem::rename(folder() / "parts", folder() / "new");
  EXPECT_EQ(tree(open("new/top")), "top(bolt)");
}

// "proj" uses a library. The library is mounted into its folder, and also has another path.
TEST_P(AssemblyTest, RelativeLinksLeadToTheSameFilesHoweverADocumentIsOpened) {
  for (const char* const name : {"data/deep/proj", "shared"}) std::filesystem::create_directories(folder() / name);
  // The target of a symbolic link is read from the folder that holds the link. "cad" is thus
  // another name for data/deep/proj, "cad/lib" goes up three levels from there to shared/lib, and
  // "cad/self" leads back to the project folder.
  std::filesystem::create_directory_symlink("data/deep/proj", folder() / "cad");
  std::filesystem::create_directory_symlink("../../../shared/lib", folder() / "cad/lib");
  std::filesystem::create_directory_symlink(".", folder() / "cad/self");
  make("shared/common/bolt");
  make("shared/lib/sub", {"shared/common/bolt"});
  make("data/nut");
  make("cad/pin");
  make("cad/top", {"cad/lib/sub", "data/nut", "data/deep/proj/self/pin"});
  std::filesystem::create_symlink("data/deep/proj/top.design", file("top"));
  // Four names of one file. The last one differs by how it is read: the file system follows cad
  // first and gets to data/deep/proj/top, while striking out "cad/.." as text would give a folder
  // "proj" that doesn't exist.
  for (const std::string name : {"cad/top", "data/deep/proj/top", "top", "cad/../proj/top"}) {
    SCOPED_TRACE(name);
    Document* const top = open(name);
    EXPECT_EQ(tree(top), "top(sub(bolt) pin nut)");
    std::wstring paths;
    for (const auto& [linkName, link] : LinkMgr::find(top)->allLinkInfos()) paths += link->toPath() + L" ";
    // The path to the sub-assembly goes through the mounted folder lib, the detour by self is
    // gone, and the nut is two levels above data/deep/proj, in data. The result must be the same
    // for each name and after each save, since every round reads what the round before has
    // written.
    EXPECT_EQ(paths, L"lib/sub.design pin.design ../../nut.design ");
    save(top);
    top->close();
  }
}

TEST_P(AssemblyTest, RelativeLinksDoNotDependOnTheCurrentFolder) {
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::create_directories(folder() / "parts");
  std::filesystem::create_directories(folder() / "tops");
  // The current folder belongs to the whole process. It is the project's folder only while the
  // files are made and is set back before the open, so that a link that was computed from the
  // current folder would show a wrong path.
  std::filesystem::current_path(folder());
  make("parts/bolt");
  make("tops/top", {"parts/bolt"});
  std::filesystem::current_path(before);
  Document* const top = open("tops/top");
  EXPECT_EQ(tree(top), "top(bolt)");
  EXPECT_EQ(onlyLink(top)->toPath(), L"../parts/bolt.design");
}

TEST_P(AssemblyTest, AProjectOfSymbolicLinksToFilesKeepsItsParts) {
  make("project/bolt");
  make("project/top", {"project/bolt"});
  std::filesystem::create_directory(folder() / "store");
  // The real file gets a name without the extension, in a folder without any bolt. If links were
  // followed from the real file, the part would be looked for in "store"; it is found only from
  // the folder of the symbolic link.
  std::filesystem::rename(file("project/top"), folder() / "store/1");
  std::filesystem::create_symlink("../store/1", file("project/top"));
  // The second round opens what the first one has saved, so a save that computes the links from
  // the folder "store" fails there.
  for (int round = 0; round < 2; ++round) {
    Document* const top = open("project/top");
    EXPECT_EQ(tree(top), "top(bolt)");
    save(top);
    top->close();
  }
}

TEST_P(AssemblyTest, ADocumentKeepsItsPartsWhenItsPathLeadsElsewhere) {
  make("old/bolt");
  make("old/top", {"old/bolt"});
  make("new/top");
  std::filesystem::create_directories(folder() / "empty");
  // "current" is turned to a folder that has another top, and then to one that has none. In both
  // cases the open document must go on as the one that was read from "old".
  for (const std::string name : {"new", "empty"}) {
    SCOPED_TRACE(name);
    std::filesystem::create_directory_symlink("old", folder() / "current");
    Document* const top = open("current/top");
    // The path of the document stays the same text, but from here it names another file or no
    // file. The save below therefore writes to the new place, and the links in it have to lead
    // back to old/bolt.
    std::filesystem::remove(folder() / "current");
    std::filesystem::create_directory_symlink(name, folder() / "current");
    EXPECT_EQ(LinkUtility::realPath(path("current/top")), LinkUtility::realPath(path(name + "/top")));
    save(top);
    EXPECT_NE(DocumentMgr::get()->document(path("old/top")), top);
    EXPECT_TRUE(top->close());
    EXPECT_EQ(tree(open("current/top")), "top(bolt)");
    // The document from the line above is still open under a path through "current". It has to
    // close before that symbolic link is removed and made again for the next round.
    DocumentMgr::get()->impl()->closeAll();
    std::filesystem::remove(folder() / "current");
  }
}

TEST_P(AssemblyTest, AMissingAssociativePartSurvivesASave) {
  make("bolt");
  make("top", {"bolt"}, ELinkType::eAssociative);
  // The part goes away under its own name but keeps its content, so that it can come back later as
  // the same document. Since the link is associative, the assembly opens nevertheless, and "?"
  // stands for the instance without a part.
  std::filesystem::rename(file("bolt"), file("away"));
  Document* top = open("top");
  EXPECT_EQ(tree(top), "top(?)");
  EXPECT_EQ(onlyLink(top)->status(), ELinkStatus::eUnresolved);
  EXPECT_EQ(load(top, "bolt"),
            L"Could not resolve the referenced document: bolt.design. Referencing document: top.design.\n"
            L"Could not find the referenced document");
  // This save runs while the target is unknown. It has to write the reference as it was read; a
  // null in its place would be noticed only below, when the file is back.
  save(top);
  top->close();

  top = open("top");
  // The file returns while the assembly is open. The reference still waits, so an explicit load
  // resolves it without opening the assembly again.
  std::filesystem::rename(file("away"), file("bolt"));
  EXPECT_EQ(load(top, "bolt"), L"");
  EXPECT_EQ(tree(top), "top(bolt)");
  top->close();
  EXPECT_EQ(openFiles(), "");
  EXPECT_EQ(tree(open("top")), "top(bolt)");
}

// The older version is there after a backup was restored, or when a part comes later than the assembly that was saved
// with it.
TEST_P(AssemblyTest, WhatAnOlderVersionOfAPartLacksStaysReferredTo) {
  // Three versions of the bolt are made. "older" has only the root, "newer" adds thread and
  // washer, and "changed" is the older one with an edit of its own, so it is no ancestor of the
  // newer one. The assembly is built with the newer version.
  Document* const bolt = create("bolt");
  save(bolt);
  std::filesystem::copy_file(file("bolt"), file("older"));
  for (const char* const name : {"thread", "washer"})
    root(bolt)->segment()->addRoot(Node::make(root(bolt)->segment()), name);
  save(bolt);
  bolt->close();
  std::filesystem::copy_file(file("bolt"), file("newer"));
  std::filesystem::copy_file(file("older"), file("changed"));
  rename("changed", L"pin");
  make("top", {"bolt"});
  Document* top = open("top");
  // Looks up the entity at each call, because top is closed and opened many times below and an
  // entity from an earlier round would be gone.
  const auto observer = [&] { return root(top, "observer"); };
  root(top)->segment()->addRoot(EntityTests::Watcher::make(root(top)->segment()), "observer");
  // The observer depends on the bolt in three ways: it owns a reference to the thread, has a
  // passive one to the washer and is subscribed to the thread. Each way is saved differently, and
  // each has to survive a save without its target.
  observer()->child(root(partOf(top), "thread"));
  observer()->setValue("washer", new PassiveRef<Entity>(root(partOf(top), "washer").target()));
  root(partOf(top), "thread")->subscribe(static_cast<EntityTests::Watcher*>(observer().target()));
  Asset* const second = createAsset(top, L"Second");
  second->addAssetRef(partOf(top)->asset(0u), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative);
  second->markDirty(/*newRevision*/ true);
  save(top);
  top->close();

  // Opens the assembly with that version of the bolt. Even with the newer bolt, "top" causes a warning, since it may
  // refer to something that only the changed bolt had.
  const auto openWith = [&](const std::string& version, const std::string& assembly) {
    std::filesystem::copy_file(file(version), file("bolt"), std::filesystem::copy_options::overwrite_existing);
    Status status;
    Document* const document = DocumentMgr::get()->open(path(assembly), status, nullptr);
    EXPECT_EQ(status.isWarning(), version != "newer" || assembly == "top") << assembly << " with " << version;
    return document;
  };
  top = openWith("older", "top");
  // Called while nothing is loaded that refers to the part.
  LinkMgr::find(top)->updateLinksOnDisk(/*checkDocument*/ false);
  // The asset is closed and loaded again inside the open document, so the references are also read
  // while the older part is already there. The save that follows writes them without their
  // targets.
  EXPECT_TRUE(top->asset(0u)->close());
  Status loading;
  top->asset(0u)->fullyInitializeIfNeeded(loading);
  top->markDirty(/*newVersion*/ true);
  save(top);
  top->close();
  // Each round saves over the result of the round before, so what a round with an older part loses
  // is lost for the rest. The last round brings the newer bolt, where thread, washer and
  // subscription have to be found again.
  for (const std::string version : {"older", "changed", "older", "newer"}) {
    const bool isOlder = version != "newer";
    Status status;
    top = openWith(version, "top");
    top->asset(0u)->fullyInitializeIfNeeded(status);
    const Node* const thread = root(partOf(top), "thread").target();
    EXPECT_EQ(!thread, isOlder);
    {
      // The new entity gets no id that is referred to.
      const StrongRef<Node> slot = Node::make(root(partOf(top))->segment());
      EXPECT_EQ(observer()->child().target(), thread);
    }
    EXPECT_EQ(observer()->getValue<PassiveRef<Entity>>("washer")->getTarget(), root(partOf(top), "washer").target());
    EXPECT_TRUE(isOlder || thread->hasEntityObserver(static_cast<EntityTests::Watcher*>(observer().target())));
    EXPECT_TRUE(!isOlder || load(top, "observer").find(L"An older version") != std::wstring::npos);
    // True only in the first round, while thread and washer are missing. The clone and the copied
    // asset thus get references that have no target yet, and later rounds check that these find
    // the same thread as the original.
    if (!root(top, "pasted")) {
      Segment* const design = root(top)->segment();
      CloningContext context;
      CloneManager::EntityMap clones;
      top->transactionMgr()->start(L"Paste");
      ASSERT_TRUE(CloneManager::get()->copy({observer()}, context) &&
                  CloneManager::get()->paste({{design, design}}, clones, context));
      design->addRoot(clones.at(observer()), "pasted");
      top->transactionMgr()->commit();
      CloneManager::get()->clear();
      Document* const other = create("other");
      DocumentMgr::get()->copyAssetsToDocument({top->asset(0u)}, other, status, false, false, false, nullptr);
      save(other);
      other->close();
    }
    EXPECT_EQ(root(top, "pasted")->child().target(), thread);
    // An undo restores the stored state of the observer. That state has to contain the references
    // that still wait for their target, or the save below would write them as null.
    top->transactionMgr()->start(L"Edit");
    observer()->number(1);
    top->transactionMgr()->commit();
    top->transactionMgr()->undo();
    save(top);
    top->close();
    openWith(version, "other")->close();
  }
}

TEST_P(AssemblyTest, AnOpenTellsOnceOfAPartThatIsOlderThanTheSavedOne) {
  const auto copy = [this](const char* from, const char* to) {
    std::filesystem::copy_file(file(from), file(to), std::filesystem::copy_options::overwrite_existing);
  };
  make("parts/bolt");
  copy("parts/bolt", "older");
  rename("parts/bolt", L"screw");
  // The assemblies are saved with the part called screw. "older" is the state before that rename,
  // "changed" branches off from the older one, and "newer" and "copied" go on from the screw. A
  // warning is due for the first two, since they lack the state that was referred to.
  make("left", {"parts/bolt"});
  make("top", {"parts/bolt", "left"});
  copy("older", "changed");
  rename("changed", L"pin");
  copy("parts/bolt", "newer");
  rename("newer", L"nut");
  copyUnread("parts/bolt", "copied");
  rename("copied", L"rivet");
  // The keys are pointers, so the order of the rounds isn't fixed. That does no harm because each
  // round puts its own version into place first. One warning is expected although the bolt is
  // reached both directly and through left.
  for (const auto& [version, warnings] :
       std::map<const char*, unsigned>{{"older", 1}, {"changed", 1}, {"newer", 0}, {"copied", 0}}) {
    copy(version, "parts/bolt");
    Status status;
    Document* const top = DocumentMgr::get()->open(path("top"), status, nullptr);
    EXPECT_EQ(status.topLevelStatusCodes().size(), warnings) << version << ": " << ToHString(status.toString());
    top->close();
  }
}

TEST_P(AssemblyTest, AMissingOrDamagedPartLeavesNothingOpen) {
  make("nut");
  make("bolt");
  make("sub", {"bolt"});
  make("other", {"bolt"});
  make("top", {"nut", "sub", "other"});
  // Open before the failures and used by top as well. It shows that giving up a failed open closes
  // only what that open has brought: at the end the nut is the one open file and has no lock left.
  Document* const nut = open("nut");
  std::filesystem::remove(file("bolt"));
  EXPECT_NE(failureOf("top").find("Could not find referenced document: " + file("bolt").string()), std::string::npos);
  std::ofstream(file("bolt")) << "no package";
  const std::string failure = failureOf("top"), reason = file("bolt").string() + " is not a valid zip package";
  EXPECT_TRUE(failure.starts_with("Could not find referenced document: bolt.design")) << failure;
  EXPECT_NE(failure.find(reason), std::string::npos);
  // The first and the last place of the reason are the same, so it is told once, although both sub
  // and other need the bolt.
  EXPECT_EQ(failure.find(reason), failure.rfind(reason)) << failure;
  std::filesystem::remove(file("bolt"));
  make("bolt");
  // A std::fstream opens for reading and writing and doesn't truncate. The file keeps its
  // beginning and is damaged from byte 60 on, unlike the text file above, which is no package from
  // the start.
  std::fstream(file("bolt")).seekp(60) << std::string(500, 'x');
  EXPECT_NE(failureOf("top").find("bolt.design"), std::string::npos);
  // With copies, the damaged file is read by way of the copies' folder. The message should still
  // name the file that the user knows.
  EXPECT_EQ(failureOf("top").find("_XRef_"), std::string::npos);
  EXPECT_EQ(openFiles(), "nut");
  EXPECT_EQ(nut->lockCount(), 0u);
}

// The application has forgotten addAssetRef, or an undo has brought back an entity that refers to the part.
TEST_P(AssemblyTest, TheSaveNamesReferencesThatItsAssetHasNotDeclared) {
  make("bolt");
  make("top");
  Document *const top = open("top"), *const bolt = open("bolt");
  // Marks the asset as changed before each save, so that the save really writes and looks at the
  // references again. Undeclared references are told in the status but don't make the save fail.
  const auto saved = [&] {
    Alerts alerts;
    Status status;
    top->asset(0u)->markDirty(/*newRevision*/ true);
    EXPECT_TRUE(top->save(status, nullptr) && !status.isError());
    return ToHString(status.toString());
  };
  root(top)->child(root(bolt));
  const std::string text = saved();
  for (const char* const name : {"top", "bolt"}) EXPECT_NE(text.find(name), std::string::npos) << text;
  ASSERT_TRUE(top->asset(0u)->addAssetRef(bolt->asset(0u), ELinkType::eRequired, EPathType::eRelative));
  EXPECT_EQ(saved(), "");
  TransactionMgr* const history = top->transactionMgr();
  history->start(L"Delete");
  root(top)->child({});
  history->commit();
  // This removal is outside the transaction, so the undo below brings back the entity's reference
  // to the bolt but not the asset's. The save then has to name the assembly again.
  ASSERT_TRUE(top->asset(0u)->removeAssetRef(bolt->asset(0u)));  // the bolt closes with its last reference
  EXPECT_EQ(openFiles(), "top");
  history->undo();
  EXPECT_NE(saved().find("top"), std::string::npos);
}

TEST_P(AssemblyTest, AnAssemblyCanBeUsedWithoutPartsThatTheirAddInCanNotComplete) {
  make("bolt");
  make("part");
  make("top", {"part", "bolt"});
  make("other", {"part"});
  // Parts are completed before the assets that reference them.
  const auto useWithout = [](Document* assembly, int parts) {
    // The hook throws for the first assets that are completed, as many as "parts" says. With 2,
    // both parts of top fail and top itself, which comes after them, succeeds. The counter lives
    // in the lambda, hence mutable.
    g_onAddInHook = [parts](const std::string& hook) mutable {
      if (hook == "postFullyInitializeAsset" && parts-- > 0) throw Exception(L"No licence");
    };
    Status status;
    assembly->asset(0u)->fullyInitializeIfNeeded(status);
    // The hook is shared by all documents. Without this reset, later completions outside the
    // lambda would still count.
    g_onAddInHook = nullptr;
    return status;
  };
  Status opened;
  Document* const top = DocumentMgr::get()->open(path("top"), opened, nullptr);
  EXPECT_TRUE(useWithout(top, 2).isError());  // this use loads the parts, so it fails with them
  // The same two failures lead to another result than before. The parts are loaded by now, so
  // their trouble is only told in the status, and the assembly can be used.
  const Status status = useWithout(top, 2);
  EXPECT_FALSE(status.isError());
  for (const wchar_t* const text : {L"part.design is not complete: No licence", L"bolt.design is not complete"})
    EXPECT_NE(status.toString().find(text), std::wstring::npos);
  Document* const other = DocumentMgr::get()->open(path("other"), opened, nullptr);
  EXPECT_FALSE(useWithout(other, 1).isError());
  for (Document* const assembly : {top, other}) {
    assembly->transactionMgr()->start(L"Rename");
    root(assembly)->name(L"changed");
    assembly->transactionMgr()->commit();
    assembly->transactionMgr()->undo();
  }
  EXPECT_EQ(tree(top), "top(bolt part)");
  EXPECT_TRUE(partOf(top)->asset(0u)->fullyInitialized());  // the part has been used by itself in between
}

TEST_P(AssemblyTest, APartWithoutTheAssetIsToldAndNotKeptOpen) {
  make("bolt");
  make("top", {"bolt"});
  make("other");
  // The file that now has the bolt's name is a sound document, but with another asset. So the link
  // finds a file and the reference finds no target, which is a warning and not a failed open.
  std::filesystem::rename(file("other"), file("bolt"));
  Status status;
  Document* const top = DocumentMgr::get()->open(path("top"), status, nullptr);
  ASSERT_TRUE(top && status.isWarning());
  EXPECT_NE(status.toString().find(L"bolt.design lacks a design that top.design references"), std::wstring::npos);
  EXPECT_NE(load(top, "bolt").find(L"Could not find the necessary asset"), std::wstring::npos);
  // The wrong document was opened to look for the asset. As nothing refers to it, it has to be
  // closed again.
  EXPECT_EQ(openFiles(), "top");
  EXPECT_TRUE(top->asset(0u)->xAssetRef(0u)->isNull());
}

TEST_P(AssemblyTest, APartWhoseAssetIsClosedIsTold) {
  Document* const part = create("part");
  createAsset(part, L"Second");
  save(part);
  part->close();
  // The two assemblies use different assets of the part: top the first one and other the second.
  // Opening top therefore keeps the part open without needing the asset that is closed below.
  make("top", {"part"});
  Document* const other = create("other");
  Status status;
  const Document* const used = DocumentMgr::get()->openForReference(path("part"), status, nullptr);
  EXPECT_TRUE(other->asset(0u)->addAssetRef(used->asset(1u), ELinkType::eRequired, EPathType::eRelative));
  save(other);
  other->close();
  // The part stays open without its second asset. When other is opened, it meets this document and
  // not the file, so the asset can't be found although the file has it.
  EXPECT_TRUE(partOf(open("top"))->asset(1u)->close());
  DocumentMgr::get()->open(path("other"), status, nullptr);
  EXPECT_EQ(status.toString(),
            L"part.design is open without a design that other.design references. Close both to find it again.");
}

TEST_P(AssemblyTest, ACycleOfFilesIsReportedAndKept) {
  make("a");
  make("b", {"a"});
  // Open documents can't be linked in a cycle, so the cycle is put together from files. This keeps
  // a b that uses a; then b gives up its use, a starts to use b, and the kept file replaces b.
  std::filesystem::copy_file(file("b"), file("bUsesA"));
  Document* b = open("b");
  b->asset(0u)->segment(SegmentType::eDesign)->removeRoot("a");
  b->asset(0u)->clearAssetRefs();
  save(b);
  b->close();
  Document* a = open("a");
  use(a, "b");
  save(a);
  a->close();
  std::filesystem::copy_file(file("bUsesA"), file("b"), std::filesystem::copy_options::overwrite_existing);

  for (int round = 0; round < 2; ++round) {
    Status status;
    // Atomic because the receiver may be called by threads that load documents. The file exists,
    // so the log must not say that it could not be found; what is wrong is the cycle.
    std::atomic<bool> isSaidToBeMissing = false;
    AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) {
      if (entry.text.find(L"Could not find") != std::wstring::npos) isSaidToBeMissing = true;
    });
    a = DocumentMgr::get()->open(path("a"), status, nullptr);
    // The receiver refers to a local variable of this round and has to be taken off before that
    // goes away.
    AppLogMgr::receiver({});
    ASSERT_TRUE(a && !isSaidToBeMissing);
    EXPECT_EQ(status.getLastTopLevelStatusCode().message(),
              L"The document links to itself, which is incorrect, the document: b.design\n");
    EXPECT_EQ(openFiles(), files("*b a"));
    a->asset(0u)->fullyInitializeIfNeeded(status);
    b = DocumentMgr::get()->document(0u);
    EXPECT_NE(load(b, "a").find(L"Could not open the referenced document"), std::wstring::npos);
    EXPECT_EQ(tree(a), "a(b(?))");
    // A copy of a part can't be saved, so b is written only in place. The second round then opens
    // the saved files and has to find the same cycle, not a reference that was dropped.
    if (!GetParam().copies) save(b);
    save(a);
    EXPECT_TRUE(a->close());
    EXPECT_EQ(openFiles(), "");
  }
}

// An undo may bring the asset back, and until then it keeps open what it references.
TEST_P(AssemblyTest, WhatIsDeletedStillCountsInACycle) {
  for (const bool isUserDeleted : {true, false}) {
    SCOPED_TRACE(isUserDeleted);
    make("bolt");
    make("top");
    Document *const top = open("top"), *const bolt = open("bolt");
    Asset *const user = createAsset(top, L"user"), *const used = createAsset(bolt, L"used");
    // The reference goes from a second asset of top to a second asset of bolt, while the one that
    // is refused below joins their first assets. The cycle is thus one of documents and not of
    // single assets.
    ASSERT_TRUE(user->addAssetRef(used, ELinkType::eRequired, EPathType::eRelative));
    Status status;
    (isUserDeleted ? user : used)->markForDelete(status);
    EXPECT_FALSE(bolt->asset(0u)->addAssetRef(top->asset(0u), ELinkType::eRequired, EPathType::eRelative));
    EXPECT_TRUE(DocumentMgr::get()->impl()->closeAll());
  }
}

TEST_P(AssemblyTest, ARefusedReferenceChangesNothing) {
  make("bolt");
  make("top", {"bolt"});
  Document* const bolt = open("bolt");
  {
    // Covers the documents that are opened only to try the reference. When the reference is
    // refused, top has no user and has to be closed at the end of this scope, as openFiles
    // confirms below.
    const TentativeOpen opened;
    Status status;
    const Document* const top = DocumentMgr::get()->openForReference(path("top"), status, nullptr);
    EXPECT_FALSE(bolt->asset(0u)->addAssetRef(top->asset(0u), ELinkType::eRequired, EPathType::eRelative));
  }
  const Document* const unsaved = create("unsaved");
  Alerts alerts;
  // The second refusal has another cause: the target was never saved, so there is no path that a
  // link could store. No half-made link may stay behind, which the last line checks.
  EXPECT_FALSE(bolt->asset(0u)->addAssetRef(unsaved->asset(0u), ELinkType::eRequired, EPathType::eAbsolute));
  EXPECT_EQ(openFiles(), "bolt unsaved");
  EXPECT_FALSE(LinkMgr::get(bolt)->hasLinks());
}

TEST_P(AssemblyTest, APartThatIsInsertedFromItsOwnWindowServesEachOfItsInstances) {
  make("part");
  make("top");
  Document* const part = open("part");
  // The lock stands for the part's own window. It keeps the part open while the assemblies come
  // and go.
  part->addLock(L"window");
  const auto insert = [&](const Document* top, const std::string& name) {
    ASSERT_TRUE(top->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative));
    const StrongRef<Node> instance = Node::make(root(top)->segment());
    instance->child(root(part));
    root(top)->segment()->addRoot(instance, name);
  };
  // The second round opens the saved assembly and declares the reference once more for another
  // instance, although the link already exists.
  for (const char* const name : {"first", "second"}) {
    Document* const top = open("top");
    insert(top, name);
    save(top);
    top->close();
  }
  // The second instance is taken out first, then the first one. After the first removal the other
  // instance still needs the part, so the tree is "top(part)" even after a new open. After the
  // second one nothing uses the link and it disappears.
  for (const char* const last : {"top(part)", "top"}) {
    Document* const top = open("top");
    const std::string name = std::string(last) == "top" ? "first" : "second";
    const Asset* const used = root(top, name)->child()->asset();
    root(top)->segment()->removeRoot(name);
    top->asset(0u)->removeAssetRef(used);
    save(top);
    EXPECT_EQ(tree(top), last);
    top->close();
    EXPECT_EQ(tree(open("top")), last);
    open("top")->close();
  }
  EXPECT_TRUE(LinkMgr::find(open("top"))->allLinkInfos().empty());
  part->releaseLock(L"window");
}

TEST_P(AssemblyTest, AnUndoneAndRedoneComponentHasItsPart) {
  make("part");
  make("top");
  Document* const top = open("top");
  Segment* const design = root(top)->segment();
  TransactionMgr* const history = top->transactionMgr();
  Status status;
  history->start(L"Insert");
  // The test doesn't call addAssetRef: the component sees to the reference to its part by itself.
  // Therefore undo and redo of the component have to take back and renew the asset's reference,
  // too.
  design->addRoot(Component::make(design, root(DocumentMgr::get()->openForReference(path("part"), status, nullptr))),
                  "component");
  history->commit();
  if (GetParam().copies) std::filesystem::rename(file("part"), file("away"));  // the copy of the part is enough
  for (int step = 0; step < 2; ++step) {
    history->undo();
    history->redo();
  }
  const StrongRef<Component> component = design->rootEntity("component");
  ASSERT_TRUE(component->part());
  // The part that the component shows has to be the same asset that the reference leads to.
  // Otherwise the save would tell of an undeclared reference and the status below would not be ok.
  EXPECT_EQ(component->part()->asset(), top->asset(0u)->refdAsset(0u));
  top->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(top->save(status) && status.isOk()) << status.toString();
}

// The part itself is open, too, and has unsaved changes.
TEST_P(AssemblyTest, AnUndoneDeletionLeavesAComponentWithTheCopyOfItsPart) {
  make("part");
  Document* const created = create("top");
  Segment* const design = root(created)->segment();
  Status status;
  // Here the component is added outside a transaction, to a document that is then saved and
  // closed. The later deletion thus is the first step in the history of the document that is
  // opened again.
  design->addRoot(Component::make(design, root(DocumentMgr::get()->openForReference(path("part"), status, nullptr))),
                  "component");
  createAsset(created, L"Second");
  save(created);
  created->close();
  Document* const part = open("part");
  part->addLock(L"window");
  Document* const top = open("top");
  const auto shown = [&] { return StrongRef<Component>(root(top)->segment()->rootEntity("component"))->part(); };
  // The document that the component shows before the deletion: with copies the copy, not the one
  // in the window. The undo must lead to this same document and not to the open original with its
  // changes.
  const Document* const before = shown()->segment()->document();
  top->transactionMgr()->start(L"Delete");
  root(top)->segment()->removeRoot("component");
  top->transactionMgr()->commit();
  top->transactionMgr()->undo();
  EXPECT_EQ(shown()->segment()->document(), before);
  part->releaseLock(L"window");
  top->close();
  EXPECT_TRUE(open("top")->asset(0u)->close());  // the top closes with the last use of its part
}

// A part is taken out in one of several ways. Then its file changes, or only its window. From then on everybody sees
// the file, no save writes what was given up, and an undo has a part to show.
TEST_P(AssemblyTest, APartThatWasTakenOutComesBackAsItsFileIs) {
  // Gives the name of the innermost part. A component of "part" is asked directly, while for "sub"
  // the way goes on through the component inside it, so both cases can be compared with the same
  // expected name.
  const auto shown = [](const StrongRef<Component>& component) {
    if (!component || !component->part()) return std::wstring(L"nothing");
    const Document* const part = component->part()->segment()->document();
    const StrongRef<Component> below = root(part)->segment()->rootEntity("component");
    return root(below ? below->part()->segment()->document() : part)->name();
  };
  const auto insert = [](Segment* design, const Document* part) {
    design->addRoot(Component::make(design, root(part)), "component");
  };
  const auto reference = [this](const std::string& name) {
    Status status;
    const Document* const part = DocumentMgr::get()->openForReference(path(name), status, nullptr);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    return part;
  };
  // The order matters: removal >= eDeleted below covers eDeleted and eDeletedWithAsset, the two
  // cases in which an undo brings the component back. With four changes and two inserted files
  // there are 32 rounds.
  enum ERemoval { eCancelled, eUndone, eDeleted, eDeletedWithAsset };
  enum EChange { eSaved, eGivenUp, eByOtherProgram, eBySaveAs };
  for (const ERemoval removal : {eCancelled, eUndone, eDeleted, eDeletedWithAsset})
    for (const EChange change : {eSaved, eGivenUp, eByOtherProgram, eBySaveAs})
      for (const std::string inserted : {"part", "sub"}) {
        SCOPED_TRACE(inserted + ", removal " + std::to_string(removal) + ", change " + std::to_string(change));
        for (const char* const name : {"part", "sub", "new", "top"}) make(name);
        insert(root(open("sub"))->segment(), reference("part"));
        save(open("sub"));
        open("sub")->close();

        Document* top = open("top");
        top->addLock(L"window");
        TransactionMgr* const history = top->transactionMgr();
        Asset* const second = createAsset(top, L"Second");
        Segment* const design = second->segment(SegmentType::eDesign);
        // Only the case of given-up changes needs the part in a window of its own. If the part
        // itself is inserted, it is then taken from that window and not opened for reference.
        Document* const window = change == eGivenUp ? open("part") : nullptr;
        if (window) window->addLock(L"window");
        history->start(L"Insert");
        insert(design, window && inserted == "part" ? window : reference(inserted));
        removal == eCancelled ? history->abort() : history->commit();
        if (removal == eUndone) history->undo();
        Status status;
        if (removal >= eDeleted) {
          history->start(L"Delete");
          removal == eDeleted ? design->removeRoot("component") : second->markForDelete(status);
          history->commit();
        }

        if (change == eSaved) {
          rename("part", L"new");
        } else if (change == eGivenUp) {
          root(window)->name(L"given up");
          // The part has unsaved changes when its window lets go of it. They must be dropped with
          // the window: the document may no longer count as one to save, even if the history of
          // top still holds it.
          window->asset(0u)->markDirty(/*newRevision*/ true);
          window->releaseLock(L"window");
          EXPECT_EQ(std::ranges::count(DocumentMgr::get()->dirtyDocuments(), window), 0);
        } else if (change == eByOtherProgram) {
          // Replaces the file behind the library's back, with a plain rename. The other cases go
          // through the library, by a save or a saveAs onto the same path.
          std::filesystem::rename(file("new"), file("part"));
        } else {
          Document* const other = open("new");
          other->saveAs(path("part"), status);
          other->close();
        }
        save(top);

        // Given-up changes were never written, so the file still says "part". The three other ways
        // leave a file whose root is called "new".
        const std::wstring now = change == eGivenUp ? L"part" : L"new";
        history->start(L"Insert again");
        insert(root(top)->segment(), reference("part"));
        history->commit();
        EXPECT_EQ(shown(root(top)->segment()->rootEntity("component")), now);
        EXPECT_EQ(root(open("part"))->name(), now);
        const Document* const edited = DocumentMgr::get()->openForReferenceXA(path("part"), top, status, nullptr);
        EXPECT_TRUE(edited && status.isOk()) << ToHString(status.toString());
        EXPECT_EQ(root(edited)->name(), now);
        if (removal >= eDeleted) {
          // The first undo takes back "Insert again", the second one the deletion. The component
          // that returns only has to show some part; it gets the current one when it is led over
          // in the transaction that follows.
          history->undo();
          history->undo();
          const StrongRef<Component> former = design->rootEntity("component");
          EXPECT_NE(shown(former), L"nothing");
          history->start(L"Lead over");
          former->part(root(edited));
          history->commit();
          EXPECT_EQ(shown(former), now);
        }
        save(top);
        top->releaseLock(L"window");
        DocumentMgr::get()->impl()->closeAll();
        EXPECT_EQ(openFiles(), "");
        top = open("top");
        // After a deletion was undone, the component is in the second asset, and the one that was
        // inserted again is gone. Otherwise it is in the first asset.
        Segment* const last = top->asset(removal >= eDeleted ? 1u : 0u)->segment(SegmentType::eDesign);
        top->asset(1u)->fullyInitializeIfNeeded(status);
        EXPECT_EQ(shown(last->rootEntity("component")), now);
        EXPECT_EQ(root(open("part"))->name(), now);
        DocumentMgr::get()->impl()->closeAll();
      }
}

TEST_P(AssemblyTest, APartCannotUseTheAssemblyWhoseClosedAssetShowsIt) {
  for (const char* const name : {"part", "top"}) make(name);
  Document *const part = open("part"), *const top = open("top");
  const DocumentLocker windows(L"test", {part, top});
  Asset* const second = createAsset(top, L"second");
  const auto use = [](Asset* user, Asset* used) {
    return user->addAssetRef(used, ELinkType::eRequired, EPathType::eRelative) != nullptr;
  };
  EXPECT_TRUE(use(second, part->asset(0u)));
  // The reference has to be in the file before the asset closes. Afterwards nothing loaded refers
  // to the part, but the second asset could be opened again and would complete the cycle, so the
  // part may not refer to top.
  save(top);
  EXPECT_TRUE(second->close());
  EXPECT_FALSE(use(part->asset(0u), top->asset(0u)));
}

TEST_P(AssemblyTest, DocumentsThatWerePutIntoEachOtherClose) {
  const std::array names{"part", "sub", "top"};
  for (const char* const name : names) make(name);
  for (const bool inRing : {false, true}) {
    std::vector<Document*> documents;
    for (const char* const name : names) {
      documents.push_back(open(name));
      documents.back()->addLock(L"window");
    }
    const auto insert = [&](unsigned part, unsigned into) {
      TransactionMgr* const history = documents[into]->transactionMgr();
      history->start(L"Insert");
      Segment* const design = root(documents[into])->segment();
      design->addRoot(Component::make(design, root(documents[part])), "component");
      history->commit();
    };
    // Each undone insertion stays in the history of its document. In the ring, the history of part
    // holds top, the history of top holds sub, and sub gets the part. If histories simply kept
    // documents open, none of the three could close first.
    insert(/*part*/ 2, /*into*/ 0);  // puts the documents into each other the wrong way round
    documents[0]->transactionMgr()->undo();
    if (inRing) {
      insert(/*part*/ 1, /*into*/ 2);
      documents[2]->transactionMgr()->undo();
    }
    insert(/*part*/ 0, /*into*/ 1);
    if (!inRing) {
      insert(/*part*/ 1, /*into*/ 2);
      // Since this removal isn't recorded, no undo can bring the component back, and only the rest
      // of the history still speaks of the sub-assembly.
      root(documents[2])->segment()->removeRoot("component");  // this change is outside any transaction
      documents[1]->stopTransacting();
    }
    root(documents[1])->segment()->removeRoot("component");
    // With the last window gone, no one can use the histories any more, so all three documents
    // have to close by themselves. Nothing here closes them explicitly.
    for (Document* const document : documents) document->releaseLock(L"window");
    EXPECT_EQ(openFiles(), "") << inRing;
  }
}

// The history of the part keeps the top open. The box leads to the part by another asset than the one that the others
// use.
TEST_P(AssemblyTest, DocumentsCloseThatWerePutIntoEachOtherThroughDifferentAssets) {
  std::map<std::string, Document*> documents;
  for (const char* const name : {"part", "box", "sub", "top"}) {
    make(name);
    documents[name] = open(name);
    documents[name]->addLock(L"window");
  }
  const auto [part, box, sub, top] =
      std::tuple(documents["part"], documents["box"], documents["sub"], documents["top"]);
  part->transactionMgr()->start(L"Insert");
  root(part)->segment()->addRoot(Component::make(root(part)->segment(), root(top)), "component");
  part->transactionMgr()->commit();
  part->transactionMgr()->undo();
  // Adds the chain from top to sub, from sub to box and from box to part. Together with the undone
  // insertion of top into part this makes a circle that the references alone don't have.
  for (const auto& [user, used] :
       {std::pair(createAsset(box, L"second"), part), {sub->asset(0u), box}, {top->asset(0u), sub}})
    EXPECT_TRUE(user->addAssetRef(used->asset(0u), ELinkType::eRequired, EPathType::eRelative));
  for (const auto& [name, document] : documents) document->releaseLock(L"window");
  EXPECT_EQ(openFiles(), "");
}

// Only the history of the assembly has kept the part open. The part closes with the next tasks, unless the user opens
// it.
TEST_P(AssemblyTest, APartStaysWhileItGetsAReferenceToItsFormerAssembly) {
  for (const char* const name : {"part", "top"}) make(name);
  Document* const top = open("top");
  top->addLock(L"window");
  for (const bool isOpened : {false, true}) {
    Status status;
    Document* const part = DocumentMgr::get()->openForReference(path("part"), status, nullptr);
    Segment* const design = root(top)->segment();
    top->transactionMgr()->start(L"Insert");
    design->addRoot(Component::make(design, root(part)), "component");
    top->transactionMgr()->commit();
    top->transactionMgr()->undo();
    // Allowed because the undo has taken back the use of the part, so this makes no cycle. The
    // part must stay valid during the call although nothing but the undone insertion has kept it
    // open.
    const XAssetRef* const reference =
        part->asset(0u)->addAssetRef(top->asset(0u), ELinkType::eRequired, EPathType::eRelative);
    ASSERT_TRUE(reference);
    EXPECT_EQ(reference->target(), top->asset(0u));
    Document* const opened = isOpened ? open("part") : nullptr;
    // Runs the close that was put off. Without the call the part would still be open at the check.
    // If the user has opened it in between, the same document has to remain.
    Application::get()->tasks().executeAll();
    EXPECT_EQ(DocumentMgr::get()->document(path("part")), opened);
    if (opened) opened->close();
    EXPECT_EQ(openFiles(), "top");
  }
  top->releaseLock(L"window");
}

// The part is in use when its last reference goes, so it would close with the next tasks.
TEST_P(AssemblyTest, APartStaysForWhoeverOpensItBeforeItsClose) {
  for (const char* const name : {"part", "top"}) make(name);
  Document* const top = open("top");
  for (const bool inContext : {false, true}) {
    const auto openPart = [&] {
      DocumentMgr* const mgr = DocumentMgr::get();
      Status status;
      return inContext ? mgr->openForReferenceXA(path("part"), top, status, nullptr)
                       : mgr->openForReference(path("part"), status, nullptr);
    };
    Document* const part = openPart();
    ASSERT_TRUE(top->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative));
    {
      // While the part is busy it can't close at once, so the removal of its last reference leaves
      // the close to the tasks. The scope ends before the part is opened again, which is the
      // moment that this test is about.
      const DocumentImpl::Busy busy(part->impl());
      top->asset(0u)->removeAssetRef(part->asset(0u));
    }
    EXPECT_EQ(openPart(), part);
    Application::get()->tasks().executeAll();
    // The new user came after the close was planned, so the planned close must not happen. isValid
    // is asked first because a closed document's pointer may not be used.
    ASSERT_TRUE(DocumentMgr::get()->isValid(part, /*acceptOpening*/ false));
    EXPECT_TRUE(part->close());
  }
}

// Each assembly keeps the part open as long as it has a component of the part, or may get one back. Meanwhile the UI
// thread changes and marks the part, and opens, asks and closes an assembly that shows the workers' assemblies.
TEST_P(AssemblyTest, WorkersWhoseAssembliesShareAPartLeaveItOpen) {
  const auto insert = [](const Document* document, const std::string& name, const StrongRef<Node>& body) {
    Segment* const design = document->asset(0u)->segment(SegmentType::eDesign);
    document->transactionMgr()->start(L"Insert");
    design->addRoot(Component::make(design, body), name);
    document->transactionMgr()->commit();
  };
  for (const char* const name : {"part", "above"}) make(name);
  Document *const part = open("part"), *const above = open("above");
  part->addLock(L"window");
  std::set<Document*> tops;
  for (const char* const name : {"a", "b", "c", "d"}) {
    make(name);
    insert(above, name, root(*tops.insert(open(name)).first));
  }
  // Keeps the four assemblies open when "above" closes. The workers hold plain pointers to them.
  const DocumentLocker windows(L"test", tops);
  save(above);
  above->close();
  std::vector<std::thread> workers;
  for (Document* const top : tops)
    workers.emplace_back([top, body = root(part), insert] {
      const TransactionUtil::TxnMgrThreadScope owner(top->transactionMgr());
      for (int round = 0; round < 300; ++round) {
        insert(top, "component", body);
        top->transactionMgr()->undo();
      }
    });
  // The UI thread changes the part while the workers refer to it: it fills and undoes its history,
  // marks it as changed and adds assets. The looks at "above" open and close a document that
  // refers to all four assemblies.
  for (int screw = 0; screw < 20; ++screw) {
    make(std::to_string(screw));
    insert(part, "component", root(open(std::to_string(screw))));
    part->transactionMgr()->undo();
    part->asset(0u)->property("physicalChangeGuid", std::to_wstring(screw));
    part->asset(0u)->markDirty(/*newRevision*/ true);
    EXPECT_TRUE(Asset::create(part, std::to_wstring(screw), part->asset(0u)->assetType(), nullptr,
                              part->asset(0u)->assetSubType()));
    for (int look = 0; look < 5; ++look) {
      Document* const shown = open("above");
      shown->asset(0u)->needAudit();
      EXPECT_TRUE(shown->close());
    }
  }
  for (std::thread& worker : workers) worker.join();
  // One lock is the window's, and each of the four assemblies has one because its history may
  // bring a component back. 5 in all: a lost or doubled count from the 300 rounds of each worker
  // would show here.
  EXPECT_EQ(part->lockCount(), 1 + tops.size());
  part->releaseLock(L"window");
}

// The documents that are given up don't close the part with their references, but its last other user does.
TEST_P(AssemblyTest, APartClosesThoughItsLastUserLetsGoDuringAFailedOpen) {
  for (const char* const name : {"part", "top"}) make(name);
  make("given up", {"part"});
  Document* top = nullptr;
  const std::function<void()> letGo = [&] { top->asset(0u)->clearAssetRefs(); };
  const std::function<void()> inWorker = [&] {
    std::thread([&] {
      const TransactionUtil::TxnMgrThreadScope owner(top->transactionMgr());
      letGo();
    }).join();
  };
  // Four ways to let go of the part: not at all, in this thread, in another thread and by closing
  // the top. The expected list at the end has its entries in the same order.
  const std::function<void()> ways[] = {[] {}, letGo, inWorker, [&] { top->close(); }};
  std::vector<std::string> left;
  for (std::function<void()> way : ways) {
    top = open("top");
    Status status;
    const Document* const part = DocumentMgr::get()->openForReference(path("part"), status, nullptr);
    ASSERT_TRUE(top->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative));
    // Runs the way at the first document that closes, in the middle of giving up the other
    // documents. The exchange puts an empty function in its place first, so that closes which the
    // way itself causes don't run it again.
    const Listener listener([&](const char* event) {
      if (event == std::string("documentClosed")) std::exchange(way, [] {})();
    });
    {
      const TentativeOpen opened;
      open("given up");
    }
    Application::get()->tasks().executeAll();
    left.push_back(openFiles());
    DocumentMgr::get()->impl()->closeAll();
  }
  // In the first case top still refers to the part, so both stay. In the next two only top is
  // left, and when top closes itself nothing is.
  EXPECT_EQ(left, (std::vector<std::string>{files("top *part"), "top", "top", ""}));
}

TEST_P(AssemblyTest, TwoOpenDocumentsCannotReferenceEachOther) {
  make("a");
  make("b");
  make("c", {"b"});
  Document *const a = open("a"), *const b = open("b");
  // Now a uses c, and c uses b. A reference from b to c would close the circle directly, and one
  // from b to a by way of c, so both are refused.
  use(a, "c");
  const TentativeOpen opened;
  Status status;
  for (const char* const name : {"a", "c"}) {
    const Document* const part = DocumentMgr::get()->openForReference(path(name), status, nullptr);
    EXPECT_FALSE(b->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative)) << name;
  }
  CloningContext context;
  CloneManager::EntityMap clones;
  ASSERT_TRUE(CloneManager::get()->copy({root(a, "c")}, context));
  // A paste would bring the reference in by another way than addAssetRef. It has to be refused for
  // the same reason.
  EXPECT_FALSE(CloneManager::get()->paste({{root(a)->segment(), root(b)->segment()}}, clones, context));
  CloneManager::get()->clear();
}

TEST_P(AssemblyTest, LinksFollowASaveAsOfEitherEnd) {
  make("bolt");
  Document* const bolt = open("bolt");
  Document* const top = create("top");
  Asset* const second = createAsset(top, L"Second");
  // Two assets refer to the same bolt, one as required and one as associative. They share one
  // link, and that has the stronger type, required.
  for (const auto& [asset, type] : {std::pair(top->asset(0u), ELinkType::eRequired), {second, ELinkType::eAssociative}})
    ASSERT_TRUE(asset->addAssetRef(bolt->asset(0u), type, EPathType::eRelative));
  EXPECT_EQ(onlyLink(top)->toDocument(), bolt);
  EXPECT_EQ(onlyLink(top)->linkType(), ELinkType::eRequired);
  Status status;
  bolt->saveAs(path("parts/bolt"), status);
  top->saveAs(path("elsewhere/top"), status);
  // The bolt has moved first and the top after it, so the path had to be computed twice. From
  // "elsewhere" the way leads up one level and into "parts".
  EXPECT_EQ(onlyLink(top)->toPath(), L"../parts/bolt.design");
  EXPECT_TRUE(second->removeAssetRef(bolt->asset(0u)));
  EXPECT_EQ(onlyLink(top)->useCount(), 1u);
  top->close();
  open("elsewhere/top");
  EXPECT_EQ(openFiles(), files("parts/*bolt elsewhere/top"));
}

// The file of a link without a path is looked for only beside the assembly.
TEST_P(AssemblyTest, ALinkByNameToAFileElsewhereGetsAPath) {
  make("bolt");
  make("nut");
  make("top", {"bolt"}, ELinkType::eAssociative, EPathType::eNoPath);
  std::filesystem::create_directories(folder() / "new");
  // The link holds just a file name. In the new folder there is no bolt, and nothing but this
  // folder is searched, so the instance shows "?".
  std::filesystem::rename(file("top"), file("new/top"));
  Document* top = open("new/top");
  EXPECT_EQ(tree(top), "top(?)");
  use(top, "new/../bolt");
  std::filesystem::copy_file(file("nut"), file("new/nut"));
  Document* const nut = open("new/nut");
  ASSERT_TRUE(top->asset(0u)->addAssetRef(nut->asset(0u), ELinkType::eRequired, EPathType::eNoPath));
  Status status;
  // The nut was beside the top when the link by name was made, but screw is one level above. A
  // name alone would no longer find it, so the link needs a path for the save.
  nut->saveAs(path("screw"), status);
  save(top);
  top->close();
  top = open("new/top");
  // The first instance keeps its link by name and still finds nothing, although another link leads
  // to the same bolt by a path.
  EXPECT_EQ(tree(top), "top(? bolt)");
  EXPECT_EQ(openFiles(), files("*bolt *screw new/top"));
}

TEST_P(AssemblyTest, AnUndoBringsBackAComponentThatAsksForALinkByNameToAPartThatHasMoved) {
  for (const char* const name : {"pin", "new/top"}) make(name);
  Document *const top = open("new/top"), *const pin = open("pin");
  const DocumentLocker windows(L"test", {top, pin});
  Status status;
  // Puts the pin beside top for a moment, so that a link without a path can be made. The saveAs
  // below takes it away again, and the undo then asks for such a link to a part that is elsewhere.
  pin->saveAs(path("new/pin"), status);
  Segment* const design = root(top)->segment();
  design->addRoot(Component::make(design, root(pin), ELinkType::eRequired, EPathType::eNoPath), "pin");
  pin->saveAs(path("pin"), status);
  top->transactionMgr()->start(L"Delete");
  design->removeRoot("pin");
  top->transactionMgr()->commit();
  top->transactionMgr()->undo();
  EXPECT_TRUE(StrongRef<Component>(design->rootEntity("pin"))->reference());
  save(top);
}

TEST_P(AssemblyTest, ACopyInAnotherFolderLeadsToTheSamePartsAlsoToMissingOnes) {
  make("bolt");
  make("nut");
  make("washer");
  make("top", {"bolt", "nut"}, ELinkType::eAssociative);
  // The three parts differ in what the copy has to do. The path to the bolt is computed for the
  // new folder, that to the nut likewise without a file to look at, and the washer, linked by
  // name, needs a path because it isn't beside the copy.
  std::filesystem::rename(file("nut"), file("away"));
  Document* const top = open("top");
  use(top, "washer", ELinkType::eAssociative, EPathType::eNoPath);
  std::filesystem::create_directory(folder() / "elsewhere");
  Status status;
  top->saveCopyAs(path("elsewhere/top"), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  EXPECT_FALSE(status.isError()) << status.toString();
  top->close();
  EXPECT_EQ(openFiles(), "");
  std::filesystem::rename(file("away"), file("nut"));
  EXPECT_EQ(tree(open("elsewhere/top")), "top(bolt nut washer)");
}

// The entity of the top refers to the bolt, which only the sub-assembly references.
TEST_P(AssemblyTest, AnIndirectLinkLivesAsLongAsItsReference) {
  make("old/bolt");
  make("old/sub", {"old/bolt"});
  make("old/top", {"old/sub"});
  Document* top = open("old/top");
  const auto bolt = [] { return root(DocumentMgr::get()->document(0u)); };
  // Top declares no reference to the bolt; it reaches the bolt through sub. The save therefore
  // adds a second, indirect link, so there are 2 links while this value exists and 1 without it.
  root(top)->setValue("bolt", new PassiveRef<Entity>(bolt().target()));
  save(top);
  EXPECT_EQ(LinkMgr::get(top)->numLinks(), 2u);
  top->close();

  std::filesystem::rename(folder() / "old", folder() / "new");
  top = open("new/top");
  // This document has the same identity as the copy, but the reference leads to the copy.
  open("new/bolt")->addLock(L"test");
  const auto referenced = [&] { return root(top)->getValue<PassiveRef<Entity>>("bolt")->getTarget(); };
  EXPECT_EQ(referenced(), bolt().target());
  top->transactionMgr()->start(L"Forget", L"", Change::eIdentified, L"", L"");
  root(top)->deleteValue("bolt");
  top->transactionMgr()->commit(/*handOverChildren*/ false);
  save(top);
  EXPECT_EQ(LinkMgr::get(top)->numLinks(), 1u);
  // The undo restores a reference whose link the save in between has removed. The target has to be
  // found all the same, and the next save writes the link again.
  top->transactionMgr()->undo(nullptr);
  EXPECT_EQ(referenced(), bolt().target());
  save(top);
  EXPECT_EQ(LinkMgr::get(top)->numLinks(), 2u);
  top->close();
  DocumentMgr::get()->document(path("new/bolt"))->releaseLock(L"test");
}

TEST_P(AssemblyTest, SavesWithoutAPartKeepWhatRefersFurtherDown) {
  for (const std::string folder : {"indirect/", "direct/"}) {
    const std::string bolt = folder + "bolt", sub = folder + "sub", away = folder + "away";
    make(bolt);
    make(sub, {bolt});
    make(folder + "top", {sub}, ELinkType::eAssociative);
    Document* top = open(folder + "top");
    root(top)->setValue("bolt", new PassiveRef<Entity>(root(partOf(partOf(top))).target()));
    // In the second round top refers to the bolt both through sub and by an instance of its own.
    // That instance is deleted below while sub is missing, so the indirect use has to survive the
    // loss of the direct one.
    if (folder == "direct/") use(top, bolt);
    save(top);
    top->close();

    std::filesystem::rename(file(sub), file(away));
    // The bolt is open while the sub-assembly that leads to it isn't there. The saves thus meet a
    // target that is in memory but can't be reached by the usual way.
    Document* const window = open(bolt);
    window->addLock(L"window");
    top = open(folder + "top");
    if (folder == "direct/") {
      top->transactionMgr()->start(L"Delete the component");
      root(top)->segment()->removeRoot(bolt);
      top->asset(0u)->removeAssetRef(ToIString(bolt));
      top->transactionMgr()->commit();
    }
    // The second save starts from what the first one has left behind, so a link that is dropped
    // after the first would be missing for good.
    for (int saves = 0; saves < 2; ++saves) save(top);
    top->close();
    window->releaseLock(L"window");
    std::filesystem::rename(file(away), file(sub));
    top = open(folder + "top");
    EXPECT_EQ(root(top)->getValue<PassiveRef<Entity>>("bolt")->getTarget(), root(partOf(partOf(top))).target())
        << folder;
    top->close();
  }
}

TEST_P(AssemblyTest, ACopyKeepsTheIndirectLinksOfAssetsThatAreNotLoaded) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document* top = open("top");
  const auto bolt = [] { return root(DocumentMgr::get()->document(0u)).target(); };
  root(top)->setValue("bolt", new PassiveRef<Entity>(bolt()));
  save(top);
  top->close();

  copyUnread("top", "copy");
  // A copy of the copy, so that information which the first copying only carried along in memory
  // would be lost here. Both files have to have the direct and the indirect link.
  copyUnread("copy", "second");
  for (const char* const copy : {"copy", "second"}) {
    top = open(copy);
    EXPECT_EQ(LinkMgr::get(top)->numLinks(), 2u);
    EXPECT_EQ(root(top)->getValue<PassiveRef<Entity>>("bolt")->getTarget(), bolt());
    top->close();
  }
}

TEST_P(AssemblyTest, ADerivedPartOpensAtItsFirstUse) {
  make("old/bolt");
  make("old/top", {"old/bolt"}, ELinkType::eDerived);
  std::filesystem::rename(folder() / "old", folder() / "new");
  Document* const top = open("new/top");
  // The link is derived, so the open of top leaves the part alone. Only the load below brings it,
  // from the moved folder. The instance is still called "old/bolt", which is a name and not a
  // path.
  EXPECT_EQ(openFiles(), "new/top");
  EXPECT_EQ(load(top, "old/bolt"), L"");
  EXPECT_EQ(openFiles(), files("new/top new/*bolt"));
  EXPECT_EQ(tree(top), "top(bolt)");
  top->close();
  EXPECT_EQ(openFiles(), "");
}

TEST_P(AssemblyTest, ADerivedPartThatOthersHaveOpenedStaysOpenForItsUsers) {
  make("bolt");
  make("top", {"bolt"}, ELinkType::eDerived);
  make("other", {"bolt"});
  for (const bool isLoadedBefore : {true, false}) {
    Status status;
    Document* const top = DocumentMgr::get()->open(path("top"), status);
    // In one round top is loaded before the bolt is open, so its reference has to be resolved
    // later; in the other it is loaded afterwards and finds the open bolt.
    if (isLoadedBefore) root(top);
    Document* const other = DocumentMgr::get()->open(path("other"), status);
    top->asset(0u)->fullyInitializeIfNeeded(status);
    top->transactionMgr()->start(L"Edit");
    root(top, "bolt")->number(1);
    top->transactionMgr()->commit();
    top->transactionMgr()->undo();
    root(other);
    EXPECT_EQ(tree(top), "top(bolt)");
    // The other assembly had opened the bolt and now leaves. Top uses it, too, by then, so the
    // bolt stays until top closes.
    other->close();
    EXPECT_EQ(tree(top), "top(bolt)");
    top->close();
    EXPECT_EQ(openFiles(), "");
  }

  // The bolt is opened and closed again before anybody has loaded its entities.
  Status status;
  Document* const top = open("top");
  root(top);
  Document* const bolt = DocumentMgr::get()->open(path("bolt"), status);
  EXPECT_EQ(root(top, "bolt")->child(), nullptr);
  bolt->close();
  EXPECT_EQ(load(top, "bolt"), L"");
  EXPECT_EQ(tree(top), "top(bolt)");
}

TEST_P(AssemblyTest, APendingReferenceFindsWhatItsPartHadDeletedForAWhile) {
  const ReferenceSpecificVersionSwitch copies(false);  // copies can't be edited
  Document* bolt = create("bolt");
  root(bolt)->segment()->addRoot(Node::make(root(bolt)->segment()), "thread");
  save(bolt);
  Document* top = create("top");
  use(top, "bolt", ELinkType::eDerived);
  root(top)->setValue("thread", new PassiveRef<Entity>(root(bolt, "thread")));
  save(top);
  top->close();
  top = open("top");
  const auto referenced = [&] { return root(top)->getValue<PassiveRef<Entity>>("thread")->getTarget(); };
  bolt = open("bolt");
  bolt->transactionMgr()->start(L"Delete");
  root(bolt)->segment()->removeRoot("thread");
  bolt->transactionMgr()->commit();
  // Saves while the thread is deleted but can still come back by an undo. What is written here is
  // read again further down, when the thread exists, and has to find it.
  save(top);
  EXPECT_EQ(referenced(), nullptr);
  bolt->transactionMgr()->undo();
  EXPECT_EQ(referenced(), root(bolt, "thread").target());
  top->close();
  bolt = open("bolt");
  bolt->addLock(L"window");
  top = open("top");
  EXPECT_EQ(referenced(), root(bolt, "thread").target());

  // From here on the same is checked with the owning reference, and the deletion now comes while
  // top is closed, so the reference is read when its target is already deleted.
  root(top)->child(root(bolt, "thread"));
  save(top);
  top->close();
  bolt->transactionMgr()->start(L"Delete");
  root(bolt)->segment()->removeRoot("thread");
  bolt->transactionMgr()->commit();
  for (int round = 0; round < 2; ++round) {  // the first save writes a reference that was read during the deletion
    top = open("top");
    EXPECT_EQ(root(top)->child(), nullptr);
    save(top);
    if (round == 0) top->close();
  }
  // A copy of the reference that is asked to load while the thread is deleted. After the undo, it
  // and the one in the entity have to be equal to a fresh reference to the thread, since sets and
  // comparisons rely on that.
  StrongRef<Node> loaded = root(top)->child();
  Status status;
  loaded.loadTarget(status);
  bolt->transactionMgr()->undo();
  EXPECT_EQ(loaded, root(bolt, "thread"));
  EXPECT_NE(root(top)->child(), nullptr);
  EXPECT_EQ(root(top)->child(), root(bolt, "thread"));
  bolt->releaseLock(L"window");
}

TEST_P(AssemblyTest, AnAssetThatLoadsAfterADeletionFindsItsTargetAfterTheUndo) {
  Document* document = create("sheets");
  Asset* const second = createAsset(document, L"Second");
  second->addAssetRef(document->asset(0u), ELinkType::eRequired, EPathType::eAbsolute);
  Segment* const design = second->segment(SegmentType::eDesign);
  design->addRoot(Node::make(design), "owner");
  StrongRef<Node>(design->rootEntity("owner"))->child(root(document));
  second->markDirty(/*newRevision*/ true);
  save(document);
  document->close();
  document = open("sheets");
  document->transactionMgr()->start(L"Delete");
  // The target goes away before the second asset is loaded. When that asset is read next, its
  // owner refers to an entity of the same document that exists only in the history.
  root(document)->segment()->removeRoot("root");
  document->transactionMgr()->commit();
  Status status;
  document->asset(1u)->fullyInitializeIfNeeded(status);
  // The copy is written during the deletion, and from now on the document's path is that of the
  // copy. The save in the loop writes to the same file after the undo, and the second round reads
  // the result.
  document->saveAs(path("copy"), status);
  document->transactionMgr()->undo();
  for (const char* const when : {"after the undo", "in the file"}) {
    SCOPED_TRACE(when);
    document->asset(1u)->fullyInitializeIfNeeded(status);
    {
      const StrongRef<Node> owner = document->asset(1u)->segment(SegmentType::eDesign)->rootEntity("owner");
      EXPECT_NE(owner->child(), nullptr);
      EXPECT_EQ(owner->child(), root(document));
    }
    document->save(status);
    document->close();
    document = open("copy");
  }
  EXPECT_TRUE(status.isOk()) << status.toString();
}

TEST_P(AssemblyTest, ASetStaysSortedAfterADeletionInAnotherAsset) {
  Document* document = create("sheets");
  Asset* const second = createAsset(document, L"Second");
  second->addAssetRef(document->asset(0u), ELinkType::eRequired, EPathType::eAbsolute);
  const auto designOf = [&](unsigned asset) { return document->asset(asset)->segment(SegmentType::eDesign); };
  const auto view = [&] { return StrongRef<View>(designOf(1)->rootEntity("view")); };
  designOf(1)->addRoot(created(new View(designOf(1))), "view");
  for (int i = 0; i < 300; ++i) {  // so many that threads share the load
    const StrongRef<Node> node = Node::make(designOf(0));
    designOf(0)->addRoot(node, std::to_string(i));
    view()->nodes.insert(node);
  }
  Status status;
  const auto saveAndReopen = [&] {
    document->asset(1u)->markDirty(/*newRevision*/ true);
    save(document);
    document->close();
    document = DocumentMgr::get()->open(path("sheets"), status, nullptr);
  };
  saveAndReopen();
  document->asset(0u)->fullyInitializeIfNeeded(status);
  // Deletes one of the nodes before the view is loaded. The set is then read with one element
  // whose target doesn't exist, among 299 that are found.
  designOf(0)->removeRoot("200");
  document->asset(1u)->fullyInitializeIfNeeded(status);
  saveAndReopen();
  document->asset(1u)->fullyInitializeIfNeeded(status);  // loads both
  EXPECT_EQ(view()->nodes.size(), 300u);
  // Looks up each element by its own key. Running through the set would succeed even with a wrong
  // order, but count would then miss elements. The size above shows that the missing node kept its
  // place in the set.
  for (const StrongRef<Node>& node : view()->nodes) EXPECT_EQ(view()->nodes.count(node), 1u);
}

TEST_P(AssemblyTest, AnOpenerReadsAFileOnceAndFailsItemByItem) {
  make("bolt");
  make("nut");
  make("top", {"bolt"});
  make("broken", {"nut"});
  std::ofstream(file("nut")) << "no package";
  // The first and the last entry are one file under two names. Only "broken" can't be opened
  // because its nut is no package, so just the item with index 2 has an error, and the others are
  // open.
  const std::vector<boost::filesystem::path> paths{path("top"), path("bolt"), path("broken"), path("./top")};
  DocumentOpener opener(paths, paths, /*forReference*/ false);
  Alerts alerts;
  Status status;
  opener.open(status, DocumentOpener::eLoadSegments, /*checkStatus*/ false);
  // With copies the bolt is open twice, as the copy that top uses and as the document that was
  // asked for itself. In place both are one document.
  EXPECT_EQ(openFiles(), GetParam().copies ? "_XRef_/bolt top bolt" : "bolt top");
  EXPECT_TRUE(opener.documentOpened(0)->asset(0u)->segmentsLoaded());
  EXPECT_EQ(tree(open("top")), "top(bolt)");
  for (unsigned i = 0; i < 4; ++i) EXPECT_EQ(opener.documentStatus(i).isError(), i == 2) << i;
}

TEST_P(AssemblyTest, AnIndirectLinkOfAnAssetThatIsNotLoadedStaysAndCanBeRenamed) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document* top = open("top");
  const auto bolt = [&] { return root(partOf(partOf(top))).target(); };
  Asset* second = createAsset(top, L"Second");
  second->addAssetRef(partOf(top)->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  // Reads the variable second at each call. Further down it is set to the asset of the document
  // that is open then.
  const auto design = [&] { return second->segment(SegmentType::eDesign); };
  design()->addRoot(Node::make(design()), "root");
  for (Entity* const user : {design()->rootEntity("root").target(), static_cast<Entity*>(root(top).target())})
    user->setValue("bolt", new PassiveRef<Entity>(bolt()));
  second->markDirty(/*newRevision*/ true);
  save(top);
  top->close();
  copyUnread("top", "copy");
  for (const char* const name : {"top", "copy"}) {
    for (const bool renames : {false, true}) {
      top = open(name);
      // The first asset gives up its value, so the indirect link is used only by the second asset,
      // which isn't loaded. The save can't see that use in any entity and has to keep the link
      // nevertheless.
      root(top)->deleteValue("bolt");
      if (renames) LinkMgr::get(top)->updateLinkName(LinkMgr::get(top)->linkInfo(partOf(partOf(top))), L"The bolt");
      save(top);
      top->close();
    }
    top = open(name);
    Status status;
    (second = top->asset(L"Second"))->fullyInitializeIfNeeded(status);
    EXPECT_EQ(design()->rootEntity("root")->getValue<PassiveRef<Entity>>("bolt")->getTarget(), bolt());
    top->close();
  }
}

TEST_P(AssemblyTest, TheSaveOfAChangedPartSaysThatItsOriginalHasToBeOpened) {
  make("bolt");
  make("top", {"bolt"});
  Document *const top = open("top"), *const bolt = partOf(top);
  for (Document* const document : {top, bolt}) document->asset(0u)->markDirty(/*newRevision*/ true);
  // The mode is read from the document, and the expectations follow from it. A copy refuses to be
  // saved alone with an error; saved together with top it causes a warning, and top is written.
  const bool isCopy = bolt->isReadOnlyRefdDoc();
  Status alone, together, assembly;
  EXPECT_EQ(bolt->save(alone), !isCopy);
  EXPECT_EQ(alone.isError(), isCopy);
  DocumentMgr::get()->save({top, bolt}, together);
  EXPECT_EQ(together.isWarning(), isCopy) << ToHString(together.toString());
  EXPECT_FALSE(top->isDirty(false));
  top->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(top->save(assembly) && assembly.isOk()) << ToHString(assembly.toString());

  // Runs a rename as a request under the given kind of change. A copy refuses a change that would
  // have to be saved, eDirty, and accepts eSmudge.
  const auto changes = [&](Document* document, EChangeType type) {
    const CurrentChangeBehavior behavior(type);
    const RequestPtr request =
        GenericRequest::make(document->asset(0u), [&](Status&) { root(document)->name(L"new"); });
    return TransactedRequestProcessor(document->asset(0u), "Edit").execute(request.get());
  };
  EXPECT_EQ(changes(bolt, EChangeType::eDirty), !isCopy);
  EXPECT_TRUE(changes(bolt, EChangeType::eSmudge));
  top->close();
  if (!isCopy) return;
  Document* const opened = open("_XRef_/bolt");  // a user may open the copy from a list of recent files
  EXPECT_FALSE(changes(opened, EChangeType::eDirty));
  opened->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_FALSE(opened->save(alone));
  // Under a path of its own the copy becomes an ordinary document that can be changed and saved.
  opened->saveAs(path("own"), together);
  EXPECT_TRUE(changes(opened, EChangeType::eDirty) && opened->save(assembly));
}

TEST_P(AssemblyTest, NoSaveReplacesAFileThatTheDocumentReferences) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document* const top = open("top");
  // Way 0 makes the part's path the document's own, way 1 writes only a copy there, and way 2 sets
  // the path first and saves afterwards. In way 2 a refused path already counts as a failure.
  const auto saveOver = [&](const std::wstring& part, int way) {
    Status status;
    if (way == 0) top->saveAs(part, status);
    if (way == 1) top->saveCopyAs(part, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
    if (way == 2) return top->path(part) && top->save(status);
    return !status.isError();
  };
  // Sub is referenced directly, the bolt only through sub. Either file would be lost if top were
  // written over it.
  for (const char* const part : {"sub", "bolt"})
    for (int way = 0; way < 3; ++way) EXPECT_FALSE(saveOver(path(part), way)) << part << way;
  EXPECT_TRUE(saveOver(path("new"), 2) && saveOver(path("new"), 2) && top->close());
  EXPECT_EQ(tree(open("new")), "top(sub(bolt))");

  struct Application : IDocMgmtHandler, DocumentEventSite {  // sets the path when it is asked, or even later
    EDocMgmtOpCode onSavingFirstTime(const Documents& documents) override {
      return isLate || (*documents.begin())->path(path) ? eProceed : eCancel;
    }
    void documentPreSave(DocumentEvent* event) override {
      if (!event->document()->path(path)) event->cancelSave(L"A document is open from it.");
    }
    std::wstring path;
    bool isLate = false;
  } application;
  application.path = path("spare");
  make("spare");
  Document* const unnamed = create("unnamed");
  use(unnamed, "spare");
  DocumentEventSource::get()->subscribe(&application);
  for (const bool isLate : {false, true}) {
    application.isLate = isLate;
    // The save has to ask for a path in each round. In the first the handler is refused the path
    // of the part and cancels; in the second it proceeds without one, and the attempt just before
    // the writing is refused and cancels the save.
    unnamed->clearPath();
    Status status;
    EXPECT_FALSE(unnamed->save(status)) << isLate;
  }
  DocumentEventSource::get()->unsubscribe(&application);
  EXPECT_TRUE(unnamed->close());
  EXPECT_EQ(tree(open("spare")), "spare");
}

TEST_P(AssemblyTest, ADocumentFromATemplateKeepsItsParts) {
  make("templates/bolt");
  make("templates/top", {"templates/bolt"});
  Status status;
  Document* const top = DocumentMgr::get()->create(path("templates/top"), status);
  // The links of the template are relative to the folder "templates". The new document is saved
  // one level above, so they have to be computed anew or the bolt would not be found.
  top->saveAs(path("top"), status);
  top->close();
  EXPECT_EQ(tree(open("top")), "top(bolt)");
}

TEST_P(AssemblyTest, APartThatIsReplacedWhileItIsHalfOpenIsReadAsItWas) {
  make("bolt");
  make("top", {"bolt"});
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  Status status;
  Document* const top = DocumentMgr::get()->open(path("top"), status, nullptr);
  // Top and bolt are open, but their entities aren't loaded yet. The file changes under the open
  // part, and the load that follows has to give the content that belonged to the open, so the tree
  // says bolt and not screw.
  std::filesystem::rename(file("screw"), partOf(top)->absolutePath());  // a second instance of the program may do this
  root(top);
  EXPECT_EQ(tree(top), "top(bolt)");
}

TEST_P(AssemblyTest, LinksFollowTheDocumentThatReplacesTheirTarget) {
  make("old");
  make("sub");
  Document *const old = open("old"), *const sub = open("sub");
  // The link leads up from the part to the document that will be replaced. When the successor
  // opens sub, a search for the old path should give the successor while the replacement is
  // announced.
  LinkMgr::get(sub)->createLink(L"up", old, ELinkType::eAuxiliary, EPathType::eRelative, true, /*persistent*/ true);
  save(sub);
  sub->close();
  make("new", {"sub"});
  const TopLevelDocumentBeingReplaced replaced(old);
  const Document* const successor = open("new");
  const Document* const target = onlyLink(partOf(successor))->toDocument();
  // With copies, the link leads to the document of the old file.
  EXPECT_EQ(target, GetParam().copies ? nullptr : successor);
}

TEST_P(AssemblyTest, APartThatItsAssemblyReplacesStaysItsPart) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  // The bolt is announced as replaced, and the document that replaces it uses the bolt itself. If
  // its path were led to the successor here, too, the assembly would contain itself.
  const TopLevelDocumentBeingReplaced replaced(open("bolt"));
  EXPECT_EQ(tree(open("top")), "top(sub(bolt))");
}

TEST_P(AssemblyTest, ACopiedAssetKeepsItsMissingPartWhereALinkToAnotherHasTheName) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  make("top", {"bolt"}, ELinkType::eAssociative);
  std::filesystem::copy_file(file("top"), file("other"));
  Document* const other = open("other");
  const std::shared_ptr<LinkInfo> link = onlyLink(other);
  // The link called bolt now leads to the screw in this document. The asset that is copied from
  // top has a link of the same name to the bolt, whose file is missing, so the two can't be told
  // apart by opening it.
  LinkMgr::get(other)->updateLink(link->name(), path("screw"), link->linkType(), link->pathType());
  std::filesystem::rename(file("bolt"), file("away"));
  Status status;
  const std::vector<Asset*> copies = DocumentMgr::get()->copyAssetsToDocument(
      {root(open("top"))->asset()}, other, status, /*includeHidden*/ false, false, false, nullptr);
  const std::wstring name = copies.at(0)->name();
  save(other);
  other->close();
  open("top")->close();
  std::filesystem::rename(file("away"), file("bolt"));
  Asset* const copy = open("other")->asset(name);
  copy->fullyInitializeIfNeeded(status);
  const StrongRef<Node> instance = copy->segment(SegmentType::eDesign)->rootEntity("bolt");
  // The copied instance has to find the bolt again. Screw as the answer would mean that it was
  // joined to the link that happened to have the same name.
  EXPECT_EQ(instance->child()->name(), L"bolt");
}

TEST_P(AssemblyTest, APastedInstanceLeadsToItsPartAlsoWhileThatIsMissing) {
  make("bolt");
  make("top", {"bolt"}, ELinkType::eAssociative);
  const auto pasteAs = [&](const std::string& name) {
    Document* const top = open("top");
    Segment* const design = root(top)->segment();
    CloningContext context;
    CloneManager::EntityMap clones;
    top->transactionMgr()->start(L"Paste", L"", Change::eIdentified, L"", L"");
    ASSERT_TRUE(CloneManager::get()->copy({root(top, "bolt")}, context) &&
                CloneManager::get()->paste({{design, design}}, clones, context));
    design->addRoot(clones.at(root(top, "bolt")), name);
    top->transactionMgr()->commit(/*handOverChildren*/ false);
    // Drops the map's hold on the clones, so that undo and redo work with nothing but the history.
    clones.clear();
    top->transactionMgr()->undo(nullptr);
    top->transactionMgr()->redo(nullptr);
    save(top);
    top->close();
  };
  pasteAs("second");
  // The first paste runs with the part in place and the second without it. In the second the
  // reference is cloned before its target was ever loaded, and it has to lead to the bolt once the
  // file is back.
  std::filesystem::rename(file("bolt"), file("away"));
  pasteAs("third");
  std::filesystem::rename(file("away"), file("bolt"));
  CloneManager::get()->clear();
  EXPECT_EQ(tree(open("top")), "top(bolt bolt bolt)");
}

// ---- The application throws ----

struct ThrowingMetaData : DocumentMetaDataMgr {
  explicit ThrowingMetaData(std::string question) : m_question(std::move(question)) {}
  bool isCloudFile(Path) const override { return answer("isCloudFile"); }
  bool isConfigMember(Path) const override { return answer("isConfigMember"); }
  void addContextFlag(Path, const std::wstring&) override { answer("addContextFlag"); }

private:
  bool answer(const char* question) const {
    // Throws at one question and answers the others, so each run stops the open at a different
    // place. It is a standard exception, not one of the library's own.
    if (m_question == question) throw std::runtime_error("no");
    return false;
  }
  const std::string m_question;
};

TEST_P(AssemblyTest, AnApplicationThatThrowsLeavesNothingHalfOpen) {
  makeDiamond("");
  make("other");
  DocumentMgr* const manager = DocumentMgr::get();
  for (const char* const question : {"isCloudFile", "isConfigMember", "addContextFlag"}) {
    SCOPED_TRACE(question);
    Alerts alerts;
    Document* const other = open("other");
    const ThrowingMetaData metaData(question);
    const std::vector<std::function<Document*(Status&)>> opens{
        [&](Status& status) { return manager->open(path("top"), status, nullptr); },
        [&](Status& status) { return manager->openForReference(path("top"), status, nullptr); },
        [&](Status& status) { return manager->openForReferenceXA(path("top"), other, status, nullptr); }};
    for (const auto& openTop : opens) {
      Status status;
      Document* const top = openTop(status);
      // Whether the open survives the exception is left to it. What counts is that the document
      // and the status agree, and that nothing but the other document stays open.
      EXPECT_EQ(status.isError(), top == nullptr);
      EXPECT_TRUE(!top || top->close());
      EXPECT_EQ(openFiles(), "other");
    }
    EXPECT_TRUE(other->close());
  }
}

// ---- Receivers ----

class AssemblyReceiver : public DocumentEventSite, public AssetEventSite {
public:
  AssemblyReceiver(std::string event, std::function<void()> action)
      : m_event(std::move(event)), m_action(std::move(action)) {
    // The receiver hears of events from here until its destructor, so its scope in a test decides
    // which steps it can disturb.
    DocumentEventSource::get()->subscribe(this);
    AssetEventSource::get()->subscribe(this);
  }
  ~AssemblyReceiver() override {
    DocumentEventSource::get()->unsubscribe(this);
    AssetEventSource::get()->unsubscribe(this);
  }

private:
  void hear(const char* event) {
    // The exchange empties m_action before the action runs. An action that opens or closes
    // documents causes further events, and these would otherwise call it again without end.
    if (m_event == event && m_action) std::exchange(m_action, {})();
  }
  void topLevelDocumentOpening(DocumentEvent* event) override {
    if (event->timing() == Event::eAfter) hear("opened");
  }
  void documentHalfOpened(DocumentEvent*) override { hear("halfOpened"); }
  void documentSharedForRead(DocumentEvent*) override { hear("shared"); }
  void documentLinksPresaved(DocumentEvent*) override { hear("saving"); }
  void documentClosed(DocumentEvent*) override { hear("closed"); }
  void assetRefAdded(AssetRefEvent*) override { hear("refAdded"); }
  void assetRefDeleted(AssetRefEvent*) override { hear("refDeleted"); }
  void assetFullyInitialized(AssetEvent*) override { hear("loaded"); }

  const std::string m_event;
  std::function<void()> m_action;  // runs only once
};

TEST_P(AssemblyTest, ReceiversMayThrowCloseAndOpenWhileItOpensAndCloses) {
  makeDiamond("");
  DocumentMgr* const manager = DocumentMgr::get();
  Status ignored;
  const std::map<std::string, std::function<void()>> actions{
      {"throws", [] { throw std::runtime_error("refused"); }},
      {"closes all", [&] { manager->impl()->closeAll(); }},
      {"opens a part", [&] { manager->openForReference(path("right"), ignored, nullptr); }},
      {"opens the part above", [&] { manager->openForReference(path("left"), ignored, nullptr); }},
      {"opens the top", [&] { manager->open(path("top"), ignored, nullptr); }}};
  // Seven events with five actions make 35 rounds. Whatever the receiver does in the middle, the
  // open has to end with a complete top.
  for (const char* const event : {"opened", "halfOpened", "shared", "refAdded", "loaded", "refDeleted", "closed"})
    for (const auto& [name, action] : actions) {
      SCOPED_TRACE(event + (" " + name));
      Alerts alerts;
      const AssemblyReceiver receiver(event, action);
      Status status;
      Document* const top = manager->open(path("top"), status, nullptr);
      ASSERT_TRUE(top) << status.toString();
      // Loading may pass on the exception of a receiver of "loaded". It is caught here so that the
      // round can go on with the tree, for which the asset has to be usable.
      catchAndAlert([&] { root(top); });
      EXPECT_EQ(tree(top), "top(left(bolt) right(bolt))");
      // Top, left, right and one bolt: documents that an action has opened in between must not be
      // there a second time.
      EXPECT_EQ(manager->documents(), 4u) << openFiles();
      EXPECT_TRUE(top->close());
      manager->impl()->closeAll();
      ASSERT_EQ(openFiles(), "");
    }
}

TEST_P(AssemblyTest, ReceiversMayRemoveTheReferencesThatTheyHearOf) {
  make("bolt");
  Document* const bolt = open("bolt");
  const DocumentLocker locker(L"test", {bolt});
  Asset* const second = createAsset(bolt, L"Second");
  save(bolt);
  Asset* const asset = create("top")->asset(0u);
  const auto add = [&](Asset* target) {
    return asset->addAssetRef(target, ELinkType::eRequired, EPathType::eRelative);
  };
  {
    const AssemblyReceiver receiver("refAdded", [&] { asset->clearAssetRefs(); });
    // The receiver has removed the reference before addAssetRef returns. The call therefore gives
    // null and not a pointer to a record that is gone.
    EXPECT_FALSE(add(second));
  }
  {
    Alerts alerts;
    const AssemblyReceiver receiver("refAdded", [] { throw std::runtime_error("no"); });
    EXPECT_TRUE(add(second) && asset->removeAssetRef(second));
  }
  for (const std::function<void()>& action :
       {std::function<void()>([] {}), {[&] { asset->clearAssetRefs(); }}, {[] { throw std::runtime_error("no"); }}}) {
    const XAssetRef* const record = add(bolt->asset(0u));
    add(second);
    Alerts alerts;
    const AssemblyReceiver receiver("refDeleted", action);
    // Both references go to assets of the bolt and share its link, so the removal by the link's
    // name takes both. Afterwards only the locker's own lock may be left on the bolt, whatever the
    // receiver did.
    EXPECT_TRUE(asset->removeAssetRef(record->linkName()));
    EXPECT_EQ(asset->refdAssets(), 0u);
    EXPECT_EQ(bolt->lockCount(), 1u);
  }
}

TEST_P(AssemblyTest, ARenamedLinkKeepsItsReferences) {
  make("bolt");
  make("top", {"bolt"});
  Status status;
  Document* const top = DocumentMgr::get()->open(path("top"), status, nullptr);
  // Top has been opened but its entities haven't been asked for. The stored references still know
  // the link by its old name, so the save has to carry the new one over to them.
  LinkMgr::get(top)->updateLinkName(onlyLink(top), L"The bolt");
  EXPECT_TRUE(top->save(status, nullptr));
  top->close();
  EXPECT_EQ(tree(open("top")), "top(bolt)");
  EXPECT_EQ(DocumentMgr::get()->document(path("top"))->asset(0u)->xAssetRef(0u)->linkName(), L"The bolt");
}

TEST_P(AssemblyTest, AnAssetThatComesBackKnowsTheNewNameOfItsLink) {
  make("bolt");
  for (const bool isReopened : {false, true}) {
    make("top");
    Document* top = open("top");
    Status status;
    const auto second = [&] {
      top->asset(1u)->fullyInitializeIfNeeded(status);
      return top->asset(1u)->segment(SegmentType::eDesign);
    };
    createAsset(top, L"Second");
    const Document* const bolt = DocumentMgr::get()->openForReference(path("bolt"), status, nullptr);
    second()->addRoot(Component::make(second(), root(bolt)), "bolt");
    save(top);
    if (isReopened) top->close();
    top = DocumentMgr::get()->open(path("top"), status);

    top->startTransacting();
    top->transactionMgr()->start(L"Delete");
    top->asset(1u)->markForDelete(status);
    top->transactionMgr()->commit();
    // The asset that uses the link is deleted at this moment and isn't told of the new name in the
    // usual way. The undo brings it back, and it has to find the link under the name "renamed".
    LinkMgr::get(top)->updateLinkName(onlyLink(top), L"renamed");
    // In the round with a new open, a save comes between the renaming and the undo, so the file is
    // written while the asset doesn't count.
    if (isReopened) save(top);
    top->transactionMgr()->undo();
    EXPECT_TRUE(top->save(status)) << ToHString(status.toString());
    top->close();
    top = open("top");
    EXPECT_TRUE(StrongRef<Component>(second()->rootEntity("bolt"))->part()) << isReopened;
    EXPECT_EQ(onlyLink(top)->name(), L"renamed") << isReopened;
    top->close();
  }
}

TEST_P(AssemblyTest, TheFormerNameOfALinkCanBeGivenToOneToACopyOfItsFile) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  make("top", {"bolt"});
  Document* const top = open("top");
  // The first link gives up the name bolt, and the link to the screw takes it. The files are
  // copies with the same identity, so neither name nor identity tells the references apart. The
  // tree has to keep its order, bolt and then screw.
  LinkMgr::get(top)->updateLinkName(onlyLink(top), L"first");
  use(top, "screw");
  LinkMgr::get(top)->updateLinkName(LinkMgr::get(top)->linkInfo(L"screw"), L"bolt");
  save(top);
  top->close();
  EXPECT_EQ(tree(open("top")), "top(bolt screw)");
}

TEST_P(AssemblyTest, LinksThatWereLedToEachOthersFilesChangePlaces) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  make("top", {"bolt", "screw"});
  Document* const top = open("top");
  // After the first step both links lead to the screw, and only after the second have they changed
  // places. They must not be joined into one in between. In the result, the instance called bolt
  // shows the screw and the other way round.
  for (const auto& [name, part] : {std::pair(L"bolt", "screw"), {L"screw", "bolt"}})
    EXPECT_TRUE(LinkMgr::get(top)->updateLink(name, path(part), ELinkType::eRequired, EPathType::eRelative));
  save(top);
  Status status;
  top->saveCopyAs(path("copy"), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  top->close();
  for (const char* const name : {"top", "copy"}) {
    EXPECT_EQ(tree(open(name)), "top(screw bolt)");
    open(name)->close();
  }
}

TEST_P(AssemblyTest, ALinkThatWasLedElsewhereLeavesItsOpenPartUntilTheNextOpen) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  Status status;
  const auto openUnread = [&](const char* name) { return DocumentMgr::get()->open(path(name), status); };
  for (const ELinkType type : {ELinkType::eRequired, ELinkType::eDerived}) {
    make("top", {"bolt"}, type);
    const DocumentLocker windows(L"test", {openUnread("bolt"), open("screw")});
    Document* const top = openUnread("top");
    const bool isDerived = type == ELinkType::eDerived;
    // For the derived link, the reference is asked once before the link is changed, so that it has
    // already met the open bolt.
    if (isDerived) root(top, "bolt")->child().isNull();
    EXPECT_TRUE(LinkMgr::get(top)->updateLink(L"bolt", path("screw"), type, EPathType::eRelative));
    root(top);
    // A required part that is already open stays with the assembly until the next open. The
    // derived one isn't loaded from its new file yet, so it shows "?" in place of the old part.
    EXPECT_EQ(tree(top), isDerived ? "top(?)" : "top(bolt)");
    save(top);
    top->close();
    EXPECT_EQ(tree(open("top")), isDerived && GetParam().copies ? "top(?)" : "top(screw)");
    open("top")->close();
  }
}

TEST_P(AssemblyTest, AComponentThatAnUndoHasBroughtBackFollowsItsLinkAsLongAsItWaits) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  make("other", {"bolt"});
  make("top");
  Status status;
  Document* top = open("top");
  Segment* design = root(top)->segment();
  design->addRoot(Component::make(design, root(DocumentMgr::get()->openForReference(path("bolt"), status, nullptr)),
                                  ELinkType::eDerived),
                  "component");
  save(top);
  top->close();
  top = open("top");
  design = root(top)->segment();
  // The part of this document isn't loaded yet.
  Document* const other = DocumentMgr::get()->open(path("other"), status);
  top->transactionMgr()->start(L"Delete");
  design->removeRoot("component");
  top->transactionMgr()->commit();
  // The component comes back while its part has not been loaded, so it waits. Such a component has
  // to follow the link, which the next lines lead to the screw, and not take the bolt when other
  // loads it.
  top->transactionMgr()->undo();
  const StrongRef<Component> component = design->rootEntity("component");
  const std::shared_ptr<LinkInfo> link = component->reference()->link();
  EXPECT_TRUE(LinkMgr::get(top)->updateLink(link->name(), path("screw"), link->linkType(), link->pathType()));
  root(other, "bolt")->child().isNull();
  root(partOf(other));
  EXPECT_TRUE(component->part().isNull());
  StrongRef<Entity> part = component->part();
  part.loadTarget(status);
  // The two files are equal in content, names included, so only the path of the document tells
  // them apart.
  EXPECT_EQ(LinkUtility::originalPathOf(part->segment()->document()), path("screw"));
}

TEST_P(AssemblyTest, AComponentOfTheFileThatALinkWasLedToHasItsOwnReference) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  make("top");
  Document* const top = open("top");
  Segment* const design = root(top)->segment();
  design->addRoot(Component::make(design, root(open("bolt"))), "bolt");
  EXPECT_TRUE(
      LinkMgr::get(top)->updateLink(onlyLink(top)->name(), path("screw"), ELinkType::eRequired, EPathType::eRelative));
  design->addRoot(Component::make(design, root(open("screw"))), "screw");
  // Takes out the component of the screw again. The check that follows shows that this doesn't
  // take away the reference of the first component, which still shows the bolt although its link
  // leads to the screw.
  design->removeRoot("screw");
  EXPECT_TRUE(top->asset(0u)->xAssetRef(StrongRef<Component>(design->rootEntity("bolt"))->part()->asset()));
  save(top);
}

// Another asset uses the link, too. So the link stays where it was led.
TEST_P(AssemblyTest, AComponentComesBackAlsoWhenItsLinkWasLedElsewhere) {
  make("bolt");
  std::filesystem::copy_file(file("bolt"), file("screw"));
  rename("screw", L"screw");
  make("top");
  Document* const top = open("top");
  Segment* const designs[] = {root(top)->segment(), createAsset(top, L"Second")->segment(SegmentType::eDesign)};
  Status status;
  const Document* const bolt = DocumentMgr::get()->openForReference(path("bolt"), status, nullptr);
  for (Segment* const design : designs) design->addRoot(Component::make(design, root(bolt)), "bolt");
  EXPECT_TRUE(
      LinkMgr::get(top)->updateLink(onlyLink(top)->name(), path("screw"), ELinkType::eRequired, EPathType::eRelative));
  // The undo has to restore a component of the bolt, while the link it had now leads to the screw.
  // It gets the bolt back by a link of its own, and the second asset, which took no part in this,
  // goes to the screw at the next open.
  top->transactionMgr()->start(L"Delete");
  designs[0]->removeRoot("bolt");
  top->transactionMgr()->commit();
  top->transactionMgr()->undo();
  save(top);
  top->close();
  for (const auto& [index, part] : {std::pair(0u, L"bolt"), {1u, L"screw"}}) {
    Asset* const asset = open("top")->asset(index);
    asset->fullyInitializeIfNeeded(status);
    const StrongRef<Component> component = asset->segment(SegmentType::eDesign)->rootEntity("bolt");
    EXPECT_TRUE(component->part() && root(component->part()->segment()->document())->name() == part) << index;
  }
}

// The target of a derived link is opened only at its first use, so nothing but the link names the part.
TEST_P(AssemblyTest, ADerivedComponentFollowsItsLinkAlsoAfterAnUndo) {
  for (const char* const name : {"bolt", "top"}) make(name);
  std::filesystem::copy_file(file("bolt"), file("screw"));
  Document* top = open("top");
  Status status;
  const Document* const bolt = DocumentMgr::get()->openForReference(path("bolt"), status, nullptr);
  root(top)->segment()->addRoot(Component::make(root(top)->segment(), root(bolt), ELinkType::eDerived), "part");
  save(top);
  top->close();
  const auto loadedPart = [&] {
    StrongRef<Entity> part = StrongRef<Component>(root(top)->segment()->rootEntity("part"))->part();
    part.loadTarget(status);
    return part;
  };
  top = open("top");
  // The first use opens the bolt. After that the link is led to the screw and the component is
  // deleted and brought back, so the old part is still known when the reference is made again.
  EXPECT_TRUE(loadedPart());
  EXPECT_TRUE(
      LinkMgr::get(top)->updateLink(onlyLink(top)->name(), path("screw"), ELinkType::eDerived, EPathType::eRelative));
  top->transactionMgr()->start(L"Delete");
  root(top)->segment()->removeRoot("part");
  top->transactionMgr()->commit();
  top->transactionMgr()->undo();
  save(top);
  top->close();
  top = open("top");
  const StrongRef<Entity> part = loadedPart();
  EXPECT_TRUE(part && LinkUtility::originalPathOf(part->segment()->document()) == path("screw"));
}

TEST_P(AssemblyTest, WhatRefersToADeletedComponentFindsItAgainAfterAnUndo) {
  make("bolt");
  make("top");
  Document* const top = open("top");
  Segment* const design = root(top)->segment();
  Status status;
  const Document* const bolt = DocumentMgr::get()->openForReference(path("bolt"), status, nullptr);
  design->addRoot(Component::make(design, root(bolt)), "bolt");
  // The passive value relies on the reference that the component has brought. With the component
  // deleted, the first save writes the value without that reference, and after the undo the second
  // save has to write it in full again.
  root(top)->setValue("mate", new PassiveRef<Entity>(root(bolt).target()));
  top->transactionMgr()->start(L"Delete");
  design->removeRoot("bolt");
  top->transactionMgr()->commit();
  save(top);
  top->transactionMgr()->undo();
  save(top);
  top->close();
  EXPECT_TRUE(root(open("top"))->getValue<PassiveRef<Entity>>("mate")->getTarget());
}

TEST_P(AssemblyTest, AnUndoBringsBackAReferenceToAMissingPartWithItsLink) {
  for (const EPathType pathType : {EPathType::eRelative, EPathType::eNoPath}) {
    make("bolt");
    make("top", {"bolt"}, ELinkType::eAssociative, pathType);
    std::filesystem::rename(file("bolt"), file("away"));
    Document* const top = open("top");
    Asset* const asset = top->asset(0u);
    TransactionMgr* const history = top->transactionMgr();
    const boost::uuids::uuid guid = asset->xAssetRef(0u)->targetAssetGuid();
    history->start(L"Edit");
    root(top, "bolt")->number(1);
    history->commit();
    // The renaming is outside the history. The undo of the earlier edit restores a state of the
    // instance from before it and must not bring back the old link name with it.
    LinkMgr::get(top)->updateLinkName(onlyLink(top), L"renamed");
    history->undo();
    EXPECT_EQ(tree(top), "top(?)");

    history->start(L"Delete");
    root(top)->segment()->removeRoot("bolt");
    // Inside the transaction, so the undo returns both the instance and the reference of the
    // asset, though the part's file is missing.
    EXPECT_TRUE(asset->removeAssetRef(L"renamed"));
    history->commit();
    history->undo();
    const std::shared_ptr<LinkInfo> link = root(top, "bolt")->child().xSegRef()->linkInfo();
    const auto refer = [&](Asset* user) {
      return AssetUtil::addAssetRef(user, path("bolt"), L"renamed", guid, {}, L"", 1, link->linkType(),
                                    link->pathType(), ELinkStatus::eUnresolved, {});
    };
    refer(asset);
    // The new declaration has the same path, name and target as the restored instance. It has to
    // join the link that came back and not add a second one.
    EXPECT_EQ(onlyLink(top), link);
    LinkMgr::get(top)->updateLinkName(link, L"again");
    EXPECT_TRUE(refer(createAsset(top, L"Second"))->link());
    save(top);
    top->close();
    std::filesystem::rename(file("away"), file("bolt"));
    EXPECT_EQ(tree(open("top")), "top(bolt)");
    open("top")->close();
  }
}

// A save writes a reference as null while the file of the part lacks its target.
TEST_P(AssemblyTest, ReferencesAreSavedOnceARedoHasBroughtTheirTargetBack) {
  const ReferenceSpecificVersionSwitch copies(false);  // copies can't be edited
  const auto watcher = [](const Document* document) {
    return StrongRef<EntityTests::Watcher>(root(document, "watcher")).target();
  };
  // The three kinds of dependence on the thread: the node that owns a reference to it, a passive
  // reference in a value, and a subscription. Each is tried with the part saved before the
  // assembly and without, which makes six rounds.
  enum EKind { eOwner, eReference, eObserver };
  for (const EKind kind : {eOwner, eReference, eObserver})
    for (const bool savesPartFirst : {false, true}) {
      SCOPED_TRACE(testing::Message() << kind << ", " << savesPartFirst);
      make("bolt");
      make("top", {"bolt"});
      Document* const top = open("top");
      Document* const bolt = partOf(top);
      Segment* const segment = root(bolt)->segment();
      segment->addRoot(Node::make(segment), "computed");
      bolt->asset(0u)->markSmudge();  // a save of the documents that use the bolt doesn't write this
      // A reference to something that is only smudged stays null in the file. It must not make the
      // assembly count as changed after the save, or it would never come to rest.
      if (kind != eObserver) root(top)->setValue("computed", new PassiveRef<Entity>(segment->rootEntity("computed")));
      save(top);
      EXPECT_FALSE(top->isDirty(/*askAdapters*/ false));

      root(top)->segment()->addRoot(EntityTests::Watcher::make(root(top)->segment()), "watcher");
      bolt->transactionMgr()->start(L"Add");
      segment->addRoot(Node::make(segment, L"thread"), "thread");
      bolt->asset(0u)->markDirty(/*newRevision*/ true);
      bolt->transactionMgr()->commit();
      if (kind == eOwner)
        root(top)->child(root(bolt, "thread"));
      else if (kind == eObserver)
        root(bolt, "thread")->subscribe(watcher(top));
      else
        root(top)->setValue("thread", new PassiveRef<Entity>(segment->rootEntity("thread")));
      // Now the thread is gone, and the save writes the reference to it as null. The redo brings
      // the thread back, so the file of top is out of date without any edit of top itself, and top
      // has to become dirty.
      bolt->transactionMgr()->undo();
      save(top);
      const boost::uuids::uuid revision = top->asset(0u)->revisionGuid();
      bolt->transactionMgr()->redo();
      EXPECT_TRUE(top->isDirty(/*askAdapters*/ false));
      Status status;
      if (savesPartFirst) {
        EXPECT_TRUE(bolt->save(status, nullptr));
        const AssemblyReceiver receiver("saving", [] { throw std::runtime_error("no"); });
        Status failed;
        // The bolt is already saved when this save of top fails. What top still has to write must
        // not be forgotten with the failed attempt, since the next save has nothing else to tell
        // it.
        EXPECT_FALSE(top->save(failed, nullptr));
      }
      EXPECT_TRUE(top->save(status, nullptr) && status.isOk()) << ToHString(status.toString());
      EXPECT_FALSE(top->isDirty(/*askAdapters*/ false));
      EXPECT_NE(top->asset(0u)->revisionGuid(), revision);
      top->close();
      Document* const reopened = open("top");
      EXPECT_TRUE(kind == eOwner      ? root(reopened)->child().isNotNull()
                  : kind == eObserver ? root(partOf(reopened), "thread")->hasEntityObserver(watcher(reopened))
                                      : root(reopened)->getValue<PassiveRef<Entity>>("thread")->isNotNull());
      reopened->close();
    }
}

// The change of the part marks the assembly. A receiver of that event removes the assembly's last reference to the
// part.
TEST_P(AssemblyTest, APartStaysOpenWhileItsChangeIsTold) {
  const ReferenceSpecificVersionSwitch copies(false);
  make("bolt");
  make("top", {"bolt"});
  Document* const top = open("top");
  Document* const bolt = partOf(top);
  Segment* const segment = root(bolt)->segment();
  bolt->transactionMgr()->start(L"Add");
  segment->addRoot(Node::make(segment, L"thread"), "thread");
  bolt->transactionMgr()->commit();
  root(top)->setValue("thread", new PassiveRef<Entity>(segment->rootEntity("thread")));
  // The save that follows writes the reference to the thread as null. That leaves top waiting for
  // the thread, so a change of the bolt can mark it.
  bolt->transactionMgr()->undo();
  save(top);
  // Reacts to any event once top is dirty and then removes the references, in the middle of the
  // call that marks the bolt. The bolt may not close before that call has returned.
  const Listener listener([&](const char*) {
    if (top->isDirty(/*askAdapters*/ false)) top->asset(0u)->clearAssetRefs();
  });
  bolt->markChange(EChangeType::eDirty, /*newVersion*/ true);
  EXPECT_EQ(openFiles(), "bolt top");
  EXPECT_EQ(top->asset(0u)->refdAssets(), 0u);
}

TEST_P(AssemblyTest, AnUndoneEditOfAPartIsNoChangeOfIt) {
  make("bolt");
  make("top", {"bolt"});
  Document* const top = open("top");
  TransactionMgr* const manager = partOf(top)->transactionMgr();
  manager->start(L"Edit");
  root(partOf(top))->name(L"nut");
  partOf(top)->asset(0u)->markDirty(/*newRevision*/ true);
  manager->commit();
  // The edit marked the part with a new revision, and the undo has to take this back as well.
  // Otherwise the reference would be out of date at the next open although the part's content is
  // the same.
  manager->undo();
  save(top);
  top->close();
  EXPECT_FALSE(open("top")->asset(0u)->xAssetRef(0u)->needAudit());
}

// Assets that refer to an earlier state of the part have to hear of the change.
TEST_P(AssemblyTest, NoTwoSavedStatesOfAPartPassForOne) {
  make("bolt");
  Document* const bolt = open("bolt");
  Asset* const asset = bolt->asset(0u);
  TransactionMgr* const manager = bolt->transactionMgr();
  // Holds each version and revision that was seen, beginning with that of the file. An insert
  // whose second is false means that a state was given out twice.
  std::set<boost::uuids::uuid> versions{bolt->currentVersion()}, revisions{asset->revisionGuid()};
  const std::function<void()> changes[] = {[&] {
                                             manager->start(L"Edit");
                                             root(bolt)->name(L"nut");
                                             asset->markDirty(/*newRevision*/ true);
                                             manager->commit();
                                             manager->undo();
                                             manager->redo();
                                           },
                                           [&] { manager->undo(); }, [&] { manager->redo(); }};
  // The undo leads back to the content of the start and the redo to that of the first save, but
  // both are saved later than those. If they took their former identities again, an assembly could
  // not see that the part had changed in between.
  for (const auto& change : changes) {
    change();
    Status status;
    EXPECT_TRUE(bolt->save(status, nullptr));
    EXPECT_TRUE(versions.insert(bolt->currentVersion()).second) << &change - changes;
    EXPECT_TRUE(revisions.insert(asset->revisionGuid()).second) << &change - changes;
  }
}

TEST_P(AssemblyTest, ADeferredReferenceWaitsForItsOwnTarget) {
  make("bolt");
  make("nut");
  const Document* const bolt = open("bolt");
  const Document* const nut = open("nut");
  Document* const top = create("top");
  Asset* const asset = top->asset(0u);
  // The record is made from path and guid alone and has no target yet. A reference to the nut must
  // not fill it, while one to the bolt has the same guid and does, so the same record comes back.
  XAssetRef* const record =
      AssetUtil::addAssetRef(asset, path("bolt"), L"later", bolt->asset(0u)->guid(), {}, L"", 1, ELinkType::eDerived,
                             EPathType::eRelative, ELinkStatus::eUnknown, {});
  EXPECT_EQ(onlyLink(top)->toPath(), L"bolt.design");
  EXPECT_NE(asset->addAssetRef(nut->asset(0u), ELinkType::eRequired, EPathType::eRelative), record);
  EXPECT_EQ(asset->addAssetRef(bolt->asset(0u), ELinkType::eDerived, EPathType::eRelative), record);
  EXPECT_EQ(record->target(), bolt->asset(0u));
  // The record has got its target, but nobody has confirmed the state of the part. The asset asks
  // for an audit until its references are marked as resolved.
  EXPECT_TRUE(asset->needAudit());
  asset->markXAssetRefAsResolved(nullptr);
  EXPECT_FALSE(asset->needAudit());
}
}
}
