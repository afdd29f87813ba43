#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Samples/AssetTypeFinder.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MultiThread/DocumentSaver.h"
#include "Platform/Base/PathInfo.h"

namespace Qv {
namespace {
Document* latestDocument() {
  DocumentMgr* const mgr = DocumentMgr::get();
  return mgr->documents() == 0 ? nullptr : mgr->document(mgr->documents() - 1);
}

TextCommandResult resultOf(const Status& status) { return {status.exitCode(), status.toString()}; }
}

TextCommandSubjectAreaDocumentMgt::TextCommandSubjectAreaDocumentMgt()
    : TextCommandSubjectArea(L"DocumentMgt", L"Test commands for document management", true) {}

TextCmdDocumentMgtCreate::TextCmdDocumentMgtCreate()
    : TextCommand(L"DocumentMgt", L"Create", L"[Type] Creates an empty document") {}

TextCommandResult TextCmdDocumentMgtCreate::onExecute(const TextCommandParameters& parameters) {
  const AssetTypeFinder finder(parameters, 0);
  if (!finder.assetType()) return {1, L"No matching asset type found"};
  Status status;
  Document* const document = DocumentMgr::get()->create(finder.assetType(), status, L"");
  if (!document) return {1, status.toString()};
  if (document->activeAsset()) document->activeAsset()->initDefaultSegments();
  return {0, L""};
}

TextCmdDocumentMgtOpen::TextCmdDocumentMgtOpen()
    : TextCommand(L"DocumentMgt", L"Open", L"<path> Opens a document from disk.") {}

TextCommandResult TextCmdDocumentMgtOpen::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No path specified on command line"};
  const bool fullyLoad = parameters.hasFlag(L"fullyLoad");
  Document* document = DocumentMgr::get()->document(parameters[0]);
  if (document && !fullyLoad) return {0, L"Document is already open"};
  Status status;
  if (!document) document = DocumentMgr::get()->open(parameters[0], status, nullptr);
  if (status.isError()) return resultOf(status);
  if (!fullyLoad) return {0, L"Document is now open"};
  document->loadAllPersistedSegments(status);
  return resultOf(status);
}

TextCmdDocumentMgtSave::TextCmdDocumentMgtSave()
    : TextCommand(L"DocumentMgt", L"Save",
                  L"[path] [/DirtyAssets] [/RunInBackground] Saves a named document or the latest one. Optionally, "
                  L"dirties all its assets before saving. Optionally, saves using a background thread") {}

TextCommandResult TextCmdDocumentMgtSave::onExecute(const TextCommandParameters& parameters) {
  Document* document = latestDocument();
  if (!document) return {1, L"You need to create a document by an open or create text command"};
  const bool hasPath = parameters.parameters() != 0;
  if (hasPath) {
    Document* const named = DocumentMgr::get()->document(parameters[0]);
    if (named)
      document = named;
    else
      document->path(parameters[0]);
  } else if (document->path().empty()) {
    document->path((PathInfo::userDataDirectory(true) / L"Default.zip").wstring());
  }
  if (!document->isOnDisk() && !hasPath) return {1, L"You need to specify a path to save the document to"};
  const Document* const samePath = DocumentMgr::get()->document(document->absolutePath());
  if (samePath && samePath != document) return {1, L"A document has same path, you need to modify the path."};
  for (unsigned i = 0; parameters.hasFlag(L"DirtyAssets") && i < document->assets(); ++i)
    document->asset(i)->markDirty(/*newRevision*/ true);
  if (!document->activeAsset() && document->assets() != 0) document->activeAsset(document->asset(0u));

  Status status;
  DocumentSaver saver({document}, parameters.hasFlag(L"RunInBackground"), /*saveAsLatest*/ false);
  saver.save(status, nullptr);
  if (!saver.isSaved()) return {1, status.isOk() ? L"The save was cancelled" : status.toString()};
  return {status.exitCode(), status.isOk() ? L"Path: " + document->path() : status.toString()};
}

TextCmdDocumentMgtClose::TextCmdDocumentMgtClose()
    : TextCommand(L"DocumentMgt", L"Close", L"[path] Closes a named document or the latest one") {}

TextCommandResult TextCmdDocumentMgtClose::onExecute(const TextCommandParameters& parameters) {
  if (DocumentMgr::get()->documents() == 0) return {1, L"No document exists!"};
  Document* const document =
      parameters.parameters() == 0 ? latestDocument() : DocumentMgr::get()->document(parameters[0]);
  if (!document) return {1, L"No document matches that path"};
  if (!document->close()) return {1, L"The document is still in use"};
  return {0, L""};
}

TextCmdDocumentMgtCloseAll::TextCmdDocumentMgtCloseAll()
    : TextCommand(L"DocumentMgt", L"CloseAll", L"Close all documents") {}

TextCommandResult TextCmdDocumentMgtCloseAll::onExecute(const TextCommandParameters&) {
  if (!DocumentMgr::get()->impl()->closeAll()) return {1, L"Some documents are still in use"};
  return {0, L""};
}
}
