#include "DataModel/Registration.h"

#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentDataRoot.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"
#include "DataModel/Document/TextCommands/TextCmdHealthCheck.h"
#include "DataModel/Document/TextCommands/TextCmdPDocument.h"
#include "DataModel/Document/UnitTests/DocTransactorEntityUnitTests.h"
#include "DataModel/Document/UnitTests/DocumentUnitTests.h"
#include "DataModel/Document/UnitTests/ExternalLinkedFileMgrUnitTests.h"
#include "Platform/Commands/Scripting.h"

namespace Qv {
namespace {
void registerPDocumentCommands() {
  static TextCommandSubjectAreaPDocument area;
  static TextCmdPDocumentSetCurrent setCurrent;
  bindServerFunction(setCurrent, {"set_current_document", "d", "i", "%d", nullptr, {"documentid"}});
  static TextCmdPDocumentGetCurrent getCurrent;
  bindServerFunction(getCurrent, {"get_current_document", "d"});
  static TextCmdPDocumentGetDocuments getDocuments;
  bindServerFunction(getDocuments, {"get_documents", "j"});
  static TextCmdPDocumentClearCurrent clearCurrent;
  bindServerFunction(clearCurrent, {"clear_current_document", "d"});
  static TextCmdPDocumentID id;
  bindServerFunction(id, {"get_document_id", "d", "s", "%s", nullptr, {"path"}});
  static TextCmdPDocumentClose close;
  bindServerFunction(close, {"close_document", "d", "|i", "", "%d", {"documentId"}});
  static TextCmdPDocumentSave save;
  bindServerFunction(save, {"save_document", "s", "|si", "", "%s%d", {"path", "documentId"}});
  static TextCmdPDocumentOpen open;
  bindServerFunction(open, {"open_document", "d", "s|O", "%s", nullptr, {"path", "flags"}, {"NoGraphics"}});
  static TextCommandSubjectAreaDocument applicationsArea;
  static TextCmdPDocumentCreate create;
  bindServerFunction(create, {"new_document", "d", "s", "%s", nullptr, {"type"}});
  static TextCmdPDocumentCloseAll closeAll;
  bindServerFunction(closeAll, {"close_all_documents", "s"});
  static TextCmdPDocumentGetProperties getProperties;
  bindServerFunction(getProperties,
                     {"get_document_properties",
                      "j",
                      "|iO",
                      "",
                      "%d",
                      {"sessionWideId", "properties"},
                      {"limited", "path", "displayName", "isDirty", "isSmudged", "isMigrated", "version", "type",
                       "sessionWideID", "assets", "openedWithNoUI", "openedWithNoGraphics", "isCloud", "cloudId"}});
  static TextCmdPDocumentSetProperties setProperties;
  bindServerFunction(setProperties,
                     {"set_document_properties", "d", "O|i", "%j", "%d", {"properties", "sessionWideId"}});
  static TextCmdPDocumentCopyPreviews copyPreviews;
  static TextCmdPDocumentCheckDocumentDirty checkDocumentDirty;
}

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
  static TextCmdDocumentMgtSaveAs saveAs;
  static TextCmdDocumentMgtSaveCopyAs saveCopyAs;
  static TextCmdDocumentMgtSoftwareVersion softwareVersion;
  static TextCmdDocumentMgtTraverseDocumentData traverseDocumentData;
  static TextCmdDocumentMgtValidateDocumentData validateDocumentData;
  static TextCmdDocumentMgtignoreXRefs ignoreXRefs;
}
}

void registerDocument() {
  static InterfaceRegister document("Qv::Document", &Document::queryInterfaceOrGetInterfaces);
  static InterfaceRegister event("Qv::DocumentEvent", &DocumentEvent::queryInterfaceOrGetInterfaces);
  static DocMgmtServerHandler handler;
  static InterfaceRegister dataRoot("DocumentDataRoot", &DocumentDataRoot::queryInterfaceOrGetInterfaces);
  DocTransactorEntity::s_metaType();
  DocumentDataRoot::s_metaType();
  registerPDocumentCommands();
  registerDocumentMgtCommands();
  static TextCommandSubjectAreaHealthCheck healthCheck;
  static TextCmdHealthCheckexportInfo exportInfo;
  static TextCmdHealthCheckvalidate validate;
  static TestAddToRefdRWDocChainUnitTest addToChain;
  static TestTestGetDocumentBySessionWideId bySessionWideId;
  static TestcopyAssetsToDocNonPersistedMembersInAssetUnitTests copyAssets;
  static TestdocumentEventTest events;
  static TestdocumentLoadEmptyBulkDataUnitTests loadEmptyBulkData;
  static TestexternalLinkedFileMgrUnitTests externalLinkedFiles;
}
}
