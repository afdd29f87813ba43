// Whatever happens to a save, a whole file is there, and the document can be saved again.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentSaveVisitor.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/entity/EntityEvents.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/FailingAllocation.h"
#include "Tests/FailingCall.h"
#include "Tests/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <functional>
#include <random>
#include <signal.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <thread>

namespace Qv {
namespace {
// The contents of a file boil down to one number per asset: {2, 1} means that all people of the
// first asset are 2 and all of the second are 1. setAge() changes such a number in memory, save()
// writes it and stored() reads it back from the disk. Many tests also count the files in m_folder,
// which shows whether a save has left anything behind.
class SaveTest : public DocumentsTest {
protected:
  // With more than one person per asset, a mixture of old and new data shows up as two ages in one
  // asset.
  static constexpr int people = 20;

  std::wstring path(const std::string& name = "a.design") const { return (m_folder.path() / name).wstring(); }

  // Makes a document with two assets. All people of an asset have the same age.
  Document* createPeople() {
    Document* const document = createDocument();
    // createDocument() brings the first asset, so this is the one with index 1. Tests use both the
    // index and the name B.
    createAsset(document, L"B");
    for (unsigned i = 0; i < document->assets(); ++i) {
      Segment* const segment = document->asset(i)->segment(SegmentType::eDesign);
      for (int n = 0; n < people; ++n)
        segment->addRoot(SimplePerson::make(segment, L"Ann", "1", false, 1), std::to_string(n));
    }
    // Only names the file. Nothing is on the disk until the caller saves.
    document->path(path());
    return document;
  }

  // Changes the whole asset in one transaction, so a single undo takes it back. The people must be
  // loaded already, as the result of rootEntity() is used without a check.
  static void setAge(Document* document, unsigned asset, int age) {
    TransactionUtil::Transactor transaction(document->asset(asset), "");
    const Segment* const segment = document->asset(asset)->segment(SegmentType::eDesign);
    for (int n = 0; n < people; ++n)
      StrongRef<SimplePerson>(segment->rootEntity(std::to_string(n)))->age(static_cast<unsigned short>(age));
    document->asset(asset)->markDirty(/*newRevision*/ true);
    transaction.commit();
  }

  // The age of the people in each asset; -1 for an asset that isn't whole.
  static std::vector<int> ages(Document* document) {
    std::vector<int> ages;
    for (unsigned i = 0; i < document->assets(); ++i) {
      Status status;
      // Loads the asset as a side effect. A test whose document must keep an unloaded asset has to
      // look at it through stored(), which loads a copy instead.
      document->asset(i)->fullyInitializeIfNeeded(status);
      const Segment* const segment = document->asset(i)->segment(SegmentType::eDesign);
      // An absent person adds -1. Twenty people of age 2 give {2}, which counts as whole; if some
      // are lost the set is {-1, 2}, and if all are lost it is {-1}. Both of these end as -1, as
      // does an asset whose loading left a status that isn't OK.
      std::set<int> found;
      for (int n = 0; n < people; ++n) {
        const StrongRef<SimplePerson> person(segment->rootEntity(std::to_string(n)));
        found.insert(person ? person->age() : -1);
      }
      ages.push_back(found.size() == 1 && status.isOk() ? *found.begin() : -1);
    }
    return ages;
  }

  static Document* open(const std::wstring& path) {
    Status status;
    return DocumentMgr::get()->open(path, status, nullptr);
  }

  // The contents of the file. The document may be open meanwhile.
  std::vector<int> stored(const std::wstring& path) const {
    // The manager hands out the document it already has for a path, so opening the file itself
    // could show what is in memory. The copy has a path of its own and shows the bytes on the
    // disk. An empty result means that the copy didn't open as a document.
    const std::filesystem::path copy = m_folder.path() / "copy.design";
    std::filesystem::copy_file(path, copy);
    Document* const document = open(copy.wstring());
    const std::vector<int> found = document ? ages(document) : std::vector<int>();
    if (document) document->close();
    // The copy has a fixed name and copy_file() throws if its target exists, so the next call
    // needs this removal, too. It also keeps the copy out of the file counts.
    std::filesystem::remove(copy);
    return found;
  }
  std::vector<int> stored() const { return stored(path()); }

  // Checks on the way that result and status agree: a refused save must leave an error, a
  // successful one must not. Where a save may end as false without an error, as when a handler
  // cancels it, the tests call Document::save() themselves.
  static bool save(Document* document) {
    Status status;
    const bool saved = document->save(status, nullptr);
    EXPECT_EQ(saved, !status.isError()) << ToHString(status.toString());
    return saved;
  }

  void killWhileSaving();
  void saveForEver(int answer);

  // Changes the package on the disk through a second ZipPackage, past the open document. For the
  // document this looks like the work of another program.
  void editFile(const std::function<void(ZipFolder* root)>& edit) const {
    Status status;
    const auto package = ZipPackage::open(path(), status);
    edit(package->getRoot());
    ASSERT_TRUE(package->save(status));
  }

  const TemporaryFolder m_folder;
};

// Calls a function at each event of one name.
class Receiver : DocumentEventSite, AssetEventSite {
public:
  // The event is the name of a handler or of an add-in hook. Both are compared as text, so a
  // misspelt name simply never matches and the action isn't called. The hook is one global
  // variable: of two receivers that live at once only the newer one hears hooks, and the end of
  // either of them stops that.
  Receiver(std::string event, std::function<void()> action) : m_event(std::move(event)), m_action(std::move(action)) {
    DocumentEventSource::get()->subscribe(this);
    AssetEventSource::get()->subscribe(this);
    g_onAddInHook = [this](const std::string& hook) {
      if (m_event == hook) m_action();
    };
  }
  ~Receiver() override {
    g_onAddInHook = nullptr;
    DocumentEventSource::get()->unsubscribe(this);
    AssetEventSource::get()->unsubscribe(this);
  }

private:
// The two lists expand this once per event, which overrides each handler, and #handler turns the
// name of the method into the text that is compared with m_event.
#define X(handler, E, ...)               \
  void handler(E*) override {            \
    if (m_event == #handler) m_action(); \
  }
  QV_DOCUMENT_EVENTS(X, X)
  QV_ASSET_EVENTS(X, X)
#undef X
  const std::string m_event;
  // A const std::function can still call a mutable lambda, which some tests use to count or to act
  // only once.
  const std::function<void()> m_action;
};
}

// Saves again and again, in a process of its own.
void SaveTest::saveForEver(int answer) {
  // The first process finds no file and starts with age 1. Each later one goes on from the file
  // that its killed predecessor left.
  Document* const document = std::filesystem::exists(path()) ? open(path()) : createPeople();
  if (!document) std::_Exit(1);
  const std::vector<int> found = ages(document);
  // Both assets get the same age before each save, so two different ages would mean that the file
  // mixes two saves. Two broken assets give -1 twice and pass here, but the parent then finds -1
  // below its last age.
  if (found.size() != 2 || found[0] != found[1]) std::_Exit(2);
  // Tells the parent which age the file held, and also that the saving starts now, so that the
  // parent's random delay isn't spent on starting up.
  if (::write(answer, &found[0], sizeof found[0]) < 0) std::_Exit(3);
  for (int age = found[0] + 1;; ++age) {
    setAge(document, 0, age);
    setAge(document, 1, age);
    if (!save(document)) std::_Exit(4);
  }
}

// This process must have no threads yet: a fork would lose them.
void SaveTest::killWhileSaving() {
  // The fixed seed gives the same series of random numbers in each run, though the moment that a
  // kill hits still depends on the machine.
  std::mt19937 random(1);
  int interrupted = 0, last = 0;
  unsigned longest = 10000;  // in microseconds; raised on a machine that is so slow that it hardly gets to a save
  for (int round = 0; round < 200; ++round) {
    // Wants one interrupted save in eight rounds. With 9 of them in round 80, where 10 are due,
    // the longest delay grows by an eighth, for instance from 10000 to 11250 microseconds.
    if (interrupted < round / 8) longest += longest / 8;
    int answer[2];
    if (::pipe(answer)) std::_Exit(5);
    const pid_t child = ::fork();
    if (child == 0) saveForEver(answer[1]);
    ::close(answer[1]);
    int age = 0;
    // The parent has closed its own copy of the writing end, so a child that ends without an
    // answer makes read() return 0 instead of blocking for ever. The age may have jumped, since
    // the last child could finish several saves before it was killed, but a smaller one would mean
    // that a finished save was lost.
    if (::read(answer[0], &age, sizeof age) != sizeof age || age < last) std::_Exit(6);
    last = age;
    std::this_thread::sleep_for(std::chrono::microseconds(random() % longest));
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
    ::close(answer[0]);
    // A second file beside the document is the trace of a save that was cut off.
    interrupted += m_folder.files() > 1;
  }
  // With so few interrupted saves the rounds would have proved little, so this counts as a
  // failure, too.
  if (interrupted < 20) std::_Exit(7);
  Document* const document = open(path());
  if (ages(document)[0] < last) std::_Exit(8);
  // Nothing has changed since the file was opened, so the document is marked to give the save
  // something to write.
  document->asset(0u)->markDirty(/*newRevision*/ true);
  // The files that the killed processes have left are deleted now.
  std::_Exit(save(document) && m_folder.files() == 1 ? 0 : 9);
}

TEST_F(SaveTest, KilledAtAnyMoment) {
  // In this style googletest starts the test program anew for the statement. The new process has
  // no threads of earlier tests, which the forks of killWhileSaving() need.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(killWhileSaving(), testing::ExitedWithCode(0), "");
}

// Each call that changes a file fails once, one after the other.
TEST_F(SaveTest, FailingAtEachStage) {
  Document* document = createPeople();
  ASSERT_TRUE(save(document));
  document->close();
  document = open(path());  // the second asset is never loaded: its bytes are copied
  Status status;
  document->asset(0u)->fullyInitializeIfNeeded(status);
  int age = 1, failures = 0;
  // Round after round a later call fails, until the number is larger than the count of calls in a
  // save and nothing fails any more. That last round ends the loop.
  for (bool hasFailed = true; hasFailed; ++failures) {
    setAge(document, 0, age + 1);
    Alerts alerts;
    bool saved;
    {
      // The block ends the failing before stored() copies and removes files, which are calls of
      // this kind as well.
      const FailingCall call(failures + 1);
      saved = save(document);
      hasFailed = call.hasFailed();
    }
    SCOPED_TRACE(failures);
    // A save may succeed although a call failed. Only then does the expected age move on: after a
    // failed attempt at 2 the file still has to hold {1, 1}, and the next round tries 2 again.
    if (saved) ++age;
    EXPECT_EQ(stored(), (std::vector{age, 1}));
    EXPECT_EQ(document->isDirty(false), !saved);
    EXPECT_EQ(m_folder.files(), 1);
  }
  // The last round, in which nothing failed, is counted too, so this asks for at least ten calls
  // that failed.
  EXPECT_GT(failures, 10);
  EXPECT_GT(age, 1);
}

// The other process replaces the file, as a save does, or writes into it. What it has written is kept.
TEST_F(SaveTest, ChangedByAnotherProcess) {
  const std::filesystem::path file = path(), theirs = m_folder.path() / "theirs";
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  // The copy holds {1, 1} and plays the file that the other process puts in place of ours, both
  // times.
  std::filesystem::copy_file(file, theirs);
  for (const int age : {2, 3}) {
    setAge(document, 0, age);
    ASSERT_TRUE(save(document));
    // With the removal the copy becomes a new file under the old name, as after another program's
    // save. Without it, at age 3, the bytes are written into the file that is already there.
    if (age == 2) std::filesystem::remove(file);
    std::filesystem::copy_file(theirs, file, std::filesystem::copy_options::overwrite_existing);
    setAge(document, 0, age + 10);
    Status status;
    // Keeping the other file doesn't make the save fail. The status carries a message that names
    // the kept version, though: number 1 for age 2 and number 2 for age 3.
    EXPECT_TRUE(document->save(status, nullptr));
    const std::string other = "a (other version " + std::to_string(age - 1) + ").design";
    EXPECT_NE(ToHString(status.toString()).find(other), std::string::npos) << ToHString(status.toString());
    EXPECT_EQ(stored(), (std::vector{age + 10, 1}));
    EXPECT_EQ(stored(path(other)), (std::vector{1, 1}));
  }
  // These are a.design, theirs and the two other versions.
  EXPECT_EQ(m_folder.files(), 4);
}

// This document has been written when the next one of the same save fails.
TEST_F(SaveTest, ChangedByAnotherProcessBeforeAFailure) {
  const std::filesystem::path theirs = m_folder.path() / "theirs";
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  std::filesystem::copy_file(path(), theirs);
  setAge(document, 0, 2);
  ASSERT_TRUE(save(document));
  std::filesystem::rename(theirs, path());
  setAge(document, 0, 3);
  Document* const next = createPeople();
  next->path(path("b.design"));
  // A folder holds the name that the second document needs, so no file can be put there and its
  // part of the save fails.
  std::filesystem::create_directory(path("b.design"));

  // Without threads the documents are written in the order of the list, so the first one is on the
  // disk before the second one fails.
  MultiThreadOptionGroup::multiThread(false);
  Alerts alerts;
  Status status;
  DocumentMgr::get()->save({document, next}, status);
  MultiThreadOptionGroup::multiThread(true);
  EXPECT_TRUE(status.isError());
  // The new contents are in the file, yet the document stays dirty, because the save as a whole
  // has failed. The version of the other process must be kept and named all the same.
  EXPECT_TRUE(document->isDirty(false));
  EXPECT_EQ(stored(), (std::vector{3, 1}));
  const std::string other = "a (other version 1).design";
  EXPECT_NE(ToHString(status.toString()).find(other), std::string::npos) << ToHString(status.toString());
  EXPECT_EQ(stored(path(other)), (std::vector{1, 1}));
}

// Several programs keep other versions at the same time.
TEST_F(SaveTest, OtherVersionsThatAreKeptAtOnceGetNamesOfTheirOwn) {
  std::set<std::wstring> kept[4];
  std::vector<std::thread> threads;
  for (std::set<std::wstring>& names : kept)
    threads.emplace_back([&] {
      // Each thread keeps a file of its own, named 0 to 3 after its place in the array, but all of
      // them ask for names derived from the same path. That makes them compete for the numbers.
      const std::wstring file = path(std::to_string(&names - kept));
      std::ofstream(ToHString(file)) << "version";
      for (int i = 0; i < 50; ++i) names.insert(DocumentSaveContext::keepAsOtherVersion(file, path()));
    });
  for (std::thread& thread : threads) thread.join();
  // Four threads with 50 names each make 200. A name that was given out twice is in the merged set
  // only once, and the size falls short.
  for (std::set<std::wstring>& names : kept) kept[0].merge(names);
  EXPECT_EQ(kept[0].size(), 200u);
}

TEST_F(SaveTest, BackupsAndOtherVersionsOfFilesWithLongNames) {
  // The character takes three bytes in UTF-8, so the loop ends with 82 of them, at 246 bytes. With
  // ".design" that makes 253, just below the usual limit of 255 bytes for a file name. The
  // addition " (other version 1)" has 18 more, so the name has to be shortened to make room for
  // it.
  std::wstring name;
  while (ToHString(name).size() < 245) name += L'\x6F22';
  const std::wstring file = path("") + name + L".design";
  Document* const document = createPeople();
  document->path(file);
  ASSERT_TRUE(save(document));
  // Takes the plain backup name, so that a save which wants a backup has to get along with a
  // foreign file there. The count of 2 below shows that the drawing is still there and nothing
  // else was left.
  std::ofstream(ToHString(path("") + name + L".bak")) << "a drawing";
  setAge(document, 0, 2);
  EXPECT_TRUE(save(document));
  EXPECT_EQ(m_folder.files(), 2);
  const std::wstring other = DocumentSaveContext::keepAsOtherVersion(file, file);
  // The name was cut between two characters and not within the bytes of one, and it keeps its
  // extension.
  EXPECT_TRUE(other.ends_with(L"\x6F22 (other version 1).design")) << ToHString(other);
  // Both names lead to the same file, so the version is kept without a copy of its bytes.
  EXPECT_TRUE(std::filesystem::equivalent(ToHString(file), ToHString(other)));
}

TEST_F(SaveTest, LockedOrMovedByAnotherProcess) {
  const std::filesystem::path file = path();
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  setAge(document, 0, 2);
  // flock() locks are advisory: they stop only programs that ask for the lock themselves. The save
  // goes ahead in spite of this one.
  const int theirs = ::open(file.c_str(), O_RDWR);
  ::flock(theirs, LOCK_EX);
  EXPECT_TRUE(save(document));
  ::close(theirs);

  setAge(document, 0, 3);
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  Status status;
  // The refusal comes as a warning and not as an error, so the save() of the fixture, which
  // expects an error with each false, can't be used here.
  EXPECT_FALSE(document->save(status, nullptr));
  EXPECT_EQ(ToHString(status.toString()), "Document save was canceled. File was not writable.");
  EXPECT_TRUE(status.matchingWarning("docSaveCanceledFileReadOnly").first);
  EXPECT_EQ(stored(), (std::vector{2, 1}));
  std::filesystem::permissions(file, std::filesystem::perms::owner_all);
  EXPECT_TRUE(save(document));

  setAge(document, 0, 4);
  // A file that has gone isn't an obstacle. The save makes it again under the same name.
  std::filesystem::remove(file);
  EXPECT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{4, 1}));
}

// Receivers that cancel or throw.
TEST_F(SaveTest, StoppedByReceivers) {
  // The stage picks who objects, and how: 0 and 1 cancel or throw before the save, 2 and 3 do so
  // when the links have been presaved, 4 does nothing, and 5 throws after the document was saved.
  // The text in told records the order in which the outcome is announced.
  class Receiver : public DocumentEventSite {
  public:
    Receiver() { DocumentEventSource::get()->subscribe(this); }
    ~Receiver() override { DocumentEventSource::get()->unsubscribe(this); }
    int stage = 0;
    std::string told;

  protected:
    void documentPreSave(DocumentEvent* event) override {
      if (stage == 0) event->cancelSave(L"not now");
      if (stage == 1) throw std::runtime_error("not now");
    }
    void documentLinksPresaved(DocumentEvent* event) override {
      if (stage == 2) event->cancelSave(L"not now");
      if (stage == 3) throw std::runtime_error("not now");
    }
    void documentSaveCanceled(DocumentEvent*) override { told += "cancelled "; }
    void documentSaveFailed(DocumentEvent* event) override {
      told += "failed: " + ToHString(event->status().toString());
    }
    void documentSaved(DocumentEvent*) override {
      told += "saved";
      if (stage == 5) throw std::runtime_error("too late");
    }
  } receiver;

  Document* const document = createPeople();
  // The first pass begins without a file and the second one with the file that the first has
  // written. A stopped save must leave the folder as it was in both cases.
  for (const bool isOnDisk : {false, true}) {
    for (receiver.stage = 0; receiver.stage < 4; ++receiver.stage) {
      SCOPED_TRACE(receiver.stage);
      receiver.told.clear();
      setAge(document, 0, 2);
      EXPECT_FALSE(save(document));
      // A cancelling and a throwing receiver look the same from outside: both events come, in this
      // order and with the receiver's own text.
      EXPECT_EQ(receiver.told, "cancelled failed: not now");
      EXPECT_TRUE(document->isDirty(false));
      EXPECT_FALSE(document->documentSaving());
      EXPECT_EQ(m_folder.files(), isOnDisk ? 1 : 0);
    }
    // The loop has left the stage at 4, at which no handler objects, so the save goes through.
    receiver.told.clear();
    EXPECT_TRUE(save(document));
    EXPECT_EQ(receiver.told, "saved");
  }
  EXPECT_EQ(stored(), (std::vector{2, 1}));

  receiver.stage = 5;
  document->path(path("b.design"));
  Status status;
  // The file is complete when documentSaved is fired. An exception from there only adds its text
  // to the status; the save still counts, and the path of the last save moves on to b.design.
  EXPECT_TRUE(document->save(status, nullptr));
  EXPECT_EQ(ToHString(status.toString()), "too late");
  EXPECT_EQ(document->previousSavePath(), document->path());
}

// The code that fires an event uses the document afterwards, so receivers must not close it.
TEST_F(SaveTest, ReceiversCannotCloseTheDocument) {
  struct Closer : DocumentEventSite, EntityEventSite {
    Closer() { DocumentEventSource::get()->subscribe(this); }
    ~Closer() override { DocumentEventSource::get()->unsubscribe(this); }
    void close() {
      Document* const document = DocumentMgr::get()->document(0u);
      // Some events come while the manager has no document yet, as during an opening. Those aren't
      // counted as tries.
      if (!document) return;
      ++tries;
      EXPECT_FALSE(document->close());
    }
    int tries = 0;
#define QV_CLOSE(handler, E, ...) \
  void handler(E*) override { close(); }
    QV_DOCUMENT_EVENTS(QV_CLOSE, QV_CLOSE)
#undef QV_CLOSE
    void postChange(EntityChangeEvent*) override { close(); }
  };
  Document* document = createPeople();
  {
    const Alerts alerts;
    Closer closer;
    EntityEventSource* const entities = document->activeAsset()->segment(SegmentType::eDesign)->entityEventSource();
    // Entity events have a source per segment, so the constructor can't subscribe to them as it
    // does for documents. The closer has to leave this source again before it ends.
    entities->subscribe(&closer);
    setAge(document, 0, 2);
    entities->unsubscribe(&closer);
    // Setting the ages changes each of the 20 people, so at least that many attempts must have
    // been refused. The exchange sets the counter to zero for the save that follows.
    EXPECT_GE(std::exchange(closer.tries, 0), people);
    EXPECT_TRUE(save(document));
    EXPECT_GE(std::exchange(closer.tries, 0), 3);
  }
  EXPECT_TRUE(document->close());
  const Alerts alerts;
  Closer closer;
  Status status;
  document = DocumentMgr::get()->open(path(), status, nullptr);
  EXPECT_EQ(ages(document), (std::vector{2, 1}));
  EXPECT_GE(closer.tries, 1);
}

// The file holds changes that an abort or undo then takes back.
TEST_F(SaveTest, SavedInsideATransaction) {
  for (const bool isCommitted : {false, true}) {
    Document* const document = createPeople();
    EXPECT_TRUE(save(document));
    {
      TransactionUtil::Transactor transaction(document->asset(0u), "");
      // setAge() commits a transaction of its own within the outer one. The outer one still
      // decides: if it ends without commit(), the ages go back to 1.
      setAge(document, 0, 2);
      EXPECT_TRUE(save(document));
      EXPECT_EQ(stored(), (std::vector{2, 1}));
      if (isCommitted) transaction.commit();
    }
    if (isCommitted) document->transactionMgr()->undo();
    EXPECT_EQ(ages(document), (std::vector{1, 1}));
    // The file says 2 and the memory says 1 again. If the document passed as clean now, the next
    // save could leave the wrong age on the disk.
    EXPECT_TRUE(document->isDirty(false));
    EXPECT_TRUE(save(document));
    EXPECT_EQ(stored(), (std::vector{1, 1}));
    EXPECT_TRUE(document->close());
  }
}

// The assets were changed before their data was loaded, or when only some of it was.
TEST_F(SaveTest, HalfOpenAssetsStayWhole) {
  Document* document = createPeople();
  Segment* const zor = document->asset(0u)->segment(SegmentType::eZOR);
  zor->addRoot(SimplePerson::make(zor, L"Zoë", "3", true, 30), "Zoë");
  ASSERT_TRUE(save(document));
  document->close();

  document = open(path());
  Status status;
  Asset* const asset = document->asset(0u);
  // Loads only the segment with the people. The eZOR segment of this asset stays unread, and the
  // second asset isn't loaded at all, so the save has to take their data over from the old
  // package.
  AssetDataLoader({{asset, {asset->segment(SegmentType::eDesign)->segmentType()}}}).load(status);
  setAge(document, 0, 2);
  EXPECT_TRUE(document->asset(1u)->rename(status, L"C"));
  document->asset(1u)->markDirty(/*newRevision*/ true);
  document->clearChange(/*newVersion*/ false);  // an asset that is declared clean is written all the same
  setAge(document, 0, 3);
  EXPECT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{3, 1}));
  document->close();

  document = open(path());
  EXPECT_EQ(document->asset(1u)->name(), L"C");
  document->asset(0u)->fullyInitializeIfNeeded(status);
  // Zoë was never in memory between the two openings. She is found only if the save has kept a
  // segment that nobody had read.
  EXPECT_TRUE(document->asset(0u)->segment(SegmentType::eZOR)->rootEntity("Zoë"));
}

// The files differ only in their extensions, and one of them is a file that is no document.
TEST_F(SaveTest, SavedTogetherOrNotAtAll) {
  const std::vector<std::string> names{"a.design", "a.other", "a.bak"};
  std::vector<Document*> documents;
  for (const std::string& name : names) {
    documents.push_back(createPeople());
    documents.back()->path(path(name));
  }
  // The documents are written side by side in the first pass and one after the other in the
  // second. The rules are the same: either all are written and clean, or the save fails and all of
  // them stay dirty.
  for (const bool isParallel : {true, false}) {
    MultiThreadOptionGroup::multiThread(isParallel);
    for (int age = 2; age < 4; ++age) {
      for (Document* const document : documents) setAge(document, 0, age);
      Status status;
      DocumentMgr::get()->save(documents, status);
      EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
      for (const std::string& name : names) EXPECT_EQ(stored(path(name)), (std::vector{age, 1}));
    }
    for (Document* const document : documents) setAge(document, 0, 4);
    Alerts alerts;
    // Only the first file call fails and could spoil one document alone. The other two have to
    // stay dirty as well.
    const FailingCall call(1);
    Status status;
    DocumentMgr::get()->save(documents, status);
    EXPECT_TRUE(status.isError());
    for (Document* const document : documents) EXPECT_TRUE(document->isDirty(false));
  }
  MultiThreadOptionGroup::multiThread(true);
  EXPECT_EQ(m_folder.files(), 3);
}

TEST_F(SaveTest, BackupsOfOtherProgramsStay) {
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  std::filesystem::copy_file(path(), path("a.design.bak"));
  // Foreign files now hold several names that look like backups of a.design: a copy of the
  // document, a text file and, below, a package that is no document. With a.design itself these
  // make the four files counted after the save.
  std::ofstream(m_folder.path() / "a.design.2.bak") << "a drawing";
  Status status;
  const auto package = ZipPackage::create(path("a.bak"), status);
  package->getRoot()->createPart(L"note.txt", 0, 0)->write(7);
  ASSERT_TRUE(package->save(status));
  setAge(document, 0, 2);
  ASSERT_TRUE(save(document));
  EXPECT_EQ(stored(path("a.design.bak")), (std::vector{1, 1}));
  EXPECT_EQ(m_folder.files(), 4);

  for (const bool isLink : {false, true}) {
    std::filesystem::remove(path("a.bak"));
    {  // this save makes a backup, too
      // The failing is set up only when the links have been presaved, so the count starts in the
      // middle of the save and the very next file call fails. Both objects end with this block,
      // before the test itself touches files again.
      std::optional<FailingCall> fullDisk;
      const Receiver receiver("documentLinksPresaved", [&] { fullDisk.emplace(1); });
      Alerts alerts;
      setAge(document, 0, 3);
      EXPECT_FALSE(document->save(status, nullptr));
    }
    // As a hard link, a.bak is the same file as the document under a second name. Writing into
    // that file would change both, so the save has to put a new file in place.
    isLink ? std::filesystem::create_hard_link(path(), path("a.bak")) : std::filesystem::copy(path(), path("a.bak"));
    const std::vector<int> before = stored(path("a.bak"));
    for (const int age : {3, 4}) {
      // Without the link the ages are 3 and 4, with it 5 and 6, so each save brings an age that
      // the file didn't hold.
      setAge(document, 0, age + 2 * isLink);
      ASSERT_TRUE(save(document));
      EXPECT_EQ(stored(path("a.bak")), before);
    }
  }
}

// The user's link gives the file a second name, as the save's own backup does.
TEST_F(SaveTest, ABackupThatTheUserLinksDuringTheSaveStays) {
  const std::filesystem::path backup = path("a.bak");
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  bool isDuring = true;
  // The user's link comes at the first file call of a save, then at the second and so on, until a
  // save is over before its turn comes.
  for (int call = 1; isDuring; ++call) {
    SCOPED_TRACE(call);
    setAge(document, 0, call + 1);
    // Starts as an error, so that a link which was never attempted counts as not made.
    // create_hard_link() clears it on success. If the save's own backup held the name at that
    // moment, the link fails, and after the save the name must be free again.
    std::error_code failure = std::make_error_code(std::errc::interrupted);
    const CallOfOthers user(call, [&] { std::filesystem::create_hard_link(path(), backup, failure); });
    ASSERT_TRUE(save(document));
    isDuring = user.hasCome();
    EXPECT_EQ(std::filesystem::remove(backup), !failure);
    EXPECT_EQ(m_folder.files(), 1);
  }
}

TEST_F(SaveTest, ChangedByAnotherProcessDuringTheWrite) {
  Document* const document = createPeople();
  {
    // Another program takes the name between the start of the save and its end. Its text has to
    // turn up as other version 1.
    const Receiver other("documentLinksPresaved", [&] { std::ofstream(std::filesystem::path(path())) << "theirs"; });
    EXPECT_TRUE(save(document));  // the name was free when the save began
  }
  EXPECT_EQ(stored(), (std::vector{1, 1}));
  // Checks that the version was kept and also frees the number 1 for the second half of the test.
  EXPECT_TRUE(std::filesystem::remove(path("a (other version 1).design")));
  setAge(document, 0, 2);
  // The edit changes nothing, but opening and saving the package rewrites the file. The version
  // that is kept therefore still holds {1, 1}.
  const Receiver other("documentLinksPresaved", [&] { editFile([](ZipFolder*) {}); });
  EXPECT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{2, 1}));
  EXPECT_EQ(stored(path("a (other version 1).design")), (std::vector{1, 1}));
}

TEST_F(SaveTest, ChangesDuringTheWriteWaitForTheNextSave) {
  Document* const document = createPeople();
  {
    // The change comes too late to be sure of a place in this file. The save must not mark the
    // document clean as if it had written it, and the second save must bring it to the disk.
    const Receiver late("documentLinksPresaved", [&] { setAge(document, 1, 5); });
    ASSERT_TRUE(save(document));
  }
  EXPECT_TRUE(document->isDirty(false));
  ASSERT_TRUE(save(document));
  EXPECT_FALSE(document->isDirty(false));
  EXPECT_EQ(stored(), (std::vector{1, 5}));
}

TEST_F(SaveTest, NamesFoldersAndManifestsAgree) {
  Document* document = createPeople();
  createAsset(document, L"Closed");
  ASSERT_TRUE(save(document));
  document->close();
  document = open(path());
  Status status;
  Asset* const closed = document->asset(L"Closed");
  {
    // While the asset closes, its name can no longer be changed.
    const Receiver receiver("assetClosing", [&] { EXPECT_FALSE(closed->rename(status, L"Late")); });
    // Closing gives up the name that was never saved. After the next opening the asset is called
    // Closed again, not Renamed.
    EXPECT_TRUE(closed->rename(status, L"Renamed") && closed->close());
  }
  EXPECT_FALSE(document->asset(L"B")->rename(status, L"Closed"));  // the closed asset keeps the folder of this name
  EXPECT_TRUE(document->asset(L"B")->rename(status, L"C"));        // this asset is half open and clean
  document->markDirty(/*newVersion*/ true);
  ASSERT_TRUE(save(document));
  document->close();
  ASSERT_TRUE(document = open(path()));
  EXPECT_TRUE(document->asset(L"C") && document->asset(L"Closed"));

  // Renames the folder in the package behind the asset's back, so the names no longer agree. The
  // save must refuse this, and the file from the save before must still open.
  document->asset(L"C")->impl()->packageAssetFolder()->setName(L"Elsewhere");
  document->markDirty(/*newVersion*/ true);
  EXPECT_FALSE(save(document));
  document->close();
  EXPECT_TRUE(open(path()));
}

TEST_F(SaveTest, AClosedAssetKeepsThePackageInItsForm) {
  for (const bool isBinary : {true, false}) {
    PersistenceOptionGroup::binaryPersistence(isBinary);
    Document* const document = createPeople();
    ASSERT_TRUE(save(document));
    // From here on the option asks for the other form, while the package is still in the first
    // one.
    PersistenceOptionGroup::binaryPersistence(!isBinary);
    document->clearPath();  // a new document has no path either, and takes its form from the option
    document->path(path("b.design"));
    Status status;
    // Once closed, B has nothing in memory that could be written in the other form. Its bytes are
    // copied as they are, so the rest of b.design must be written in their form, too.
    EXPECT_TRUE(document->asset(L"B")->rename(status, L"C") && document->asset(L"C")->close());
    EXPECT_TRUE(save(document) && document->close());
    EXPECT_EQ(stored(path("b.design")), (std::vector{1, 1}));
  }
  // The option is global, so it is set back for the tests that come after.
  PersistenceOptionGroup::binaryPersistence(true);
}

TEST_F(SaveTest, WhatCannotBeReadIsKept) {
  ASSERT_TRUE(save(createPeople()));
  DocumentMgr::get()->document(path())->close();
  const auto manifestOfB = [](ZipFolder* root) {
    return root->getFolder(L"B" + Asset::folderExtension())->getPart(L"Manifest.dat");
  };
  AssetManifest manifest;
  editFile([&](ZipFolder* root) {
    // The five bytes end within a string, so the part is cut-off JSON.
    root->createPart(L"ComponentReferenceData.json", 0, 0)->write("{\"cut", 5);
    manifest.read(manifestOfB(root));
    // Names a type that this program doesn't know, as a file of a later program might.
    manifest.segments.back().typeId = "FutureSegmentType";
    // Reading has moved the position in the part, and the new manifest has to start where the old
    // one did.
    manifestOfB(root)->seek(0);
    manifest.write(manifestOfB(root));
  });
  const Alerts alerts;
  // The text starts with a length, \13 in octal or 11, in four bytes, followed by the 11
  // characters of JSON. With 15 bytes it is complete, but 1e400 is beyond the range of a double.
  // With 9 bytes only 5 of the 11 characters are there.
  for (const unsigned size : {15u, 9u}) {  // no JSON, and fewer bytes than the part announces
    SCOPED_TRACE(size);
    editFile(
        [size](ZipFolder* root) { root->createPart(L"Properties.dat", 0, 0)->write("\13\0\0\0{\"e\":1e400}", size); });
    std::wstring log;
    AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) { log += entry.text; });
    Document* const document = open(path());
    // The log receiver is global and writes into a local string, so it is taken away as soon as
    // the document is open.
    AppLogMgr::receiver({});
    ASSERT_TRUE(document);
    EXPECT_NE(log.find(L"Initializing document reference urns stream failed!"), std::wstring::npos);
    // Has the asset with the unknown segment written again. Its new manifest must keep the entry,
    // and the two unreadable parts must keep their sizes.
    document->asset(L"B")->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(save(document));
    document->close();
    editFile([&](ZipFolder* root) {
      EXPECT_EQ(root->getPart(L"Properties.dat")->size(), size);
      EXPECT_EQ(root->getPart(L"ComponentReferenceData.json")->size(), 5u);
      AssetManifest written;
      written.read(manifestOfB(root));
      EXPECT_EQ(written.segments.at(manifest.segments.size() - 1).typeId, "FutureSegmentType");
    });
  }
}

TEST_F(SaveTest, ChangesOfAnAssetWithoutItsAddInAreReported) {
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  // The save works, but it can't write what this asset has changed. It has to say so in the status
  // and leave the document dirty, so that the change isn't taken for saved.
  document->asset(1u)->impl()->isAddInMissing(true);
  setAge(document, 1, 2);
  Status status;
  EXPECT_TRUE(document->save(status, nullptr));
  EXPECT_NE(status.toString().find(L"The changes of asset B were not saved"), std::wstring::npos);
  EXPECT_TRUE(document->isDirty(false));
}

TEST_F(SaveTest, RelativePathsDontFollowTheWorkingFolder) {
  const std::filesystem::path before = std::filesystem::current_path();
  for (const char* const folder : {"x", "y"}) {
    std::filesystem::create_directory(m_folder.path() / folder);
    std::filesystem::current_path(m_folder.path() / folder);
    Document* const document = createPeople();
    // The relative path is bound to the folder that is current at this moment: x for the first
    // document and y for the second.
    document->path(L"a.design");
    EXPECT_TRUE(save(document));
  }
  // The current folder is y now, so the same relative name finds the second document, while saving
  // the first one still writes to x.
  EXPECT_EQ(open(L"a.design"), DocumentMgr::get()->document(1u));
  setAge(DocumentMgr::get()->document(0u), 0, 2);
  EXPECT_TRUE(save(DocumentMgr::get()->document(0u)));
  // Goes back before the end of the test, so that the process doesn't stay in a temporary folder
  // that is about to be removed.
  std::filesystem::current_path(before);
  EXPECT_EQ(stored(path("x/a.design")), (std::vector{2, 1}));
  EXPECT_EQ(stored(path("y/a.design")), (std::vector{1, 1}));
}

TEST_F(SaveTest, NothingGoesInsideItsOwnEvents) {
  Document* document = createPeople();
  Status status;
  // Each operation fires the event beside it, and within that event the document must refuse to
  // close. The order counts: the second case deletes the asset that the first has made, and the
  // last one saves to the path set by the third.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"assetCreated", [&] { createAsset(document, L"New"); }},
      {"assetDeleting", [&] { document->asset(L"New")->markForDelete(status); }},
      {"documentRenamed", [&] { document->path(path("b.design")); }},
      {"assetSaving", [&] { save(document); }},
  };
  for (const auto& [event, operation] : cases) {
    Alerts alerts;
    const Receiver closer(event, [&] { EXPECT_FALSE(document->close()); });
    operation();
    EXPECT_FALSE(alerts.take().empty()) << event;
  }
  {
    // Erasing an asset is refused while the document is being saved. The save itself goes on and
    // succeeds.
    const Receiver eraser("assetSaving", [&] { document->asset(L"B")->erase(status); });
    setAge(document, 0, 2);
    EXPECT_TRUE(save(document));
    EXPECT_TRUE(status.isError());
  }
  document->addLock(L"view");
  // Gives up the lock from within an event of the save. The document may go, but only after the
  // event: the tasks run by executeAll() below have to be done before the manager is expected to
  // be empty. The receiver that throws on closing mustn't stop this.
  const Receiver releaser("documentSaved", [&] { document->releaseLock(L"view"); });
  const Receiver thrower("documentClosed", [] { throw std::runtime_error("no"); });
  setAge(document, 0, 3);
  EXPECT_TRUE(save(document));
  const Alerts alerts;
  Application::get()->tasks().executeAll();
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
}

TEST_F(SaveTest, ReceiversMayEraseWhatIsStillToBeMarked) {
  const std::pair<const char*, std::function<void(Document*, Status&)>> cases[] = {
      {"path", [&](Document* document, Status&) { document->path(path("b.design")); }},
      {"saveAs", [&](Document* document, Status& status) { document->saveAs(path("c.design"), status); }},
      {"erase", [&](Document* document, Status& status) { document->asset(L"B")->erase(status); }},
  };
  for (const auto& [name, operation] : cases) {
    SCOPED_TRACE(name);
    Document* const document = createPeople();
    // With these four the document has six assets. They are hidden ones under B.
    for (const wchar_t* const hidden : {L"E", L"F", L"G", L"H"})
      Asset::createHidden(document, document->asset(L"B"), hidden, assetType(), nullptr);
    ASSERT_TRUE(save(document));
    const Alerts alerts;
    int events = 0;
    const Receiver eraser("documentDirtyFlagChanging", [&] {
      // Acts in the second event only. By then the operation has begun to mark the assets, and G
      // and H vanish while it is still on its way through them.
      if (++events != 2) return;
      Status erasing;
      for (const wchar_t* const doomed : {L"G", L"H"}) document->bestAsset(doomed)->erase(erasing);
      EXPECT_TRUE(erasing.isOk()) << ToHString(erasing.toString());
    });
    Status status;
    operation(document, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    // Of the six assets G and H are gone, which leaves four. The operation "erase" takes B as
    // well, which leaves three.
    EXPECT_EQ(document->allAssets(), name == std::string("erase") ? 3u : 4u);
    EXPECT_TRUE(document->close());
  }
}

TEST_F(SaveTest, AnAssetCanBeMadeInItsEventsButNoneUndone) {
  Document* document = createPeople();
  {
    // The asset is made in a committed transaction, so the undo attempted during the save has
    // something to take back.
    TransactionUtil::Transactor transaction(document->asset(0u), "");
    createAsset(document, L"Kept");
    transaction.commit();
  }
  {
    Alerts alerts;
    // Making an asset can bring the event again, so the receiver acts only the first time.
    const Receiver once("assetSaving", [&, isCalled = false]() mutable {
      if (std::exchange(isCalled, true)) return;
      document->transactionMgr()->undo(nullptr);
      createAsset(document, L"Made");
    });
    EXPECT_TRUE(save(document));
    // The one alert comes from the refused undo; making the asset raises none. Both Made and Kept
    // must then be in the file, beside the two assets from the start.
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  document->close();
  ASSERT_TRUE(document = open(path()));
  EXPECT_EQ(document->assets(), 4u);
  EXPECT_TRUE(document->asset(L"Made") && document->asset(L"Kept"));
}

TEST_F(SaveTest, AHistoryOutlivesItsOwnEvents) {
  const Document* const document = createPeople();
  const Alerts alerts;
  // Closing B trims the undo history. If the document stopped transacting within that event, the
  // history would go while its own code still runs, so the request is refused and the history
  // stays.
  const Receiver stopper("preDocumentUndoTrimmed",
                         [&] { EXPECT_FALSE(DocumentMgr::get()->document(0u)->stopTransacting()); });
  EXPECT_TRUE(document->asset(L"B")->close());
  EXPECT_TRUE(document->isTransacting());
}

// At some point of a document's life the receiver of an event closes the document, erases an asset, saves or throws.
// Each event has its turn.
TEST_F(SaveTest, EveryReceiverAndHookMayThrowCloseEraseOrSave) {
// Builds the list of names from the same macros that Receiver uses for its handlers, so an event
// added there is tried here as well. The hooks below have no such list and must be spelt as the
// add-in hook reports them.
#define X(handler, ...) #handler,
  std::vector<const char*> events { QV_DOCUMENT_EVENTS(X, X) QV_ASSET_EVENTS(X, X) };
#undef X
  events.insert(events.end(), {"postCreateAsset", "postLoadAsset", "postFullyInitializeAsset",
                               "onCreateSpecialSerializers", "onReleaseSpecialSerializers", "onPostStartTransacting",
                               "onPreDelete", "onPostAssetSave", "onCanDirtyAsset", "onMarkChange", "onSavePreview"});
  const Alerts alerts;
  DocumentMgr* const mgr = DocumentMgr::get();
  // Looks the document up each time. An action may have closed it, so a pointer that is kept from
  // one step to the next could dangle.
  const auto document = [&] { return mgr->document(0u); };
  const auto withAsset = [&](const wchar_t* name, const std::function<void(Asset*)>& action) {
    if (Asset* const asset = document()->asset(name)) action(asset);
  };
  Status status;
  // The steps build on each other: Renamed exists only if New was made and got its new name. When
  // an action has spoiled an earlier step, withAsset() finds no such asset and skips the later
  // one.
  const std::function<void()> steps[] = {
      [&] { withAsset(L"B", [&](Asset* asset) { asset->fullyInitializeIfNeeded(status); }); },
      [&] { withAsset(L"Design", [&](Asset* asset) { asset->fullyInitializeIfNeeded(status); }); },
      [&] { withAsset(L"B", [&](Asset* asset) { asset->markDirty(/*newRevision*/ true); }); },
      [&] {
        // setAge() needs the people in memory, and the receiver may have kept the asset from being
        // loaded.
        if (document()->asset(0u)->fullyInitialized()) setAge(document(), 0, 2);
      },
      [&] { document()->transactionMgr()->undo(nullptr); },
      [&] { document()->transactionMgr()->redo(nullptr); },
      [&] { createAsset(document(), L"New"); },
      [&] { withAsset(L"New", [&](Asset* asset) { asset->rename(status, L"Renamed"); }); },
      [&] { withAsset(L"Renamed", [&](Asset* asset) { document()->activeAsset(asset); }); },
      [&] { document()->save(status, nullptr); },
      [&] { withAsset(L"Renamed", [&](Asset* asset) { asset->markForDelete(status); }); },
      [&] { withAsset(L"B", [&](Asset* asset) { asset->close(); }); },
      [&] { document()->path(path("b.design")); },
      [&] { document()->markDirty(/*newVersion*/ true); },
      [&] { document()->save(status, nullptr); },
      [&] { document()->saveAs(path("c.design"), status); },
      [&] { document()->saveCopyAs(path("d.design"), status, false, false); },
      [&] { document()->close(); },
  };
  const std::map<std::string, std::function<void()>> actions = {
      {"throws", [] { throw std::runtime_error("no"); }},
      {"closes", [&] { document()->close(); }},
      {"erases",
       [&] {
         Status refused;
         for (const wchar_t* const name : {L"B", L"New", L"Renamed", L"Hidden"})
           if (Asset* const asset = document()->bestAsset(name)) asset->erase(refused);
       }},
      {"saves", [&] {
         Status refused;
         document()->save(refused, nullptr);
       }}};
  for (const char* const event : events)
    for (const auto& [what, action] : actions) {
      SCOPED_TRACE(std::string(event) + " " + what);
      createPeople();
      Asset::createHidden(document(), document()->asset(1u), L"Hidden", assetType(), nullptr);
      // Each pair of event and action starts from a whole file, written before the receiver
      // exists.
      ASSERT_TRUE(save(document()) && document()->close());
      {
        bool isActing = false;
        const Receiver receiver(event, [&, &action = action, &what = what] {
          if (what == "throws") action();
          // The actions fire events themselves, perhaps this very one. The flag keeps the receiver
          // from calling itself without end. It isn't set while there is no document, so the
          // receiver can still act later. Throwing needs neither check and happens each time.
          if (mgr->documents() == 0 || std::exchange(isActing, true)) return;
          action();
          isActing = false;
        });
        const auto attempt = [](const std::function<void()>& step) {
          try {
            step();
          } catch (const std::runtime_error&) {}  // some operations pass the receiver's exception on
        };
        Document* opened = nullptr;
        attempt([&] { opened = open(path()); });
        // An opening that fails, with an exception or without, must not leave a half-open document
        // with the manager.
        ASSERT_EQ(mgr->documents(), opened ? 1u : 0u);
        for (const auto& step : steps)
          if (mgr->documents() != 0) attempt(step);
      }
      // Closings that were put off to a task are done now. After that the document, if it is still
      // there, has to close normally, since the receiver is gone.
      Application::get()->tasks().executeAll();
      if (mgr->documents() != 0) document()->close();
      ASSERT_EQ(mgr->documents(), 0u);
      // Whatever happened, a.design must still open, and its first asset must be whole: the age is
      // above 0, where a broken asset would give -1.
      EXPECT_GT(stored().at(0), 0);
      for (const char* name : {"a.design", "b.design", "c.design", "d.design"}) std::filesystem::remove(path(name));
    }
}

// While a document is made or closes, the registry doesn't know it, but receivers can get at it through its assets.
TEST_F(SaveTest, ADocumentIsWholeWhileItIsMadeAndWhileItCloses) {
  const auto assets = [] {
    std::vector<Asset*> assets;
    DocumentMgr::get()->getAssetsInMemory(assets, /*onlyLive*/ true);
    return assets;
  };
  for (const char* const event : {"postCreateAsset", "onPostStartTransacting", "assetCreated", "documentCreated"}) {
    SCOPED_TRACE(event);
    const Alerts alerts;
    Status status;
    {
      // The document isn't registered yet, so the receiver reaches it through the list of assets
      // in memory.
      const Receiver saver(event, [&] { assets().at(0)->document()->saveAs(path("new.design"), status); });
      createDocument();
    }
    // A save this early may be refused with an error or may work. What must not happen is a status
    // without an error and no file. The document has to be usable afterwards in both cases.
    EXPECT_TRUE(status.isError() || std::filesystem::exists(path("new.design")));
    EXPECT_TRUE(save(DocumentMgr::get()->document(0u)) && DocumentMgr::get()->document(0u)->close());
  }
  for (const char* const event : {"documentClosed", "assetClosing", "onReleaseSpecialSerializers", "onPreDelete"}) {
    SCOPED_TRACE(event);
    Document* const document = createPeople();
    const Alerts alerts;
    const Receiver closer(event, [&, isCalled = false]() mutable {
      if (std::exchange(isCalled, true)) return;
      // The list was taken before the first asset closed, and closing one may take others along.
      // So each pointer is checked before it is used.
      for (Asset* const asset : assets())
        if (AssetUtil::isValidAsset(asset, /*inUseOnly*/ false)) asset->close();
    });
    EXPECT_TRUE(document->close());
  }
}

TEST_F(SaveTest, NothingSavesMovesOrUndoesADocumentInsideItsSave) {
  Document* const document = createPeople();
  Document* const other = createDocument();
  // One step over both documents. An undo in either of them would change the document that is
  // being saved.
  const StrongRef<GlobalTransaction> step = GlobalTransaction::make(L"", L"", Change::eIdentified);
  for (Document* const part : {document, other}) step->addDocument(part);
  step->start(L"", L"");
  for (const int asset : {0, 1}) setAge(document, asset, 2);
  step->commit(/*handOverChildren*/ false);
  const Receiver receiver("assetSaving", [&] {
    Status again, elsewhere;
    EXPECT_FALSE(document->save(again, nullptr));
    document->saveAs(path("b.design"), elsewhere);
    EXPECT_TRUE(again.isError() && elsewhere.isError());
    EXPECT_FALSE(document->path(path("b.design")));
    // Made after the first attempts, so that it collects only the refusals of the next three
    // calls: clearing the path and the two undos.
    Alerts alerts;
    document->clearPath();
    other->transactionMgr()->undo();  // this undo would take the step back in both documents
    step->undo();
    const std::vector<std::wstring> refusals = alerts.take();
    EXPECT_EQ(refusals.size(), 3u);
    for (const std::wstring& refusal : refusals) EXPECT_NE(refusal.find(L"is being saved"), std::wstring::npos);
  });
  EXPECT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{2, 2}));
}

// The documents of one save are written side by side, and receivers may use and change what these share.
TEST_F(SaveTest, ReceiversAreCalledBeforeAnyDocumentIsWritten) {
  Document* const shared = createPeople();
  ASSERT_TRUE(save(shared) && shared->close());
  std::vector<Document*> documents;
  // Leaves two open documents of which only the first asset is loaded and changed, with age 2 in
  // memory and 1 on the disk.
  for (const std::wstring& file : {path("b.design"), path("c.design")}) {
    Document* const document = createPeople();
    document->path(file);
    ASSERT_TRUE(save(document) && document->close());
    documents.push_back(open(file));
    Status status;
    documents.back()->asset(0u)->fullyInitializeIfNeeded(status);
    setAge(documents.back(), 0, 2);
  }
  const auto saveAll = [&](const std::function<void()>& receive) {
    const Receiver receiver("assetSaving", receive);
    Status status;
    DocumentMgr::get()->save(documents, status);
    return status.isOk();
  };
  Status status;
  int calls = 0;
  // Two assets are dirty at first, one in each document, which gives two calls. Renaming the
  // unloaded asset makes it dirty, too, and brings the third. The calls set the names B1, B2 and
  // B3 and the ages 3, 4 and 5, and the file must hold the last of each.
  EXPECT_TRUE(saveAll([&] {
    EXPECT_TRUE(OS::platformIsUIThread());
    EXPECT_TRUE(OperationContext::isOperationActive(OperationContext::eDocumentSaving));
    EXPECT_EQ(ages(open(path())), (std::vector{1, 1}));
    EXPECT_TRUE(documents[0]->asset(1u)->rename(status, L"B" + std::to_wstring(++calls)));
    setAge(documents[0], 0, 2 + calls);
  }));
  EXPECT_EQ(calls, 3);  // the third one for the renamed asset
  EXPECT_EQ(stored(path("b.design")), (std::vector{5, 1}));

  for (const int age : {6, 7}) {  // the second time it fails when the first document is half written
    for (Document* const document : documents) setAge(document, 0, age);
    {
      // Lets the save fail at a later point. At age 6 the assetSaving receiver has already thrown,
      // so no document is written at all; at age 7 only this one throws.
      const Receiver thrower("documentLinksPresaved", [] { throw std::runtime_error("no"); });
      EXPECT_FALSE(saveAll([&] {
        setAge(documents[0], 1, age);
        if (age == 6) throw std::runtime_error("no");
      }));
    }
    // The receiver has changed the second asset during the failed save. The change must still
    // count as unsaved, so that the next save writes it.
    EXPECT_TRUE(documents[0]->asset(1u)->isDirty(/*askAdapter*/ false));
    // Each failure leaves c.design as the last good save made it: 2 from the first save, and then
    // 6.
    EXPECT_EQ(stored(path("c.design")), (std::vector{age == 6 ? 2 : 6, 1}));
    EXPECT_TRUE(saveAll([] {}));
    EXPECT_EQ(stored(path("b.design")), (std::vector{age, age}));
  }
  documents[0]->close();
  EXPECT_EQ(open(path("b.design"))->asset(1u)->name(), L"B3");
}

TEST_F(SaveTest, ASaveAsLeavesThePathToADocumentThatGotItMeanwhile) {
  Document* const made = createPeople();
  ASSERT_TRUE(save(made));
  EXPECT_TRUE(made->close());
  Document* const document = open(path());
  Document* const other = createDocument();
  // The name is free when saveAs() begins. While it loads the assets, the receiver gives the name
  // to the other document. saveAs() has to notice this before it writes, report an error and go
  // back to the old path.
  const Receiver receiver("assetFullyInitialized", [&] { other->path(path("b.design")); });
  Status status;
  document->saveAs(path("b.design"), status);
  EXPECT_TRUE(status.isError());
  EXPECT_EQ(document->path(), path());
  EXPECT_EQ(DocumentMgr::get()->document(path("b.design")), other);
  EXPECT_FALSE(std::filesystem::exists(path("b.design")));
}

TEST_F(SaveTest, AChangeIsSavedThoughItsReceiversThrew) {
  for (const char* const event : {"onDocumentChange", "documentDirtyFlagChanging", "onMarkChange"}) {
    Document* const document = createPeople();
    ASSERT_TRUE(save(document));
    EXPECT_FALSE(document->isDirty(/*askAdapters*/ false));
    {
      const Alerts alerts;
      const Receiver receiver(event, [] { throw std::runtime_error("no"); });
      // The exceptions of these receivers don't reach the code that makes the change, so the
      // transaction is committed. The save must then find the change, even if the marking was
      // disturbed.
      EXPECT_NO_THROW(setAge(document, 0, 2)) << event;
    }
    EXPECT_TRUE(save(document) && document->close());
    EXPECT_EQ(stored(), (std::vector{2, 1})) << event;
  }
}

// The newest handler is asked first. Once a handler decides, no further one is asked.
TEST_F(SaveTest, HandlersDecide) {
  struct Handler : IDocMgmtHandler {
    explicit Handler(EDocMgmtOpCode answer) : answer(answer) {}
    EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return answer; }
    const EDocMgmtOpCode answer;
  };
  using enum IDocMgmtHandler::EDocMgmtOpCode;
  Document* const document = createPeople();
  // The last value says whether the file gets written. A cancelled save returns false without an
  // error, and one on which no handler decides returns false with an error. The pair that saves
  // comes last, because its file stays and would spoil the check on the file in a later round.
  for (const auto& [older, newer, isSaved] : {std::tuple(eProceed, eCancel, false),
                                              {eCancel, eNotHandled, false},
                                              {eNotHandled, eNotHandled, false},
                                              {eCancel, eProceed, true}}) {
    const Handler first(older), second(newer);
    // The question is put only for a migrated document, so the mark is set again before each save.
    document->asset(0u)->impl()->markMigrated();
    Status status;
    EXPECT_EQ(document->save(status, nullptr), isSaved);
    EXPECT_EQ(status.isError(), newer == eNotHandled && older == eNotHandled);
    EXPECT_EQ(std::filesystem::exists(path()), isSaved);
  }
}

TEST_F(SaveTest, WhatChangesWhileTheApplicationIsAskedIsSavedToo) {
  struct Handler : IDocMgmtHandler {
    EDocMgmtOpCode onSavingMigratedFiles(const Documents& documents) override {
      Asset* const unloaded = (*documents.begin())->asset(1u);
      Status status;
      // Changes an asset that wasn't loaded and wasn't dirty when the save began. The save has to
      // work out what to write after the handler has answered. Otherwise the file would keep the
      // name B.
      EXPECT_TRUE(unloaded->segmentsLoaded() || unloaded->rename(status, L"renamed"));
      unloaded->markDirty(/*newRevision*/ true);
      return eProceed;
    }
  } const handler;
  ASSERT_TRUE(save(createPeople()) && DocumentMgr::get()->document(path())->close());
  Document* const document = open(path());
  Status status;
  document->asset(0u)->fullyInitializeIfNeeded(status);
  setAge(document, 0, 2);
  document->asset(0u)->impl()->markMigrated();
  EXPECT_TRUE(save(document) && document->close());
  EXPECT_EQ(stored(), (std::vector{2, 1}));
  EXPECT_TRUE(open(path())->asset(L"renamed"));
}

TEST_F(SaveTest, PreviewGoesToTheOtherVersion) {
  Document* const document = createPeople();
  ASSERT_TRUE(save(document));
  std::filesystem::copy_file(path(), path("version"));
  ZipFolder* const own = document->activeAsset()->impl()->assetFolder(/*create*/ false);
  // Makes the preview only in the package in memory. It is found in the other file below only if
  // saveThumbnailToAutoVersionFile() has copied it there.
  own->createFolder(L"Previews")->createPart(L"small.png", 0, 0);
  EXPECT_TRUE(document->saveThumbnailToAutoVersionFile(path("version")));
  Status status;
  const auto package = ZipPackage::open(path("version"), status);
  EXPECT_TRUE(package->getRoot()->getFolder(own->getName())->getFolder(L"Previews")->getPart(L"small.png"));
  EXPECT_EQ(stored(path("version")), (std::vector{1, 1}));
  // The document's own file is no other version, so it is refused as a target.
  EXPECT_FALSE(document->saveThumbnailToAutoVersionFile(path()));
}

// Each allocation of a save fails in turn. The steps are larger than one, since each save allocates more than the last.
TEST_F(SaveTest, OneThatFindsNoMemoryLeavesTheDocumentFree) {
  Document* const document = createPeople();
  MultiThreadOptionGroup::multiThread(false);  // TBB would wait for ever for a task that it could not make
  // Lets allocation 1 fail, then 8, then 15, until a save gets by with fewer allocations than the
  // number.
  for (int number = 1, fails = true; fails; number += 7) {
    document->asset(0u)->markDirty(/*newRevision*/ true);
    {
      const Alerts alerts;
      const FailingAllocation failing(number);
      Status status;
      // A lack of memory may leave the save as an exception or be turned into a failed save. Both
      // will do here.
      try {
        document->save(status);
      } catch (const std::bad_alloc&) {}
      fails = failing.hasFailed();
    }
    // The mark of the running save must be gone after the exception as well, and the save that
    // follows at once shows that nothing else stands in the way.
    ASSERT_FALSE(OperationContext::isOperationActive(OperationContext::eDocumentSaving)) << number;
    ASSERT_TRUE(save(document)) << number;
  }
  MultiThreadOptionGroup::multiThread(true);
  EXPECT_EQ(stored(), (std::vector{1, 1}));
}

// The package in memory still holds what the failed save has put there.
TEST_F(SaveTest, UndoneAfterASave) {
  Document* const document = createPeople();
  for (const bool fails : {false, true}) {
    ASSERT_TRUE(save(document));
    setAge(document, 0, 2);
    {
      Alerts alerts;
      // The calls are counted from 1, so 0 lets none of them fail.
      const FailingCall call(fails ? 1 : 0);
      EXPECT_EQ(save(document), !fails);
    }
    // The first asset is back at age 1, while the package holds age 2 from the save. Only the
    // second asset is changed afterwards, yet the next save must write the first one, too, to
    // reach {1, 3}.
    document->transactionMgr()->undo(nullptr);
    setAge(document, 1, 3);
    ASSERT_TRUE(save(document));
    EXPECT_EQ(stored(), (std::vector{1, 3}));
  }
}

TEST_F(SaveTest, AnUndoBringsBackAssetsThatNobodyHasLoaded) {
  Document* document = createPeople();
  document->setPropertiesData(JSONNode("{\"p\":1}"));
  ASSERT_TRUE(save(document) && document->close());
  for (const bool aborts : {false, true}) {
    document = open(path());
    document->startTransacting();
    TransactionMgr* const mgr = document->transactionMgr();
    mgr->start(L"Tidy up");
    Status status;
    document->asset(L"B")->markForDelete(status);
    document->setPropertiesData(JSONNode("{\"p\":2}"));
    document->markDirty(/*newVersion*/ true);
    // Both ways have to bring back B and the old properties. No one has loaded B, so its people
    // can come only from the package, which must not lose them when the asset is marked for
    // deletion.
    aborts ? mgr->abort() : mgr->commit();
    if (!aborts) mgr->undo();
    EXPECT_TRUE(document->asset(L"B") && document->getPropertiesData() == JSONNode("{\"p\":1}")) << aborts;
    ASSERT_TRUE(save(document) && document->close());
    EXPECT_EQ(stored(), (std::vector{1, 1}));
  }
}

// An asset is deleted and another one with its name is made. Both want the same folder of the package.
TEST_F(SaveTest, AssetsOfOneNameTakeTurns) {
  Document* document = createPeople();
  ASSERT_TRUE(save(document));
  document->close();
  document = open(path());
  EXPECT_EQ(ages(document).size(), 2u);
  {
    // Deleting and making are one step, so a single undo or redo swaps the old B for the new one.
    TransactionUtil::Transactor transaction(document->asset(0u), "");
    Status status;
    document->asset(1u)->markForDelete(status);
    createAsset(document, L"B");
    transaction.commit();
  }
  document->markDirty(/*newVersion*/ true);
  ASSERT_TRUE(save(document));
  // The new B has no people, which ages() reports as -1. After the undo the folder must hold the
  // old B again with age 1, and after the redo the new one.
  EXPECT_EQ(stored(), (std::vector{1, -1}));
  document->transactionMgr()->undo(nullptr);
  ASSERT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{1, 1}));
  document->transactionMgr()->redo(nullptr);
  ASSERT_TRUE(save(document));
  EXPECT_EQ(stored(), (std::vector{1, -1}));
}

// Linked files are files that the application keeps outside the package.
TEST_F(SaveTest, LinkedFilesGoWithTheSaveThatMakesThemUseless) {
  const std::filesystem::path linked = m_folder.path() / "drawings/a", changed = m_folder.path() / "b";
  std::filesystem::create_directory(linked.parent_path());
  for (const std::filesystem::path& file : {linked, changed}) std::ofstream(file) << "a drawing";
  Document* document = createPeople();
  ASSERT_TRUE(save(document));
  EXPECT_TRUE(DocumentStreamer::addPendingFileDeletion(document, linked.wstring()));
  // The same file can be registered only once for a document, so the second attempt returns false.
  EXPECT_FALSE(DocumentStreamer::addPendingFileDeletion(document, linked.wstring()));
  document->close();
  // Another document may get this one's address.
  EXPECT_FALSE(DocumentStreamer::removePendingFileDeletion(document, linked.wstring()));

  document = open(path());
  const auto registerBoth = [&] {
    for (const std::filesystem::path& file : {linked, changed})
      EXPECT_TRUE(DocumentStreamer::addPendingFileDeletion(document, file.wstring()));
  };
  registerBoth();
  Status status;
  // The new file comes beside a.design, which may still name the linked files. They aren't
  // deleted, but their registrations are used up: the next call can register both again.
  document->saveAs(path("other.design"), status);
  registerBoth();  // the first document still needed the files
  // The file is no longer the one that was registered, so it must survive the saves below.
  std::ofstream(changed) << "another drawing";
  Document* const neighbour = createDocument();
  neighbour->path(path("neighbour.design"));
  {
    // Another spelling of the same path. It has to be recognized as the file that the first
    // document has registered.
    const std::wstring sameFile = path("drawings/../drawings/a");
    // Registered when the neighbour's file has already been written, so this save must not delete
    // the file. That is left to the neighbour's next one.
    const Receiver changer("documentSaved", [&] { DocumentStreamer::addPendingFileDeletion(neighbour, sameFile); });
    ASSERT_TRUE(save(neighbour));  // the file of this document still names the linked file
  }
  for (Document* const each : {document, neighbour}) each->markDirty(/*newVersion*/ true);
  ASSERT_TRUE(save(document));
  // The neighbour still has its registration, so the save of the first document alone isn't
  // enough. The neighbour's save is the last one and deletes the file, along with the folder that
  // it leaves empty.
  EXPECT_TRUE(std::filesystem::exists(linked));
  ASSERT_TRUE(save(neighbour));
  EXPECT_FALSE(std::filesystem::exists(linked.parent_path()));
  EXPECT_TRUE(std::filesystem::exists(changed));
}

// An application may have a static object that closes its documents.
TEST_F(SaveTest, ADocumentWithLinkedFilesClosesWhileTheProcessEnds) {
  struct Closing {
    Document* document = nullptr;
    // Ends the process with a code of its own while the static objects are being destroyed. The 2
    // given to std::exit() would show only if this destructor didn't run.
    ~Closing() { std::_Exit(document->close() ? 0 : 1); }
  };
  const std::filesystem::path linked = m_folder.path() / "a";
  std::ofstream(linked) << "a drawing";
  const auto end = [&] {
    // Static objects are destroyed in the reverse order of their making. Those that the next two
    // calls make are gone by the time this one closes its document, and the closing has to work
    // without them.
    static Closing closing;  // ends after all that is made now
    closing.document = createDocument();
    DocumentStreamer::addPendingFileDeletion(closing.document, linked.wstring());
    std::exit(2);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST_F(SaveTest, ReadOnlyFilesCanBeSavedElsewhere) {
  Document* document = createPeople();
  ASSERT_TRUE(save(document));
  document->close();
  std::filesystem::permissions(path(), std::filesystem::perms::owner_read);
  document = open(path());
  EXPECT_TRUE(document->isReadOnlyOnDisk());
  // The read-only state belongs to the file and not to the document. With a new path it is gone,
  // and the save goes through.
  document->path(path("b.design"));
  EXPECT_FALSE(document->isReadOnlyOnDisk());
  ASSERT_TRUE(save(document));
  EXPECT_EQ(stored(path("b.design")), (std::vector{1, 1}));
}
}
