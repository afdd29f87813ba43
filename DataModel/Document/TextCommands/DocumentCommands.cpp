#include "DataModel/Document/TextCommands/DocumentCommands.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Samples/AssetTypeFinder.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MultiThread/DocumentSaver.h"
#include "DataModel/Utility/ScriptedCall.h"

namespace Qv::DocumentCommands {
Document* create(const TextCommandParameters& parameters) {
  const AssetTypeFinder finder(parameters, 0);
  if (!finder.assetType()) throw Exception(L"No matching asset type found");
  Status status;
  Document* const document = DocumentMgr::get()->create(finder.assetType(), status, L"");
  if (!document) throw Exception(status.toString());
  if (document->activeAsset()) document->activeAsset()->initDefaultSegments();
  return document;
}

TextCommandResult save(Document* document, const std::wstring& path, const TextCommandParameters& parameters) {
  const std::wstring formerPath = document->absolutePath();
  const Document* const samePath = DocumentMgr::get()->document(path.empty() ? formerPath : path);
  if (samePath && samePath != document) return {1, L"A document has same path, you need to modify the path."};
  const bool moves = !path.empty() && !samePath;
  if (moves) document->path(path);
  for (unsigned i = 0; parameters.hasFlag(L"DirtyAssets") && i < document->assets(); ++i)
    document->asset(i)->markDirty(/*newRevision*/ true);
  if (!document->activeAsset() && document->assets() != 0) document->activeAsset(document->asset(0u));

  Status status;
  DocumentSaver saver({document}, parameters.hasFlag(L"RunInBackground"), /*saveAsLatest*/ false);
  saver.save(status, nullptr);
  if (saver.isSaved()) return {status.exitCode(), status.isOk() ? L"Path: " + document->path() : status.toString()};
  if (moves && formerPath.empty()) document->clearPath();
  if (moves && !formerPath.empty()) document->path(formerPath);
  return {1, status.isOk() ? L"The save was cancelled" : status.toString()};
}

TextCommandResult closeAll() {
  ScriptedCall::refuseInAny();
  if (!DocumentMgr::get()->impl()->closeAll()) return {1, L"Some documents are still in use"};
  return {};
}
}
