// The commands of the group "DocumentMgt" that save or copy the latest document to another path.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
// Both commands here start with this check, so they may read parameters[0] afterwards without
// testing the count. The path is tested before the document, and either failure ends the command
// by an exception rather than by a result.
Document* documentToWrite(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) throw Exception(L"Please specify a target path for the document.");
  Document* const document = Utility::getLatestDocument();
  if (!document) throw Exception(L"You need to have a document created or opened");
  return document;
}

// Switches the preview option on for as long as the object lives, then puts back the value it
// found, even if the save throws.
class PreviewsEnabled {
public:
  PreviewsEnabled() { GeneralOptionGroup::savePreviewEnabled(true); }
  ~PreviewsEnabled() { GeneralOptionGroup::savePreviewEnabled(m_bBefore); }

private:
  // This initializer runs before the constructor body, so it reads the option while it still has
  // its old value. Read after the body's call, it would yield true, and the destructor would leave
  // previews on.
  const bool m_bBefore = GeneralOptionGroup::savePreviewEnabled();
};
}

TextCmdDocumentMgtSaveAs::TextCmdDocumentMgtSaveAs()
    : TextCommand(L"DocumentMgt", L"SaveAs", L"<path> Save the last opened document as the other document") {}

// This sets no change marks, since a "save as" writes all assets anyway. A mark would only prevent that a damaged asset
// is rescued.
TextCommandResult TextCmdDocumentMgtSaveAs::onExecute(const TextCommandParameters& parameters) {
  Document* const document = documentToWrite(parameters);
  Status status;
  document->saveAs(parameters[0], status);
  // A save can come back without an error and still leave no file, so the document itself is asked
  // as well.
  if (!status.isError() && !document->isOnDisk()) status.addError(L"The document was not saved");
  return Utility::resultOf(status);
}

TextCmdDocumentMgtSaveCopyAs::TextCmdDocumentMgtSaveCopyAs()
    : TextCommand(L"DocumentMgt", L"SaveCopyAs",
                  L"<path> [/MarkDirty] Create a copy of the last opened document as the other document, optionally "
                  L"marking the assets dirty before saving them") {}

TextCommandResult TextCmdDocumentMgtSaveCopyAs::onExecute(const TextCommandParameters& parameters) {
  Document* const document = documentToWrite(parameters);
  // The flag is part of the loop condition: without /MarkDirty the loop ends before its first
  // asset. The marks must be set before the save below.
  for (unsigned i = 0; parameters.hasFlag(L"MarkDirty") && i < document->assets(); ++i)
    Utility::markChanged(document->asset(i));
  // This needs a name. An unnamed temporary would be destroyed at the end of its own statement,
  // and the option would be back at its old value before the copy is saved.
  const PreviewsEnabled previews;
  Status status;
  document->saveCopyAs(parameters[0], status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  return Utility::resultOf(status);
}
}
