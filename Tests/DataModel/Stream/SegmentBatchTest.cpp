// What has to wait until all segments of an asset are read: references between them, and the hooks of values.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Date.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

namespace Qv::BatchTests {
// Its first field has its address, and wants the hook as well.
struct Span {
  Date from;
  int loads = 0;
  static ConcreteValueMetaType<Span>* s_metaType() {
    static ConcreteValueMetaType<Span> type("SegmentBatchTest.Span", 0, "Span");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    set->addNewMember("from", &from);
    static struct Counter : DataModelCallback {
      void onPostSegmentLoad(void* span, Segment*) override { ++static_cast<Span*>(span)->loads; }
    } counter;
    counter.performPostSegmentLoad();
    s_metaType()->dataModelCallback(&counter);
  }
};

class Calendar : public Entity {
  QV_ENTITY_CLASS(Calendar)
public:
  explicit Calendar(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Calendar(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  Span plain;
  std::vector<Span> row{1};
  std::pair<Span, std::map<int, Span>> mixed{{}, {{1, {}}}};
};
QV_IMPLEMENT_ENTITY_CLASS(Calendar, Entity, "", "7D0B6C52-5D0F-4B67-9C0E-3A1F1B9E4C11", 0)
void Calendar::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("plain", &plain);
  set->addNewMember("row", &row);
  set->addNewMember("mixed", &mixed);
}

class SegmentBatchTest : public DocumentsTest {
protected:
  ~SegmentBatchTest() override { MultiThreadOptionGroup::multiThreadLoad(true); }
  Segment* segment(SegmentType::EVelkornType type) const { return m_document->activeAsset()->segment(type); }
  StrongRef<Manager> makeRoot(SegmentType::EVelkornType type, const char* name) const {
    const StrongRef<Manager> manager = Manager::make(segment(type), L"M", "1", true, 50, Date(), 1, L"D", nullptr);
    segment(type)->addRoot(manager, name);
    return manager;
  }
  void reopen() {
    const std::wstring path = (m_folder.path() / "a.design").wstring();
    Status status;
    m_document->path(path);
    m_document->activeAsset()->markDirty(/*newRevision*/ true);
    EXPECT_TRUE(m_document->save(status, nullptr) && m_document->close());
    m_document = DocumentMgr::get()->open(path, status, nullptr);
    m_document->activeAsset()->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk());
  }

private:
  const TemporaryFolder m_folder;
  Document* m_document = createDocument();
};

TEST_F(SegmentBatchTest, ReferencesAreSettledWhicheverSegmentComesFirst) {
  MultiThreadOptionGroup::multiThreadLoad(false);
  for (const auto& [from, to] :
       {std::pair(SegmentType::eDesign, SegmentType::eZOR), {SegmentType::eZOR, SegmentType::eDesign}}) {
    makeRoot(from, "owner")->addGroups(makeRoot(to, "owned"));
    segment(to)->addRoot(SimplePerson::make(segment(to), L"S", "2", true, 20), "simple");
    makeRoot(from, "misled")->managedBy({segment(to), segment(to)->rootEntity("simple")->id()});
    Alerts alerts;
    reopen();
    EXPECT_EQ(alerts.take().size(), 1u);
    EXPECT_FALSE(StrongRef<Manager>(segment(from)->rootEntity("misled"))->managedBy());
    segment(to)->removeRoot("owned");
    EXPECT_TRUE(StrongRef<Manager>(segment(from)->rootEntity("owner"))->groups().front());
    reopen();
    const std::vector<std::wstring> texts = alerts.take();
    ASSERT_EQ(texts.size(), 1u);
    EXPECT_NE(texts[0].find(L"\"groups\""), std::wstring::npos);
  }
}

TEST_F(SegmentBatchTest, EachValueGetsItsHookOnce) {
  segment(SegmentType::eDesign)->addRoot(created(new Calendar(segment(SegmentType::eDesign))), "calendar");
  reopen();
  const StrongRef<Calendar> calendar = segment(SegmentType::eDesign)->rootEntity("calendar");
  for (const Span& span : {calendar->plain, calendar->row.at(0), calendar->mixed.first, calendar->mixed.second.at(1)})
    EXPECT_EQ(std::pair(span.loads, span.from.postAssetLoadCount()), std::pair(1, 1));
}
}
