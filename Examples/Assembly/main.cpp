// A frame uses a bolt, which has a file of its own. The bolt gets longer, first in its file, then in the context of the
// frame. This file shows what is special about assemblies. The rest, in Parts.h, is as in any application. The two
// documents stay in the current folder.
#include "Component.h"
#include "Parts.h"

#include <DataModel/AutoSave/AutoSaveController.h>
#include <DataModel/Document/Document.h>
#include <DataModel/Document/DocumentMgr.h>
#include <DataModel/Transactions/TransactionMgr.h>
#include <DataModel/Utility/FileUtilities.h>
#include <iostream>
#include <stdexcept>

using Qv::Examples::Component;

namespace {
void saveAndClose(Qv::Document* document) {
  save(document);
  document->close();
}

void makeBolt(Qv::AssetType* type) {
  Qv::Document* const bolt = create(type, L"bolt.part");
  edit(bolt, "Make", [](Qv::Segment* design) { design->addRoot(Bolt::make(design), "Bolt"); });
  saveAndClose(bolt);
}

// The bolt must have its file by now. A copy of that opens, and closes with the frame.
void makeFrame(Qv::AssetType* type) {
  Qv::Document* const frame = create(type, L"frame.part");
  Qv::Status status;
  const Qv::Document* const bolt = Qv::DocumentMgr::get()->openForReference(L"bolt.part", status, nullptr);
  check(status);
  edit(frame, "Insert", [&](Qv::Segment* design) {
    const Qv::StrongRef<Component> component = Component::make(design, designOf(bolt)->rootEntity("Bolt"));
    if (!component->reference()) throw std::runtime_error("The bolt can't be used in the frame");
    design->addRoot(component, "Left");
  });
  saveAndClose(frame);
}

Qv::StrongRef<Bolt> boltIn(const Qv::Document* frame) {
  return Qv::StrongRef<Component>(designOf(frame)->rootEntity("Left"))->part();
}

void tell(const std::string& when) {
  Qv::Document* const frame = open(L"frame.part");
  std::cout << when << ": " << boltIn(frame)->length() << '\n';
  frame->close();
}

// The next open of the frame has the change.
void lengthen() {
  Qv::Document* const bolt = open(L"bolt.part");
  edit(bolt, "Lengthen", [](Qv::Segment* design) { Qv::StrongRef<Bolt>(design->rootEntity("Bolt"))->length(200); });
  bolt->transactionMgr()->undo();  // that was too long
  edit(bolt, "Lengthen", [](Qv::Segment* design) { Qv::StrongRef<Bolt>(design->rootEntity("Bolt"))->length(20); });
  saveAndClose(bolt);
}

// The frame shows the change at once. It is made in a private copy, which the application then puts over the bolt.
void lengthenInContext() {
  Qv::Document* const frame = open(L"frame.part");
  Qv::Status status;
  Qv::Document* const bolt = Qv::DocumentMgr::get()->openForReferenceXA(L"bolt.part", frame, status, nullptr);
  check(status);
  edit(bolt, "Lengthen", [](Qv::Segment* design) { Qv::StrongRef<Bolt>(design->rootEntity("Bolt"))->length(30); });
  save(bolt);
  // Asked once more, it warns if somebody has saved the bolt meanwhile. The copy would undo that.
  Qv::DocumentMgr::get()->openForReferenceXA(bolt->path(), frame, status, nullptr);
  check(status);
  if (!Qv::Utility::copyFile(bolt->path(), bolt->originalPath(), /*overwrite*/ true))
    throw std::runtime_error("The bolt can't be written");
  frame->close();
}

void run(Qv::AssetType* type) {
  makeBolt(type);
  makeFrame(type);
  tell("Inserted");
  lengthen();
  tell("After a change of the bolt");
  lengthenInContext();
  tell("After a change in the context of the frame");
}
}

int main() {
  int code = 0;
  try {
    run(registerTypes());
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    code = 1;
  }
  Qv::AutoSaveController::get()->shutdown();
  return code;
}
