// A small, complete application. It keeps an employee in a document, changes the salary, undoes that, saves the
// document and opens it again. At its start it recovers what a killed run has left.
//
//   staff [FILE]
#include <DataModel/Asset/Asset.h>
#include <DataModel/Asset/AssetType.h>
#include <DataModel/AutoSave/AutoSaveController.h>
#include <DataModel/Document/DocMgmtHandlers.h>
#include <DataModel/Document/Document.h>
#include <DataModel/Document/DocumentMgr.h>
#include <DataModel/Document/DocumentType.h>
#include <DataModel/MemberSet/MemberTypes.h>
#include <DataModel/Request/GenericRequest.h>
#include <DataModel/Request/TransactedRequestProcessor.h>
#include <DataModel/Segment/Segment.h>
#include <DataModel/Transactions/TransactionMgr.h>
#include <DataModel/entity/ConcreteEntityMetaType.h>
#include <DataModel/entity/EntityChange.h>
#include <Platform/Base/Application.h>
#include <Platform/Base/Text.h>
#include <Platform/Events/Event.h>
#include <Platform/Events/Tasks.h>
#include <Platform/Objects/AddIn.h>
#include <iostream>
#include <stdexcept>

class Employee : public Qv::Entity {
  QV_ENTITY_CLASS(Employee)

public:
  static Qv::StrongRefCreator<Employee> make(Qv::Segment* segment) { return Qv::created(new Employee(segment)); }
  int salary() const { return m_salary; }
  void salary(int salary) {
    const Qv::EntityChange change(this);  // records the old state, and tells the observers
    m_salary = salary;
  }

private:
  explicit Employee(Qv::Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Employee(Qv::Segment* segment, Qv::uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return L"Employee"; }

  int m_salary = 150000;
};

// The class, its base, its add-in, the identifier by which files know it, and its version.
QV_IMPLEMENT_ENTITY_CLASS(Employee, Qv::Entity, "Staff", "6F1D2C0A-53B7-4E0C-9A41-8C2E7D5B9F13", 0)
void Employee::initializeMemberSet(std::uint32_t, Qv::MemberSet* set) { set->addNewMember("salary", &m_salary); }

// An add-in completes the assets of its types, since a loaded asset lacks the segments that no file holds.
class StaffAddIn : public Qv::Object, public Qv::IAddInInitializeAsset {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  void postCreateAsset(Qv::Asset* asset, Qv::Status&) override { asset->initDefaultSegments(); }
  void postFullyInitializeAsset(Qv::Asset* asset, Qv::Status&) override { asset->initDefaultSegments(); }
};
QV_IMPLEMENT_INTERFACE(StaffAddIn, "StaffAddIn", Qv::Object, Qv::IAddInInitializeAsset)

// Once a class has a new version, a save converts older files for good. An application may ask its user here.
class StaffHandler : public Qv::IDocMgmtHandler {
  EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return eProceed; }
};

namespace {
// Types register themselves when they are made, and live as long as the documents that use them.
Qv::AssetType* registerTypes() {
  static StaffAddIn hooks;
  static Qv::AddIn addIn({.identifier = "Staff"}, [](Qv::Status&) -> Qv::Object* { return &hooks; });
  Qv::AddInMgr::get()->registerAddIn(&addIn);
  static Qv::DocumentType documentType("StaffDocument", L".staff", L"Staff", L"A list of employees", "Staff",
                                       "StaffAsset");
  static Qv::AssetType assetType(L"Staff", "StaffAsset", "", "Staff", "StaffDocument", {Qv::SegmentType::eDesign});
  static Qv::SegmentType segmentType(&assetType, Qv::SegmentType::eDesign, /*transacting*/ true);
  Employee::s_metaType();  // before any file with employees is opened
  static StaffHandler handler;
  return &assetType;
}

// A save that the application's own handler or receiver has cancelled fails without an error. One that succeeds warns
// of what it has left out.
void check(const Qv::Status& status, bool isDone = true) {
  if (status.isError() || !isDone) throw std::runtime_error("Failed: " + Qv::ToHString(status.toString()));
  if (status.isWarning()) std::cerr << "Warning: " << Qv::ToHString(status.toString()) << '\n';
}

// A request runs in a transaction of its own, and marks the asset for the next save.
void edit(Qv::Asset* asset, const std::string& name, const std::function<void()>& change) {
  const Qv::RequestPtr request = Qv::GenericRequest::make(asset, [&](Qv::Status&) { change(); });
  Qv::Status status;
  Qv::TransactedRequestProcessor(asset, name).execute(request.get(), status);
  check(status);
}

Qv::StrongRef<Employee> george(const Qv::Document* document) {
  return document->activeAsset()->segment(Qv::SegmentType::eDesign)->rootEntity("George");
}

void run(Qv::AssetType* staff, const std::wstring& path) {
  Qv::Status status;
  Qv::Document* document = Qv::DocumentMgr::get()->create(staff, status);
  check(status);
  Qv::Asset* const asset = document->activeAsset();
  Qv::Segment* const design = asset->segment(Qv::SegmentType::eDesign);

  edit(asset, "Hire", [&] { design->addRoot(Employee::make(design), "George"); });
  edit(asset, "Cut", [&] { george(document)->salary(135000); });
  std::cout << "After the cut: " << george(document)->salary() << '\n';
  document->transactionMgr()->undo();

  if (!document->path(path)) throw std::runtime_error("An open document has the path already");
  check(status, document->save(status));
  document->close();

  document = Qv::DocumentMgr::get()->open(path, status);
  check(status);
  document->activeAsset()->fullyInitializeIfNeeded(status);  // loads its entities
  check(status);
  std::cout << "Undone, saved and opened again: " << george(document)->salary() << '\n';
  document->close();
}

// An application calls this from its main loop whenever the user does nothing, many times a second.
void idle() {
  Qv::DelayedEventMgr::get()->fireEvents();  // the backup of a changed document begins here, and only here
  Qv::Application::get()->tasks().executeAll();
}

// What a killed run has left comes back unsaved, with the path that it had. An application lets the user choose.
void recover() {
  std::vector<Qv::AutoSavedFileInfo> records;
  Qv::AutoSaveController::get()->getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
  for (const Qv::AutoSavedFileInfo& record : records) {
    if (!Qv::DocumentMgr::get()->documentType(record.docIdentifier())) continue;  // of another application
    Qv::Status status;
    const bool isBack = Qv::AutoSaveController::get()->recover(record, status) != nullptr;
    std::cout << (isBack ? "Recovered: " : "Not recovered: ") << Qv::ToHString(record.fileName()) << '\n';
    // What has failed stays on offer. The status also tells of parts that have not come back with their assembly.
    if (!status.isOk()) std::cerr << Qv::ToHString(status.toString()) << '\n';
  }
}
}

int main(int argc, char** argv) {
  int code = 0;
  try {
    Qv::AssetType* const staff = registerTypes();
    recover();
    run(staff, Qv::ToIString(argc > 1 ? argv[1] : "example.staff"));
    idle();
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    code = 1;
  }
  Qv::AutoSaveController::get()->shutdown();  // ends the threads of auto-save
  return code;
}
