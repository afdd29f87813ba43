#include "DataModel/Registration.h"

#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentDataRoot.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"

namespace Qv {
namespace {
void registerDocumentMgtCommands() {
  static TextCommandSubjectAreaDocumentMgt documentMgt;
  static TextCmdDocumentMgtCalculateSegmentChecksums calculateSegmentChecksums;
  static TextCmdDocumentMgtClose close;
  static TextCmdDocumentMgtCloseAll closeAll;
  static TextCmdDocumentMgtCreate create;
  static TextCmdDocumentMgtDumpDocHierarchy dumpDocHierarchy;
  static TextCmdDocumentMgtDumpDocTxnEntity dumpDocTxnEntity;
  static TextCmdDocumentMgtDumpSegmentMemory dumpSegmentMemory;
  static TextCmdDocumentMgtList list;
  static TextCmdDocumentMgtListLeakedDocs listLeakedDocs;
  static TextCmdDocumentMgtOpen open;
  static TextCmdDocumentMgtSave save;
  static TextCmdDocumentMgtSoftwareVersion softwareVersion;
  static TextCmdDocumentMgtTraverseDocumentData traverseDocumentData;
  static TextCmdDocumentMgtValidateDocumentData validateDocumentData;
}
}

void registerDocument() {
  static InterfaceRegister document("Qv::Document", &Document::queryInterfaceOrGetInterfaces);
  static InterfaceRegister event("Qv::DocumentEvent", &DocumentEvent::queryInterfaceOrGetInterfaces);
  static DocMgmtServerHandler handler;
  static InterfaceRegister dataRoot("DocumentDataRoot", &DocumentDataRoot::queryInterfaceOrGetInterfaces);
  DocTransactorEntity::staticMetaType();
  DocumentDataRoot::staticMetaType();
  registerDocumentMgtCommands();
}
}
