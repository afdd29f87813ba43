#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Samples/AssetTypeFinder.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"

namespace Qv {
TextCmdDocumentMgtClose::TextCmdDocumentMgtClose()
    : TextCommand(L"DocumentMgt", L"Close", L"[path] Closes a named document or the latest one", "", false, false,
                  MCPCmdType(0)) {}

TextCommandResult TextCmdDocumentMgtClose::onExecute(const TextCommandParameters& parameters) {
  const DocumentMgr* const mgr = DocumentMgr::get();
  if (mgr->documents() == 0) return {1, L"No document exists!"};
  Document* const document =
      parameters.parameters() > 0 ? mgr->document(parameters[0]) : mgr->document(mgr->documents() - 1);
  if (!document) return {1, L"No document matches that path"};
  document->close();
  return {0, L""};
}

TextCmdDocumentMgtCloseAll::TextCmdDocumentMgtCloseAll()
    : TextCommand(L"DocumentMgt", L"CloseAll", L"Close all documents", "", false, false, MCPCmdType(0)) {}

TextCommandResult TextCmdDocumentMgtCloseAll::onExecute(const TextCommandParameters&) {
  const DocumentMgr* const mgr = DocumentMgr::get();
  for (unsigned before = 0; mgr->documents() > 0 && mgr->documents() != before;) {
    before = mgr->documents();
    mgr->document(0u)->close();
  }
  return {0, L""};
}

TextCmdDocumentMgtCreate::TextCmdDocumentMgtCreate()
    : TextCommand(L"DocumentMgt", L"Create", L"[Type] Creates an empty document", "", false, false, MCPCmdType(0)) {}

TextCommandResult TextCmdDocumentMgtCreate::onExecute(const TextCommandParameters& parameters) {
  const AssetTypeFinder finder(parameters, 0);
  if (!finder.assetType()) return {1, L"No matching asset type found"};
  Status status;
  const Document* const document = DocumentMgr::get()->create(finder.assetType(), status, L"");
  if (!document) return {1, status.toString()};
  if (document->activeAsset()) document->activeAsset()->initDefaultSegments();
  return {0, L""};
}

TextCmdDocumentMgtOpen::TextCmdDocumentMgtOpen()
    : TextCommand(L"DocumentMgt", L"Open", L"<path> Opens a document from disk.", "", false, false, MCPCmdType(0)) {}

TextCommandResult TextCmdDocumentMgtOpen::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No path specified on command line"};
  const bool fullyLoad = parameters.hasFlag(L"fullyLoad");
  Document* document = DocumentMgr::get()->document(parameters[0]);
  if (document && !fullyLoad) return {0, L"Document is already open"};
  Status status;
  if (!document) document = DocumentMgr::get()->open(parameters[0], status, nullptr);
  if (!document || status.isError()) return {1, status.toString()};
  if (!fullyLoad) return {0, L"Document is now open"};
  document->loadAllPersistedSegments(status);
  return {status.exitCode(), status.toString()};
}
}
