/*
 * Lets scripts find, create, open, save, close, inspect and change documents, which they name by a
 * session wide id. Commands that change or close a document resolve the id strictly, while
 * commands that only read fall back to the latest document. The current document is shared state:
 * Open sets it, and three commands read, set or clear it. Failures reach the caller either as a
 * result with exit code 1 or as an exception from the lookup helpers. The last command works on a
 * package file instead and refuses it while a document is open from it.
 */
#include "DataModel/Document/TextCommands/TextCmdPDocument.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/TextCommands/DocumentCommands.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/PropertyReport.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// For commands that change or close a document. An id that names no document is an error, so that the command can't
// change another one.
Document* namedOrLatest(const TextCommandParameters& parameters, unsigned index) {
  // The latest document is required even if an id is given. With no document at all, the command
  // ends here and the id is never looked at.
  Document* document = Utility::getLatestDocument();
  if (!document) throw Exception(L"No document exists!");
  std::wstring error;
  // The index says which parameter holds the id. If there are fewer parameters, the latest
  // document stays selected. If the id is there but matches nothing, the pointer becomes null and
  // the exception below carries the lookup's message.
  if (index < parameters.parameters()) document = Utility::getDocumentFromSessionWideId(parameters, index, error);
  if (!document) throw Exception(error);
  return document;
}

// For commands that only read. If the id names no document, they use the latest one.
const Document* documentToRead(const TextCommandParameters& parameters) {
  const Document* const named = CommandHandles<Document>::find(parameters[0]);
  // Passing the number of parameters as the index means that no parameter can be at that position,
  // so namedOrLatest skips its id lookup and returns the latest document, or throws if there is
  // none.
  return named ? named : namedOrLatest(parameters, parameters.parameters());
}

TextCommandResult handleOf(Document* document) { return {0, std::to_wstring(document->sessionWideID())}; }

// Returns null if the document can't be opened or its active asset can't be initialized, and the
// reason is then in the status. With /NoGraphics the document is returned right after opening,
// without that initialization.
Document* openForScript(const TextCommandParameters& parameters, Status& status) {
  Document* const document = DocumentMgr::get()->open(parameters[0], status, nullptr);
  if (!document || parameters.hasFlag(L"NoGraphics")) return document;
  if (Asset* const asset = document->activeAsset()) asset->fullyInitializeIfNeeded(status);
  if (status.isError()) {
    document->close();  // otherwise, a second attempt would find the document open, and succeed
    return nullptr;
  }
  // Reached only after the initialization went through without an error, so a document never loses
  // its no-graphics mark here while half prepared.
  document->isNoGraphics(false);
  return document;
}

// Tries the plain name first, then the name with the active suffix. Returns null if the package
// root has neither, which callers must check.
ZipFolder* assetFolder(const ZipPackage& package, const std::wstring& name) {
  ZipFolder* const folder = package.getRoot()->folder(name);
  return folder ? folder : package.getRoot()->folder(name + Asset::activeSuffix());
}
}

TextCommandSubjectAreaPDocument::TextCommandSubjectAreaPDocument()
    : TextCommandSubjectArea(L"PDocument", L"Commands that manipulate documents or their data", true) {}

TextCommandSubjectAreaDocument::TextCommandSubjectAreaDocument()
    : TextCommandSubjectArea(L"Document", L"Commands that open, save etc documents using the UI", true) {}

// ---- finding documents ----

TextCmdPDocumentGetCurrent::TextCmdPDocumentGetCurrent()
    : TextCommand(L"PDocument", L"GetCurrent", L"Returns a SessionWideID for the current document") {}

TextCommandResult TextCmdPDocumentGetCurrent::onExecute(const TextCommandParameters&) {
  // Getting, setting and clearing the current document is left to CommandHandles, the same place
  // where Open registers the document it returns.
  return CommandHandles<Document>::getCurrent();
}

TextCmdPDocumentSetCurrent::TextCmdPDocumentSetCurrent()
    : TextCommand(L"PDocument", L"SetCurrent",
                  L"<SessionWideID> Sets an document as the current document and returns the previously active one (so "
                  L"you can restore it if it is non zero") {}

TextCommandResult TextCmdPDocumentSetCurrent::onExecute(const TextCommandParameters& parameters) {
  return CommandHandles<Document>::setCurrent(parameters);
}

TextCmdPDocumentClearCurrent::TextCmdPDocumentClearCurrent()
    : TextCommand(L"PDocument", L"ClearCurrent",
                  L"Clears the current document and returns the previously active one (so you can restore it if it is "
                  L"non zero") {}

TextCommandResult TextCmdPDocumentClearCurrent::onExecute(const TextCommandParameters&) {
  return CommandHandles<Document>::clearCurrent();
}

TextCmdPDocumentGetDocuments::TextCmdPDocumentGetDocuments()
    : TextCommand(L"PDocument", L"GetDocuments", L"Returns a list of all the document sessionWideIds") {}

TextCommandResult TextCmdPDocumentGetDocuments::onExecute(const TextCommandParameters&) {
  // Starts as an empty array, so that with no documents the answer is still valid JSON, "[]". Two
  // documents with the ids 3 and 7 give "[3,7]".
  JSONNode handles("[]");
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    handles.push_back(DocumentMgr::get()->document(i)->sessionWideID());
  return {0, ToIString(handles.stringify(/*indented*/ false))};
}

TextCmdPDocumentID::TextCmdPDocumentID()
    : TextCommand(L"PDocument", L"ID", L"<path> returns the session wide ID of the document with the passed path") {}

TextCommandResult TextCmdPDocumentID::onExecute(const TextCommandParameters& parameters) {
  // Without a path the latest document is the answer. It must exist even if a path is given, so
  // the first message means that nothing is open, and the second that nothing open has this path.
  Document* document = Utility::getLatestDocument();
  if (!document) return {1, L"No document exists!"};
  if (parameters.parameters() != 0) document = DocumentMgr::get()->document(parameters[0]);
  if (!document) return {1, L"No document matches that path"};
  return handleOf(document);
}

// ---- creating, opening, saving and closing ----

TextCmdPDocumentCreate::TextCmdPDocumentCreate()
    : TextCommand(L"PDocument", L"Create", L"[Type] Creates an empty document, Return session wide ID") {}

TextCommandResult TextCmdPDocumentCreate::onExecute(const TextCommandParameters& parameters) {
  return handleOf(DocumentCommands::create(parameters));
}

TextCmdPDocumentOpen::TextCmdPDocumentOpen()
    : TextCommand(L"PDocument", L"Open", L"<path> [/NoGraphics] Opens a document from disk. Return session wide ID") {}

TextCommandResult TextCmdPDocumentOpen::onExecute(const TextCommandParameters& parameters) {
  if (parameters[0].empty()) return {1, L"No path specified on command line"};
  Status status;
  // A document already open under this path is reused instead of opened again. In that case
  // openForScript isn't called, so /NoGraphics has no effect on it.
  Document* document = DocumentMgr::get()->document(parameters[0]);
  if (!document) document = openForScript(parameters, status);
  if (!document) return {1, status.toString(), nullptr, status};
  // Done for a reused document as well, so after a successful Open the current document is always
  // the one whose id is returned.
  CommandHandles<Document>::makeCurrent(document);
  return {0, std::to_wstring(document->sessionWideID()), document};
}

TextCmdPDocumentSave::TextCmdPDocumentSave()
    : TextCommand(L"PDocument", L"Save",
                  L"[path] [sessionWideId] Saves a document matching sessionWideId or the latest one") {}

TextCommandResult TextCmdPDocumentSave::onExecute(const TextCommandParameters& parameters) {
  if (!Utility::getLatestDocument()) return {1, L"There is no active document"};
  const std::wstring& first = parameters[0];
  // A single parameter made up of digits only is taken as an id, not as a path. So "42" saves
  // document 42, "out.ovx" saves the latest document to that path, and "out.ovx 42" saves document
  // 42 there. A file whose name is only digits therefore needs an id after it, or a path with some
  // other character. The test for empty is needed because an empty text has no non-digit either.
  const bool isIdAlone =
      parameters.parameters() == 1 && !first.empty() && first.find_first_not_of(L"0123456789") == first.npos;
  Document* const document = namedOrLatest(parameters, isIdAlone ? 0 : 1);
  const std::wstring path = isIdAlone ? std::wstring() : first;
  // Without a path the document must know its own. With no parameters it must already be on disk,
  // but with an id alone a path is enough, so a new document that got its path from SetProperties
  // passes this check.
  if (path.empty() && (parameters.parameters() == 0 ? !document->isOnDisk() : document->path().empty()))
    return {1, L"You need to specify a path to save the document to"};
  return DocumentCommands::save(document, path, parameters);
}

TextCmdPDocumentClose::TextCmdPDocumentClose()
    : TextCommand(L"PDocument", L"Close", L"[sessionWideId] Closes the document with sessionWideId or the latest one") {
}

TextCommandResult TextCmdPDocumentClose::onExecute(const TextCommandParameters& parameters) {
  Document* const document = namedOrLatest(parameters, 0);
  // Has to come before the close, while the document pointer is still valid.
  Utility::requireClosable(document);
  // The exit code is 0 in both cases. Whether the document really closed is told only by the text,
  // "1" or "0".
  return {0, document->close() ? L"1" : L"0"};
}

TextCmdPDocumentCloseAll::TextCmdPDocumentCloseAll() : TextCommand(L"PDocument", L"CloseAll", L"Close all documents") {}

TextCommandResult TextCmdPDocumentCloseAll::onExecute(const TextCommandParameters&) {
  return DocumentCommands::closeAll();
}

// ---- properties ----

TextCmdPDocumentGetProperties::TextCmdPDocumentGetProperties()
    : TextCommand(L"PDocument", L"GetProperties",
                  L"[sessionWideId] [/limited {/propertyKeys}]  get the properties of the document with sessionWideId "
                  L"or the latest one") {}

TextCommandResult TextCmdPDocumentGetProperties::onExecute(const TextCommandParameters& parameters) {
  const Document* const document = documentToRead(parameters);
  // The assets are collected before the report is made, as an array with one object per asset that
  // holds its name and session wide id. A script can pass these ids on without a further query.
  JSONNode assets("[]");
  for (unsigned i = 0; i < document->assets(); ++i) {
    JSONNode asset;
    asset["name"] = document->asset(i)->name();
    asset["sessionWideID"] = document->asset(i)->sessionWideID();
    assets.push_back(asset);
  }
  PropertyReport report(parameters);
  report.add("path", document->path());
  report.add("displayName", document->displayName());
  report.add("isDirty", document->isDirty(/*askAdapters*/ false));
  report.add("isSmudged", document->isSmudge());
  report.add("isMigrated", document->isMigrated());
  // A document can be without a type, and the report then has an empty text here.
  report.add("type", document->documentType() ? document->documentType()->identifier() : std::string());
  report.add("sessionWideID", document->sessionWideID());
  report.add("assets", assets);
  report.add("openedWithNoUI", document->isNoUI());
  report.add("openedWithNoGraphics", document->isNoGraphics());
  report.add("isCloudDocument", document->isCloud(), "isCloud");
  return report.result();
}

TextCmdPDocumentSetProperties::TextCmdPDocumentSetProperties()
    : TextCommand(L"PDocument", L"SetProperties",
                  L"<properties: JSON> [sessionWideID] set the properties of the document with sessionWideId or the "
                  L"latest one") {}

// Applies path, name and dirty state in this fixed order, whatever their order in the JSON, and
// returns how many were applied. A property that is missing is not counted.
TextCommandResult TextCmdPDocumentSetProperties::onExecute(const TextCommandParameters& parameters) {
  const JSONNode properties = Utility::propertiesOf(parameters);
  Document* const document = namedOrLatest(parameters, 1);
  Utility::requireChangeable(document);
  unsigned applied = 0;
  // The path can be set only while the document isn't on disk. Otherwise it is passed over without
  // an error, and the lower count is the only sign of it.
  if (const std::wstring path = properties["path"].asIString(); !path.empty() && !document->isOnDisk()) {
    // The path comes first, so when it is refused, neither the name nor the dirty state has been
    // touched.
    if (!document->path(path)) return {1, L"A document has same path, you need to modify the path."};
    ++applied;
  }
  if (std::wstring name; properties["displayName"].get(name)) {
    // Setting the name it already has doesn't mark the document dirty, but still counts as
    // applied.
    if (name != document->documentName()) document->markDirty(/*newVersion*/ true);
    document->documentName(name);
    ++applied;
  }
  // Comes last, so that an explicit state wins over the mark set by renaming. For example, a new
  // displayName with "isDirty": false first marks the document dirty, then clears that, and
  // returns "2".
  if (bool dirty = false; properties["isDirty"].get(dirty)) {
    if (dirty)
      document->markDirty(/*newVersion*/ true);
    else
      document->clearChange(/*newVersion*/ false);
    ++applied;
  }
  return {0, std::to_wstring(applied)};
}

TextCmdPDocumentCheckDocumentDirty::TextCmdPDocumentCheckDocumentDirty()
    : TextCommand(L"PDocument", L"CheckDocumentDirty",
                  L"[sessionWideId] [/limited {/propertyKeys}] Returns failure if the document is dirty") {}

TextCommandResult TextCmdPDocumentCheckDocumentDirty::onExecute(const TextCommandParameters& parameters) {
  // The exit code is the answer here: 1 stands for dirty, 0 for not dirty. An id that names no
  // document makes this test the latest one.
  if (documentToRead(parameters)->isDirty(/*askAdapters*/ false)) return {1, L"The document has been dirtied"};
  return {0, L"The document is clean"};
}

// ---- files ----

TextCmdPDocumentCopyPreviews::TextCmdPDocumentCopyPreviews()
    : TextCommand(L"PDocument", L"CopyPreviews",
                  L"<docFilePath>Copy previews from Animation to OrvidaAssetName folder") {}

// Copies the Previews folder of the animation asset into the design asset's folder within one
// package file, then saves the package. All checks come before the copy, and the save comes last,
// so a failure on the way returns without saving.
TextCommandResult TextCmdPDocumentCopyPreviews::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No file path parameter error"};
  if (parameters[0].empty()) return {1, L"File path empty error"};
  boost::system::error_code ignored;
  // With the error code this overload doesn't throw. A path that can't be examined counts as not
  // existing, so the code itself needn't be read.
  if (!boost::filesystem::exists(parameters[0], ignored)) return {1, L"File path doesn't exist in local error"};
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(parameters[0], status);
  if (!package) return {1, L"Invalid package error"};
  const ZipFolder* const animation = assetFolder(*package, L"Animation");
  if (!animation) return {1, L"Not found Animation folder error"};
  ZipFolder* const design = assetFolder(*package, L"OrvidaAssetName");
  if (!design) return {1, L"Not found sOrvidaAssetNameFolder folder error"};
  const ZipFolder* const previews = animation->folder(L"Previews");
  if (!previews) return {1, L"Not found Previews folder in Animation error"};
  // Saving the package would change the file beneath a document that is open from it.
  if (DocumentMgr::get()->document(parameters[0])) return {1, L"A document is open from this file"};
  if (!previews->copyTo(design)) return {1, L"The previews could not be copied"};
  if (!package->save(status)) return {1, status.toString()};
  return {0, L"Operation sucessed"};
}
}
