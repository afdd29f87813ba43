#include "DataModel/Registration.h"

#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Events/DocumentEvent.h"

namespace Qv {
void registerDocument() {
  static InterfaceRegister document("Qv::Document", &Document::queryInterfaceOrGetInterfaces);
  static InterfaceRegister event("Qv::DocumentEvent", &DocumentEvent::queryInterfaceOrGetInterfaces);
  static DocMgmtServerHandler handler;
  DocTransactorEntity::staticMetaType();
}
}
