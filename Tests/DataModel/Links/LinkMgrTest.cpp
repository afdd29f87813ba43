// Making, finding and resolving links, and what links hear of their targets.
#include "DataModel/Links/Impl/VersionAnswers.h"
#include "DataModel/Links/LinkInfoExtensionData.h"
#include "DataModel/Links/LinkMgrEventSource.h"
#include "DataModel/Links/LinkResolverBase.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Graph/DataReadyEvent.h"
#include "Platform/Graph/GraphServices.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include <thread>

namespace Qv {
namespace {
// Without an object of this kind, no link counts as out of date.
class OnlineForLinks : public IOfflineFileStatus {
public:
  ~OnlineForLinks() override = default;
  EOfflineStatus offlineStatus() const override { return eOnline; }
};

// Gives each test two files to link to, one beside top and one in a subfolder, and an open
// document top with its link manager. A test that closes top must not use links afterwards and has
// to ask for the manager of the reopened document.
class LinkMgrTest : public LinkedDocumentsTest {
protected:
  LinkMgrTest() {
    make("bolt");
    make("parts/nut");
    top = create("top");
    links = LinkMgr::get(top);
  }
  // Both addUse and the path type matter only to some tests, so the defaults ask for a relative
  // link and count no further use when the name already exists.
  std::shared_ptr<LinkInfo> link(const std::wstring& name, const std::string& part, bool addUse = false,
                                 EPathType type = EPathType::eRelative) const {
    return links->createLink(name, path(part), ELinkType::eAssociative, type, addUse, /*persistent*/ true);
  }

  // As a member it exists before the constructor body makes the files, and it lasts until the test
  // is over.
  const OnlineForLinks online;
  Document* top;
  LinkMgr* links;
};

// The first call creates the link with one use. Asking again through the copy in _XRef_ returns
// the same link without a new use, and the third call adds one through addUse. So two removals
// succeed, the link is still there between them, and the third removal finds nothing.
TEST_F(LinkMgrTest, ANameBelongsToOneFileUntilItsLastUseGoes) {
  const auto bolt = link(L"part", "bolt");
  EXPECT_EQ(link(L"part", "_XRef_/bolt"), bolt);
  EXPECT_EQ(link(L"part", "parts/../bolt", /*addUse*/ true, EPathType::eAbsolute), bolt);
  // The name is taken by bolt, so a link to another file is refused, and so is one to a file that
  // does not exist.
  EXPECT_EQ(link(L"part", "parts/nut"), nullptr);
  EXPECT_EQ(link(L"other", "missing"), nullptr);
  // The later request for an absolute path has not changed how the existing link stores its path.
  EXPECT_EQ(bolt->toPath(), L"bolt.design");
  EXPECT_TRUE(links->removeLink(L"part", /*removeAll*/ false));
  EXPECT_EQ(onlyLink(top), bolt);
  EXPECT_TRUE(links->removeLink(L"part", /*removeAll*/ false));
  EXPECT_FALSE(links->removeLink(L"part", /*removeAll*/ false));

  // Both links lead to bolt with one use each. Renaming the second to the name of the first merges
  // them, so one removal still leaves one use.
  const auto kept = link(L"kept", "bolt");
  links->updateLinkName(link(L"renamed", "bolt"), L"kept");
  EXPECT_TRUE(links->removeLink(L"kept", /*removeAll*/ false));
  EXPECT_NE(links->linkInfo(L"kept"), nullptr);  // the link has the uses of both
}

TEST_F(LinkMgrTest, AWayLeadsToTheOriginalAndNotToItsCopy) {
  std::wstring way;
  EPathType type = EPathType::eAbsolute;
  // Both files lie in one folder, so the way is the bare file name with no _XRef_ in it. The type
  // starts as absolute to show that this does not turn the answer into a full path.
  EXPECT_TRUE(LinkResolverMgr::get()->getRelativePath(path("top"), path("bolt"), way, type));
  EXPECT_EQ(way, L"bolt.design");
}

// The test holds the link by a shared pointer while the manager drops it and both documents close.
// Its pointers to the target and to the manager must then read as null instead of leading to
// closed documents.
TEST_F(LinkMgrTest, ALinkOutlivesItsTargetAndItsManager) {
  Document* const target = open("bolt");
  const auto bolt = links->createLink(L"part", target, ELinkType::eRequired, EPathType::eAbsolute, false, true);
  links->removeLink(L"part", /*removeAll*/ true);
  EXPECT_EQ(links->linkInfo(target), nullptr);
  target->close();
  top->close();
  EXPECT_EQ(bolt->toDocument(), nullptr);
  EXPECT_EQ(bolt->linkMgr(), nullptr);
}

TEST_F(LinkMgrTest, StoredPathsAreReadAsTheirTypeSays) {
  const ReferenceSpecificVersionSwitch inPlace(false);
  GeneralSearchPathOptionGroup::searchPaths({L"/no/such", (folder() / "parts").wstring()});
  // An absolute path has to be stored exactly, without an extra slash and not as a relative one. A
  // relative path may use backslashes but is not looked up in the search paths, so plain
  // nut.design fails there. With no path type only the file name counts, so the old folder of bolt
  // is ignored and nut is found through the search path.
  const struct {
    EPathType type;
    std::wstring stored, found;
  } cases[] = {{EPathType::eAbsolute, path("bolt"), path("bolt")},
               {EPathType::eAbsolute, L"/" + path("bolt"), L""},
               {EPathType::eAbsolute, std::filesystem::relative(file("bolt")).wstring(), L""},
               {EPathType::eRelative, L"parts\\nut.design", path("parts/nut")},
               {EPathType::eRelative, L"C:/bolt.design", L""},
               {EPathType::eRelative, L"nut.design", L""},
               {EPathType::eNoPath, L"C:\\old\\bolt.design", path("bolt")},
               {EPathType::eNoPath, L"nut.design", path("parts/nut")},
               {EPathType::eNoPath, L"", L""}};
  for (const auto& [type, stored, found] : cases)
    EXPECT_EQ(LinkInfo(path("top"), stored, L"", type, "").resolvedToPath_downloadIfNeeded(), found) << stored;
  // The search paths are a global option, so they are emptied again for the tests that follow.
  GeneralSearchPathOptionGroup::searchPaths({});
}

TEST_F(LinkMgrTest, ACloudLinkKeepsPathsOfItsOwnCache) {
  const auto cloud = links->createLink(L"part", L"urn:fs.file:vf.Bolt?version=5", L"", ELinkType::eAuxiliary,
                                       /*addUse*/ true, /*persistent*/ true);
  // A target in the cache folder of the linking document keeps its full path, and one in another
  // folder keeps only its file name. The last two rows start from documents below _XRef_, whose
  // targets must still count as being in the same cache.
  const struct {
    std::wstring from, to, kept;
  } cases[] = {{L"/cache/top.design", L"/cache/parts/bolt.design", L"/cache/parts/bolt.design"},
               {L"/cache/top.design", L"/other/bolt.design", L"bolt.design"},
               {path("_XRef_/Context/top"), path("bolt"), path("bolt")},
               {L"/cache/_XRef_/a/b/top.design", L"/cache/_XRef_/a/bolt.design", L"/cache/_XRef_/a/bolt.design"}};
  for (const auto& [from, to, kept] : cases) {
    Status status;
    // Both paths have to be set before resolveLinks, since toPath is read as that call has left
    // it.
    cloud->fromPath(from);
    cloud->designFilePath(to);
    links->resolveLinks(status);
    EXPECT_EQ(cloud->toPath(), kept) << from;
  }
}

TEST_F(LinkMgrTest, RepairModeFindsLinksByOtherNames) {
  // Joins the new names of all rename events, so the comparison at the end also shows that there
  // was just one event.
  struct Renames : LinkMgrEventSite {
    void linkNameChanged(LinkMgrEvent* event) override { names += event->newLinkName(); }
    std::wstring names;
  } renames;
  LinkMgrEventSource::get()->subscribe(&renames);
  const auto bolt = link(L"link_2", "bolt"), nut = link(L"nut", "parts/nut");
  nut->addAttribute("AlternateLinkName", L"former");
  // Outside repair mode a name has to match. In repair mode link_2 is found despite the other case
  // and the prefix Sub_, and it takes the requested name. The link nut is found by its
  // AlternateLinkName attribute and sends no rename event.
  EXPECT_EQ(links->linkInfo(L"Sub_Link_2"), nullptr);
  links->repairModeOn1(true);
  EXPECT_EQ(links->linkInfo(L"Sub_Link_2"), bolt);
  EXPECT_EQ(links->linkInfo(L"former"), nut);
  Alerts alerts;
  // The name nut belongs to a link to another file, so the update only raises an alert, and both
  // links stay as they were.
  links->updateLinkName(bolt, L"nut");
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(links->numLinks(), 2u);
  EXPECT_EQ(renames.names, L"Sub_Link_2");
  // The subscriber is a local object, so it has to leave the event source before the test returns.
  LinkMgrEventSource::get()->unsubscribe(&renames);
}

TEST_F(LinkMgrTest, ASaveOfTheOriginalPutsLinksToItsCopyOutOfDate) {
  make("sub", {"bolt"});
  use(top, "sub");
  // The first link leads from top to the open copy of sub, and this one from that copy to bolt.
  // Only the second becomes out of date when bolt is saved, which makes top out of date indirectly
  // while its own link to sub still counts as the latest.
  const auto toBolt = onlyLink(onlyLink(top)->toDocument());
  EXPECT_FALSE(LinkUtility::isSourceDocIndirectlyOOD(onlyLink(top), /*includeTransient*/ false));
  rename("bolt", L"screw");
  EXPECT_FALSE(toBolt->isLatestVersion());
  EXPECT_TRUE(onlyLink(top)->isLatestVersion());
  EXPECT_TRUE(LinkUtility::isSourceDocIndirectlyOOD(onlyLink(top), /*includeTransient*/ false));
  Document* const later = create("later");
  use(later, "bolt");
  EXPECT_FALSE(onlyLink(later)->isLatestVersion());  // this link shares the open copy
}

TEST_F(LinkMgrTest, TheTimeStampTellsOfChangesBetweenSessions) {
  const auto bolt = link(L"part", "bolt");
  EXPECT_FALSE(bolt->linkedFileModified());
  // Only the time moves, by one hour, and the content stays the same, so the difference can be
  // noticed by the time stamp alone.
  std::filesystem::last_write_time(file("bolt"),
                                   std::filesystem::last_write_time(file("bolt")) + std::chrono::hours(1));
  save(top);
  top->close();
  // The stamp that was stored with the link is older than the file. Saving top has not renewed it,
  // and only updateLinkToLatestVersion takes over the new time.
  const auto loaded = onlyLink(open("top"));
  EXPECT_FALSE(loaded->isLatestVersion());
  loaded->updateLinkToLatestVersion();
  EXPECT_FALSE(loaded->linkedFileModified());
}

TEST_F(LinkMgrTest, AQuestionWaitsForTheAnswerOfAnotherThread) {
  const auto bolt = link(L"part", "bolt");
  // This marks the answer as pending, so that the plain question below blocks until the other
  // thread supplies one. The pause makes it likely that the question is already waiting by then.
  bolt->isLatestVersionReady(false);
  const std::jthread answer([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    bolt->isLatestVersion(false);
  });
  EXPECT_FALSE(bolt->isLatestVersion());
}

TEST_F(LinkMgrTest, AQuestionIsWaitedForOnlyOnce) {
  VersionAnswers& answers = VersionAnswers::get();
  // No answer comes in this part, so each wait runs into the limit. One millisecond keeps the test
  // short.
  const auto longest = std::exchange(answers.longestWait, std::chrono::milliseconds(1));
  const std::vector both{link(L"bolt", "bolt"), link(L"nut", "parts/nut")};
  for (const auto& one : both) one->isLatestVersionReady(false);
  Alerts alerts;
  // A link whose answer stays out counts as up to date. Four questions to two links raise just two
  // alerts, because the second question to the same link no longer waits.
  for (const auto& one : both) EXPECT_TRUE(one->isLatestVersion() && one->isLatestVersion());
  EXPECT_EQ(alerts.take().size(), both.size());
  // The limit is shared by the whole process. It has to be long again before the next question
  // too, or the answering thread could come too late. Marking the answer as pending once more
  // allows a new wait.
  answers.longestWait = longest;
  both.front()->isLatestVersionReady(false);
  const std::jthread answer([&] { both.front()->isLatestVersion(false); });
  EXPECT_FALSE(both.front()->isLatestVersion());
}

TEST_F(LinkMgrTest, ALinkThatWaitsFindsItsTargetAmongMany) {
  make("pin");
  // The link pin first names the same file as nut. It is turned to the copy of pin only in the
  // last round, after the other documents have been opened and matched.
  const auto bolt = link(L"bolt", "bolt"), nut = link(L"nut", "parts/nut"), pin = link(L"pin", "parts/nut");
  Status status;
  for (const auto& [part, expected] : {std::pair("parts/nut", nut), {"bolt", bolt}, {"pin", pin}}) {
    // By now the link is not asked any more, since no document that was open before was its target.
    if (expected == pin) pin->resolvedToPath(LinkUtility::expectedFileForReference(path("pin")));
    // Opening the original must not match any link. Only the copy that openForReference opens is
    // the target, and it has to lead to the expected link.
    EXPECT_EQ(links->linkInfo(open(part)), nullptr);  // the links lead to the copies
    const Document* const copy = DocumentMgr::get()->openForReference(path(part), status, nullptr);
    EXPECT_EQ(links->linkInfo(copy), expected) << part;
  }
}

// Since the document was opened here, another program has saved it with a link of its own.
TEST_F(LinkMgrTest, TheLinksOfAnotherProgramAreNotOverwritten) {
  // The saved top has no links yet, so its copy can gain one and then stand for a file that was
  // changed elsewhere.
  save(top);
  std::filesystem::copy_file(file("top"), file("other"));
  Document* const other = open("other");
  use(other, "bolt");
  save(other);
  other->close();
  // The rename puts the changed file in the place of the one that is open here, while the manager
  // in memory still knows no links.
  std::filesystem::rename(file("other"), file("top"));
  // Writing the empty list would lose the foreign link. The update refuses, and the link is still
  // read from the disk.
  EXPECT_FALSE(links->updateLinksOnDisk(/*checkDocument*/ true));
  std::vector<std::shared_ptr<LinkInfo>> onDisk;
  EXPECT_TRUE(LinkMgr::readLinksFromDisk(path("top"), onDisk));
  EXPECT_EQ(onDisk.size(), 1u);
}

TEST_F(LinkMgrTest, CloudLinksAreResolvedByTheApplicationAndHearOfNewVersions) {
  // Constructing this resolver is all it takes to answer for cloud links. It gives the full path
  // both through the argument and to the link itself, and declines the other questions.
  struct Cloud : LinkResolverBase {
    explicit Cloud(const std::wstring& file) : LinkResolverBase(EPathType::eCloudFileItem), m_file(file) {}
    ~Cloud() override = default;
    bool onGetFullPath(LinkPtr link, std::wstring& path) override {
      link->resolvedToPath(path = m_file);
      return true;
    }
    bool onGetRelativePath(LinkPtr, std::wstring&) override { return false; }
    bool onLinkedFileModified(LinkPtr) override { return false; }
    void onUpdateLinkToLatestVersion(LinkPtr) override {}
    bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool) override { return false; }
    const std::wstring m_file;
  };
  // The service is replaced by a local object, so the destructor has to take it out again.
  struct Versions : VersionPluginsService {  // the built-in service remembers what an earlier run has told it
    Versions() { replace(this); }
    ~Versions() override { replace(nullptr); }
  };
  const Versions versions;
  links->createLink(L"part", L"urn:fs.file:vf.Bolt?version=5", L"", ELinkType::eRequired, false, true)
      ->lineageUrn(L"urn:dm.lineage:Bolt");
  save(top);
  top->close();
  // The resolver has to exist before top is opened again, because the stored link has only an
  // identifier and no path of its own.
  const Cloud cloud(path("bolt"));
  const auto bolt = onlyLink(open("top"));
  EXPECT_EQ(bolt->resolvedToPath(), path("bolt"));
  // The link is at version 5. A notice without a version or with an unreadable one puts it out of
  // date, 5 and 4 do not, and 7 does. The answers alternate, so no row can pass just because the
  // answer before it was left standing.
  const std::pair<std::string, bool> notices[] = {
      {"", false}, {"?version=5", true}, {"?version=x", false}, {"?version=4", true}, {"?version=7", false}};
  for (const auto& [version, isLatest] : notices) {
    DataReadyEvent event("urn:dm.lineage:Bolt", "urn:fs.file:vf.Bolt" + version, L"Bolt");
    DataReadyEventSource::get()->fireDataReady(&event);
    EXPECT_EQ(bolt->isLatestVersion(), isLatest) << version;
  }
  Document* const newer = open("parts/nut");
  // An open document now carries the lineage of the link. The link is up to date after the notice
  // for version 5, since it is set to 7 by then, and saving that document puts it out of date.
  newer->lineageUrl(L"urn:dm.lineage:Bolt");
  DataReadyEvent current("urn:dm.lineage:Bolt", "urn:fs.file:vf.Bolt?version=5", L"Bolt");
  bolt->cloudFileVersion(7);
  DataReadyEventSource::get()->fireDataReady(&current);
  EXPECT_TRUE(bolt->isLatestVersion());
  save(newer);
  EXPECT_FALSE(bolt->isLatestVersion());
  for (const std::wstring design : {L"Nut", L"Bolt"}) {
    // Each round starts from an up-to-date link, so the answer shows whether the finished save
    // concerned its lineage. Nut leaves it alone and Bolt does not.
    bolt->isLatestVersion(true);
    bolt->linkMgr()->document()->finaliseSave(L"urn:dm.lineage:" + design);
    EXPECT_EQ(bolt->isLatestVersion(), design == L"Nut");
  }

  // The manager is reached through the link, because the one from the fixture belonged to the
  // document that was closed. The version number is taken from the new identifier.
  EXPECT_TRUE(bolt->linkMgr()->updateLink(L"part", L"urn:fs.file:vf.Bolt?version=8", ELinkType::eRequired));
  EXPECT_EQ(bolt->cloudFileVersion(), 8);
}

TEST_F(LinkMgrTest, RedirectionsLeadLinksElsewhere) {
  use(top, "bolt", ELinkType::eRequired, EPathType::eAbsolute);
  links->updateLinkName(onlyLink(top), L"part");
  save(top);
  top->close();
  std::filesystem::rename(file("bolt"), file("parts/bolt"));
  // Writes the redirections into the saved package as a four-byte length followed by the text. The
  // length is passed separately so that it can contradict the text. The document has to be closed,
  // since the package is changed on the disk.
  const auto redirect = [&](const std::string& text, unsigned length) {
    Status status;
    const std::unique_ptr<ZipPackage> package = ZipPackage::open(path("top"), status);
    ZipPart* const part = package->getRoot()->createPart(L"RedirectionsStream.dat", 0, 0);
    part->write(length);
    part->write(text.data(), static_cast<unsigned>(text.size()));
    package->save(status);
  };
  // The length 2 fits the text, which then fails as an array where an object is expected. The
  // other length goes far beyond the two bytes that follow. Both must stop the opening.
  for (const unsigned length : {2u, 0xffffffffu}) {
    redirect("[]", length);
    Alerts alerts;
    EXPECT_ANY_THROW(open("top"));
  }
  // The design entry turns the document name into Top v4. Among the references, the number 7 is
  // passed over, the second entry is matched to the link by its role part, and the last one names
  // no role and has no effect.
  const std::string text = R"({"Designs": [{"file-version": 4, "targetFileName": "top.design", "displayName": "Top",
      "lineageUrn": "lineage", "versionUrn": "urn?version=4"}], "references": [7, {"from": "", "type": "XREF",
      "relativePath": "parts/bolt.design", "properties": [{"velkornRole": {"Value": "part"}}, {}]},
      {"from": "", "type": "XREF", "relativePath": "skipped"}]})";
  redirect(text, static_cast<unsigned>(text.size()));
  top = open("top");
  EXPECT_EQ(top->documentName(), L"Top v4");
  EXPECT_EQ(openFiles(), "parts/_XRef_/bolt top");

  // The new target has the same content as the part, so the reference still finds its entity
  // there. After this explicit update the old redirection must no longer win when top is opened.
  std::filesystem::copy_file(file("parts/bolt"), file("mine"));
  ASSERT_TRUE(LinkMgr::get(top)->updateLink(L"part", path("mine"), ELinkType::eRequired, EPathType::eAbsolute));
  save(top);
  top->close();
  top = open("top");
  EXPECT_EQ(openFiles(), "_XRef_/mine top");

  Document* const mine = open("mine");  // a new link of that name leads to the same document, too
  std::wstring name = L"part";
  // The instance is dropped first, so that nothing in top still needs the asset reference that is
  // removed and made again under the same name.
  root(top, "bolt")->child({});
  top->asset(0u)->removeAssetRef(name);
  EXPECT_TRUE(top->asset(0u)->addAssetRef(mine->asset(0u), name, ELinkType::eRequired, EPathType::eAbsolute));
  save(top);
  top->close();
  top = open("top");
  EXPECT_EQ(openFiles(), "_XRef_/mine top");
}

// A newer version has replaced the part. In that version, the id of the old root belongs to an entity of another class.
class LinkFormTest : public LinkMgrTest, public testing::WithParamInterface<bool> {};
// Runs the test with text and with binary persistence, as each form reports the missing target by
// its own message.
INSTANTIATE_TEST_SUITE_P(, LinkFormTest, testing::Bool());

TEST_P(LinkFormTest, AReferenceDoesNotTakeAnEntityOfAnotherClass) {
  const ReferenceSpecificVersionSwitch inPlace(false);
  const BinaryPersistenceSwitch binary(GetParam());
  // This copy has no second root yet. When it is put back later, the next entity made in bolt can
  // get the id that the Node had.
  std::filesystem::copy_file(file("bolt"), file("former"));
  Document* bolt = open("bolt");
  Segment* design = bolt->asset(0u)->segment(SegmentType::eDesign);
  design->addRoot(Node::make(design), "second");
  use(top, "bolt");
  root(top)->setValue("second", new PassiveRef<Entity>(root(bolt, "second").target()));
  save(bolt);
  save(top);
  top->close();
  std::filesystem::rename(file("former"), file("bolt"));
  bolt = open("bolt");
  design = bolt->asset(0u)->segment(SegmentType::eDesign);
  // The new root is not saved, so top can meet it only in the open document.
  design->addRoot(SimplePerson::make(design, L"Ann", "1", false, 30), "second");
  Alerts alerts;
  Status status;
  top = DocumentMgr::get()->open(path("top"), status, nullptr);
  // The document still opens, with a warning. The reference stays empty instead of pointing to a
  // SimplePerson through a type that does not fit.
  EXPECT_TRUE(status.isWarning());
  EXPECT_EQ(root(top)->getValue<PassiveRef<Entity>>("second")->getTarget(), nullptr);
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{GetParam() ? L"bTargetEntityNull" : L"isTargetEntityNull"});
}

TEST_F(LinkMgrTest, Commands) {
  use(top, "bolt");
  links->updateLinkName(onlyLink(top), L"bolt");
  save(top);
  top->close();
  top = open("top");
  const OptionSwitch<PersistenceOptionGroup::repairModeOn, PersistenceOptionGroup::repairModeOn> repair(true);
  const std::wstring nut = path("parts/nut");
  // The rows build on each other, so each starts with the links that the one before has stored. A
  // code of 1 does not always mean that nothing changed, since renaming bolt to used answers 1 and
  // is stored all the same.
  const struct {
    std::wstring line;
    int code;
    std::wstring answer;  // a part of the message
    std::wstring stored;  // the stored data after the next save
  } cases[] = {
      {L"Create nut", 1, L"Please specify a link name and path", L"bolt:bolt.design "},
      {L"Create nut " + path("none"), 1, L"The file does not exists!", L"bolt:bolt.design "},
      {L"Create bolt " + nut + L" /relative", 1, L"points to a different path", L"bolt:bolt.design "},
      {L"Create nut " + nut + L" /relative /associative", 0, L"linkType: 2 pathType: 2",
       L"bolt:bolt.design nut:parts/nut.design "},
      {L"List /r /v", 0, L"Document: bolt.design,\tPersistent Links: 0", L"bolt:bolt.design nut:parts/nut.design "},
      {L"List " + path("top"), 0, L"File Name: top, Persistent Links: 2", L"bolt:bolt.design nut:parts/nut.design "},
      {L"Update nut /Name /Path x", 1, L"one property at a time", L"bolt:bolt.design nut:parts/nut.design "},
      {L"Update nut /Path " + path("bolt"), 0, L"To path: bolt.design", L"bolt:bolt.design nut:bolt.design "},
      {L"Update bolt /Name used", 1, L"# Name: used", L"nut:bolt.design used:bolt.design "},
      {L"DumpLinkInfoMap", 0, L"Key: used , Value : used", L"nut:bolt.design used:bolt.design "},
      {L"Remove none", 1, L"The name provided does not exist!", L"nut:bolt.design used:bolt.design "},
      {L"Remove nut", 0, L"Couldn't find XAssetRef", L"used:bolt.design "},
      {L"Remove used", 0, L"Removed XAsset from design asset.\nRemoved Link", L""}};
  for (const auto& [line, code, answer, stored] : cases) {
    SCOPED_TRACE(ToHString(line));
    // The instance still uses the asset reference. Once it is dropped, the command can remove the
    // reference together with the link, as its answer says.
    if (line == L"Remove used") root(top, "bolt")->child({});
    const TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(L"LinkMgr." + line);
    EXPECT_EQ(result.code, code);
    EXPECT_NE(result.message.find(answer), std::wstring::npos) << result.message;
    Status status;
    // The save follows refused commands too, so the links read from the disk also show that a
    // refusal has changed nothing.
    EXPECT_TRUE(top->save(status, nullptr));
    std::vector<std::shared_ptr<LinkInfo>> onDisk;
    EXPECT_TRUE(LinkMgr::readLinksFromDisk(path("top"), onDisk));
    std::wstring text;
    for (const auto& one : onDisk) text += one->name() + L":" + one->toPath() + L" ";
    EXPECT_EQ(text, stored);
  }
  // The files that the commands have touched, and the copy of bolt, must not stay open after the
  // last link is gone.
  EXPECT_EQ(openFiles(), "top");
}

TEST_F(LinkMgrTest, RemovingAllLinksLeavesNoReferenceWithoutOne) {
  make("sub", {"bolt"});
  use(top, "sub");
  use(top, "parts/nut");
  // This reference reaches through sub to the root of bolt, which top does not use directly, and
  // so it adds the indirect third link.
  root(top)->setValue("bolt", new PassiveRef<Entity>(root(partOf(partOf(top))).target()));
  save(top);
  EXPECT_EQ(links->numLinks(), 3u);  // one of the links is indirect
  // Only the two instances are dropped. The passive reference to bolt stays, so RemoveAll also has
  // to deal with a link that something still names.
  for (const std::string part : {"sub", "parts/nut"}) root(top, part)->child({});
  EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(L"LinkMgr.RemoveAll").code, 0);
  EXPECT_EQ(top->asset(0u)->refdAssets(), 0u);
  Status status;
  EXPECT_TRUE(top->save(status)) << status.toString();
  top->close();
  EXPECT_EQ(open("top")->asset(0u)->refdAssets(), 0u);
}

TEST(LinkInfoExtensionData, TravelsAsText) {
  const LinkInfoExtensionData sent(7, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  // The id travels as a string and the two types as their numbers. A text without an id must throw
  // when it is read and not pass for some document.
  EXPECT_EQ(sent.stringify(), R"({"docId":"7","linkType":3,"pathType":1})");
  EXPECT_EQ(LinkInfoExtensionData(sent.stringify()).targetDocSessionId(), 7u);
  EXPECT_THROW(LinkInfoExtensionData("{}").targetDocSessionId(), std::invalid_argument);
}

// A save has left such a copy when it was killed before it wrote the assembly.
TEST_F(LinkMgrTest, ACopyThatWasSavedInAContextFindsItsPartsAlsoOnItsOwn) {
  make("bolt");
  make("sub", {"bolt"});
  std::filesystem::create_directories(folder() / "_XRef_/7");
  // Only sub is in the context folder, so its part has to be found in the folder of the original.
  std::filesystem::copy(file("sub"), file("_XRef_/7/sub"));
  EXPECT_EQ(tree(open("_XRef_/7/sub")), "sub(bolt)");
  // Now a copy of bolt lies right beside the copy of sub. The link read from the disk must still
  // name the original.
  std::filesystem::copy(file("bolt"), file("_XRef_/7/bolt"));
  std::vector<std::shared_ptr<LinkInfo>> onDisk;
  ASSERT_TRUE(LinkMgr::readLinksFromDisk(path("_XRef_/7/sub"), onDisk));
  EXPECT_EQ(onDisk.at(0)->fullToPath(), path("bolt"));
}
}
}
