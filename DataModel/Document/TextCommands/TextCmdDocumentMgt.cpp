#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/TextCommands/DocumentCommands.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/PathInfo.h"

namespace Qv {
TextCommandSubjectAreaDocumentMgt::TextCommandSubjectAreaDocumentMgt()
    : TextCommandSubjectArea(L"DocumentMgt", L"Test commands for document management", true) {}

TextCmdDocumentMgtCreate::TextCmdDocumentMgtCreate()
    : TextCommand(L"DocumentMgt", L"Create", L"[Type] Creates an empty document") {}

TextCommandResult TextCmdDocumentMgtCreate::onExecute(const TextCommandParameters& parameters) {
  DocumentCommands::create(parameters);
  return {};
}

TextCmdDocumentMgtOpen::TextCmdDocumentMgtOpen()
    : TextCommand(L"DocumentMgt", L"Open", L"<path> Opens a document from disk.") {}

TextCommandResult TextCmdDocumentMgtOpen::onExecute(const TextCommandParameters& parameters) {
  if (parameters[0].empty()) return {1, L"No path specified on command line"};
  const bool fullyLoad = parameters.hasFlag(L"fullyLoad");
  Document* document = DocumentMgr::get()->document(parameters[0]);
  if (document && !fullyLoad) return {0, L"Document is already open"};
  Status status;
  if (!document) document = DocumentMgr::get()->open(parameters[0], status, nullptr);
  if (status.isError()) return Utility::resultOf(status);
  if (!fullyLoad) return {0, L"Document is now open" + (status.isWarning() ? L"\n" + status.toString() : L"")};
  document->loadAllPersistedSegments(status);
  return Utility::resultOf(status);
}

TextCmdDocumentMgtSave::TextCmdDocumentMgtSave()
    : TextCommand(L"DocumentMgt", L"Save",
                  L"[path] [/DirtyAssets] [/RunInBackground] Saves a named document or the latest one. Optionally, "
                  L"dirties all its assets before saving. Optionally, saves using a background thread") {}

TextCommandResult TextCmdDocumentMgtSave::onExecute(const TextCommandParameters& parameters) {
  Document* document = Utility::getLatestDocument();
  if (!document) return {1, L"You need to create a document by an open or create text command"};
  const std::wstring& path = parameters[0];
  if (!path.empty()) {
    if (Document* const named = DocumentMgr::get()->impl()->document(path, /*asSpelled*/ true)) document = named;
  } else if (!document->isOnDisk()) {
    if (document->path().empty()) document->path((PathInfo::userDataDirectory(true) / L"Default.zip").wstring());
    return {1, L"You need to specify a path to save the document to"};
  }
  return DocumentCommands::save(document, path, parameters);
}

TextCmdDocumentMgtClose::TextCmdDocumentMgtClose()
    : TextCommand(L"DocumentMgt", L"Close", L"[path] Closes a named document or the latest one") {}

TextCommandResult TextCmdDocumentMgtClose::onExecute(const TextCommandParameters& parameters) {
  if (DocumentMgr::get()->documents() == 0) return {1, L"No document exists!"};
  Document* const document =
      parameters.parameters() == 0 ? Utility::getLatestDocument() : DocumentMgr::get()->document(parameters[0]);
  if (!document) return {1, L"No document matches that path"};
  Utility::requireClosable(document);
  if (!document->close()) return {1, L"The document is still in use"};
  return {0, L""};
}

TextCmdDocumentMgtCloseAll::TextCmdDocumentMgtCloseAll()
    : TextCommand(L"DocumentMgt", L"CloseAll", L"Close all documents") {}

TextCommandResult TextCmdDocumentMgtCloseAll::onExecute(const TextCommandParameters&) {
  return DocumentCommands::closeAll();
}
}
