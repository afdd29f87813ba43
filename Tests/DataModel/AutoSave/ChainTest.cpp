// Backups of a document together with what lies outside its file: the documents that it references, and its blobs.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "DataModel/AutoSave/Impl/ContextFolder.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/Utility/DocumentSavability.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/entity/NamedValues.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Tasks.h"
#include "Tests/Alerts.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/FailingCall.h"

#include <algorithm>
#include <atomic>
#include <boost/algorithm/string/replace.hpp>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

namespace Qv {
namespace {
// Adds the controls for backups and simulated crashes to a fixture of documents, which is the
// template argument. The destructor of this class runs before that of the base, so the documents
// are closed here while the base fixture still exists.
template <class Base>
class WithBackups : public Base {
protected:
  WithBackups() { BackupsTest::enableAutoSave(); }
  ~WithBackups() override {
    // Backups are disabled before the documents close, and the copies are removed last, when no
    // document is open that could still need them.
    AutoSaveController::setDisabledInServiceContext(true);
    DocumentMgr::get()->impl()->closeAll();
    controller().removeAllSavedFile();
  }

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  static Document* recover(const AutoSavedFileInfo& record) {
    Status status;
    Document* const document = controller().recover(record, status);
    // A null document becomes an exception, so callers can use the result without a check. A
    // status that is not ok fails the test as well. For this reason, tests that expect a warning
    // or a failure call the controller's recover() directly.
    if (!document) throw std::runtime_error(ToHString(status.toString()));
    EXPECT_TRUE(status.isOk()) << status.toString();
    return document;
  }
  static void backUp(Document* document) {  // waits for a backup by a periodic sweep
    ASSERT_TRUE(document->needsAutoSave());
    controller().restTime(std::chrono::milliseconds(0));
    controller().wakeUp();
    // The wait covers three things: the document's need for a backup, a document that is just
    // being backed up, and the process as a whole. So nothing is still being written for this
    // document when the caller goes on.
    BackupsTest::deliverUntil([&] {
      return !document->needsAutoSave() && !controller().documentBeingAutoSaved() &&
             !controller().isInAutoSavingProcess();
    });
  }
  // Closes all documents as a crash would, and returns the copies that are offered then.
  static std::vector<AutoSavedFileInfo> crashWithSeveral() {
    // While this is set, closing a document leaves its copy in place, which is what a killed
    // process would leave. It is reset directly after the closing, so that later closes delete
    // their copies again.
    controller().remoteTermination(true);
    DocumentMgr::get()->impl()->closeAll();
    controller().remoteTermination(false);
    std::vector<AutoSavedFileInfo> records;
    // The lists still name this process, so its own copies must be included here. They are read
    // again from the disk, as a new process would do.
    controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
    return records;
  }
  // Returns the copies that are offered after the lists name another process in place of this one, and an earlier time.
  static std::vector<AutoSavedFileInfo> copiesOfEndedProcess() {
    controller().replaceSavedFile(L"");  // writes what is still pending
    using Files = std::filesystem::recursive_directory_iterator;
    for (const auto& entry : Files(AutoSaveOptionsGroup::get()->crashRecoveryLocation())) {
      // The lists and the separate entry files both describe copies, so both kinds are rewritten.
      // The copies themselves are left alone.
      if (entry.path().extension() != ".xml" && entry.path().extension() != ".entry") continue;
      std::stringstream list;
      // The temporary input stream is closed at the end of this statement, before the same file is
      // opened for writing below.
      list << std::ifstream(entry.path()).rdbuf();
      // The process number is replaced wherever its digits occur in the text. With the number
      // 4242, for example, "4242" becomes "7", and the copies then count as those of another
      // process.
      std::string text = boost::replace_all_copy(list.str(), std::to_string(OS::platformProcessId()), "7");
      // Only the first digit changes: a time that begins with 2031 then begins with 1031, which is
      // earlier than the time of any file that the tests write.
      boost::replace_all(text, "SavedTime=\"2", "SavedTime=\"1");
      std::ofstream(entry.path()) << text;
    }
    std::vector<AutoSavedFileInfo> records;
    // Own copies are excluded, so what is returned shows that the rewritten lists are taken for
    // those of another process.
    controller().getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
    return records;
  }
  static AutoSavedFileInfo crash() {
    const std::vector<AutoSavedFileInfo> records = crashWithSeveral();
    // The tests that call this rely on a single offer. With dependents that come along with their
    // top document, more than one record would mean that a part is also offered by itself. With no
    // record at all, at() throws.
    EXPECT_EQ(records.size(), 1u);
    return records.at(0);
  }
};

class ChainTest : public WithBackups<LinkedDocumentsTest> {
protected:
  // Counts the files on the disk in the whole tree, whether or not a list names them. So the tests
  // also notice copies that were left behind in a subfolder. A missing folder counts as zero.
  static long copies() {
    using Files = std::filesystem::recursive_directory_iterator;
    std::error_code noFolderYet;
    return std::count_if(Files(AutoSaveOptionsGroup::get()->crashRecoveryLocation(), noFolderYet), {},
                         [](const std::filesystem::path& file) { return file.extension() == ".backup"; });
  }

  // Makes the top document refer to an entity that the file of the part lacks.
  void editBoth(bool isBinary = true) {
    // The setting applies to the two files that are made next, so the parameter decides the form
    // in which the originals are stored, not that of the backups.
    PersistenceOptionGroup::binaryPersistence(isBinary);
    make("parts/part");
    make("top", {"parts/part"});
    PersistenceOptionGroup::binaryPersistence(true);  // otherwise there are no backups
    m_part = open("parts/part");
    m_top = open("top");
    const StrongRef<Node> added = Node::make(root(m_part)->segment(), L"added");
    root(m_part)->child(added);
    root(m_part)->name(L"changed");
    // The new node exists only in memory, in the part. A copy of the top document can therefore be
    // completed only with a copy of the part, since the part's file has no such node. The tree of
    // the top document is "top(changed)" from here on.
    root(m_top)->child(added);
    // Both documents are marked, so that both need a backup, the part too when only the top
    // document is passed to the controller.
    for (const Document* const document : {m_part, m_top}) document->asset(0u)->markDirty(/*newRevision*/ true);
  }

  const ReferenceSpecificVersionSwitch m_partsAreEditedInPlace{false};
  Document* m_part = nullptr;
  Document* m_top = nullptr;
};

TEST_F(ChainTest, AReceiverCanOpenAnAssemblyInsideABackup) {
  struct Receiver : AssetEventSite {
    Receiver() { AssetEventSource::get()->subscribe(this); }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    void assetSaving(AssetEvent*) override {
      // The stored function is replaced by an empty one before it runs. So it runs once, even if
      // further assets are saved or its own work leads to another such event.
      std::exchange(open, [] {})();
    }
    std::function<void()> open = [] {};
  } receiver;
  Names parts;
  // The many parts give the nested opening much to load while the backup is under way.
  for (int i = 0; i < 20; ++i) make(parts.emplace_back("part" + std::to_string(i)));
  make("other", parts);
  editBoth();
  open("other")->close();  // this makes sure that the workers are awake
  std::string found;
  // The function is set only now, because the saves that made the files above would already have
  // triggered it.
  receiver.open = [&] { found = tree(open("other")); };
  EXPECT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  // Siblings are separated by a blank in the tree, so the 20 parts of "other" give 19 blanks when
  // every one of them was loaded.
  EXPECT_EQ(std::ranges::count(found, ' '), 19) << found;
}

TEST_F(ChainTest, ADocumentIsRecoveredWithWhatItReferences) {
  editBoth();
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  // The backup of the top document has covered the part as well, so the part needs none of its
  // own.
  EXPECT_FALSE(m_part->needsAutoSave());

  const AutoSavedFileInfo record = crash();
  // The copies of dependents are listed under the name of the context folder that the record of
  // the top document holds. The key of an entry is the path of the copy.
  const AutoSavedFiles dependents = controller().getAutoSavedFiles(record.contextFolderName());
  ASSERT_EQ(dependents.size(), 1u);
  const std::filesystem::path copy = dependents.begin()->first;
  // The list in the staging folder has the same content.
  std::ofstream(copy.parent_path() / "AutoSavedFileList.xml") << "no XML";
  m_top = recover(record);
  m_part = partOf(m_top);
  EXPECT_EQ(m_part->path(), path("parts/part"));
  EXPECT_EQ(tree(m_top), "top(changed)");
  EXPECT_TRUE(root(m_part)->child());
  // Both documents must lead to the same object. Two equal nodes would mean that the part was
  // loaded twice, or that the reference was resolved to something else.
  EXPECT_EQ(root(m_top)->child(), root(m_part)->child());

  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));  // this writes the copies to the same places
  // The part is still listed under the path that its copy had before the crash, so the second
  // backup has not moved it to a new place.
  EXPECT_EQ(controller().getAutoSavedFiles(record.contextFolderName()).count(dependents.begin()->first), 1u);
  EXPECT_EQ(copies(), 3);
  save(m_top);
  // The save of the top document has also written the part, so no copy is needed any longer. The
  // last check of the test reads both files again to prove this.
  EXPECT_EQ(copies(), 0);
  Status status;  // the part has come back without a window of its own
  EXPECT_EQ(DocumentMgr::get()->openForReferenceXA(path("parts/part"), m_top, status, {}), m_part);
  DocumentMgr::get()->impl()->closeAll();
  EXPECT_EQ(tree(open("top")), "top(changed)");
}

TEST_F(ChainTest, AnAssemblyComesBackWithoutAPartThatItsAddInCanNotComplete) {
  make("part");
  make("top", {"part"});
  m_top = open("top");
  root(m_top)->name(L"changed");
  m_top->asset(0u)->markDirty(/*newRevision*/ true);
  backUp(m_top);
  const AutoSavedFileInfo record = crash();
  int calls = 0;  // the first two calls are for the part, which is used twice
  g_onAddInHook = [&](const std::string& hook) {
    // The counter rises only for this hook, since the comparison before it ends the condition for
    // the others. The third and later calls pass, so the assembly itself is completed.
    if (hook == "postFullyInitializeAsset" && ++calls <= 2) throw Exception(L"No licence");
  };
  Status status;
  // The controller is called directly, because recover() would report the expected message as a
  // failure.
  m_top = controller().recover(record, status);
  // The hook refers to a local variable. It is cleared before the assertions, which may leave the
  // test.
  g_onAddInHook = nullptr;
  ASSERT_TRUE(m_top) << ToHString(status.toString());
  EXPECT_NE(status.toString().find(L"No licence"), std::wstring::npos);
  EXPECT_EQ(root(m_top)->name(), L"changed");
}

TEST_F(ChainTest, AChangeOfALinkEndsTheLoanButALookDoesNot) {
  editBoth();
  const std::shared_ptr<LinkInfo> link = onlyLink(m_top);
  link->lineageUrn(L"urn");
  // The flag says whether the step is a change. The first two steps only read from the link, and
  // the others write to it.
  const std::pair<std::function<void()>, bool> steps[] = {{[&] { link->lineageId(); }, false},
                                                          {[&] { link->linkedFileModified(); }, false},
                                                          {[&] { link->timeStamp(L"1"); }, true},
                                                          {[&] { link->addAttribute("key", L"value"); }, true},
                                                          {[&] { link->removeAttribute("key"); }, true},
                                                          {[&] { link->linkType(ELinkType::eDerived); }, true},
                                                          {[&] { link->resolvedToPath(L"elsewhere"); }, true}};
  for (const auto& [step, isChange] : steps) {
    // A change ends the loan, so every step gets a new one. After lineageId() the document must
    // still be lent, and after timeStamp() it must not.
    AutoSaveGate::lend(m_top, {m_top});
    AutoSaveGate::endReading({});
    step();
    EXPECT_EQ(AutoSaveGate::isAnythingLent(), !isChange);
    // This ends what is left of the loan, so that the steps don't influence one another.
    AutoSaveGate::takeBack();
  }
}

TEST_F(ChainTest, DependentsAreRecoveredFromTheBottomUp) {
  make("0");
  // Builds a chain in which "5" references "4", and so on down to "0". A document can be completed
  // only when the one below it is there, so the recovery has to begin at "0".
  for (int level = 1; level <= 5; ++level) make(std::to_string(level), {std::to_string(level - 1)});
  for (int level = 0; level <= 5; ++level) {
    m_top = open(std::to_string(level));
    root(m_top)->name(L"changed");
    m_top->asset(0u)->markDirty(/*newRevision*/ true);
  }
  // After the loop, the top document is "5". The other five get their copies only through this one
  // call.
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  // Six nested names stand for the six levels. A level that was read from its file instead of its
  // copy would show its number.
  EXPECT_EQ(tree(recover(crash())), "changed(changed(changed(changed(changed(changed)))))");
}

TEST_F(ChainTest, ADependentsCopyGoesWithItsSaveAndNotWithTheTopDocument) {
  // The first flag says that both documents come from a recovery, and the second that the part
  // gets a backup of its own after the top document has closed. The part's copy must survive the
  // close in all three cases.
  for (const auto& [isRecovered, isBackedUpAgain] : {std::pair(false, false), {false, true}, {true, false}}) {
    SCOPED_TRACE(testing::Message() << isRecovered << isBackedUpAgain);
    editBoth();
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    if (isRecovered) {
      crashWithSeveral();
      // The record comes from lists that name another process, so the part's copy must also become
      // one of this process. Otherwise the check for copies of others below would find it.
      m_top = recover(copiesOfEndedProcess().at(0));
      m_part = partOf(m_top);
    }
    m_part->addLock(L"test");  // otherwise the part would close with the top document
    m_top->close();
    ASSERT_TRUE(DocumentMgr::get()->isValid(m_part, /*acceptOpening*/ false));
    std::vector<AutoSavedFileInfo> ofOthers;
    controller().getAllRecoverFiles(ofOthers, /*excludeOwn*/ true, /*reread*/ true);
    EXPECT_TRUE(ofOthers.empty()) << "Another process could take the copy of the open part.";
    if (isBackedUpAgain) backUp(m_part);
    // The copy of the top document went with its close. What remains is the part's: the one that
    // was written with the assembly, or the new one in its place.
    EXPECT_EQ(copies(), 1);
    // Releasing the lock may close the part, and a normal close would delete its copy. So the
    // crash must begin before the release.
    controller().remoteTermination(true);
    m_part->releaseLock(L"test");
    DocumentMgr::get()->impl()->closeAll();
    controller().remoteTermination(false);

    const std::vector<AutoSavedFileInfo> offered = copiesOfEndedProcess();
    ASSERT_EQ(offered.size(), 1u);
    m_part = recover(offered[0]);
    EXPECT_EQ(tree(m_part), "changed");
    m_top = open("top");
    m_top->markDirty(/*newVersion*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    // The part has kept its copy, and the top document has got one. The save of the part then
    // removes the part's copy alone, which leaves one.
    EXPECT_EQ(copies(), 2);
    save(m_part);
    EXPECT_EQ(copies(), 1);
    DocumentMgr::get()->impl()->closeAll();
    EXPECT_EQ(copies(), 0);
  }
}

TEST_F(ChainTest, ADependentsBackupIsCancelledWhenItsFolderGoes) {
  struct Receiver : AssetEventSite, AutoSaveEventSite {
    // This deletes the copy of the top document in the middle of the backup, while an asset is
    // being saved. The folder for the dependents goes with it, so the part's copy has no place
    // left.
    void assetSaving(AssetEvent*) override { controller().removeSavedFile(top); }
    // Keeps the status of the backup, so that the test can tell a cancelled backup from a failed
    // one.
    void autoSaveAnalytics(AutoSaveEvent* event) override { status = event->status(); }
    Document* top = nullptr;
    Status status;
  } receiver;
  editBoth();
  receiver.top = m_top;
  // The receiver is subscribed after the documents are made, since the saves in editBoth() would
  // trigger it too.
  AssetEventSource::get()->subscribe(&receiver);
  AutoSaveEventSource::get()->subscribe(&receiver);
  EXPECT_FALSE(controller().forceCrashRecoveryBackup(m_top));
  AutoSaveEventSource::get()->unsubscribe(&receiver);
  AssetEventSource::get()->unsubscribe(&receiver);
  EXPECT_TRUE(AutoSaveWorkflowTracker::isCancel(receiver.status)) << receiver.status.toString();
  // A cancelled backup must not clear the mark of the part, or its changes would have no copy and
  // no later sweep would make one.
  EXPECT_TRUE(m_part->needsAutoSave());
}

TEST_F(ChainTest, ACopyThatIsDeletedAtOnceTakesItsContextFolderAlong) {
  editBoth();
  // The deletion follows directly on the backup and the reading of the lists. The repetition gives
  // a dependence on timing a chance to show.
  for (int i = 0; i < 50; ++i) {
    for (const Document* const document : {m_part, m_top}) document->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    std::vector<AutoSavedFileInfo> records;
    controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
    ASSERT_TRUE(controller().delARecoveryFileByOriFile(m_top->path()));
    // The count includes the part's copy, which lies in the folder that belongs to the top
    // document. So zero proves that this folder was emptied as well.
    ASSERT_EQ(copies(), 0) << i;
  }
}

TEST_F(ChainTest, ADependentWithACopyOfItsOwnKeepsThatPlace) {
  editBoth();
  // The first backup puts the part's copy beside that of the assembly, the second gives the part a
  // place of its own, and the third must use that place instead of making another copy.
  for (Document* const document : {m_top, m_part, m_top}) {
    m_part->markDirty(/*newVersion*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  }
  // The empty name selects the copies that are in no context folder. Both documents are there, and
  // the count of files below shows that no further copy of the part exists.
  EXPECT_EQ(controller().getAutoSavedFiles({}).size(), 2u);
  EXPECT_EQ(copies(), 2);
}

TEST_F(ChainTest, AnUnchangedAssetKeepsItsIndirectLinkInTheNextBackup) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  m_top = open("top");
  // The bolt is looked up anew at each call, since the crash closes the document and the recovery
  // opens another one.
  const auto bolt = [&] { return root(DocumentMgr::get()->document(path("bolt"))).target(); };
  Segment* segment = createAsset(m_top, L"Second")->segment(SegmentType::eDesign);
  segment->addRoot(Node::make(segment), "watcher");
  // The second asset refers to the bolt without a part of its own in between, while the first one
  // reaches it through "sub". So the link to the bolt serves the second asset alone.
  segment->rootEntity("watcher")->setValue("bolt", new PassiveRef<Entity>(bolt()));
  // The second asset is changed first. In the second backup only the first asset has changed, so
  // the link of the second one has to be carried over.
  for (const unsigned asset : {1, 0}) {
    m_top->asset(asset)->markDirty(/*newRevision*/ true);
    backUp(m_top);
  }
  m_top = recover(crash());
  EXPECT_EQ(LinkMgr::get(m_top)->numLinks(), 2u);
  Status status;
  // The asset must be loaded before its segment can be read. The reference is then compared with
  // the root of the open bolt, so a second copy of the bolt would not pass.
  m_top->asset(1u)->fullyInitializeIfNeeded(status);
  segment = m_top->asset(1u)->segment(SegmentType::eDesign);
  EXPECT_EQ(segment->rootEntity("watcher")->getValue<PassiveRef<Entity>>("bolt")->getTarget(), bolt());
}

TEST_F(ChainTest, ARecoveredAssemblyFindsItsPartsAndStillMovesWithThem) {
  make("old/parts/bolt");
  make("old/parts/sub", {"old/parts/bolt"});
  make("old/top", {"old/parts/sub"});
  make("old/nut");
  m_top = open("old/top");
  // This link stores no path, unlike those that make() has created. The nut must still be found
  // from a copy that lies in another folder.
  use(m_top, "old/nut", ELinkType::eRequired, EPathType::eNoPath);
  root(m_top)->name(L"changed");
  // The second round backs up a document that was itself recovered, so its links must still lead
  // to the originals and not into the recovery folder.
  for (int crashes = 0; crashes < 2; ++crashes) {
    m_top->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    m_top = recover(crash());
    EXPECT_EQ(tree(m_top), "changed(nut sub(bolt))");
  }
  save(m_top);
  DocumentMgr::get()->impl()->closeAll();
  // The folder moves as a whole after the close. The old paths no longer exist, so the parts can
  // be found only by their position relative to the assembly.
  std::filesystem::rename(folder() / "old", folder() / "new");
  EXPECT_EQ(tree(open("new/top")), "changed(nut sub(bolt))");
}

TEST_F(ChainTest, TheCommandBacksUpTheUsersDocument) {
  // The part opens as a shared copy here, and the command gets no document by name. It must choose
  // the assembly rather than the part that the assembly has opened.
  const ReferenceSpecificVersionSwitch partsOpenFromCopies(true);
  make("part");
  m_top = create("top");
  use(m_top, "part");
  EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(L"AutoSave.ForceCrashRecoveryBackup").code, 0);
  EXPECT_NE(controller().getAutoSavedFile(m_top), L"");
}

TEST_F(ChainTest, RecordsMayBeRecoveredInAnyOrder) {
  const auto makeAll = [this](bool isBinary) {
    const BinaryPersistenceSwitch form(isBinary);
    // The assembly "b" reaches the bolt through "a", and "c" references it directly. So the bolt
    // belongs to two chains, and its copy can come back with either of them.
    make("bolt");
    make("a", {"bolt"});
    make("b", {"a"});
    make("c", {"bolt"});
  };
  // Each document in turn is backed up first. That decides with which record the others come back.
  for (const auto& [first, isBinary] :
       {std::pair<std::string, bool>("bolt", true), {"a", true}, {"c", true}, {"bolt", false}}) {
    SCOPED_TRACE(first);
    makeAll(isBinary);
    for (const char* const name : {"bolt", "a", "b", "c"}) {
      // The name shows the round as well as the document. When "a" is first, the names are
      // "bolta", "aa", "ba" and "ca", so a state from an earlier round would be noticed.
      root(open(name))->name(ToIString(name + first));
      open(name)->asset(0u)->markDirty(/*newRevision*/ true);
    }
    // Together these three backups cover the four documents, because "b" takes "a" along and both
    // chains lead to the bolt.
    for (const std::string& name : {first, std::string("b"), std::string("c")})
      ASSERT_TRUE(controller().forceCrashRecoveryBackup(open(name)));
    // The second round uses the copies that the documents of the first round still have. No new
    // backup is made in between, so a recovery must leave the copies usable.
    for (const bool newestFirst : {true, false}) {
      std::vector<AutoSavedFileInfo> records = crashWithSeveral();
      EXPECT_GT(records.size(), 1u);
      if (!newestFirst) std::reverse(records.begin(), records.end());
      for (const AutoSavedFileInfo& record : records) EXPECT_EQ(recover(record)->path(), record.oriSourceFile());
      // Four documents mean that the bolt, which two chains share, was opened once.
      EXPECT_EQ(DocumentMgr::get()->documents(), 4u) << openFiles();
      const std::string bolt = "(bolt" + first + ")";
      // With "a" as the first, this expects "ba(aa(bolta))".
      EXPECT_EQ(tree(open("b")), "b" + first + "(a" + first + bolt + ")");
      EXPECT_EQ(tree(open("c")), "c" + first + bolt);
    }
    DocumentMgr::get()->impl()->closeAll();
  }
}

// The part has a copy from before its change, which comes with the copy of the assembly.
TEST_F(ChainTest, APartWithACopyOfItsOwnComesBackOnce) {
  make("bolt");
  make("part", {"bolt"});
  make("top", {"part"});
  open("top")->markDirty(/*newVersion*/ true);
  open("part")->impl()->markNeedsAutoSave();  // an undo marks the document in the same way
  // In the first round, the assembly is backed up with the changed bolt and the unchanged part.
  // After the crash nothing is recovered, so the second round opens the part from its file,
  // changes it, and gives it a copy of its own.
  for (const auto& [changed, copied] : {std::pair("bolt", "top"), {"part", "part"}}) {
    root(open(changed))->name(L"changed");
    open(changed)->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(open(copied)));
    crashWithSeveral();
  }
  // The result must not depend on which record is recovered first. The part has to come from its
  // own copy, and the bolt from that of the assembly.
  for (const bool newestFirst : {true, false}) {
    crashWithSeveral();
    std::vector<AutoSavedFileInfo> records = copiesOfEndedProcess();
    EXPECT_EQ(records.size(), 2u);
    if (!newestFirst) std::reverse(records.begin(), records.end());
    for (const AutoSavedFileInfo& record : records) recover(record);
    EXPECT_EQ(openFiles(), "bolt part top");
    EXPECT_EQ(tree(open("top")), "top(changed(changed))");
  }
  save(open("part"));
  root(open("part"))->name(L"changed again");
  open("part")->asset(0u)->markDirty(/*newRevision*/ true);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
  // The single record that crash() expects shows that the part's new copy belongs to the assembly
  // again. The bolt still has the change from the start of the test.
  EXPECT_EQ(tree(recover(crash())), "top(changed again(changed))");
  EXPECT_EQ(openFiles(), "bolt part top");
}

// A file may be open as two documents: an unchanged one that only an undo needs, and one that was opened later and
// changed. Both can have a copy.
TEST_F(ChainTest, OfTwoDocumentsOfOneFileTheChangedOneComesBack) {
  make("part");
  for (const bool isChanged : {true, false}) {
    if (isChanged) root(open("part"))->name(L"changed");
    if (isChanged) open("part")->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("part")));
    // The first round leaves the changed copy. The second opens the file again without recovering
    // anything, and adds a copy without changes, so there are two.
    EXPECT_EQ(crashWithSeveral().size(), isChanged ? 1u : 2u);
  }
  std::filesystem::rename(file("part"), file("elsewhere"));
  EXPECT_EQ(copiesOfEndedProcess().size(), 2u) << "Without the file, the unchanged copy holds what was saved.";
  std::filesystem::rename(file("elsewhere"), file("part"));
  // The file is back, so it holds what the unchanged copy holds. That copy is no longer offered,
  // and the final count shows that it was deleted.
  const std::vector<AutoSavedFileInfo> records = copiesOfEndedProcess();
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(tree(recover(records[0])), "changed");
  EXPECT_EQ(copies(), 1);
}

TEST_F(ChainTest, APartComesBackOnceWhenTheCopyOfItsAssemblyIsDamaged) {
  editBoth();
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  const AutoSavedFileInfo record = crash();
  std::ofstream(ToHString(record.autoSavedFile())) << "damaged";
  // The recovery of the assembly fails, but it brings the part back. The second attempt meets the
  // part already open and must not open it again under another name.
  for (int attempt = 0; attempt < 2; ++attempt) {
    const Alerts expected;
    Status status;
    EXPECT_FALSE(controller().recover(record, status));
    EXPECT_EQ(openFiles(), "parts/part");
  }
}

// A process may be killed between a part's own backup and the deletion of the copy that the part had with its assembly.
// After a power cut at this moment, perhaps nothing names the new copy.
TEST_F(ChainTest, APartComesBackOnceWhenAKillHasLeftItsFormerCopy) {
  for (const bool isNewOneNamed : {true, false}) {
    SCOPED_TRACE(isNewOneNamed);
    editBoth();
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    // The path that the controller gives is converted to the one that the copy has after the
    // backup is complete. The file is kept aside, because the part's own backup deletes it.
    const std::wstring former = ContextFolder::committedPath(controller().getAutoSavedFile(m_part));
    std::filesystem::copy_file(former, file("former"));
    // The second name tells the new copy from the former one, which has "changed".
    root(m_part)->name(L"changed again");
    m_part->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_part));
    const std::filesystem::path copy = controller().getAutoSavedFile(m_part);
    crashWithSeveral();
    // Putting the file back restores the moment at which the new copy exists and the former one
    // has not been deleted yet.
    std::filesystem::rename(file("former"), former);
    if (!isNewOneNamed) {
      // The new copy itself stays, but its entry file and the list beside it go. So nothing leads
      // to it, and the former copy has to be used.
      std::filesystem::remove(copy.string() + ".entry");
      std::filesystem::remove(copy.parent_path() / "AutoSavedFileList.xml");
    }
    for (const AutoSavedFileInfo& record : copiesOfEndedProcess()) recover(record);
    EXPECT_EQ(openFiles(), "parts/part top");
    EXPECT_EQ(tree(open("top")), isNewOneNamed ? "top(changed again)" : "top(changed)");
    DocumentMgr::get()->impl()->closeAll();
  }
}

TEST_F(ChainTest, APartThatCanNotBeOpenedYetStaysOnOfferWhenItsAssemblyCloses) {
  enum EThen { eCloses, eIsKilled, eIsKilledAfterNewWork };
  for (const EThen then : {eCloses, eIsKilled, eIsKilledAfterNewWork}) {
    SCOPED_TRACE(then);
    make("bolt");
    make("part");
    make("top", {"part"});
    // The part's file is saved without the bolt, so the link to it exists only in the copy. In the
    // third case, this tells the recovered part from the one that was read from the file.
    use(open("part"), "bolt");
    for (const char* const name : {"part", "top"}) open(name)->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
    crashWithSeveral();
    const AutoSavedFileInfo record = copiesOfEndedProcess().at(0);
    // Without the bolt's file, the part's copy can't be opened. The assembly comes back with a
    // warning and references the part as it is in its file.
    std::filesystem::rename(file("bolt"), file("away"));
    {
      const Alerts expected;
      Status status;
      ASSERT_TRUE(controller().recover(record, status));
      EXPECT_TRUE(status.isWarning()) << status.toString();
    }
    std::filesystem::rename(file("away"), file("bolt"));
    // A normal close deletes the copy of the assembly. The part's copy was never opened, so it
    // must stay and be offered alone.
    if (then == eCloses) open("top")->close();
    if (then == eIsKilledAfterNewWork) {
      // This changes the part from the file and backs it up with the assembly. The older copy,
      // which is still waiting, must not be overwritten by it.
      root(open("part"))->name(L"newer");
      open("part")->asset(0u)->markDirty(/*newRevision*/ true);
      ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
    }
    Status status;
    const Document* const recovered = controller().recover(crash(), status);
    ASSERT_TRUE(recovered) << status.toString();
    // The order follows the enumeration, whose values serve as the index. The bolt is present in
    // the first two results, and in the third the newer work has taken the place of the part.
    const char* const expected[] = {"part(bolt)", "top(part(bolt))", "top(newer)"};
    EXPECT_EQ(tree(recovered), expected[then]);
    const Document* const older = DocumentMgr::get()->document(path("part (other version 1)"));
    // Only the third case has two states of the part. The older one then gets a path beside the
    // original, and the status tells of it.
    EXPECT_EQ(older ? tree(older) : "", then == eIsKilledAfterNewWork ? "part(bolt)" : "");
    EXPECT_EQ(status.isOk(), !older) << status.toString();
    DocumentMgr::get()->impl()->closeAll();
    EXPECT_EQ(copies(), 0);
  }
}

TEST_F(ChainTest, EachCopyOfAnOpenFileGetsAPathOfItsOwn) {
  make("bolt");
  // The first crash leaves the copy with "a". The file is opened again without a recovery, so the
  // second round adds another copy with "b".
  for (const wchar_t* const name : {L"a", L"b"}) {
    root(open("bolt"))->name(name);
    open("bolt")->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("bolt")));
    crashWithSeveral();
  }
  const std::vector<AutoSavedFileInfo> records = crashWithSeveral();
  // The original path is taken before the recovery begins. So neither copy can have it, and each
  // needs a number of its own.
  open("bolt");
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    ASSERT_TRUE(controller().recover(record, status));
  }
  EXPECT_EQ(openFiles(), "bolt bolt (other version 1) bolt (other version 2)");
}

TEST_F(ChainTest, ARecoveredDocumentKeepsWhatOthersHaveSavedSinceTheCrash) {
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    make("part");
    PersistenceOptionGroup::binaryPersistence(true);  // otherwise there are no backups
    // The state of the colleague is prepared as a separate file. It replaces the original only
    // after the crash, so the copy is based on an older state of the file.
    std::filesystem::copy_file(file("part"), file("theirs"));
    rename("theirs", L"theirs");
    m_part = open("part");
    root(m_part)->name(L"ours");
    m_part->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_part));
    const AutoSavedFileInfo record = crash();
    std::filesystem::rename(file("theirs"), file("part"));
    Status status;
    m_part = controller().recover(record, status);
    ASSERT_TRUE(m_part) << status.toString();
    EXPECT_NE(status.toString().find(path("part") + L" has changed since the state that was recovered"),
              std::wstring::npos)
        << status.toString();
    save(m_part);
    // The first save moves the state of the colleague to a file beside the original. The second
    // one finds the file as this document has left it, and must not put another version aside.
    save(m_part);
    DocumentMgr::get()->impl()->closeAll();
    EXPECT_EQ(tree(open("part")), "ours");
    EXPECT_EQ(tree(open("part (other version 1)")), "theirs");
    EXPECT_FALSE(std::filesystem::exists(file("part (other version 2)")));
    DocumentMgr::get()->impl()->closeAll();
    // The number would otherwise be taken in the next round, which expects the same name.
    std::filesystem::remove(file("part (other version 1)"));
  }
}

// A save deletes copies only when it has replaced all files.
TEST_F(ChainTest, AKilledSaveLeavesNoCopyThatIsOlderThanItsFile) {
  namespace fs = std::filesystem;
  const fs::path copies = ToHString(AutoSaveOptionsGroup::get()->crashRecoveryLocation()), kept = folder() / "kept";
  // The values are the name under which the assembly is saved, whether the save had already
  // replaced the part's file when it was killed, and the form of the files. The name "new" stands
  // for a save to another path.
  for (const auto& [name, isPartReplaced, isBinary] : {std::tuple("top", true, true),
                                                       {"top", false, true},
                                                       {"new", true, true},
                                                       {"new", false, true},
                                                       {"top", true, false},
                                                       {"top", false, false}}) {
    SCOPED_TRACE(name + std::to_string(isPartReplaced) + std::to_string(isBinary));
    editBoth(isBinary);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    if (name == std::string("new")) {  // a document that was recovered before must behave alike
      m_top = recover(crash());
      m_part = partOf(m_top);
    }
    // Keeps the part's file from before the save. It is put back below for the cases in which the
    // save was killed before it replaced this file.
    fs::copy_file(file("parts/part"), file("part"));
    for (const Document* const document : {m_part, m_top}) root(document)->name(L"saved");
    m_top->path(path(name));
    g_onAddInHook = [&](const std::string& hook) {
      // Takes a picture of the recovery folder at the first asset that was saved. Later calls find
      // the folder "kept" and leave it alone. The save then runs to its end, and its later
      // deletions don't affect the picture.
      if (hook == "onPostAssetSave" && !fs::exists(kept)) fs::copy(copies, kept, fs::copy_options::recursive);
    };
    save(m_top);
    g_onAddInHook = {};
    DocumentMgr::get()->impl()->closeAll();
    // This must happen before the folder is exchanged, or a late write would change the restored
    // state.
    controller().replaceSavedFile(L"");  // writes what is still pending of this process's list

    fs::remove_all(copies);
    fs::rename(kept, copies);
    // When the part was replaced, the file from before the save is only moved out of the way.
    // Otherwise it overwrites the saved part, as though the save had not reached it.
    fs::rename(file("part"), isPartReplaced ? file("unused") : file("parts/part"));
    const std::vector<AutoSavedFileInfo> records = copiesOfEndedProcess();
    // With both files replaced, no copy is newer than its file, so nothing may be offered.
    // Otherwise one record must bring the part's changes back.
    EXPECT_EQ(records.size(), isPartReplaced ? 0u : 1u);
    for (const AutoSavedFileInfo& record : records) {
      Status status;
      EXPECT_TRUE(controller().recover(record, status));
      EXPECT_TRUE(status.isWarning()) << status.toString();  // the file was saved with a later state of the part
    }
    // When the part was not replaced, the assembly has its saved name and the part has "changed",
    // the state of its copy. The name "saved" of the part was never backed up.
    EXPECT_EQ(tree(open(name)), isPartReplaced ? "saved(saved)" : "saved(changed)");
    DocumentMgr::get()->impl()->closeAll();
    EXPECT_EQ(this->copies(), 0);
  }
}

// The parameter says whether references open from shared copies.
// Only the history of the assembly keeps the part open, and the part's changes are given up.
TEST_F(ChainTest, WhoHearsThatABackupIsDeletedMayCloseWhatHoldsItsDocument) {
  make("part");
  make("top");
  struct Closer : AutoSaveEventSite {
    void autoSavedRecoveryFileDeleted(AutoSaveEvent*) override {
      // The pointer is cleared before the close, because closing may cause the same event again. A
      // later call then does nothing.
      Document* const closing = std::exchange(top, nullptr);
      EXPECT_TRUE(!closing || closing->close());
    }
    Document* top = nullptr;
  } closer;
  closer.top = open("top");
  Document* const part = open("part");
  Segment* const design = root(closer.top)->segment();
  // The component refers to the part. After the undo, this reference is held by the history of the
  // assembly alone, and it ends when the receiver closes the assembly.
  closer.top->transactionMgr()->start(L"Insert");
  design->addRoot(Examples::Component::make(design, root(part)), "component");
  closer.top->transactionMgr()->commit();
  closer.top->transactionMgr()->undo();
  root(part)->name(L"given up");
  part->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(AutoSaveController::get()->forceCrashRecoveryBackup(part));
  std::vector<AutoSavedFileInfo> records;
  AutoSaveController::get()->getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  AutoSaveEventSource::get()->subscribe(&closer);
  // Closing the part deletes its backup, and the receiver is told during this call. It closes the
  // assembly, which was holding the part, so the part must stay valid until its own close has
  // ended.
  EXPECT_TRUE(part->close());
  AutoSaveEventSource::get()->unsubscribe(&closer);
  // A null pointer proves that the receiver was called. Without this check, the test would also
  // pass if no event had come.
  EXPECT_FALSE(closer.top);
  // Closing may leave work to tasks, so these are run before the open files are counted.
  Application::get()->tasks().executeAll();
  EXPECT_EQ(openFiles(), "");
}

// Tests of parts that are edited within an assembly. Each test runs twice, once with references
// that open from shared copies and once without. Where both settings lead to different documents,
// the tests find the part through the assembly instead of by its path.
class ContextRecoveryTest : public WithBackups<LinkedDocumentsTest>, public testing::WithParamInterface<bool> {
protected:
  Document* editInContext(const std::string& name, Document* parent) {
    Status status;
    // Opens the part for editing with the given document as its parent, which is how it gets into
    // a context. An exception ends the test if this fails.
    Document* const document = DocumentMgr::get()->openForReferenceXA(path(name), parent, status, {});
    if (!document) throw std::runtime_error(ToHString(status.toString()));
    return document;
  }
  static void change(Document* document, const std::wstring& name) {
    root(document)->name(name);
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  // Follows the first reference of the first asset, so the document needs at least one reference.
  // This gives the part as the assembly sees it, whereas open() may give another document of the
  // same file.
  static Document* partOf(const Document* document) { return document->asset(0u)->refdAsset(0)->document(); }

  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(WithCopies, ContextRecoveryTest, testing::Bool());

TEST_P(ContextRecoveryTest, WhatWasEditedInContextComesBackThere) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document* top = open("top");
  Document* const sub = editInContext("sub", top);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(top));  // the copy of the subassembly leads to the bolt's own file
  change(editInContext("bolt", sub), L"bolt2");
  XRefContext colleague(1);  // a colleague takes the folder after the first crash
  for (int crashes = 0; crashes < 2; ++crashes) {
    // The documents are taken from the bottom up. One that needs no backup is skipped, because
    // backUp() would fail for it, and the backup of one document may already have covered others.
    for (Document* const document : {partOf(partOf(top)), partOf(top), top})
      if (document->needsAutoSave()) backUp(document);
    const AutoSavedFileInfo record = crash();
    Status status;
    // The colleague occupies the folder with the number 1 between the crash and the recovery. So
    // the bolt can't return to the path it had, and needs another folder in the same context.
    ASSERT_EQ(colleague.placeCopy(path("bolt"), path("bolt"), status), path("_XRef_/1/bolt"));
    top = recover(record);
    EXPECT_EQ(tree(top), "top(sub(bolt2))");
    EXPECT_EQ(DocumentMgr::get()->documents(), 3u);
    // The bolt must again belong to the context of the outermost assembly, and as the only
    // document that is edited there.
    EXPECT_EQ(partOf(partOf(top))->contextDocumentForRWOpen(), top);
    EXPECT_EQ(top->refdRWDocChains().size(), 1u);
  }
  save(top);
  ASSERT_TRUE(top->close());
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
  // The close writes the bolt's changes to a file beside the original, so the original is not
  // overwritten from within an assembly.
  EXPECT_EQ(tree(open("bolt (other version 1)")), "bolt2");
  EXPECT_FALSE(std::filesystem::exists(file("sub (other version 1)")));  // the subassembly had no changes
}

TEST_P(ContextRecoveryTest, WhatWasSavedInContextIsToBeSavedThereAgain) {
  // The string says which document is changed and backed up before the bolt gets its final name.
  // Empty means that no backup precedes the save.
  for (const std::string changedBefore : {"", "top", "bolt"}) {
    SCOPED_TRACE(changedBefore);
    make("bolt");
    make("top", {"bolt"});
    Document *top = open("top"), *const bolt = editInContext("bolt", top);
    if (!changedBefore.empty()) {
      Document* const changed = changedBefore == "top" ? top : bolt;
      change(changed, L"changed");
      backUp(changed);
    }
    change(bolt, L"bolt2");
    // In the empty case the save starts at the assembly and includes the bolt. In the others the
    // bolt is saved alone, so the copy made before is out of date for it.
    save(changedBefore.empty() ? top : bolt);
    if (changedBefore.empty()) change(top, L"changed");
    backUp(top);
    top = recover(crash());
    // The assembly is changed in the first two cases, before or after the save, and not in the
    // third. The bolt must have its saved name in all of them.
    EXPECT_EQ(tree(top), changedBefore == "bolt" ? "top(bolt2)" : "changed(bolt2)");
    EXPECT_TRUE(partOf(top)->isDirty(false));  // the part's own file is a new copy
    DocumentMgr::get()->impl()->closeAll();
  }
}

// The user may have done the work again, in the part's own window, before the assembly is recovered.
TEST_P(ContextRecoveryTest, ARecoveryTellsThatAPartWasSavedElsewhere) {
  make("bolt");
  make("top", {"bolt"});
  change(editInContext("bolt", open("top")), L"bolt2");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
  const AutoSavedFileInfo record = crash();
  // Here the bolt is opened by itself and saved to its own file. So the file is newer than the
  // copy, which belongs to the context of the assembly.
  change(open("bolt"), L"saved");
  save(open("bolt"));
  open("bolt")->close();
  Status status;
  // The recovered assembly shows the state of the copy, and the file keeps the other one. The
  // message is the only hint that there are two, so it is checked below.
  EXPECT_EQ(tree(controller().recover(record, status)), "top(bolt2)");
  EXPECT_NE(status.toString().find(path("bolt") + L" has changed since the state that was recovered"),
            std::wstring::npos)
      << status.toString();
}

// A part whose copy is listed as unchanged becomes clean in a recovery. So its changes would be lost at the next close.
TEST_P(ContextRecoveryTest, NoCopyWithNewChangesIsListedAsUnchanged) {
  make("bolt");
  make("top", {"bolt"});
  Document *const top = open("top"), *const bolt = editInContext("bolt", top);
  const Alerts expected;
  // Lets the first call fail, then the second, and so on. The loop ends when a backup runs through
  // without reaching the chosen call, so every point of failure has been tried by then.
  for (int call = 1, hasFailed = true; hasFailed; ++call) {
    SCOPED_TRACE(call);
    // After the save the bolt has no changes, so the backup that follows lists its copy as
    // unchanged. This is the state that the failing backup starts from.
    save(bolt);
    change(top, L"top2");
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(top));
    // Reads the entry anew at each call: from the list to the assembly's record, and from there to
    // its first dependent, which is the bolt.
    const auto copyOfBolt = [&] {
      return controller().dependentsOf(controller().getAutoSavedFiles({}).at(controller().getAutoSavedFile(top))).at(0);
    };
    const std::filesystem::path copy = copyOfBolt().autoSavedFile();
    EXPECT_FALSE(copyOfBolt().hasUnsavedChanges());
    const auto timeBefore = last_write_time(copy);
    change(bolt, L"bolt2");
    {
      const FailingCall failing(call);
      controller().forceCrashRecoveryBackup(top);
      hasFailed = failing.hasFailed();
    }
    // Two results are allowed. Either the entry already says that there are unsaved changes, or
    // the copy is still the old file. A new copy under the old entry would lose the work.
    EXPECT_TRUE(copyOfBolt().hasUnsavedChanges() || last_write_time(copy) == timeBefore);
  }
}

// The process may be killed as soon as a backup is reported. The list is written later, and has the entry of the backup
// before: without the context folder, or without unsaved changes.
TEST_P(ContextRecoveryTest, ABackupComesBackWholeAsSoonAsItIsReported) {
  struct Site : AutoSaveEventSite {
    Site(const Document* document, std::filesystem::path kept) : document(document), kept(std::move(kept)) {
      AutoSaveEventSource::get()->subscribe(this);
    }
    ~Site() override { AutoSaveEventSource::get()->unsubscribe(this); }
    void documentAutoSavedInBackground(AutoSaveEvent* event) override {
      // Copies the recovery folder inside the event, so the picture shows the disk at the moment
      // of the report. Later reports for the same document don't replace it.
      if (event->document() == document && !exists(kept))
        std::filesystem::copy(copies(), kept, std::filesystem::copy_options::recursive);
    }
    static std::filesystem::path copies() { return ToHString(AutoSaveOptionsGroup::get()->crashRecoveryLocation()); }
    const Document* const document;
    const std::filesystem::path kept;
  };
  // In the first round the bolt is not yet edited in the context when the earlier backup is made,
  // and in the second it is. So the list holds different old entries for the assembly.
  for (const bool wasInContextBefore : {false, true}) {
    SCOPED_TRACE(wasInContextBefore);
    for (const char* const name : {"bolt", "first", "last"}) make(name);
    make("top", {"bolt"});
    // Documents are backed up before and after the assembly, so the picture is taken while other
    // work is still to come.
    Document *const first = open("first"), *const top = open("top"), *const last = open("last");
    if (wasInContextBefore) change(editInContext("bolt", top), L"bolt1");
    for (Document* const document : {first, top, last}) ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
    change(editInContext("bolt", top), L"bolt2");
    for (Document* const document : {first, top, last}) change(document, L"changed");
    {
      // The block ends the subscription before the documents are closed and the folder is
      // exchanged.
      const Site site(top, folder() / "kept");
      for (Document* const document : {first, top, last})
        if (document->needsAutoSave()) backUp(document);
    }
    DocumentMgr::get()->impl()->closeAll();
    // A pending write would otherwise change the picture after it has been put in place of the
    // recovery folder.
    controller().replaceSavedFile(L"");  // writes what is still pending of this process's list

    std::filesystem::remove_all(Site::copies());
    std::filesystem::rename(folder() / "kept", Site::copies());
    for (const AutoSavedFileInfo& record : copiesOfEndedProcess()) recover(record);
    EXPECT_EQ(tree(open("top")), "changed(bolt2)");
    // The assembly must also come back as changed. Otherwise it could be closed without a
    // question, and the work would be gone.
    EXPECT_TRUE(open("top")->isDirty(/*askAdapters*/ false));
    DocumentMgr::get()->impl()->closeAll();
  }
}

// A copy that was written for an assembly can be used only with a copy of the assembly, which is backed up last.
TEST_P(ContextRecoveryTest, APartComesBackThoughItsAssemblyWasInUse) {
  struct Site : AutoSaveEventSite {
    Site() { AutoSaveEventSource::get()->subscribe(this); }
    ~Site() override { AutoSaveEventSource::get()->unsubscribe(this); }
    void documentAutoSavedInBackground(AutoSaveEvent* event) override {
      // The event may come from another thread, and it can come more than once. The atomic
      // exchange lets the first call alone disable the assembly.
      if (event->document() == part && !isTold.exchange(true)) controller().disable(top, /*globalCommand*/ false);
    }
    Document *top = nullptr, *part = nullptr;
    std::atomic<bool> isTold = false;
  };
  controller().restTime(std::chrono::milliseconds(0));
  for (const bool isInContext : {false, true}) {
    SCOPED_TRACE(isInContext);
    make("part");
    make("top", {"part"});
    Site site;
    site.top = open("top");
    site.part = isInContext ? editInContext("part", site.top) : open("part");
    change(site.part, L"part2");
    if (!isInContext) {
      change(site.top, L"top2");
      // The open transaction means that the assembly is in use, so it can't be relied on for a
      // backup. The part must then have a copy that can be recovered by itself.
      site.top->transactionMgr()->start(L"");
    }
    controller().wakeUp();
    BackupsTest::deliverUntil([&] { return site.isTold && !controller().isInAutoSavingProcess(); });
    // A part in a context needs its assembly to return there. So the assembly is enabled again,
    // and the test waits until it has been backed up after all.
    if (isInContext) {
      controller().enable(site.top);
      controller().wakeUp();
      BackupsTest::deliverUntil([&] { return !site.top->needsAutoSave() && !controller().isInAutoSavingProcess(); });
    }
    for (const AutoSavedFileInfo& record : crashWithSeveral()) recover(record);
    // Without a context, the part is looked up by its file, because the assembly may not have come
    // back.
    EXPECT_EQ(tree(isInContext ? partOf(open("top")) : open("part")), "part2");
    DocumentMgr::get()->impl()->closeAll();
  }
}

TEST_P(ContextRecoveryTest, ACopyDoesNotReplaceAFileThatAnotherDocumentHasSaved) {
  make("bolt");
  make("top", {"bolt"});
  Document* const bolt = open("bolt");
  Document* const top = open("top");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(bolt));
  editInContext("bolt", top);  // this may move the document into the context, with its backup
  // This is the document with the bolt's own path, which may differ from the one in the context.
  // Its save makes the file newer than the first backup.
  change(open("bolt"), L"saved");
  save(open("bolt"));
  crashWithSeveral();
  for (const AutoSavedFileInfo& record : copiesOfEndedProcess()) recover(record);
  // The backup from before the save must not hide the saved state, whether it has stayed with the
  // original or moved into the context.
  EXPECT_EQ(tree(open("bolt")), "saved");
}

TEST_P(ContextRecoveryTest, WhatWasBackedUpWithADocumentFollowsItIntoAContext) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document* const sub = open("sub");
  change(open("bolt"), L"bolt2");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(sub));
  // The subassembly was open by itself when its backup took the bolt along. Now it is edited
  // within another assembly, and its next backup is written for that context.
  Document* const edited = editInContext("sub", open("top"));
  change(edited, L"sub2");
  backUp(edited);
  for (const AutoSavedFileInfo& record : crashWithSeveral()) recover(record);
  // The bolt was not changed again, so its work is still in the earlier copy alone. That copy must
  // not be lost when the subassembly's place changes.
  EXPECT_EQ(tree(open("bolt")), "bolt2");
}

// The assembly may be opened or edited again before the user recovers what a killed process has left.
TEST_P(ContextRecoveryTest, ANewBackupReplacesNoCopyThatHoldsOtherWork) {
  make("bolt");
  make("top", {"bolt"});
  for (const bool isPartChanged : {false, true}) {
    SCOPED_TRACE(isPartChanged);
    Document* const bolt = editInContext("bolt", open("top"));
    change(open("top"), L"top2");
    if (isPartChanged) change(bolt, L"bolt2");
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
    crashWithSeveral();
    std::vector<AutoSavedFileInfo> copies = copiesOfEndedProcess();
    ASSERT_EQ(copies.size(), 1u);
    // Stands for the next process, which reads the lists that the ended one has left and asks
    // which copy a new backup may overwrite.
    AvailableCopies ofNextProcess;
    ofNextProcess.readAutoSavedFile(/*isOwn*/ {}, /*notify*/ false);
    for (const bool isChangedAgain : {false, true}) {
      // The record itself serves as the description of a new backup. The flag says whether that
      // backup has unsaved changes.
      copies[0].hasUnsavedChanges(isChangedAgain);
      // A copy may be replaced in one of the four combinations: the old one holds no changed part,
      // and the new one has changes of its own. In the others, work would be lost that exists
      // nowhere else.
      EXPECT_EQ(ofNextProcess.replaceableBy(copies[0]).empty(), isPartChanged || !isChangedAgain);
    }
    controller().removeAllSavedFile();
  }
  make("other");  // references no bolt, so that has a copy of its own
  Document* const bolt = editInContext("bolt", open("other"));
  change(bolt, L"bolt2");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(bolt));
  crashWithSeveral();
  const std::vector<AutoSavedFileInfo> copies = copiesOfEndedProcess();
  ASSERT_EQ(copies.size(), 1u);
  AvailableCopies ofNextProcess;
  ofNextProcess.readAutoSavedFile(/*isOwn*/ {}, /*notify*/ false);
  EXPECT_EQ(ofNextProcess.replaceableBy(copies[0]), L"") << "Its path may be that of a bolt in another context.";
}

// The user may have gone on with the assembly, and saved it, before the part is recovered that was edited there.
TEST_P(ContextRecoveryTest, WhatTheUserHasOpenKeepsItsUnsavedChanges) {
  make("bolt");
  make("top", {"bolt"});
  change(editInContext("bolt", open("top")), L"bolt2");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(open("top")));
  const AutoSavedFileInfo record = crash();
  // The assembly is opened from its file, not recovered, so it has the original bolt. It has one
  // saved and one unsaved change when the recovery begins.
  Document* const top = open("top");
  change(top, L"saved");
  save(top);
  change(top, L"unsaved");
  Status status;
  const Document* const recovered = controller().recover(record, status);
  ASSERT_TRUE(recovered) << status.toString();
  EXPECT_TRUE(status.isWarning()) << "It has a path beside the open one.";
  // Both states exist side by side: the recovered document with the edited bolt, and the open one
  // with the user's unsaved name and the original bolt.
  EXPECT_EQ(tree(recovered), "top(bolt2)");
  EXPECT_EQ(tree(top), "unsaved(bolt)");
  EXPECT_TRUE(top->isDirty(/*askAdapters*/ false));
}

TEST_P(ContextRecoveryTest, EachContextGetsItsOwnWorkBackInAnyOrder) {
  make("bolt");
  std::vector<std::string> names{"a", "b", "c"};
  for (const std::string& name : names) make(name, {"bolt"});
  // The names start in sorted order, so the loop goes through all six orders of the three
  // assemblies and then ends.
  do {
    SCOPED_TRACE(names[0] + names[1] + names[2]);
    // The backups are made in the same order each time, and only the order of the recoveries
    // changes.
    for (const char* const name : {"a", "b", "c"}) {
      change(editInContext("bolt", open(name)), L"bolt of " + ToIString(name));
      ASSERT_TRUE(controller().forceCrashRecoveryBackup(open(name)));
    }
    const std::vector<AutoSavedFileInfo> records = crashWithSeveral();
    // Picks the record for each name by its original path, since the order of the records is that
    // of the lists.
    for (const std::string& name : names)
      for (const AutoSavedFileInfo& record : records)
        if (record.oriSourceFile() == path(name)) recover(record);
    // Every assembly must show its own bolt, for example "a(bolt of a)", although the three edits
    // started from one file.
    for (const std::string& name : names) EXPECT_EQ(tree(open(name)), name + "(bolt of " + name + ")");
    DocumentMgr::get()->impl()->closeAll();
  } while (std::ranges::next_permutation(names).found);
}

TEST_P(ContextRecoveryTest, WhatCannotReturnIntoItsContextComesBackBesideItsOriginal) {
  for (const bool isEditedAgain : {true, false}) {
    SCOPED_TRACE(isEditedAgain);
    make("bolt");
    make("top", {"bolt"});
    Document* const bolt = editInContext("bolt", open("top"));
    change(bolt, L"bolt2");
    backUp(bolt);
    const AutoSavedFileInfo record = crash();
    // In the first case the place in the context is taken, because the bolt is being edited there
    // again. In the second the assembly was saved with the original bolt, so the copy no longer
    // fits it.
    if (isEditedAgain) {
      editInContext("bolt", open("top"));
    } else {
      change(open("top"), L"saved");
      save(open("top"));
      open("top")->close();
    }
    Status status;
    EXPECT_TRUE(controller().recover(record, status));
    const std::wstring other = path("bolt (other version 1)");
    // Both messages end with the same path, but they give different reasons. The user must learn
    // that the recovered work has no file until it is saved.
    const std::wstring told = isEditedAgain
                                  ? path("bolt") + L" is open already. What was recovered of it has no file yet"
                                  : L"was edited in an assembly. What was recovered of it is not saved yet";
    EXPECT_NE(status.toString().find(told + L": a save writes it to " + other), std::wstring::npos)
        << ToHString(status.toString());
    const Document* const recovered = DocumentMgr::get()->document(other);
    ASSERT_TRUE(recovered);
    EXPECT_EQ(tree(recovered), "bolt2");
    DocumentMgr::get()->impl()->closeAll();
  }
}

TEST_P(ContextRecoveryTest, WhatNothingInItsContextReferencesIsBackedUpAlone) {
  // The lock stands for a window that keeps the bolt open. The assembly is closed only in the last
  // case, where without the lock the bolt might close along with it.
  for (const auto& [isLocked, isAssemblyClosed] : {std::pair(false, false), {true, false}, {true, true}}) {
    SCOPED_TRACE(std::to_string(isLocked) + std::to_string(isAssemblyClosed));
    make("bolt");
    // The assembly is made without parts. So the bolt is edited in its context although nothing
    // there leads to it, and its copy can't depend on one of the assembly.
    make("top");
    Document *const top = open("top"), *bolt = editInContext("bolt", top);
    if (isLocked) bolt->addLock(L"window");
    ASSERT_TRUE(!isAssemblyClosed || top->close());
    change(bolt, L"bolt2");
    backUp(bolt);
    // The first backup is periodic and the second is forced. The name "bolt3" at the end shows
    // that the later one was recovered.
    change(bolt, L"bolt3");
    EXPECT_TRUE(controller().forceCrashRecoveryBackup(bolt));
    // The lock is released below, which may close the bolt. The crash has to begin before that, so
    // that the copy stays. Then crash() resets the setting.
    controller().remoteTermination(true);
    if (isLocked) bolt->releaseLock(L"window");
    bolt = recover(crash());
    EXPECT_EQ(tree(bolt), "bolt3");
    DocumentMgr::get()->impl()->closeAll();
  }
}

// With shared copies, the bolt becomes a document of its own. It has no file yet when the program is killed again.
TEST_P(ContextRecoveryTest, APartThatWasSavedAsAnotherFileComesBackWithWhatIsEditedBelowIt) {
  make("bolt");
  make("sub", {"bolt"});
  make("top", {"sub"});
  Document *const top = open("top"), *const sub = editInContext("sub", top);
  Status status;
  // The subassembly gets the path "variant" and leaves the assembly's file untouched. The bolt
  // below it is edited only after that.
  sub->saveAs(path("variant"), status);
  change(editInContext("bolt", sub), L"bolt2");
  change(sub, L"variant2");
  for (int crashes = 0; crashes < (GetParam() ? 2 : 1); ++crashes) {
    // Both documents are backed up, as the work on the bolt may belong to the assembly or to the
    // variant, depending on the parameter.
    for (const char* const name : {"top", "variant"})
      EXPECT_TRUE(controller().forceCrashRecoveryBackup(DocumentMgr::get()->document(path(name))));
    crashWithSeveral();
    for (const AutoSavedFileInfo& record : copiesOfEndedProcess()) EXPECT_TRUE(controller().recover(record, status));
    // The edited bolt must be found below the variant, not the one from the file, which would give
    // "variant2(bolt)".
    EXPECT_EQ(tree(open("variant")), "variant2(bolt2)");
  }
}

TEST_P(ContextRecoveryTest, WhatWasMadeInContextComesBackThere) {
  make("top");
  Document* top = open("top");
  Status status;
  Document* const made = DocumentMgr::get()->createInContext(top, assetType(), status);
  Segment* const segment = made->asset(0u)->segment(SegmentType::eDesign);
  segment->addRoot(Node::make(segment, L"made"), "root");
  made->isCloud(true);  // only such a document can be referenced before it has a file
  std::wstring linkName = L"made";
  ASSERT_TRUE(top->asset(0u)->addAssetRef(made->asset(0u), linkName, ELinkType::eRequired, EPathType::eCloudFileItem));
  // The assembly now refers to an object in a document that has never been saved. Only the copies
  // hold that object, so both must come back and be connected again.
  root(top)->child(root(made));
  change(top, L"top2");
  // The second round backs up the recovered pair without a new edit. The assembly must therefore
  // still need a backup after its recovery.
  for (int crashes = 0; crashes < 2; ++crashes) {
    backUp(top);
    top = recover(crash());
    // Compares the objects, not their names. The reference has to lead into the very part that the
    // recovered assembly has.
    EXPECT_EQ(root(top)->child(), root(partOf(top)));
    EXPECT_EQ(root(partOf(top))->name(), L"made");
    EXPECT_EQ(partOf(top)->contextDocumentForRWOpen(), top);
  }
}

TEST_F(ChainTest, ADocumentIsNoCopyForTheNameOfItsFolder) {
  const ReferenceSpecificVersionSwitch copies(true);
  make("part");
  make("top", {"part"});
  // The flag says whether the file counts as a copy in a context. A folder whose name merely
  // contains similar letters must not make a document one, not even with a numbered folder below
  // it.
  const std::pair<const char*, bool> cases[] = {
      {"Hall_XREF_2024/frame", false}, {"Hall_XREF_2024/1/frame", false}, {"_XRef_/part", true}};
  for (const auto& [name, isCopy] : cases) {
    SCOPED_TRACE(name);
    if (!isCopy) make(name);
    Document* document = open(name);
    root(document)->name(L"edited");
    document->asset(0u)->markDirty(/*newRevision*/ true);
    Status status;
    // A real copy can't be saved to its own place. An ordinary document must be saved normally,
    // and the rest of the loop is for these.
    EXPECT_EQ(document->save(status), !isCopy);
    if (isCopy) continue;
    root(document)->name(L"edited again");
    document->asset(0u)->markDirty(/*newRevision*/ true);
    backUp(document);
    document = recover(crash());
    // This saves through the manager with a list of documents, while the other saves of the test
    // start at the document. The recovered document must be accepted here too.
    DocumentMgr::get()->save({document}, status);
    EXPECT_TRUE(status.isOk() && document->close()) << status.toString();
    document = open(name);
    EXPECT_EQ(root(document)->name(), L"edited again");
    document->saveAs(path(name + std::string("2")), status);
    save(document);
    // After saveAs(), a further save must stay with the new path and not return to the former one.
    EXPECT_EQ(document->path(), path(name + std::string("2")));
    document->close();
  }
}

// A colleague has saved the assembly, so its link knows no path on this machine.
class CloudRecoveryTest : public WithBackups<LinkedDocumentsTest> {
protected:
  // This make() hides that of the base and returns an open document that is not saved yet. The
  // tests save it themselves, because the order of saving and linking matters here.
  static Document* make(const std::string& name) {
    Document* const design = CloudFolder::create(assetType(), name);
    Segment* const segment = design->asset(0u)->segment(SegmentType::eDesign);
    segment->addRoot(Node::make(segment, ToIString(name)), "root");
    return design;
  }
  static Document* open(const std::string& name) {
    Status status;
    return DocumentMgr::get()->open(CloudFolder::file(name), status, nullptr);
  }
  CloudFolder cloud;
};

TEST_F(CloudRecoveryTest, APartIsEditedInTheOwnCacheAndComesBackThere) {
  // The version is set before the part is saved and referenced, so that the links can name version
  // 3.
  CloudFolder::setVersion(CloudFolder::file("part"), 3);
  Document *const part = make("part"), *const assembly = make("top");
  save(part);
  // The part is saved before it is referenced, and the assembly after that, so that the assembly's
  // file contains the link.
  CloudFolder::reference(assembly, part, EPathType::eCloudFileItem);
  save(assembly);
  Status status;
  Document* const inXml = make("xml");
  CloudFolder::reference(inXml, part, EPathType::eCloudFileItem);
  {
    const BinaryPersistenceSwitch xml(false);
    EXPECT_TRUE(inXml->save(status));
    EXPECT_TRUE(status.isWarning()) << "That form names no versions.";
  }
  DocumentMgr::get()->impl()->closeAll();
  // From here on, the files are in another place than when the link was saved. The part has to be
  // found by what the link says about the cloud file.
  cloud.downloadElsewhere();

  Document* top = open("top");
  ASSERT_TRUE(top);
  EXPECT_EQ(partOf(top)->originalPath(), CloudFolder::file("part"));
  status.clear();
  Document* const edited = DocumentMgr::get()->openForReferenceXA(CloudFolder::file("part"), top, status, {});
  ASSERT_TRUE(edited) << status.toString();
  // The copy for editing lies in the local folder of the cloud files, in the context with the
  // number 1. Its name contains the version: version 3 gives "_LV3".
  EXPECT_EQ(edited->path(), CloudFolder::folder() + L"/_XRef_/1/part_LV3.ovx");
  root(edited)->name(L"edited");
  edited->asset(0u)->markDirty(/*newRevision*/ true);
  backUp(edited);
  top = recover(crash());
  EXPECT_EQ(partOf(top)->contextDocumentForRWOpen(), top);
  // The recovered part must still know which version it was made from, as a later comparison with
  // the cloud file depends on it.
  EXPECT_EQ(ToHString(partOf(top)->url()), CloudFolder::versionUrn("part", 3));
  save(top);
  ASSERT_TRUE(top->close());
  // The close has written the edited part beside the original. The file that was downloaded keeps
  // its state.
  const Document* const kept = open("part (other version 1)");
  ASSERT_TRUE(kept);
  EXPECT_EQ(root(kept)->name(), L"edited");
}

// The application's configured designs: a file is generated from the design "table" beside it when it has a meta file,
// or when it is called "row".
struct ConfiguredDesigns : DocumentMetaDataMgr, IConfigMemberUtil {
  // Answers the questions about configurations for the tests that hold such an object. The
  // parameter chooses the rule: by the beginning of the file's name, or by the presence of a meta
  // file.
  explicit ConfiguredDesigns(bool byName = false) : isByName(byName) {}
  using IConfigMemberUtil::isConfigMemberOOD;
  std::wstring metaDataFilePath(Path path) const override { return path + L"._xx"; }
  void copyMetaDataFile(Path from, Path to) override { std::filesystem::copy_file(from, to); }
  bool isConfigMember(Path path) const override {
    // By name, "row" and "row1" are configurations, as the comparison covers only the beginning.
    // Otherwise the file "row" counts as one as long as the file with the added ending exists
    // beside it.
    return isByName ? std::filesystem::path(path).stem().string().starts_with("row")
                    : std::filesystem::exists(metaDataFilePath(path));
  }
  std::wstring factoryLocalPath(Path path) const override {
    // The folder is kept and the name replaced, so "row" in some folder leads to "table.design" in
    // the same folder. For any other file the result is empty, which means that it is not
    // generated.
    return isConfigMember(path) ? std::filesystem::path(path).replace_filename("table.design").wstring() : L"";
  }
  bool isConfigurationDesign(const Document& document, bool) override {
    return std::filesystem::path(document.path()).stem() == "table";
  }
  const bool isByName;
};

TEST_P(ContextRecoveryTest, AConfigurationComesBackWithTheDesignThatItIsGeneratedFrom) {
  // The values are whether the table is saved before the crash, which rule marks the
  // configuration, and the form of the row's file. The table itself is always made in the usual
  // form.
  for (const auto& [isTableSaved, isByName, isBinary] : {std::tuple(false, false, true),
                                                         {true, false, true},
                                                         {false, true, true},
                                                         {true, true, true},
                                                         {false, true, false}}) {
    SCOPED_TRACE(std::to_string(isTableSaved) + std::to_string(isByName) + std::to_string(isBinary));
    const ConfiguredDesigns application(isByName);
    make("table");
    PersistenceOptionGroup::binaryPersistence(isBinary);
    make("row");
    PersistenceOptionGroup::binaryPersistence(true);  // otherwise there are no backups
    // The meta file is written after the row is made and before the assembly uses it, so the row
    // is already a configuration when it is linked.
    if (!isByName) std::ofstream(ToHString(path("row") + L"._xx")) << "meta data";
    make("top", {"row"});
    Document* top = open("top");
    change(editInContext("table", top), L"table2");
    change(editInContext("row", top), L"row2");
    // The table comes before the row, because the row is generated from it and has to be saved
    // after it.
    EXPECT_EQ(namesOf(Utility::getSavableDocuments(top, /*saveAsLatest*/ false)), "table row");
    for (int crashes = 0; crashes < 2; ++crashes) {
      // Only the row is passed on. The assembly doesn't reference the table, so its copy has to
      // follow from the relation between the row and the table.
      backUp(partOf(top));
      if (isTableSaved) save(Utility::editedFactoryDocForSave(partOf(top)));  // a saved design has no copy
      top = recover(crash());
      EXPECT_EQ(tree(top), "top(row2)");
      EXPECT_EQ(partOf(top)->contextDocumentForRWOpen(), top);
      // The relation to the table must not turn into a link in the recovered row. Otherwise the
      // row would reference its design like a part.
      EXPECT_FALSE(LinkMgr::get(partOf(top))->hasLinks());
      const Document* const table = Utility::editedFactoryDocForSave(partOf(top));
      ASSERT_TRUE(table);
      // After a save there is no copy with "table2", so the original is found. Without a save, the
      // copy brings the change back.
      EXPECT_EQ(tree(table), isTableSaved ? "table" : "table2");
      EXPECT_EQ(top->refdRWDocChains().size(), 2u);
    }
    DocumentMgr::get()->impl()->closeAll();
  }
}

// The assembly doesn't reference the design, so the list has its copies in the order of their random names.
TEST_P(ContextRecoveryTest, TheNewestCopyOfADesignComesBackWithItsConfiguration) {
  const ConfiguredDesigns application(/*byName*/ true);
  // The order of the copies is random, so one attempt could pass by chance.
  for (int attempt = 0; attempt < 5; ++attempt) {
    for (const char* const name : {"bolt", "table", "row"}) make(name);
    make("top", {"row"});
    Document *top = open("top"), *const table = editInContext("table", top);
    use(table, "bolt");
    change(table, L"older");
    change(editInContext("row", top), L"row2");
    backUp(partOf(top));
    crashWithSeveral();
    const AutoSavedFileInfo record = copiesOfEndedProcess().at(0);
    // The older copy of the table needs the bolt. While the bolt's file is away, the recovery
    // can't open that copy, so it stays in the folder and waits.
    std::filesystem::rename(file("bolt"), file("away"));
    Status status;
    {
      const Alerts expected;
      top = controller().recover(record, status);
      ASSERT_TRUE(top) << status.toString();
    }
    std::filesystem::rename(file("away"), file("bolt"));
    // The table is edited anew from its file and backed up. Now there are two copies of it for the
    // same configuration, and the recovery has to choose the later one.
    change(editInContext("table", top), L"newer");
    backUp(editInContext("table", top));
    top = controller().recover(crash(), status);
    ASSERT_TRUE(top) << status.toString();
    const Document* const recovered = Utility::editedFactoryDocForSave(partOf(top));
    ASSERT_TRUE(recovered);
    EXPECT_EQ(tree(recovered), "newer");
    DocumentMgr::get()->impl()->closeAll();
  }
}

// The design had a copy of its own before its first configuration was edited.
TEST_P(ContextRecoveryTest, ADesignThatWasBackedUpAloneComesBackOnceWithItsConfiguration) {
  const ConfiguredDesigns application(/*byName*/ true);
  for (const char* const name : {"table", "row"}) make(name);
  make("top", {"row"});
  Document *const top = open("top"), *const table = editInContext("table", top);
  change(table, L"table2");
  // At this point the table is an edited document without a configuration, so its copy is made for
  // itself alone.
  backUp(table);
  change(editInContext("row", top), L"row2");
  change(table, L"table3");
  // The backup of the row takes the table with "table3" along. The earlier copy must then go,
  // since crash() expects a single record.
  backUp(partOf(top));
  const Document* const recovered = recover(crash());
  EXPECT_EQ(tree(recovered), "top(row2)");
  EXPECT_EQ(tree(Utility::editedFactoryDocForSave(partOf(recovered))), "table3");
}

// The configuration's table is being edited in the context of another assembly, whose folder has the number that the
// configuration's own context had.
TEST_P(ContextRecoveryTest, AConfigurationComesBackWithTheOriginalOfATableThatIsBeingEdited) {
  const ConfiguredDesigns application(/*byName*/ true);
  for (const char* const name : {"table", "row"}) make(name);
  make("top", {"row"});
  make("other", {"table"});
  Document* top = open("top");
  change(editInContext("table", top), L"table2");
  change(editInContext("row", top), L"row2");
  backUp(partOf(top));
  const AutoSavedFileInfo record = crash();
  // The table is edited for another assembly before the recovery. So the recovered table can't
  // take the place it had, and it must not be confused with this one.
  change(editInContext("table", open("other")), L"table3");
  Status status;
  top = controller().recover(record, status);
  ASSERT_TRUE(top) << status.toString();
  EXPECT_EQ(tree(top), "top(row2)");
  const Document* const table = Utility::editedFactoryDocForSave(partOf(top));
  ASSERT_TRUE(table);
  // The recovered row is shown with the original table, while its own edited table gets a path
  // beside the original. The table in the other assembly keeps its state.
  EXPECT_EQ(tree(table), "table");
  EXPECT_EQ(tree(open("table (other version 1)")), "table2");
  EXPECT_EQ(tree(open("other")), "other(table3)");
}

TEST_P(ContextRecoveryTest, AConfigurationKeepsALinkOfItsOwnToItsDesign) {
  const ConfiguredDesigns application(/*byName*/ true);
  make("table");
  // Here the row references the table as a part, in addition to being generated from it. The
  // recovery must remove no such link, although it adds none for the other relation.
  make("row", {"table"});
  make("top", {"row"});
  Document *top = open("top"), *const row = editInContext("row", top);
  editInContext("table", row);
  for (int crashes = 0; crashes < 2; ++crashes) {
    change(partOf(top), L"row2");
    backUp(partOf(top));
    top = recover(crash());
    EXPECT_TRUE(LinkMgr::get(partOf(top))->hasLinks());
    EXPECT_EQ(tree(top), "top(row2(table))");
  }
}

TEST_P(ContextRecoveryTest, ADesignIsUnsavedBelowTheAssemblyAsLongAsAnythingGeneratedFromIt) {
  const ConfiguredDesigns application(/*byName*/ true);
  // The two rows are left unchanged. So what the assembly has to report as unsaved comes from the
  // table alone, which it reaches only through them.
  for (const char* const name : {"table", "row1", "row2", "top"}) make(name);
  Document* const top = open("top");
  change(editInContext("table", top), L"table2");
  for (const char* const row : {"row1", "row2"})
    top->asset(0u)->addAssetRef(editInContext(row, top)->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  // The first removal leaves the second row, so the table still counts. The second removal leaves
  // nothing that is generated from it, and the assembly has no unsaved parts.
  for (const bool isAnyLeft : {true, false}) {
    EXPECT_TRUE(Utility::hasDirtyXRefs(top));
    // The first reference is removed in both rounds: "row1", and then "row2", which has moved up.
    top->asset(0u)->removeAssetRef(partOf(top)->asset(0u));
    EXPECT_EQ(Utility::hasDirtyXRefs(top), isAnyLeft);
  }
}

// An application may also put the copies back into the context's folder itself.
TEST_P(ContextRecoveryTest, ACopyInTheContextsFolderOpensWithTheDesignThatItIsGeneratedFrom) {
  const ConfiguredDesigns application;
  make("table");
  make("row");
  make("top", {"row"});
  Document* top = open("top");
  change(editInContext("table", top), L"table2");
  Document* row = editInContext("row", top);
  // The copy in the context needs a meta file of its own, because the rule by the meta file looks
  // beside the path that is asked for.
  std::ofstream(ToHString(application.metaDataFilePath(row->path()))) << "meta data";
  row->setIsConfigMember(true);
  change(row, L"row2");
  backUp(row);
  const AutoSavedFileInfo record = crash();
  top = open("top");
  std::wstring copy;  // the copy of the row comes last
  // The table comes before the row in the dependents, so after the loop the variable holds the
  // path of the row. Each copy is put back at the path that the document had in the context.
  for (const AutoSavedFileInfo& dependent : controller().dependentsOf(record)) {
    copy = dependent.oriSourceFile();
    std::filesystem::create_directories(std::filesystem::path(copy).parent_path());
    std::filesystem::copy_file(dependent.autoSavedFile(), copy);
  }
  std::ofstream(ToHString(application.metaDataFilePath(copy))) << "meta data";
  // The row is opened from the restored folder instead of through a record. It must still find the
  // edited table there, although no link leads to it.
  row = LinkUtility::openCrashRecoveredInPlaceXRefDoc(copy, top);
  ASSERT_TRUE(row);
  EXPECT_EQ(tree(row), "row2");
  EXPECT_FALSE(LinkMgr::get(row)->hasLinks());
  const Document* const table = Utility::editedFactoryDocForSave(row);
  ASSERT_TRUE(table);
  EXPECT_EQ(tree(table), "table2");
}

using BlobRecoveryTest = WithBackups<BlobsTest>;

TEST_F(BlobRecoveryTest, ImagesAndExternalFilesGetIntoTheSavedFile) {
  for (const int crashes : {1, 2})
    for (const auto& [looks, forced] : {std::pair(false, true), {true, true}, {false, false}, {true, false}}) {
      const std::string name = std::to_string(crashes) + (looks ? "looks" : "") + (forced ? "forced" : "");
      SCOPED_TRACE(name);
      Document* document = createDocument();
      document->path(path(name + ".design"));
      // Adds the three kinds of content: an image from a file, a blob within the document, and one
      // in an external file. The text is part of each name, so a mix-up would be visible.
      const auto addBlobs = [&](Asset* asset, const std::string& text) {
        setImage(asset, text + "Image", writeFile(text + ".png", text));
        addNote(asset, text + "Inside", text, /*external*/ false);
        addNote(asset, text + "Outside", text, /*external*/ true);
        asset->markDirty(/*newRevision*/ true);
      };
      addBlobs(document->asset(0u), "saved");
      addBlobs(createAsset(document, L"B"), "unchanged");
      save(document);
      addBlobs(document->asset(0u), "new");
      // The lambda gets a copy of the flag, since not every version of the language allows the
      // capture of a structured binding.
      const auto backUpAgain = [&, forced = forced] {
        document->markDirty(/*newVersion*/ true);  // no asset has changed since the backup before
        if (forced)
          ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
        else
          backUp(document);
      };
      Images expected;
      for (const std::string kind : {"Image", "Inside", "Outside"})
        expected.insert({{"saved" + kind, "saved"}, {"B/unchanged" + kind, "unchanged"}, {"new" + kind, "new"}});

      for (int i = 0; i < crashes; ++i) {
        for (int backups = 0; backups < 2; ++backups) backUpAgain();
        const AutoSavedFileInfo record = crash();
        // The source of the image is removed after the crash, so a recovered document must have
        // the content itself and can't read it from there again.
        std::filesystem::remove(path("new.png"));
        document = recover(record);
        if (looks) {
          Status status;
          document->asset(1u)->fullyInitializeIfNeeded(status);
          EXPECT_EQ(contents(document), expected);
        }
      }
      for (int backups = 0; backups < 4; ++backups) backUpAgain();
      // There is one external file for each of the texts "saved", "unchanged" and "new". Repeated
      // backups must neither lose one nor pile up more.
      EXPECT_EQ(externalFiles(controller().getAutoSavedFile(document)).size(), 3u);
      save(document);
      document->close();
      EXPECT_EQ(contents(path(name + ".design")), expected);
      EXPECT_EQ(externalFiles(path(name + ".design")).size(), 3u);
    }
}

TEST_F(BlobRecoveryTest, ARecoveredDependentKeepsItsExternalFilesWhenItsCopyGoes) {
  const ReferenceSpecificVersionSwitch partsAreEditedInPlace(false);
  for (const std::string reason : {"ownBackup", "closeOfTop"}) {
    SCOPED_TRACE(reason);
    Document *part = createDocument(), *top = createDocument();
    part->path(path(reason + ".design"));
    top->path(path(reason + "Top.design"));
    save(part);
    top->asset(0u)->addAssetRef(part->asset(0u), LinkMgmtType::ELinkType::eRequired,
                                LinkMgmtType::EPathType::eRelative);
    // The note is added after the part was saved, so its external file exists only with the
    // unsaved work. It is in the second asset, which no later step of the test loads.
    addNote(createAsset(part, L"B"), "note", "text", /*external*/ true);
    part->asset(1u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(top));
    const AutoSavedFileInfo record = crash();
    const AutoSavedFileInfo dependent = controller().dependentsOf(record).at(0);
    top = recover(record);
    part = DocumentMgr::get()->document(path(reason + ".design"));
    // The lock keeps the part open when the assembly closes, so that the part can still be saved
    // afterwards.
    part->addLock(L"test");
    // Both ways separate the part from the copy it was recovered from. Its own backup makes that
    // copy obsolete, while the close of the assembly must leave it for the open part.
    EXPECT_TRUE(reason == "ownBackup" ? controller().forceCrashRecoveryBackup(part) : top->close());
    // After the close, only the save below deletes the copy.
    EXPECT_EQ(std::filesystem::exists(dependent.autoSavedFile()), reason == "closeOfTop");
    save(part);
    part->releaseLock(L"test");
    DocumentMgr::get()->impl()->closeAll();
    // The external file must have reached the saved part, although the copy from which the part
    // was recovered has been deleted in the meantime.
    EXPECT_EQ(contents(path(reason + ".design")), (Images{{"B/note", "text"}}));
  }
}

// The backup of the top document promotes the files of the part one by one. Meanwhile a save of the part deletes them.
TEST_F(BlobRecoveryTest, ADependentsCopyGoesWhileItIsPromoted) {
  const ReferenceSpecificVersionSwitch partsAreEditedInPlace(false);
  Document *part = createDocument(), *top = createDocument();
  part->path(path("part.design"));
  top->path(path("top.design"));
  // The large number of external files makes the promotion long enough for the other thread to act
  // in the middle of it.
  for (int i = 0; i < 100; ++i) addNote(part->asset(0u), std::to_string(i), "text", /*external*/ true);
  save(part);
  top->asset(0u)->addAssetRef(part->asset(0u), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative);
  for (int round = 0; round < 5; ++round) {
    part->asset(0u)->markDirty(/*newRevision*/ true);
    std::atomic<bool> isOver = false;
    std::thread saver([&] {
      std::filesystem::path copy;
      while (!isOver && copy.empty()) copy = controller().getAutoSavedFile(part);
      std::string folder = copy.parent_path().string();
      // The folder in which the copy is prepared has a final underscore, and the folder of the
      // complete copy does not. Without the underscore, the path leads to where the files are
      // moved.
      if (folder.ends_with('_')) folder.pop_back();
      // The appearance of the blob folder at the destination shows that the promotion has begun,
      // and that is the moment for the deletion.
      while (!isOver && !exists(folder / copy.filename().replace_extension(".Blobs"))) {}
      controller().removeSavedFile(part);
    });
    // The backup of the assembly must succeed, although a copy that belongs to it is deleted
    // meanwhile.
    EXPECT_TRUE(controller().forceCrashRecoveryBackup(top));
    isOver = true;
    saver.join();
    const AutoSavedFileInfo record = controller().getAutoSavedFiles({}).at(controller().getAutoSavedFile(top));
    // The part's copy was deleted on purpose, so no entry for it may remain under the context
    // folder, not even with a part of its files.
    EXPECT_TRUE(controller().getAutoSavedFiles(record.contextFolderName()).empty());
  }
}
}
}
