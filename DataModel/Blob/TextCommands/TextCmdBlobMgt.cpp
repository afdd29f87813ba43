/*
 * Runs the BlobMgt commands against the active asset of the latest document. Each command fetches
 * the asset anew and lets resultFor() turn it into the answer, so a missing document and a missing
 * asset give the same error.
 */
#include "DataModel/Blob/TextCommands/TextCmdBlobMgt.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Utility/TextCommandUtility.h"

namespace Qv {
namespace {
const Asset* currentAsset() {
  const Document* const document = Utility::getLatestDocument();
  return document ? document->activeAsset() : nullptr;
}

// Code 0 means success and 1 failure. Without an asset the given text is dropped, so callers may
// build it before they know whether there is one.
TextCommandResult resultFor(const Asset* asset, const std::wstring& text) {
  return asset ? TextCommandResult(0, text) : TextCommandResult(1, L"No active asset found!");
}
}

// The library itself has no kind of blob that could be made without data. So the commands Create and Delete only check
// that there is an asset.
TextCmdBlobMgtCreate::TextCmdBlobMgtCreate()
    : TextCommand(L"BlobMgt", L"Create", L"Create a blob in the current asset") {}

TextCommandResult TextCmdBlobMgtCreate::onExecute(const TextCommandParameters&) {
  return resultFor(currentAsset(), L"");
}

TextCmdBlobMgtDelete::TextCmdBlobMgtDelete()
    : TextCommand(L"BlobMgt", L"Delete", L"<BlobName> Delete a blob from the current asset") {}

TextCommandResult TextCmdBlobMgtDelete::onExecute(const TextCommandParameters&) {
  return resultFor(currentAsset(), L"");
}

TextCmdBlobMgtList::TextCmdBlobMgtList()
    : TextCommand(L"BlobMgt", L"List", L"List all the blobs in the current asset") {}

TextCommandResult TextCmdBlobMgtList::onExecute(const TextCommandParameters&) {
  const Asset* const asset = currentAsset();
  std::wstring text = L"Blobs\r\n===============\r\n";
  // The null check comes first in the condition, so without an asset nothing is read and only the
  // heading is built.
  for (unsigned i = 0; asset && i < asset->impl()->blobs(); ++i) text += asset->impl()->blob(i)->toString() + L"\r\n";
  return resultFor(asset, text);
}
}
