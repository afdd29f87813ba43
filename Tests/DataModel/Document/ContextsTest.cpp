// Referenced documents that are edited in the context of an assembly.
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/DocumentLocker.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/EIPMgr.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/FailingCall.h"
#include "Tests/KilledProcess.h"

#include <fstream>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace Qv {
namespace {
// The parameter says whether references open from shared copies.
class Contexts : public LinkedDocumentsTest, public testing::WithParamInterface<bool> {
protected:
  // Moves the root folder of the program into the folder of the test, so that nothing is written
  // elsewhere and later tests can look for temporary work in "home/tmp" there.
  Contexts() { PathInfo::root((folder() / "home").string()); }
  ~Contexts() override {
    m_pMgr->impl()->closeAll();  // this must happen before the folder is deleted
    PathInfo::root({});
  }

  // Opens a document for editing in the context of its parent. It throws where the call returns
  // null, so that tests can use the result at once; a test that expects a refusal has to call
  // openForReferenceXA itself. Messages land in m_status, which isn't cleared here: a test that
  // looks for a warning has to clear old ones first.
  Document* edit(const std::string& name, Document* parent) {
    Document* const document = m_pMgr->openForReferenceXA(path(name), parent, m_status, {});
    if (!document) throw std::runtime_error(ToHString(m_status.toString()));
    return document;
  }
  // The name given to the root entity is the mark by which tests later tell one version of a file
  // from another. A failing assertion leaves just this function, not the test that calls it.
  void renameAndSave(Document* document, const std::wstring& name) {
    root(document)->name(name);
    document->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(document->save(m_status, {})) << ToHString(m_status.toString());
  }
  // Writes the chains as text, such as "[top left][top right]", or as an empty text if there are
  // none. The set sorts them and merges equal ones, so that expected texts don't depend on the
  // order in which the document lists its chains.
  static std::string chainsOf(const Document* document) {
    std::set<std::string> chains;
    for (const std::vector<Document*>& chain : document->refdRWDocChains()) chains.insert(namesOf(chain));
    std::string text;
    for (const std::string& chain : chains) text += "[" + chain + "]";
    return text;
  }
  // Takes a name with its ending, such as "part.design", or the name of a folder; path() and
  // file() are given document names without the ending.
  bool exists(const std::string& name) const { return std::filesystem::exists(folder() / name); }

  // Is made anew from the parameter for each test, so GetParam() tells within a test which
  // expectations hold.
  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  DocumentMgr* const m_pMgr = DocumentMgr::get();
  Status m_status;
};
// Runs each of these tests twice, first without shared copies and then with them.
INSTANTIATE_TEST_SUITE_P(WithCopies, Contexts, testing::Bool());

TEST_P(Contexts, PartIsEditedSavedAndClosedWithoutLoss) {
  make("part");
  make("sub", {"part"});
  make("top", {"sub"});
  // This folder has the same name as the context folder "_XRef_/1" but lies beside the part. It
  // must still be there after the context has been cleared away.
  std::filesystem::create_directory(folder() / "1");
  Document *const top = open("top"), *const sub = partOf(top), *const part = partOf(sub);
  EXPECT_EQ(namesOf(part->topLevelDocumentsContext()), "top");
  // Documents that the assembly shows already move into its context instead of being opened a
  // second time, so the pointers taken above stay in use. Editing the part twice must change
  // nothing.
  EXPECT_EQ(edit("sub", top), sub);
  EXPECT_EQ(edit("part", sub), part);
  EXPECT_EQ(edit("part", sub), part);
  // From here on the document has two paths: path() is the copy in the context, which saves write,
  // and originalPath() is the file that the copy was taken from.
  EXPECT_EQ(part->path(), path("_XRef_/1/part"));
  EXPECT_EQ(part->originalPath(), path("part"));
  EXPECT_TRUE(part->openedForEdit() && part->contextDocumentForRWOpen() == top);
  EXPECT_EQ(chainsOf(top), "[top sub part]");
  // Chains built anew from the documents must equal those that grew with the calls of edit().
  top->recalculateRWChains();
  EXPECT_EQ(chainsOf(top), "[top sub part]");
  // These chains run upwards and leave out the part itself, so the nearest parent comes first.
  EXPECT_EQ(namesOf(*Utility::getReferencingRWDocChains(part).begin()), "sub top");

  root(part)->name(L"edited");
  part->asset(0u)->markDirty(/*newRevision*/ true);
  std::set<const Document*> dirty;
  Utility::getDirtyRefdDocs(top, dirty);
  EXPECT_EQ(namesOf(dirty), "part");
  // The question is about documents below the given one: the subassembly has a changed part, but
  // the changed part has nothing below it.
  EXPECT_TRUE(Utility::hasDirtyXRefs(sub) && !Utility::hasDirtyXRefs(part));
  // A save of the assembly also saves the part that is edited in its context. The link that it
  // writes must still lead to the original subassembly, not to the copy below "_XRef_".
  renameAndSave(top, L"top");
  EXPECT_FALSE(part->isDirty(false));
  EXPECT_EQ(LinkMgr::find(top)->linkInfo(sub)->toPath(), L"sub.design");

  ASSERT_TRUE(top->close());
  EXPECT_EQ(m_pMgr->documents(), 0u);
  EXPECT_TRUE(exists("1") && !exists("_XRef_/1"));
  // Closing the assembly puts the edited copy beside the part under a version name and leaves the
  // file of the part as it was. Opened again, the assembly therefore shows the old part.
  EXPECT_EQ(root(open("part (other version 1)"))->name(), L"edited");
  EXPECT_EQ(root(partOf(partOf(open("top"))))->name(), L"part");
}

// The assembly refers to "Part" alone. A search for open documents that ignored letter case would
// hand out "Part" for "part" as well, and the second name would be wrong.
TEST_P(Contexts, PartsThatDifferInLetterCaseAreTwo) {
  make("part");
  make("Part");
  make("top", {"Part"});
  Document* const top = open("top");
  for (const char* const name : {"Part", "part"}) EXPECT_EQ(root(edit(name, top))->name(), ToIString(name));
}

// The part could be written, but its assembly could not, so the save has to refuse both and name
// both in the message. The part stays changed, and the same save succeeds once the file of the
// assembly is writable.
TEST_P(Contexts, PartIsNotSavedInTheContextOfAWriteProtectedAssembly) {
  make("part");
  make("top", {"part"});
  std::filesystem::permissions(file("top"), std::filesystem::perms::owner_read);
  Document *const top = open("top"), *const part = edit("part", top);
  part->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_FALSE(top->save(m_status, {}));
  EXPECT_TRUE(m_status.isError());
  for (const wchar_t* const name : {L"part", L"top"}) EXPECT_NE(m_status.toString().find(name), std::wstring::npos);
  EXPECT_TRUE(part->isDirty(false));
  m_status.clear();
  std::filesystem::permissions(file("top"), std::filesystem::perms::owner_all);
  EXPECT_TRUE(top->save(m_status, {}) && !part->isDirty(false)) << ToHString(m_status.toString());
}

TEST_P(Contexts, ApplicationMayMakeTheFileOfAnAssemblyWritable) {
  struct Handler : IDocMgmtHandler {
    EDocMgmtOpCode onSavingReadOnlyFiles(const Documents& documents) override {
      const Alerts refusals;
      for (Document* const document : documents) {
        // The save still works with these documents while it waits for the answer, so an attempt
        // to close one from within the handler has to fail.
        EXPECT_FALSE(document->close());
        // A document set as "locked" stays write-protected although the answer is to proceed. This
        // plays an application that promises more than it does.
        if (answer == eProceed && document != locked)
          std::filesystem::permissions(document->path(), std::filesystem::perms::owner_all);
      }
      asked += namesOf(documents);
      return answer;
    }
    EDocMgmtOpCode answer;
    Document* locked = nullptr;
    std::string asked;
  } handler;
  for (const char* const name : {"part", "other"}) make(name);
  make("top", {"part"});
  make("locked", {"other"});
  Document *const top = open("top"), *const part = edit("part", top), *const other = open("other");
  // The assembly can be reached by saving it, by saving its part, or by saving a list in which an
  // unrelated document comes first. The question must be the same in these cases and name just
  // "top".
  const std::function<void()> saves[] = {[&] { top->save(m_status, {}); }, [&] { part->save(m_status, {}); },
                                         [&] {
                                           m_pMgr->save({other, top}, m_status);
                                         }};
  for (const auto& save : saves)
    for (const auto answer : {IDocMgmtHandler::eProceed, IDocMgmtHandler::eCancel}) {
      // A round that proceeds saves these documents, so they have to be marked as changed again
      // before the next one.
      for (Document* const document : {part, other}) document->asset(0u)->markDirty(/*newRevision*/ true);
      std::filesystem::permissions(file("top"), std::filesystem::perms::owner_read);
      // Permissions changed behind the back of an open document are noticed with this call.
      top->updateReadOnlyFlag();
      handler.answer = answer;
      handler.asked.clear();
      m_status.clear();
      save();
      EXPECT_EQ(handler.asked, "top");
      // After eProceed the part is saved and no message names it; after eCancel it stays changed
      // and the message does name it.
      EXPECT_EQ(part->isDirty(false), answer == IDocMgmtHandler::eCancel);
      EXPECT_EQ(m_status.toString().find(L"part") != std::wstring::npos, part->isDirty(false));
    }
  // The last round saved the list {other, top} and was cancelled. The refusal concerns the
  // assembly and its part; the other document doesn't depend on them and is saved all the same.
  EXPECT_FALSE(other->isDirty(false));

  handler.answer = IDocMgmtHandler::eProceed;
  handler.locked = open("locked");
  Document* const kept = edit("other", handler.locked);
  for (Document* const document : {part, kept}) document->asset(0u)->markDirty(/*newRevision*/ true);
  for (Document* const document : {top, handler.locked}) {
    std::filesystem::permissions(document->path(), std::filesystem::perms::owner_read);
    document->updateReadOnlyFlag();
  }
  // Both assemblies are asked about, but just "top" becomes writable. So the part edited below
  // "top" is saved, while the one below "locked" keeps its changes.
  m_pMgr->save({top, handler.locked}, m_status);
  EXPECT_TRUE(!part->isDirty(false) && kept->isDirty(false));
}

TEST_P(Contexts, OneQuestionNamesAllFilesThatASaveNeedsWritable) {
  struct Handler : IDocMgmtHandler {
    EDocMgmtOpCode onSavingReadOnlyFiles(const Documents& documents) override {
      // The semicolon ends the names of one question, so counting semicolons counts questions.
      asked += namesOf(documents) + ";";
      for (const Document* const document : documents)
        std::filesystem::permissions(document->path(), std::filesystem::perms::owner_all);
      return answer;
    }
    EDocMgmtOpCode answer = eProceed;
    std::string asked;
  } handler;
  for (const char* const name : {"part", "other"}) make(name);
  make("top", {"part"});
  std::vector<Document*> changed{open("other"), open("top")};
  // Without shared copies the part is an ordinary document whose own file a save has to write, so
  // it belongs to the question too. A shared copy is written by no save and is left out.
  if (!GetParam()) changed.push_back(partOf(changed[1]));
  // With false, the files become read-only while they are open, and nobody has noticed yet.
  for (const bool isKnown : {false, true}) {
    for (Document* const document : changed) {
      document->asset(0u)->markDirty(/*newRevision*/ true);
      std::filesystem::permissions(document->path(), std::filesystem::perms::owner_read);
      if (isKnown) document->updateReadOnlyFlag();
    }
    handler.asked.clear();
    // The part isn't in this list. Where it was changed, the save has to find it through the
    // assembly and still ask about it in the same single question.
    m_pMgr->save({changed[0], changed[1]}, m_status);
    EXPECT_EQ(std::ranges::count(handler.asked, ';'), 1);
    for (const Document* const document : changed) {
      EXPECT_NE(handler.asked.find(namesOf(std::array{document})), std::string::npos) << handler.asked;
      EXPECT_FALSE(document->isDirty(false));
    }
  }
  changed[0]->asset(0u)->markDirty(/*newRevision*/ true);
  std::filesystem::permissions(changed[0]->path(), std::filesystem::perms::owner_read);
  handler.answer = IDocMgmtHandler::eCancel;  // cancels, though the file has become writable meanwhile
  EXPECT_FALSE(changed[0]->save(m_status, {}));
  EXPECT_TRUE(changed[0]->isDirty(false));
}

// While an object of this class lives, even the user "root" can't write into a write-protected folder.
class HeededPermissions {
public:
  // Takes one bit out of the effective rights: CAP_DAC_OVERRIDE is number 1, so effective rights
  // of 0x7 become 0x5. The permitted rights stay as they are, since a right that is no longer
  // permitted could not be taken back in the destructor. For a user who lacks the right, nothing
  // changes.
  HeededPermissions() {
    ::syscall(SYS_capget, &m_header, m_rights);
    set(m_rights[0].effective & ~(1u << CAP_DAC_OVERRIDE));
  }
  // m_rights still holds what was read at the start, so this gives back exactly the rights from
  // before.
  ~HeededPermissions() { set(m_rights[0].effective); }

private:
  // Works on a copy, because m_rights has to keep the values that the destructor restores. Just
  // the first element changes; the second is passed on as it was read.
  void set(unsigned effective) {
    __user_cap_data_struct rights[] = {m_rights[0], m_rights[1]};
    rights[0].effective = effective;
    ::syscall(SYS_capset, &m_header, rights);
  }
  // Process number 0 stands for the calling thread, so threads that run already keep their rights.
  // This version of the interface spreads the rights over two elements of 32 bits, hence the
  // arrays of two.
  __user_cap_header_struct m_header{_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct m_rights[2]{};
};

TEST_P(Contexts, WorkThatCanNotBeKeptBesideItsPartIsToldOf) {
  make("project/part");
  make("top", {"project/part"});
  // Since this folder exists before its parent is protected, the copy can still be saved in it.
  // What fails later is putting a version beside the part.
  std::filesystem::create_directory(folder() / "project/_XRef_");
  Document *const top = open("top"), *const part = edit("project/part", top);
  const std::wstring copy = part->path();
  const HeededPermissions heeded;
  // The unprotected round has to come first: m_status isn't cleared between the rounds, and a
  // warning from the protected one would spoil the check that there is none.
  for (const bool isProtected : {false, true}) {
    std::filesystem::permissions(folder() / "project", std::filesystem::perms(isProtected ? 0500 : 0700));
    renameAndSave(part, L"edited");
    // The save itself succeeds in both rounds. With the protected folder, the message has to
    // contain the path of the copy, so that the user can find the work.
    EXPECT_EQ(m_status.toString().find(copy) != std::wstring::npos, isProtected) << m_status.toString();
  }
  ASSERT_TRUE(top->close());
  // Work that could not be put beside the part must neither be lost nor come back as the part:
  // both sessions start with the original name and leave further work behind.
  for (const wchar_t* const work : {L"edited again", L"and again"}) {
    Document *const next = open("top"), *const again = edit("project/part", next);
    EXPECT_EQ(root(again)->name(), L"part");
    renameAndSave(again, work);
    ASSERT_TRUE(next->close());
  }
  std::filesystem::permissions(folder() / "project", std::filesystem::perms::owner_all);
  // Opening the assembly looks for work left in contexts, and now that the folder is writable it
  // can be put beside the part.
  ASSERT_TRUE(open("top")->close());
  // A set, because the test doesn't lay down which work gets which number. The works must be the
  // one from the first session and the two from the loop.
  std::set<std::wstring> kept;
  for (const char* const version : {"1", "2", "3"})
    kept.insert(root(open("project/part (other version " + std::string(version) + ")"))->name());
  EXPECT_EQ(kept, (std::set<std::wstring>{L"and again", L"edited", L"edited again"}));
}

TEST_P(Contexts, WorkInTheTemporaryFolderIsKeptBesideItsPartAsSoonAsThatCanBe) {
  for (const char* const name : {"project/part", "project/other"}) make(name);
  make("top", {"project/part", "project/other"});
  // With no "_XRef_" folder here and no right to make one, the copy has to go to the temporary
  // folder.
  std::filesystem::remove_all(folder() / "project/_XRef_");
  std::filesystem::permissions(folder() / "project", std::filesystem::perms(0500));
  {
    const HeededPermissions heeded;
    Document* const top = open("top");
    Document* const part = edit("project/part", top);
    const std::filesystem::path copy = part->path();
    renameAndSave(part, L"edited");
    ASSERT_TRUE(top->close());
    // A second session edits another part of the same folder. Its end must not clear away the copy
    // that the first session left in the temporary folder.
    edit("project/other", open("top"));
    m_pMgr->impl()->closeAll();
    EXPECT_TRUE(std::filesystem::exists(copy));
  }
  std::filesystem::permissions(folder() / "project", std::filesystem::perms(0700));
  // The folder can be written again, so merely opening the assembly is enough to bring the work to
  // its part.
  open("top")->close();
  EXPECT_EQ(root(open("project/part (other version 1)"))->name(), L"edited");
}

TEST_P(Contexts, PartThatStaysOpenAfterItsAssemblyKeepsItsWork) {
  for (const char* const name : {"part", "other"}) make(name);
  make("top", {"part", "other"});
  for (const bool savesAgain : {false, true}) {
    SCOPED_TRACE(savesAgain);
    Document *const top = open("top"), *const part = edit("part", top);
    renameAndSave(edit("other", top), L"edited too");
    // The lock plays a window that shows the part, so the part outlives the assembly and its
    // context.
    part->addLock(L"window");
    renameAndSave(part, L"first");
    ASSERT_TRUE(top->close());
    // The other part has no lock. It closes with the assembly, so its work is put beside it at
    // once.
    EXPECT_EQ(root(open("other (other version 1)"))->name(), L"edited too");
    Document* const next = open("top");
    // The part that is still open occupies context 1, so the assembly, opened anew, gets number 2
    // and a fresh copy.
    EXPECT_EQ(edit("part", next)->path(), path("_XRef_/2/part"));
    if (savesAgain) {  // saves again in the ended context
      renameAndSave(part, L"second");
      // A save after the end of the context moves the document itself to the version beside the
      // part, and its old folder is cleared away while the window is still open.
      EXPECT_EQ(part->path(), path("part (other version 1)"));
      EXPECT_FALSE(exists("_XRef_/1"));
    }
    // Releasing the last lock closes the part. If it wasn't saved again, this is the moment when
    // its work leaves the context. Either way there must be one version, not two.
    part->releaseLock(L"window");
    EXPECT_FALSE(exists("_XRef_/1"));
    EXPECT_EQ(root(open("part (other version 1)"))->name(), savesAgain ? L"second" : L"first");
    EXPECT_FALSE(exists("part (other version 2).design"));
    m_pMgr->impl()->closeAll();
    // The next round expects numbers that start at 1 again, so the versions of this round have to
    // go.
    for (const char* const name : {"part", "other"})
      std::filesystem::remove(file(name + std::string(" (other version 1)")));
  }
}

TEST_P(Contexts, PartInAWindowOfItsOwnIsSavedToItsFile) {
  make("part");
  make("top", {"part"});
  make("new");
  // The part is opened before the assembly, after it, or is inserted into an empty assembly from
  // its own window. The last case needs "new", which refers to nothing.
  for (const auto& [assembly, isAssemblyFirst] : {std::pair("top", false), {"top", true}, {"new", false}}) {
    SCOPED_TRACE(assembly + std::to_string(isAssemblyFirst));
    Document* const first = open(isAssemblyFirst ? assembly : "part");
    Document* const second = open(isAssemblyFirst ? "part" : assembly);
    Document *const top = isAssemblyFirst ? first : second, *const part = isAssemblyFirst ? second : first;
    part->addLock(L"window");
    // A second lock that comes and goes must not end the effect of the first: the part still
    // counts as shown in a window.
    part->addLock(L"second view");
    part->releaseLock(L"second view");
    // True for "new" alone, as "top" was made with a reference to the part.
    const bool isInserted = top->asset(0u)->refdAssets() == 0;
    if (isInserted) top->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative);
    // The part now has changes that aren't in its file. A copy for the context is made from the
    // file and lacks them, which is what the warning is about.
    part->asset(0u)->markDirty(/*newRevision*/ true);
    edit("part", top);
    // With shared copies, the assembly shows these changes only if the part was inserted from its window.
    EXPECT_EQ(m_status.isWarning(), !GetParam() || isInserted);
    m_status.clear();
    // The document in the window isn't the one in the context. Its saves go to the file of the
    // part, both while the assembly is open and afterwards, so no other version may appear.
    renameAndSave(part, L"while the assembly is open");
    EXPECT_EQ(root(open("part"))->name(), L"while the assembly is open");
    ASSERT_TRUE(top->close());
    renameAndSave(part, L"afterwards");
    part->releaseLock(L"window");
    EXPECT_EQ(root(open("part"))->name(), L"afterwards");
    EXPECT_FALSE(exists("part (other version 1).design"));
    m_pMgr->impl()->closeAll();
  }
  for (const bool hasWindow : {false, true}) {
    Document *const top = open("top"), *const shown = partOf(top);
    // Holds the part either by a window of its own or by an EIP lock of the assembly. The second
    // doesn't stop a part from moving into the context. A window does, unless the part is a shared
    // copy.
    hasWindow ? shown->addLock(L"window") : EIPMgr::get().addEIPLock(top, shown);
    // A shared copy can always move into the context, since no save writes it.
    EXPECT_EQ(edit("part", top) == shown, GetParam() || !hasWindow);
    if (hasWindow) shown->releaseLock(L"window");
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(Contexts, WhoEditsASubassemblyIsToldOfUnsavedPartsThatItsOwnWindowShows) {
  make("part");
  make("sub", {"part"});
  make("top", {"sub"});
  Document *const sub = open("sub"), *const top = open("top");
  Document* const part = edit("part", sub);
  // This reference leads from one asset of the part to another in the same document. The search
  // for unsaved parts below a subassembly has to cope with it.
  createAsset(part, L"second")->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  part->asset(0u)->markDirty(/*newRevision*/ true);
  // The subassembly itself is unchanged, so a warning can come just from the part below it.
  EXPECT_FALSE(sub->isDirty(false));
  edit("sub", top);
  EXPECT_EQ(m_status.isWarning(), !GetParam());  // with copies, the assembly has never shown these changes
  m_status.clear();
  make("above", {"sub"});
  make("whole", {"above"});
  // Opens the assembly on its own before it is edited in the context of "whole", so that there is
  // a window whose contents could differ from the copy.
  open("above");
  edit("above", open("whole"));
  EXPECT_TRUE(m_status.isOk()) << ToHString(m_status.toString());  // without copies, it uses the same subassembly
  // Saved in the context of the subassembly, the part still differs from its original file, and
  // whoever edits the subassembly elsewhere would see the old part. After publishing, the original
  // holds the same work and there is nothing left to tell.
  for (const bool isPublished : {false, true}) {
    m_status.clear();
    renameAndSave(part, L"saved in the context");
    if (isPublished)
      std::filesystem::copy_file(part->path(), path("part"), std::filesystem::copy_options::overwrite_existing);
    // Each round needs an assembly that hasn't edited the subassembly yet, hence the two names.
    make(isPublished ? "second" : "first", {"sub"});
    edit("sub", open(isPublished ? "second" : "first"));
    EXPECT_EQ(m_status.isWarning(), !GetParam() && !isPublished) << ToHString(m_status.toString());
  }
}

TEST_P(Contexts, WhoEditsASubassemblyIsToldOfUnsavedPartsThatWereInsertedFromTheirWindow) {
  for (const char* const name : {"part", "sub", "top"}) make(name);
  Document *const part = open("part"), *const sub = open("sub"), *const top = open("top");
  // The reference goes to the very document that the window shows, not to one loaded from the
  // file. It is saved below, so that a copy of the subassembly has it too.
  sub->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  save(sub);
  top->asset(0u)->addAssetRef(sub->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  for (const bool isChanged : {false, true}) {
    if (isChanged) part->asset(0u)->markDirty(/*newRevision*/ true);
    Document* const copy = edit("sub", top);
    const bool showsPart = partOf(copy) == part;
    // Without shared copies, the copy of the subassembly finds the part of the window and shows
    // its changes, so no warning is due. With them it loads the part from its file, and a warning
    // is due as soon as the window has changes.
    EXPECT_EQ(showsPart, !GetParam());
    EXPECT_EQ(m_status.isWarning(), isChanged && !showsPart);
    // Closes the copy so that the next round makes a new one, now with a changed part.
    ASSERT_TRUE(copy->close());
  }
}

TEST_P(Contexts, PartThatOutlivesItsAssemblySparesWhatOthersPutInItsPlace) {
  struct Receiver : DocumentEventSite {
    // Runs just before the document is written and puts a foreign file in the place that the save
    // is about to use. The rename works once, since afterwards the foreign file has gone from its
    // old place.
    void documentPreSave(DocumentEvent* event) override { std::filesystem::rename(theirs, event->document()->path()); }
    std::filesystem::path theirs;
  } receiver;
  make("top");
  for (const std::string name : {"part", "failing"}) {
    make(name);
    // The assignment within the call also sets the path from which the receiver will move the
    // file.
    std::filesystem::copy_file(file(name), receiver.theirs = file("theirs"));
    rename("theirs", L"theirs");
    Document *const top = open("top"), *const part = edit(name, top);
    part->addLock(L"window");
    ASSERT_TRUE(top->close());
    // Before the save that counts, this part goes through one that fails because the folder is
    // write-protected. The failure must leave the document in a state from which the next save
    // ends just like that of the other part.
    if (name == "failing") {
      const HeededPermissions heeded;
      const Alerts failures;
      std::filesystem::permissions(folder(), std::filesystem::perms(0500));
      part->asset(0u)->markDirty(/*newRevision*/ true);
      EXPECT_FALSE(part->save(m_status, {}));
      std::filesystem::permissions(folder(), std::filesystem::perms(0700));
      m_status.clear();
    }
    // Subscribed for this one save alone, because the receiver would try to move a file at others
    // as well.
    DocumentEventSource::get()->subscribe(&receiver);
    renameAndSave(part, L"ours");
    DocumentEventSource::get()->unsubscribe(&receiver);
    const std::string kept = name + " (other version 1)";
    // The document goes on under the version name. The foreign file found there isn't overwritten
    // but moves on to a version name of its own, with the ending twice.
    EXPECT_EQ(part->path(), path(kept));
    part->releaseLock(L"window");
    EXPECT_EQ(root(open(kept))->name(), L"ours");
    EXPECT_EQ(root(open(kept + " (other version 1)"))->name(), L"theirs");
  }
}

TEST_P(Contexts, ReceiverThatThrowsDoesNotKeepAPartFromItsContext) {
  struct Receiver : DocumentEventSite {
    // The exception comes while the part moves into the context. The part must be opened there
    // nevertheless, and the event for opened documents must still arrive.
    void documentPromotedForReadWrite(DocumentEvent*) override { throw std::runtime_error("no"); }
    void documentHalfOpened(DocumentEvent* event) override { opened += namesOf(std::vector{event->document()}); }
    std::string opened;
  } receiver;
  make("part");
  make("top");
  Document* const top = open("top");
  DocumentEventSource::get()->subscribe(&receiver);
  Alerts alerts;
  EXPECT_TRUE(edit("part", top)->openedForReferenceinXA());
  EXPECT_EQ(receiver.opened, "part");
  // The receiver is a local object known to the source by its address, so it has to be taken out
  // before it ends.
  DocumentEventSource::get()->unsubscribe(&receiver);
}

TEST_P(Contexts, PartThatIsNotSavedSaysSo) {
  make("part");
  make("top", {"part"});
  Document* const top = open("top");
  partOf(top)->onDisk(false);  // a failed save under another name leaves this state
  // The first round knows the part through the assembly alone, the second also through a window.
  // Both have to be refused with the same message.
  for (const bool hasWindow : {false, true}) {
    if (hasWindow) open("part");
    m_status.clear();
    // Calls the manager directly, because edit() would throw on the null that is expected here.
    EXPECT_FALSE(m_pMgr->openForReferenceXA(path("part"), top, m_status, {}));
    EXPECT_NE(m_status.toString().find(L"has to be saved"), std::wstring::npos);
  }
}

// The project is mounted by a symbolic link, so that its files have two names.
TEST_P(Contexts, PublishedWorkLeavesNothingBehind) {
  std::filesystem::create_directory(folder() / "real");
  std::filesystem::create_directory_symlink("real", folder() / "project");
  // The copy is always saved in binary form, while in the last round the original was first
  // written in the other form. A second save of the original changes the file without changing the
  // work in it. In these cases the work has to be recognised as published.
  for (const auto& [isBinary, isSavedAgain] : {std::pair(true, false), {true, true}, {false, true}}) {
    SCOPED_TRACE(std::to_string(isBinary) + std::to_string(isSavedAgain));
    PersistenceOptionGroup::binaryPersistence(isBinary);
    make("project/part");
    make("project/top", {"project/part"});
    PersistenceOptionGroup::binaryPersistence(true);
    Document *const top = open("project/top"), *const part = edit("project/part", top);
    // Reached by its other name, the file is still the same part and must not get a second copy.
    EXPECT_EQ(edit("real/part", top), part);
    renameAndSave(part, L"edited");
    std::filesystem::copy_file(part->path(), part->originalPath(), std::filesystem::copy_options::overwrite_existing);
    if (isSavedAgain) rename("project/part", L"edited");
    ASSERT_TRUE(top->close());
    // The original holds everything that the copy holds, so closing keeps no version and clears
    // the context away.
    EXPECT_FALSE(exists("real/part (other version 1).design") || exists("real/_XRef_/1"));
    EXPECT_EQ(root(partOf(open("project/top")))->name(), L"edited");
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(Contexts, WhoEditsAPartThatWasSavedMeanwhileIsTold) {
  make("part");
  for (const char* const copy : {"copy", "other"})  // no save has written these files
    open("part")->saveCopyAs(path(copy), m_status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  open("part")->close();
  for (const std::string name : {"part", "copy"}) {
    SCOPED_TRACE(name);
    make("top", {name});
    Document* top = open("top");
    // Is first the original and later the copy in the context: the question has to be answered
    // alike for both paths.
    std::wstring edited = path(name);
    const auto isTold = [&] {
      // A new status for each call, so that a warning from an earlier one doesn't count.
      Status status;
      EXPECT_TRUE(m_pMgr->openForReferenceXA(edited, top, status, {}));
      return status.matchingWarning("SavedSinceCopied").first;
    };
    // The part is saved while the assembly is open. A shared copy taken before is now out of date.
    rename(name, L"mended");
    EXPECT_EQ(isTold(), GetParam());  // without copies, the assembly shows the mended part already
    ASSERT_TRUE(top->close());
    top = open("top");
    // Opened again, the assembly has the mended part, so nothing has been saved since the copy was
    // taken.
    EXPECT_FALSE(isTold());
    Document* const part = edit(name, top);
    EXPECT_EQ(root(part)->name(), L"mended");
    edited = part->path();
    renameAndSave(part, L"edited");
    // Saving the copy itself isn't a change by others. The warning is due when the original is
    // saved afterwards, as in the next step.
    EXPECT_FALSE(isTold());
    rename(name, L"mended again");
    EXPECT_TRUE(isTold());
    const auto replaceBy = [&](const std::filesystem::path& source) {
      std::filesystem::copy_file(source, file(name), std::filesystem::copy_options::overwrite_existing);
    };
    // An original that is replaced by the work from the context is published, which isn't news for
    // the person who edits. A file with other contents in that place is.
    replaceBy(part->path());
    EXPECT_FALSE(isTold());
    replaceBy(file("other"));
    EXPECT_TRUE(isTold());
    std::filesystem::resize_file(file(name), 9);  // another program is still writing the file
    EXPECT_TRUE(isTold());
    // Without an original there is nothing newer to tell of, and the part can still be edited.
    std::filesystem::remove(file(name));
    EXPECT_FALSE(isTold());
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(Contexts, PartThatOthersUseIsCopiedNotTakenAway) {
  make("part");
  make("a", {"part"});
  make("b", {"part"});
  make("c");
  Document *const a = open("a"), *const shared = partOf(a);
  // One assembly uses the part so far, so the open document could move into its context. Once "b"
  // uses it too, moving it would take it away from "a".
  EXPECT_TRUE(m_pMgr->canBePromotedForWrite(shared));
  Document* const inC = edit("part", open("c"));
  Document* const b = open("b");
  EXPECT_FALSE(m_pMgr->canBePromotedForWrite(shared));
  // Asking without the permission to create must not give "b" a context: it gets one with its
  // first edited part, and that is number 2, as "c" holds 1.
  EXPECT_EQ(m_pMgr->contextForDoc(b, /*create*/ false), L"");
  EXPECT_EQ(edit("part", b)->path(), path("_XRef_/2/part"));
  EXPECT_EQ(inC->path(), path("_XRef_/1/part"));
  EXPECT_FALSE(shared->openedForReferenceinXA());

  ASSERT_TRUE(inC->contextDocumentForRWOpen()->close() && a->close());
  EXPECT_EQ(inC->contextDocumentForRWOpen(), nullptr);
  EXPECT_EQ(namesOf(shared->topLevelDocumentsContext()), "b");
}

TEST_P(Contexts, CloudPartThatIsPublishedIsEditedOnInTheSameDocument) {
  const CloudFolder cloud;
  const std::wstring original = CloudFolder::file("part");
  Document *const part = CloudFolder::create(assetType(), "part"), *top = CloudFolder::create(assetType(), "top");
  ASSERT_TRUE(part->save(m_status, {}));
  CloudFolder::reference(top, part);
  ASSERT_TRUE(top->save(m_status, {}));
  // Closes everything so that the assembly and its part are loaded from the cloud folder, not
  // taken from the documents that were just made.
  m_pMgr->impl()->closeAll();
  top = m_pMgr->open(CloudFolder::file("top"), m_status, {});
  Document* const edited = m_pMgr->openForReferenceXA(original, top, m_status, {});
  ASSERT_TRUE(edited) << m_status.toString();
  edited->asset(0u)->markDirty(/*newRevision*/ true);
  ASSERT_TRUE(top->save(m_status, {}));
  // Publishes the work: the original gets the contents of the copy, both files get version 2, and
  // the document takes note of that. Editing must then go on in the same document without a
  // message.
  std::filesystem::copy_file(edited->path(), original, std::filesystem::copy_options::overwrite_existing);
  for (const std::wstring& file : {original, edited->path()}) CloudFolder::setVersion(file, 2);
  edited->syncCloudDocProperties(edited->path());
  EXPECT_EQ(m_pMgr->openForReferenceXA(original, top, m_status, {}), edited);
  EXPECT_TRUE(m_status.isOk()) << m_status.toString();

  // Somebody else saves the original, which becomes version 3 while the copy is at 2. Asked for by
  // the path of the copy, the document is still the same, but now comes with the warning.
  Document* const ofOthers = m_pMgr->open(original, m_status, {});
  ofOthers->asset(0u)->markDirty(/*newRevision*/ true);
  ASSERT_TRUE(ofOthers->save(m_status, {}) && ofOthers->close());
  CloudFolder::setVersion(original, 3);
  EXPECT_EQ(m_pMgr->openForReferenceXA(edited->path(), top, m_status, {}), edited);
  EXPECT_TRUE(m_status.matchingWarning("SavedSinceCopied").first);
}

TEST_P(Contexts, SavedCopiesAreNotOverwrittenByLaterOpens) {
  // One name begins with the other, so files that are collected for "part1" by the start of their
  // name alone would include those of "part10".
  for (const char* const name : {"part1", "part10", "top"}) make(name);
  std::filesystem::create_directory(folder() / "_XRef_");
  // The images lie both beside the part and in "_XRef_". Just the one that bears the name of the
  // part, in whatever letter case, may go into the context.
  for (const char* const name : {"PART1.png", "_XRef_/PART1.png", "other.png", "_XRef_/other.png"})
    std::ofstream(folder() / name) << "image";
  Document* const top = open("top");
  Document* const part10 = edit("part10", top);
  renameAndSave(part10, L"edited");
  // Closing the part takes it out of the chains, but its saved copy stays in the context as long
  // as the assembly is open.
  ASSERT_TRUE(part10->close());
  EXPECT_EQ(chainsOf(top), "");
  edit("part1", top);
  EXPECT_TRUE(exists("_XRef_/1/PART1.png") && !exists("_XRef_/1/other.png"));
  // Opens the copy saved before. A new copy of the original would have the old name and would have
  // overwritten the work.
  EXPECT_EQ(root(edit("part10", top))->name(), L"edited");
}

TEST_P(Contexts, FilesBesideAPartStayWhereTheyWereChanged) {
  make("part");
  make("top", {"part"});
  for (const char* const name : {"part.png", "part.txt"}) std::ofstream(folder() / name) << "copied";
  const std::filesystem::path changed = folder() / "_XRef_/1/part.txt", mine = folder() / "_XRef_/1/part.Blobs/mine";
  Document* top = open("top");
  Document* const part = edit("part", top);
  // Plays a backup that a save made as a second name of the same file. The note marks it as made
  // by the program, so it may be deleted with the context.
  std::filesystem::create_hard_link(part->path(), folder() / "_XRef_/1/part.bak");
  MadeFiles::note((folder() / "_XRef_/1/part.bak").string());  // left by a save that was killed
  std::ofstream(changed) << "changed";
  std::filesystem::create_directory(mine.parent_path());
  // This file was made by somebody else in a folder beside the copy; it has to survive the
  // clearing of the context.
  std::ofstream(mine) << "mine";
  renameAndSave(part, L"edited");
  for (const char* const name : {"part.bak.saving-0", "part.design.saving-1"})  // left by another save that was killed
    std::filesystem::copy_file(part->path(), folder() / "_XRef_/1" / name);
  std::filesystem::copy_file(part->path(), folder() / "_XRef_/1/.nfs01");  // somebody has a deleted file open
  top->close();
  // What a killed save has left behind is deleted. The unchanged image goes too, while the design
  // moves beside the part as its other version.
  EXPECT_FALSE(exists("_XRef_/1/part.bak.saving-0") || exists("_XRef_/1/part.design.saving-1"));
  EXPECT_TRUE(exists("part (other version 1).design") && std::filesystem::exists(mine));
  EXPECT_FALSE(exists("_XRef_/1/part.design") || exists("_XRef_/1/part.png") || exists("_XRef_/1/part.bak"));
  // None of the leftovers may have been taken for work and put beside the part.
  for (const auto& entry : std::filesystem::directory_iterator(folder()))
    EXPECT_TRUE(entry.path().extension() != ".bak" && entry.path().extension() != ".nfs01" &&
                !Zip::AsideFile::isOne(entry.path()))
        << entry.path();
  // Reads the first word of a file in the context. If there is no such file, the text stays empty.
  const auto textInContext = [&](const char* const name) {
    std::string text;
    std::ifstream(folder() / "_XRef_/1" / name) >> text;
    return text;
  };
  top = open("top");
  edit("part", top);
  // The text file in the context was changed there, so the older one beside the part must not
  // replace it.
  EXPECT_EQ(textInContext("part.txt"), "changed");
  top->close();
  std::ofstream(folder() / "part.txt") << "newer";
  // One hour ahead makes the file newer than the changed one, however coarse the times of the file
  // system are.
  std::filesystem::last_write_time(folder() / "part.txt",
                                   std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  top = open("top");
  edit("part", top);
  const bool hasNewer = !GetParam();  // beside a shared copy there are no such files
  EXPECT_EQ(textInContext("part.txt"), hasNewer ? "newer" : "changed");
  // A newer file takes the place of the changed one, which gets a version name within the context,
  // so that neither text is lost.
  EXPECT_EQ(textInContext("part (other version 1).txt"), hasNewer ? "changed" : "");
}

// When the context of a recovered document is opened first, the document is saved over a new copy.
TEST_P(Contexts, ASaveOverAFreshCopyKeepsNoOtherVersionOfThat) {
  make("part");
  make("top", {"part"});
  Document *const top = open("top"), *const part = edit("part", top);
  renameAndSave(part, L"first");
  rename("part", L"newer");
  boost::system::error_code error;
  // Puts the renewed part over the work in the context, while the document stays open. What its
  // next save replaces is then a plain copy of the original and not worth a version.
  ASSERT_TRUE(FilesOfCopy::copyDocumentFile(path("part"), part->path(), path("part"), error));
  renameAndSave(part, L"edited");
  top->close();
  std::set<std::string> versions;
  for (const auto& entry : std::filesystem::directory_iterator(folder()))
    if (entry.path().string().find("other") != std::string::npos) versions.insert(entry.path().filename());
  // One version alone, with the last work: neither the fresh copy nor the first save may have left
  // another.
  EXPECT_EQ(versions, std::set<std::string>{"part (other version 1).design"});
  EXPECT_EQ(root(open("part (other version 1)"))->name(), L"edited");
}

TEST_P(Contexts, WorkThatAKilledProcessHasSavedIsKept) {
  for (const char* const name : {"part1", "part10", "top"}) make(name);
  std::filesystem::create_directories(folder() / "_XRef_/1");
  // Builds by hand what a killed process would leave in context 1: an unchanged copy of "part1"
  // and an edited one of "part10". The edit is made under the name "work" and then moved there.
  std::filesystem::copy_file(file("part1"), file("_XRef_/1/part1"));
  std::filesystem::copy_file(file("part10"), file("work"));
  rename("work", L"edited");
  std::filesystem::rename(file("work"), file("_XRef_/1/part10"));
  Document* const top = open("top");
  m_pMgr->openForReference(path("part10"), m_status, {})->close();
  edit("part1", top);
  // The work found is not taken over into the new session, which starts from the original. It is
  // put beside its part instead, whereas the unchanged copy leaves no version.
  EXPECT_EQ(root(edit("part10", top))->name(), L"part10");
  EXPECT_FALSE(exists("part1 (other version 1).design"));
  EXPECT_EQ(root(open("part10 (other version 1)"))->name(), L"edited");
}

TEST_P(Contexts, WorkOfAKilledProcessIsSeenAgainWhenAnAssemblyOpens) {
  const WindowsShare share;  // on a share, the library knows less about folders
  make("part");
  make("top", {"part"});
  // Leaves a changed copy of the part in the named context. It is edited as "work" first and then
  // moved, so that no document is opened at the final place. The ending is added behind the whole
  // file name, as in "part.design.replaced".
  const auto leaveWork = [&](const std::string& context, const std::wstring& text, const std::string& ending = {}) {
    std::filesystem::create_directories(folder() / "_XRef_" / context);
    std::filesystem::copy_file(file("part"), file("work"));
    rename("work", text);
    std::filesystem::rename(file("work"), file("_XRef_/" + context + "/part").string() + ending);
  };
  leaveWork("1", L"lost", ".replaced");  // killed in the middle of another save
  // Here the replaced file has its successor beside it, so it is a mere leftover and has to go.
  // The replaced part above stands alone and is the last trace of its work.
  std::filesystem::copy_file(file("part"), folder() / "_XRef_/1/other.design.replaced");
  std::filesystem::copy_file(file("part"), file("_XRef_/1/other"));
  leaveWork("2", L"in use");
  // Takes context 2 while the assembly opens. Work in a context that is in use belongs to somebody
  // and must stay where it is.
  XRefContext other(2);
  ASSERT_NE(other.placeCopy(path("part"), path("part"), m_status), L"");
  open("top")->close();
  EXPECT_EQ(root(open("part (other version 1)"))->name(), L"lost");
  EXPECT_TRUE(!exists("_XRef_/1/part.design") && exists("_XRef_/2/part.design"));
  EXPECT_FALSE(exists("part (other version 2).design"));
  EXPECT_FALSE(exists("_XRef_/1/other.design.replaced"));
  // The same happens to the part itself: its file is found under the replaced name alone, and
  // opening it by its usual name still has to succeed.
  std::filesystem::rename(file("part"), folder() / "part.design.replaced");
  EXPECT_TRUE(m_pMgr->openForReference(path("part"), m_status, {}));
}

// Plays another program, which edits a part until it is killed.
using Colleague = LinkedDocumentsTest;
// Disabled, so that an ordinary run of the tests skips it. Tests that need a second program start
// it through KilledProcess by this name.
TEST_F(Colleague, DISABLED_Works) {
  // The starting process has to set this variable, as a string can't be made from null.
  const std::string place = std::getenv("QV_KILL_PLACE");
  // For a place directly below the folder of a test, this is the same root that the test itself
  // uses, so both programs share one temporary folder.
  PathInfo::root(place + "/../home");
  create("own");  // the class of its entities is known from now on
  Status status;
  Document* const part =
      DocumentMgr::get()->openForReferenceXA(path(place + "/part"), open(place + "/top"), status, {});
  ASSERT_TRUE(part) << ToHString(status.toString());
  root(part)->name(L"theirs");
  save(part);
  // The line break is flushed with the text, so that a waiting process sees it while this one goes
  // on running.
  std::cout << "works" << std::endl;
  // Waits to be killed. The assembly is therefore not closed, and its context stays behind as
  // after a crash.
  for (;;) ::pause();
}

TEST_P(Contexts, WorkOnAProtectedPartIsNeverKeptBesideAnotherOfThatName) {
  const std::filesystem::path temporary = folder() / "home/tmp";
  for (const auto& [mine, other, isOfEarlierRelease] : {std::tuple("a", "b", false), {"c", "d", true}}) {
    SCOPED_TRACE(mine);
    // Both projects have a part and an assembly of the same names. As the parts are
    // write-protected, their copies go to the temporary folder, where they could be mixed up.
    for (const std::string project : {mine, other}) {
      make(project + "/part");
      make(project + "/top", {project + "/part"});
      OS::platformMakeReadOnly(path(project + "/part"));
    }
    // The object is a temporary that ends with this statement, so the other program works just
    // until its edit is saved.
    KilledProcess("Colleague.*Works", folder() / mine, /*seed*/ 0).waitUntilItWorks();
    if (isOfEarlierRelease) {  // an earlier release put the parts of all folders together
      std::filesystem::create_directory(temporary / "_XRef_");
      // Searches the places in the temporary folder for the one with context 1 and moves that
      // context to the common folder.
      for (const auto& place : std::filesystem::directory_iterator(temporary))
        if (place.path().filename() != "_XRef_" && std::filesystem::exists(place.path() / "_XRef_/1"))
          std::filesystem::rename(place.path() / "_XRef_/1", temporary / "_XRef_/1");
    }
    Document* const top = open(other + std::string("/top"));
    edit(other + std::string("/part"), top);
    // The project that edits first must not take the work for its own, although the part has the
    // same name. The work goes to its owner when that assembly opens.
    ASSERT_TRUE(top->close() && open(mine + std::string("/top"))->close());
    EXPECT_FALSE(exists(other + std::string("/part (other version 1).design")));
    EXPECT_EQ(root(open(mine + std::string("/part (other version 1)")))->name(), L"theirs");
  }
}

TEST_P(Contexts, TwoProgramsEditPartsOfOneFolder) {
  for (const char* const name : {"project/part", "project/other"}) make(name);
  make("project/top", {"project/part", "project/other"});
  {
    // Lives until the end of this block, so the other program has its context in use during the
    // steps below.
    const KilledProcess colleague("Colleague.*Works", folder() / "project", /*seed*/ 0);
    colleague.waitUntilItWorks();
    Document* const top = open("project/top");
    for (const char* const name : {"project/part", "project/other"}) {
      renameAndSave(edit(name, top), L"ours");
      OS::platformMakeReadOnly(path(name));  // a new copy would then lie elsewhere
      // Editing again must find the open copy in its context and not look for a place anew.
      EXPECT_EQ(root(edit(name, top))->name(), L"ours");
    }
    ASSERT_TRUE(top->close());
  }
  ASSERT_TRUE(open("project/top")->close());  // finds the colleague's work
  // The numbers follow the order in which work is kept: ours is put beside the part when our
  // assembly closes, the colleague's when the assembly is opened again. The other part was edited
  // by us alone and has one version.
  for (const auto& [name, text] : {std::pair("project/part (other version 1)", L"ours"),
                                   {"project/part (other version 2)", L"theirs"},
                                   {"project/other (other version 1)", L"ours"}})
    EXPECT_EQ(root(open(name))->name(), text) << name;
}

TEST_P(Contexts, ProgramsThatKeepTheirWorkAtOneMomentAllFindAName) {
  make("part");
  const std::string programs[] = {"1", "2", "3", "4"};
  for (const std::string& program : programs) {
    std::filesystem::create_directories(folder() / "_XRef_" / program);
    std::filesystem::copy_file(file("part"), file("work"));
    // A different name for each program, so that no two works are alike.
    rename("work", ToIString(program));
    std::filesystem::rename(file("work"), file("_XRef_/" + program + "/part"));
  }
  {
    // The threads are joined when the vector ends with this block, before the files are looked
    // for. The names they refer to live longer than that.
    std::vector<std::jthread> threads;
    for (const std::string& program : programs)
      threads.emplace_back(
          [&] { EXPECT_TRUE(XRefContext::keepSavedWork(path("_XRef_/" + program + "/part"), path("part"))); });
  }
  // Had two threads settled on the same free number, one work would have replaced the other and
  // one of the numbers 1 to 4 would be absent.
  for (const std::string& program : programs) EXPECT_TRUE(exists("part (other version " + program + ").design"));
}

TEST_P(Contexts, DocumentThatWasMadeInAContextIsSavedWhereItIsPut) {
  make("top");
  Document *const top = open("top"), *const made = m_pMgr->createInContext(top, assetType(), m_status);
  Segment* const design = made->asset(0u)->segment(SegmentType::eDesign);
  // renameAndSave() names the root entity, so the new document needs one.
  design->addRoot(Node::make(design), "root");
  // Once the document has a path of its own, both saves must go there and not into the folder of
  // the context. Editing it by that path then finds the open document.
  ASSERT_TRUE(made->path(path("made")));
  for (const wchar_t* const name : {L"first", L"second"}) renameAndSave(made, name);
  EXPECT_EQ(made->path(), path("made"));
  EXPECT_EQ(edit("made", top), made);
}

TEST_P(Contexts, PartThatIsSavedAsAnotherFileStandsForThatOne) {
  make("bolt");
  make("sub", {"bolt"});
  for (const bool getsPathFirst : {false, true}) {
    SCOPED_TRACE(getsPathFirst);
    // Made anew for each round, because the first one saves the assembly with a reference to the
    // variant.
    make("top", {"sub"});
    Document *const top = open("top"), *const sub = edit("sub", top);
    root(sub)->name(L"variant");
    // The two ways to give the subassembly another file: set its path and then save it, or save it
    // as that file in one step.
    if (getsPathFirst) {
      ASSERT_TRUE(sub->path(path("variants/other")));
      EXPECT_TRUE(sub->save(m_status, {})) << m_status.toString();
    } else {
      sub->saveAs(path("variants/sub"), m_status);
    }
    ASSERT_FALSE(m_status.isError()) << m_status.toString();
    EXPECT_TRUE(sub->openedForEdit());
    save(top);
    ASSERT_TRUE(top->close());
    // The variant lies in another folder than the bolt and must still find it. The assembly now
    // refers to the variant, and the original subassembly is unchanged.
    EXPECT_EQ(tree(open(getsPathFirst ? "variants/other" : "variants/sub")), "variant(bolt)");
    EXPECT_EQ(tree(open("top")), "top(variant(bolt))");
    EXPECT_EQ(tree(open("sub")), "sub(bolt)");
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(Contexts, WhatOthersHavePutInThePlaceOfAFolderIsLeftAlone) {
  make("part");
  make("top", {"part"});
  Document* top = open("top");
  std::filesystem::create_directory(folder() / "_XRef_");
  // The link leads back to the folder of the part, so "_XRef_/1/part.design" is the original
  // itself. A context there would overwrite it, and clearing the context would delete it; hence
  // number 2.
  std::filesystem::create_directory_symlink(folder(), folder() / "_XRef_/1");
  EXPECT_EQ(edit("part", top)->path(), path("_XRef_/2/part"));
  ASSERT_TRUE(top->close());
  EXPECT_TRUE(exists("_XRef_/1/part.design") && !exists("_XRef_/2"));

  // Removes the link and not the folder that it leads to.
  std::filesystem::remove(folder() / "_XRef_/1");
  std::filesystem::create_directory(folder() / "_XRef_/1");
  std::ofstream(folder() / "_XRef_/1/notes") << "not ours";
  top = open("top");
  // An edit that fails because there is no such file must not hinder the next one in the same
  // assembly.
  EXPECT_FALSE(m_pMgr->openForReferenceXA(path("missing"), top, m_status, {}));
  EXPECT_TRUE(m_status.isError());
  edit("part", top);
  ASSERT_TRUE(top->close());
  // Just the copy is cleared away. The foreign file stays, and with it the folder.
  EXPECT_TRUE(exists("_XRef_/1/notes") && !exists("_XRef_/1/part.design"));
}

TEST_P(Contexts, WorkStaysInAFolderThatAnApplicationHasMade) {
  make("part");
  // Here an application names the context "Ctx" itself. The part in it is opened directly, without
  // an assembly that edits it, so closing must not move the work beside the original.
  LinkUtility::getLocalFileVersion(path("part"), /*cloud*/ false, L"Ctx");
  make("_XRef_/Ctx/part");
  renameAndSave(open("_XRef_/Ctx/part"), L"edited");
  m_pMgr->impl()->closeAll();
  EXPECT_EQ(root(open("_XRef_/Ctx/part"))->name(), L"edited");
}

TEST_P(Contexts, ChainsAreJoinedCutAndUndone) {
  make("part");
  make("left", {"part"});
  make("right", {"part"});
  make("top", {"left", "right"});
  Document *const top = open("top"), *const left = edit("left", top), *const right = edit("right", top);
  Document* const part = edit("part", left);
  DocTransactorEntity* const entity = top->impl()->docTransactorEntity().target();
  // Drops the chains that edit() has built, so that the steps begin with none.
  entity->refdRWDocChains({});
  // The chains expected after each step. The part ends up below both "left" and "right"; taking it
  // from "left" must spare the other chain, and taking "right" from "top" removes the part below
  // it as well.
  const struct {
    bool adds;
    Document *parent, *child;
    const char* chains;
  } steps[] = {
      {true, top, left, "[top left]"},
      {true, left, part, "[top left part]"},
      {true, top, right, "[top left part][top right]"},
      {true, right, part, "[top left part][top right part]"},
      {false, left, part, "[top left][top right part]"},
      {false, top, right, "[top left]"},
      {false, top, left, ""},
  };
  TransactionMgr* const history = top->transactionMgr();
  // Every step is a transaction of its own. Undo has to bring back the chains from before, and the
  // redo after it leaves the state from which the next step starts.
  for (const auto& step : steps) {
    const std::string before = chainsOf(top);
    history->start(L"", L"", Change::eIdentified, {}, {});
    if (step.adds)
      entity->addToRefdRWDocChain(step.child, step.parent);
    else
      entity->removeFromRefdRWDocChain(step.child, step.parent);
    history->commit(false);
    EXPECT_EQ(chainsOf(top), step.chains);
    history->undo(nullptr);
    EXPECT_EQ(chainsOf(top), before);
    history->redo(nullptr);
    EXPECT_EQ(chainsOf(top), step.chains);
  }
}

// The application asks about this before it closes the assembly.
TEST_P(Contexts, AnUndoHidesNoChangesOfAPart) {
  for (const char* const name : {"first", "second"}) make(name);
  make("top", {"first", "second"});
  Document* const top = open("top");
  edit("first", top);
  // Just the edit of the second part lies in the transaction. Undoing it removes that chain, but
  // the document stays open.
  top->transactionMgr()->start(L"", L"", Change::eIdentified, {}, {});
  Document* const second = edit("second", top);
  top->transactionMgr()->commit(false);
  // Changed after the commit, so the undo doesn't take this back.
  second->asset(0u)->markDirty(/*newRevision*/ true);
  top->transactionMgr()->undo(nullptr);
  EXPECT_EQ(chainsOf(top), "[top first]");
  std::set<const Document*> dirty;
  // The chains no longer lead to the second part, so its changes have to be found in another way;
  // otherwise they would be lost without a question.
  Utility::getDirtyRefdDocs(top, dirty);
  EXPECT_EQ(namesOf(dirty), "second");
  EXPECT_TRUE(Utility::hasDirtyXRefs(top));
}

TEST_P(Contexts, WhatIsEditedBelowAPartComesAfterThatInTheChainsWhateverWasUndone) {
  make("part");
  make("sub", {"part"});
  make("top", {"sub"});
  Document* const top = open("top");
  top->transactionMgr()->start(L"", L"", Change::eIdentified, {}, {});
  // The undo below removes this step from the chains, though the subassembly stays open for
  // editing. When a part below it is edited, the chain has to name the subassembly again between
  // the two.
  Document* const sub = edit("sub", top);
  top->transactionMgr()->commit(false);
  top->transactionMgr()->undo(nullptr);
  edit("part", sub);
  EXPECT_EQ(chainsOf(top), "[top sub part]");
}

TEST_P(Contexts, ChainsHoldNoClosedDocumentAfterAnUndo) {
  make("part");
  make("top", {"part"});
  Document *const top = open("top"), *const part = edit("part", top);
  // Two documents are made in the context, one below the other, starting from the part. They share
  // context 1 of the assembly, and the parent sought for the inner one skips the other that was
  // made there.
  Document* const created = m_pMgr->createInContext(part, assetType(), m_status);
  ASSERT_TRUE(created);
  Document* const inner = m_pMgr->createInContext(created, assetType(), m_status);
  EXPECT_EQ(inner->contextFolderName(), L"1");
  EXPECT_EQ(Utility::nonCIPParent(inner), part);

  top->transactionMgr()->start(L"", L"", Change::eIdentified, {}, {});
  // Both close within the transaction, so a plain undo would bring back chains with pointers to
  // documents that no longer exist. Just the chain of the open part may return.
  ASSERT_TRUE(inner->close() && created->close());
  top->transactionMgr()->commit(false);
  top->transactionMgr()->undo(nullptr);
  EXPECT_EQ(chainsOf(top), "[top part]");

  // Keeps the part open while the assembly gives up its last reference to it.
  const DocumentLocker locker(L"test", {part});
  root(top, "part")->child(nullptr);
  ASSERT_TRUE(top->asset(0u)->removeAssetRef(part->asset(0u)));
  EXPECT_EQ(chainsOf(top), "");
}

TEST_P(Contexts, DocumentThatReplacesTheContextDocumentTakesItsContextOver) {
  make("part");
  make("old", {"part"});
  make("new");
  Document *const old = open("old"), *const part = edit("part", old);
  Document* const successor = open("new");
  // The successor refers to the part that is still edited in the context of the old assembly.
  ASSERT_TRUE(successor->asset(0u)->addAssetRef(part->asset(0u), ELinkType::eRequired, EPathType::eRelative));
  {
    // These objects tell for the length of the block which document is replaced and which takes
    // its place. The contexts have to be updated within it, and before the old document closes.
    const TopLevelDocumentBeingReplaced replaced(old);
    const TopLevelDocumentBeingOpened opened(successor);
    part->updateContext();
    successor->updateContext();
  }
  // Closing the old document would otherwise end the context and clear its folder away. The
  // successor now holds the same number 1, and the copy stays in place.
  ASSERT_TRUE(old->close());
  EXPECT_EQ(part->contextDocumentForRWOpen(), successor);
  EXPECT_EQ(m_pMgr->contextForDoc(successor, /*create*/ false), L"1");
  EXPECT_TRUE(exists("_XRef_/1/part.design"));
}
}
}
