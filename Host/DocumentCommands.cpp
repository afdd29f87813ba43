/*
 * Implements the text commands that create, open, recover, save, close and activate documents, and
 * those that let one design reference another. A command gives its group, name and help to
 * TextCommand when it is built and works in onExecute, which returns an exit code, 0 for success,
 * and a message. Commands that leave a document to work on end with makeCurrent, so that later
 * commands find the same document, asset and design. Opening is tentative until keep() is called,
 * which happens only after the checks have passed. Some helpers report trouble by an exception
 * instead of a result, so code after them can rely on success.
 */
#include "Host/DocumentCommands.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/TentativeOpen.h"
#include "DataModel/Request/OpenDocumentRequest.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <boost/lexical_cast.hpp>

namespace Host {
namespace {
using namespace Qv;

// The private constructor leaves make as the way to get one. addInstance stores the references
// here as the named values Instance1, Instance2 and so on.
class DesignSettings : public AssetSettings {  // carries the references of a design to others
public:
  // addInstance looks the settings up with AssetSettings::find right after this call, so they must
  // belong to the segment by the time it returns.
  static void make(Segment* segment) {
    const StrongRefCreator<DesignSettings> settings(new DesignSettings(segment));
    settings->postCreation(DataChange::eTransacted);
  }

private:
  explicit DesignSettings(Segment* segment) : AssetSettings(segment) {}
};

// Sets the three handles together, so that they don't point into different documents. Without an
// active asset, the handles of the asset and the segment become null instead of keeping those of
// the document before. The document itself must not be null.
void makeCurrent(Document* document) {
  Asset* const asset = document->activeAsset();
  CommandHandles<Document>::makeCurrent(document);
  CommandHandles<Asset>::makeCurrent(asset);
  CommandHandles<Segment>::makeCurrent(asset ? asset->segment(SegmentType::eDesign) : nullptr);
}

// Joins the identifiers for the message about an unknown type. The separator stands before each
// name but the first, so two types give "A, B" and none gives an empty text.
std::wstring assetTypes() {
  std::wstring names;
  for (unsigned i = 0; i < AssetTypeMgr::get()->assetTypes(); ++i)
    names += (i == 0 ? L"" : L", ") + ToIString(AssetTypeMgr::get()->assetType(i)->identifier());
  return names;
}

class TextCmdDocumentCreate : public TextCommand {
public:
  TextCmdDocumentCreate()
      : TextCommand(L"Document", L"Create", L"<asset type id> Creates a document with an asset of the type") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    AssetType* const type = AssetTypeMgr::get()->assetType(ToHString(parameters[0]));
    // The type is looked up before anything is created, so a mistyped id leaves no document
    // behind.
    if (!type) return {1, formatText(L"Unknown asset type \"%1%\". There are: %2%", parameters[0], assetTypes())};
    Status status;
    Document* const document = DocumentMgr::get()->create(type, status, L"");
    if (!document) return {1, status.toString()};
    // An asset without a design segment gets no settings. addInstance makes them later where they
    // are missing.
    if (Segment* const design = document->activeAsset()->segment(SegmentType::eDesign)) DesignSettings::make(design);
    makeCurrent(document);
    // The exit code is that of the status, not a fixed 0, though the document exists and is
    // current by now.
    return {status.exitCode(), formatText(L"Document %1%: %2%", document->sessionWideID(), document->displayName())};
  }
};

class TextCmdDocumentOpen : public TextCommand {
public:
  TextCmdDocumentOpen()
      : TextCommand(L"Document", L"Open", L"[/NoChangeMRU] <path> Opens a document and loads its active asset") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    if (parameters.parameters() == 0) return {1, L"No path specified on command line"};
    // Stands before the request so that it covers the whole opening. The error returns below leave
    // without keep(), so a document that fails to load isn't confirmed as opened.
    TentativeOpen opened;
    Status status;
    OpenDocumentRequest request(parameters[0], /*withUI*/ true);
    request.execute(status);
    Document* const document = request.document();
    if (!document) return {1, status.toString()};
    // A document can open while its asset fails to load. The same status collects both steps,
    // which is why it is checked again although the document isn't null.
    if (Asset* const asset = document->activeAsset()) asset->fullyInitializeIfNeeded(status);
    if (status.isError()) return {status.exitCode(), status.toString()};
    opened.keep();
    makeCurrent(document);
    // Warnings don't make the command fail. They follow the document's name on a new line.
    const std::wstring warnings = status.isWarning() ? L"\n" + status.toString() : L"";
    return {0, formatText(L"Document %1%: %2%%3%", document->sessionWideID(), document->displayName(), warnings),
            document};
  }
};

// The number is a position in a list that is fetched anew on each run. It is valid only while the
// set of records stays as it was when the user listed them.
class TextCmdDocumentRecover : public TextCommand {
public:
  TextCmdDocumentRecover()
      : TextCommand(L"Document", L"Recover",
                    L"[number] Lists the unsaved work that killed programs have left, or opens that of the number") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    std::vector<AutoSavedFileInfo> records;
    AutoSaveController::get()->getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
    if (parameters.parameters() == 0) return {0, list(records)};
    std::size_t number = 0;
    // After this check number - 1 is a valid index: with 3 records, 1 to 3 pass and become 0 to 2.
    // Words and 0 are refused. So is -1, which converts to a huge unsigned value and exceeds the
    // size.
    if (!boost::conversion::try_lexical_convert(parameters[0], number) || number < 1 || number > records.size())
      return {1, formatText(L"There is no copy %1% to recover", parameters[0])};
    Status status;
    Document* const document = AutoSaveController::get()->recover(records[number - 1], status);
    if (!document) return {1, status.toString()};
    makeCurrent(document);
    const std::wstring warnings = status.isWarning() ? L"\n" + status.toString() : L"";
    return {0, formatText(L"Document %1%: %2%%3%", document->sessionWideID(), document->displayName(), warnings),
            document};
  }

private:
  // Writes one line for each record, with tabs between the fields. The count starts at 1, as
  // onExecute expects it back; without records the text is empty.
  static std::wstring list(const std::vector<AutoSavedFileInfo>& records) {
    std::wstring text;
    for (std::size_t i = 0; i < records.size(); ++i)
      text += formatText(L"%1%\t%2%\t%3%\t%4%\t%5%\n", i + 1, Strings::sanitizeName(records[i].fileName()),
                         records[i].fileSavedTime(), records[i].oriSourceFile(), records[i].autoSavedFile());
    return text;
  }
};

// The document whose session-wide id is the parameter; an exception says what is wrong with any other id.
Document* documentOf(const TextCommandParameters& parameters, unsigned index) {
  std::wstring error;
  Document* const document = Utility::getDocumentFromSessionWideId(parameters, index, error);
  // The throw takes the place of a value in the conditional, so callers get a document that isn't
  // null and need no check of their own.
  return document ? document : throw Exception(error);
}

// Only an error brings its text along. For a warning the caller sees the exit code of the status
// and an empty message.
TextCommandResult resultOf(const Status& status) {
  return {status.exitCode(), status.isError() ? status.toString() : L""};
}

class TextCmdDocumentSave : public TextCommand {
public:
  TextCmdDocumentSave()
      : TextCommand(
            L"Document", L"Save",
            L"<path> <session-wide id> [/waitForUpload] Saves the document, with the changed ones it references. "
            L"The path is for a document that has none yet") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    Document* const document = documentOf(parameters, 1);
    // Must be read before the path is set below. Afterwards the document has a path, and a failed
    // save could no longer tell that it was given just for this attempt.
    const bool isNew = document->path().empty();
    if (isNew && parameters[0].empty()) return {1, L"You need to specify a path to save the document to"};
    // A document that has a path keeps it, and the path parameter is ignored. For a new one the
    // path is assigned before saving, and a refusal ends the command before anything is written.
    if (isNew && !document->path(parameters[0]))
      return {1, formatText(L"Another open document has the path %1%", parameters[0])};
    Status status;
    const bool saved = document->save(status, nullptr);
    if (!saved && isNew) document->clearPath();  // the next save brings its own path
    // save can return false without an error in the status. Without this line the command could
    // then report success.
    if (!saved && !status.isError()) return {1, L"The document was not saved"};
    return resultOf(status);
  }
};

class TextCmdDocumentSaveAs : public TextCommand {
public:
  TextCmdDocumentSaveAs()
      : TextCommand(L"Document", L"SaveAs",
                    L"<new path> <session-wide id> [/waitForUpload] Saves the document under a new path") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    Document* const document = documentOf(parameters, 1);
    Status status;
    document->saveAs(parameters[0], status);
    // Covers a document that still has no file although the status holds no error.
    if (!document->isOnDisk() && !status.isError()) return {1, L"The document was not saved"};
    return resultOf(status);
  }
};

class TextCmdDocumentValidateMaterialsData : public TextCommand {
public:
  TextCmdDocumentValidateMaterialsData()
      : TextCommand(L"Document", L"ValidateMaterialsData", L"Succeeds: designs have no materials here") {}

protected:
  // Looks at neither its parameters nor a document; the default result means success, as in the
  // other commands.
  TextCommandResult onExecute(const TextCommandParameters&) override { return {}; }
};

class TextCmdAssetActivate : public TextCommand {
public:
  TextCmdAssetActivate()
      : TextCommand(L"Asset", L"Activate", L"<asset name> <path> Makes an asset of the document the active one") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    if (parameters.parameters() < 2) return {1, L"An asset name and a path are needed"};
    // The last parameter is the path and those before it form the name. For Left Wing a.ovx, last
    // is 2 and the name becomes "Left Wing". The parts are joined by single blanks, so a name with
    // double blanks needs quotes.
    const unsigned last = parameters.parameters() - 1;
    std::wstring name = parameters[0];  // a name with blanks may come without quotes
    for (unsigned i = 1; i < last; ++i) name += L' ' + parameters[i];
    Document* const document = DocumentMgr::get()->document(parameters[last]);
    Asset* const asset = document ? document->asset(name) : nullptr;
    // An unknown path, an unknown name and a refused activation share this message. The asset is
    // null whenever the document is, so the second test runs only when both exist.
    if (!asset || !document->activeAsset(asset)) return {1, formatText(L"No asset %1% can be made active", name)};
    makeCurrent(document);
    return {};
  }
};

// Both closing commands end here. The result of requireClosable isn't used, so an objection can
// reach the user only as an exception, which skips the closing. The document can still refuse to
// close, and then the command fails.
TextCommandResult close(Document* document) {
  Utility::requireClosable(document);
  return document->close() ? TextCommandResult(0, L"") : TextCommandResult(1, L"The document stays open");
}

class TextCmdDocumentClose : public TextCommand {
public:
  TextCmdDocumentClose() : TextCommand(L"Document", L"Close", L"<session-wide id> Closes the document") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    return close(documentOf(parameters, 0));
  }
};

// Takes the default document instead of an id. When there is none, the message is the one that
// getDefaultDocument has filled in.
class TextCmdVeClientCommandsCloseDocumentCmd : public TextCommand {
public:
  TextCmdVeClientCommandsCloseDocumentCmd()
      : TextCommand(L"VeClientCommands", L"CloseDocumentCmd", L"Closes the current document") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters&) override {
    std::wstring error;
    Document* const document = Utility::getDefaultDocument(error);
    return document ? close(document) : TextCommandResult(1, error);
  }
};

// The root of the source's design gets one more named value, which refers to the root of the target's.
void addInstance(Asset* source, const Asset* target) {
  // Neither asset may be null; onExecute checks both before the call. When either design is
  // missing, or the target's has no settings, the asset reference stands without a named value.
  Segment* const design = source->segment(SegmentType::eDesign);
  Segment* const targetDesign = target->segment(SegmentType::eDesign);
  const StrongRef<AssetSettings> part = targetDesign ? AssetSettings::find(targetDesign) : StrongRef<AssetSettings>();
  if (!design || !part) return;
  // Covers a source design that has no settings yet, so that the lookup below has something to
  // find.
  if (!AssetSettings::find(design)) DesignSettings::make(design);
  const StrongRef<AssetSettings> settings = AssetSettings::find(design);
  // Finds the lowest free number. With Instance1 and Instance2 taken it ends at 3; with Instance1
  // and Instance3 it fills the gap at 2. Inserting the same design twice therefore gives two
  // values and overwrites none.
  unsigned number = 1;
  while (settings->getValue<PassiveRef<Entity>>("Instance" + std::to_string(number))) ++number;
  settings->setValue("Instance" + std::to_string(number), new PassiveRef<Entity>(part.target()));
}

// Inserts the document at a path into the current one.
class TextCmdInsertDesign : public TextCommand {
public:
  // One class serves two commands. They differ in group, name and the start of the help text,
  // which is all that `parameters` is used for.
  TextCmdInsertDesign(const std::wstring& group, const std::wstring& name, const std::wstring& parameters)
      : TextCommand(group, name,
                    parameters +
                        L" <path> [/relative] [/associative] References the design at the path from the "
                        L"current document") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    using namespace LinkMgmtType;
    if (parameters.parameters() == 0) return {1, L"No path specified on command line"};
    std::wstring error;
    Document* const document = Utility::getDefaultDocument(error);
    if (!document) return {1, error};
    Asset* const source = document->activeAsset();
    if (!source) return {1, L"The document has no active asset"};
    // Comes before the design is opened, so that an exception here leaves no newly opened document
    // to deal with. markChanged follows once the change is made.
    Utility::prepareChange(source);
    // The path is the last parameter, because other words, such as the one for /XDocument, may
    // stand before it.
    const std::wstring& path = parameters[parameters.parameters() - 1];
    TentativeOpen opened;
    Status status;
    const Document* const design = DocumentMgr::get()->openForReference(path, status, nullptr);
    if (!design) return {1, status.toString()};
    Asset* const target = design->activeAsset();
    Utility::initializeAsset(target);
    // The null test comes first, so addAssetRef always gets a target. Without flags the link is
    // required and its path absolute. A refusal returns before keep() and before the source gets a
    // named value.
    if (!target || !source->addAssetRef(
                       target, parameters.hasFlag(L"associative") ? ELinkType::eAssociative : ELinkType::eRequired,
                       parameters.hasFlag(L"relative") ? EPathType::eRelative : EPathType::eAbsolute))
      return {1, formatText(L"%1% cannot be referenced: it has no saved design, or it leads back to %2%", path,
                            document->displayName())};
    opened.keep();
    addInstance(source, target);
    Utility::markChanged(source);
    makeCurrent(document);  // otherwise the design that was opened last would become current
    return {0, status.toString()};
  }
};
}

// The statics are built on the first call and live until the program ends; a second call adds
// nothing. The two TextCmdInsertDesign objects run the same code under different names.
void registerDocumentCommands() {
  static TextCmdDocumentCreate create;
  static TextCmdDocumentOpen open;
  static TextCmdDocumentRecover recover;
  static TextCmdDocumentSave save;
  static TextCmdDocumentSaveAs saveAs;
  static TextCmdDocumentClose close;
  static TextCmdDocumentValidateMaterialsData validateMaterialsData;
  static TextCmdAssetActivate activate;
  static TextCmdInsertDesign createInstance(L"ActiveComponentData", L"CreateInstance", L"[/XDocument <word>]");
  static TextCmdInsertDesign importComponent(L"Orvida", L"ImportComponent", L"[/NoMove] [/NoFit]");
  static TextCmdVeClientCommandsCloseDocumentCmd closeDocumentCmd;
}
}
