// The file, with new entries at the end:
//   <AutoSavedFileList>
//     <ID_name (SourceFile | DocGuid LineageId FolderUrn) Name SavedTime Orvida_PID DocIdentifier [ContextFolder]
//              DocHubId DocHubName [Unchanged]>   ; Unchanged: the document had no unsaved changes
//       <RecoveryPath>path of the copy</RecoveryPath>      ; an older form has the path as the entry's own text
//       [<CustomAttributes key="value" .../>]
//     </ID_name> ...
//   </AutoSavedFileList>
#include "DataModel/AutoSave/Impl/RecoveryList.h"

#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Options.h"
#include "Platform/Graph/Cloud.h"

#include <boost/algorithm/string/erase.hpp>
#include <boost/algorithm/string/predicate.hpp>
#include <boost/filesystem/operations.hpp>
#include <charconv>
#include <ctime>
#include <fstream>
#include <optional>
#include <stdexcept>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

// When a document has no source file, putDocumentEntry() stores these custom data as attributes of
// the entry itself. recordOf() puts them back among the custom data.
constexpr const wchar_t* identityKeys[] = {L"DocGuid", L"LineageId", L"FolderUrn"};

// ---- The reading of entries ----

std::wstring recoveryPathOf(const XMLNode& entry) {
  // load() files each record under its path and recordsInOrder() looks it up by this text, so both
  // have to agree for either form of the entry.
  const XMLNode child = entry.child(L"RecoveryPath");
  return (child.exists() ? child : entry).text();
}

// The whole text must be a number: "4711" gives 4711, while "4711x", an empty text or one beyond
// 64 bits gives 0. It is read with 64 bits and then cut to 32, so "-1" gives 4294967295.
std::uint32_t writerOf(const XMLNode& entry) {
  const std::string text = entry[L"Orvida_PID"].asHStr();
  std::int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? static_cast<std::uint32_t>(number) : 0;
}

AutoSavedFileInfo recordOf(const XMLNode& entry) {
  AutoSavedFileInfo::CustomData data;
  const auto take = [&](const wchar_t* key) {
    if (const XMLAttributeProxy attribute = entry[key]; attribute.exists()) data[key] = attribute.asStr();
  };
  // The order matters when a key occurs twice: a value from CustomAttributes replaces the entry's
  // own attribute, and AutoSavedDuringPreSave on the entry replaces both.
  for (const wchar_t* const key : identityKeys) take(key);
  for (const XMLAttribute& attribute : entry.child(L"CustomAttributes").attributes())
    data[fromXmlName(attribute.name())] = attribute.value();
  take(L"AutoSavedDuringPreSave");
  // The text is meant to name a folder, so anything but a UUID, such as "../x", is dropped and the
  // record then has no context folder.
  const std::wstring contextFolder = entry[L"ContextFolder"].asStr();
  AutoSavedFileInfo record(entry[L"Name"].asStr(), entry[L"SourceFile"].asStr(), recoveryPathOf(entry),
                           entry[L"SavedTime"].asStr(), entry[L"DocIdentifier"].asHStr(),
                           isValidUUID(contextFolder) ? contextFolder : std::wstring(), std::move(data),
                           entry[L"DocHubId"].asHStr(), entry[L"DocHubName"].asStr(), writerOf(entry));
  // An entry without the mark counts as one with unsaved changes, so a missing attribute never
  // makes a copy look dispensable.
  record.hasUnsavedChanges(!entry[L"Unchanged"].exists());
  return record;
}

// Whether files lie in a recovery folder. Instances may spell that folder differently, so the file system is asked.
class RecoveryPlaces {
public:
  explicit RecoveryPlaces(const fs::path& folder) : m_folder(folder) {}

  // Relative paths and the list's own file are refused at once. The answer for a parent folder is
  // kept, so many copies in one folder cost only one look at the file system.
  bool holds(const fs::path& file) {
    if (!file.is_absolute() || file.filename() == RecoveryList::fileName) return false;
    const auto [known, isNew] = m_parents.try_emplace(file.parent_path().string(), false);
    if (isNew) known->second = isFolderOrBelow(file.parent_path());
    return known->second;
  }

private:
  // For the folder /r, the parents /r and /r/sub pass, but /r/sub/deep doesn't. If the file system
  // reports an error, the answer is no.
  bool isFolderOrBelow(const fs::path& parent) const {
    boost::system::error_code error;
    if (fs::equivalent(parent, m_folder, error)) return true;
    // The parent path of "/r/.." is "/r", so without the tests for dots a folder outside would
    // pass as a sub-folder. Since symlink_status() doesn't follow links, a link to a folder
    // elsewhere isn't taken for a real sub-folder.
    return !parent.filename_is_dot() && !parent.filename_is_dot_dot() &&
           fs::is_directory(fs::symlink_status(parent, error)) && fs::equivalent(parent.parent_path(), m_folder, error);
  }

  // This is a reference, so the path given to the constructor must outlive the object.
  const fs::path& m_folder;
  std::map<std::string, bool> m_parents;
};

// The stream opens at its end, so tellg() gives the size. An empty file yields an empty text, not
// nullopt, and load() then leaves the verdict to the parser.
std::optional<std::string> contentOf(const fs::path& file) {
  std::ifstream stream(file.string(), std::ios::binary | std::ios::ate);
  if (!stream) return std::nullopt;
  std::string text(static_cast<std::size_t>(stream.tellg()), '\0');
  if (!stream.seekg(0).read(text.data(), static_cast<std::streamsize>(text.size()))) return std::nullopt;
  return text;
}

// ---- The writing of entries ----

XMLNode entryWithoutData(XMLDocument& document, const AutoSavedFileInfo& record) {
  XMLNode entry = document.createNode(xmlName(recoveryEntryName(record.autoSavedFile())));
  if (!record.oriSourceFile().empty()) entry[L"SourceFile"] = record.oriSourceFile();
  entry[L"Name"] = record.fileName();
  entry[L"SavedTime"] = record.fileSavedTime();
  entry[L"Orvida_PID"] = static_cast<long long>(record.orvidaPID());
  entry[L"DocIdentifier"] = record.docIdentifier();
  if (!record.contextFolderName().empty()) entry[L"ContextFolder"] = record.contextFolderName();
  entry[L"DocHubId"] = record.docHubId();
  entry[L"DocHubName"] = record.docHubName();
  if (!record.hasUnsavedChanges()) entry[L"Unchanged"] = L"1";
  entry.pushBack(document.createNode(L"RecoveryPath", record.autoSavedFile()));
  return entry;
}

// Keys may hold characters that XML doesn't allow in names, so xmlName() encodes them and
// recordOf() decodes them with fromXmlName().
void addCustomData(XMLDocument& document, XMLNode entry, const AutoSavedFileInfo& record,
                   const std::vector<std::wstring>& keys) {
  if (keys.empty()) return;
  const XMLNode attributes = document.createNode(L"CustomAttributes");
  for (const std::wstring& key : keys) attributes[xmlName(key)] = record.customAutoSaveDataByKey(key);
  entry.pushBack(attributes);
}

// The changes of an open transaction mark the document only when the transaction ends.
bool hasOpenTransaction(const Document* document) {
  const TransactionMgr* const mgr = document->transactionMgr();
  return mgr && mgr->impl()->currentTransaction() != mgr->impl()->sessionTransaction();
}

// Raises an alert when a copy would get into another user's folder.
void checkUserFolder(const Document* document, const std::wstring& recoveryPath) {
  const std::wstring userFolderId = OptionMgr::get()->userFolderId();
  QV_CHECK(boost::icontains(recoveryPath, userFolderId), "boost::icontains(docAutoSavePath, userFolderId)");
  QV_CHECK(!document->isCloud() || document->path().empty() || boost::icontains(document->path(), userFolderId),
           "!pDocument->isCloud() || pDocument->path().empty() || boost::icontains(pDocument->path(), userFolderId)");
}
}

// "/r/Part 1.abc.backup" first becomes "Part 1.abc" and then "Part 1". Without a separator,
// find_last_of() returns npos, and adding 1 gives 0, so the whole text is taken as the name.
std::wstring recoveryCopyStem(const std::wstring& recoveryPath) {
  std::wstring name = recoveryPath.substr(recoveryPath.find_last_of(L"/\\") + 1);
  boost::erase_all(name, L".backup");
  if (const std::size_t dot = name.rfind(L'.'); dot != std::wstring::npos) boost::erase_all(name, name.substr(dot));
  return name;
}

// "/r/Part 1.abc.backup" gives "ID_Part1". The folder, the ending and spaces don't count, so
// different paths can share a name, and put() then keeps only the later entry.
std::wstring recoveryEntryName(const std::wstring& recoveryPath) {
  std::wstring name = recoveryCopyStem(recoveryPath);
  std::erase(name, L' ');
  return L"ID_" + name;
}

// The result looks like 20310405T060708. With its fixed width and the largest unit first,
// comparing two texts compares their times, on which the sorting in RecoveryPlan relies.
std::wstring savedTimeNow() {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  if (!::localtime_r(&now, &local)) throw std::runtime_error("could not convert calendar time to local time");
  char text[32];
  return ToIString(std::string(text, std::strftime(text, sizeof text, "%Y%m%dT%H%M%S", &local)));
}

// Unlike putDocumentEntry(), this leaves all custom data in CustomAttributes, whether or not the
// record has a source file. recordOf() understands both forms.
XMLNode writeRecoveryManifestNode(XMLDocument& document, const AutoSavedFileInfo& record) {
  const XMLNode entry = entryWithoutData(document, record);
  entry[L"LineageId"] = record.lineageID();
  addCustomData(document, entry, record, record.customAutoSaveDataKeys());
  return entry;
}

AutoSavedFileInfo recoveryEntryOf(const Document* document, const std::wstring& recoveryPath) {
  checkUserFolder(document, recoveryPath);
  AutosaveCustomDataEvent event;
  event.autoSavedDocument(document);
  // The handlers' data are read right after fireEvent() returns, so the handlers must have run by
  // then on whichever thread this is.
  event.immediateFiringOnNonUIThread(true);
  AutosaveCustomDataEventSource::get()->fireEvent(&event);
  AutoSavedFileInfo::CustomData& data = event.customAutoSaveData();
  const bool hasSource = document->isOnDisk() || (document->isConfigMember() && document->openedForReferenceinXA());
  // Without a source path, these values are what identifies the document. try_emplace() keeps a
  // value that a handler has already set.
  if (!hasSource) {
    data.try_emplace(L"DocGuid", fromUuid(document->identifier()));
    data.try_emplace(L"LineageId", document->lineageId());
    data.try_emplace(L"FolderUrn", document->parentFolderUrn());
  }
  const DocumentType* const type = document->documentType();
  const ICloudBrowserUtilities::Hub hub = ICloudBrowserUtilities::get()->hub();
  AutoSavedFileInfo record(document->displayName(), hasSource ? document->impl()->absolutePath() : std::wstring(),
                           recoveryPath, savedTimeNow(), type ? type->identifier() : "true", /*contextFolderName*/ {},
                           std::move(data), hub.id, hub.name, ThisInstance::id());
  record.hasUnsavedChanges(document->changeType() != EChangeType::eClean || hasOpenTransaction(document));
  return record;
}

// The root is there from the start, so entries can be added and saved even if load() finds no file
// or is never called.
RecoveryList::RecoveryList(fs::path file) : m_file(std::move(file)) {
  m_document.setRoot(m_document.createNode(L"AutoSavedFileList"));
}

// Entries are dropped only in memory; the file stays as it is until the list is saved.
RecoveryList::EState RecoveryList::load(const fs::path& recoveryFolder, const IsOwn& isOwn) {
  boost::system::error_code error;
  const fs::file_status status = fs::symlink_status(m_file, error);
  if (status.type() == fs::file_not_found) return eMissing;
  std::optional<std::string> text = fs::is_regular_file(status) ? contentOf(m_file) : std::nullopt;
  if (!text) {
    AppLogMgr::appLogEx(AppLogMgr::eFailure, formatText(L"The list %1% cannot be read", m_file.wstring()),
                        "Qv::AutoSaveController::getAutoSavedFiles");
    // The list is empty now, though the file may hold entries. Saving it would replace them
    // unseen, so callers must tell this state from eMissing.
    return eUnreadable;
  }
  Status parsing;
  // A text that parses but has no root counts as damaged too. The fresh root keeps the list usable
  // for rebuilding.
  if (!m_document.parse(std::move(*text), parsing) || !m_document.root().exists()) {
    m_document.reset();
    m_document.setRoot(m_document.createNode(L"AutoSavedFileList"));
    return eDamaged;
  }
  RecoveryPlaces places(recoveryFolder);
  for (const XMLNode& entry : m_document.root().getChildren()) {
    AutoSavedFileInfo record = recordOf(entry);
    const fs::path copy(record.autoSavedFile());
    // A missing file or a symbolic link loses its entry here. Own copies may lie outside the
    // folder. An empty isOwn must not be called, hence the test before it.
    if (fs::is_regular_file(fs::symlink_status(copy, error)) &&
        (places.holds(copy) || (isOwn && isOwn(record.autoSavedFile()))))
      enter(std::move(record), entry);
    else
      m_document.root().removeChild(entry);
  }
  return eRead;
}

bool RecoveryList::save(Status& status) const {
  // A separate status makes the check judge this save alone, even if the caller's status already
  // holds an earlier failure.
  Status saving;
  if (!m_document.save(m_file.wstring(), saving)) AppLogMgr::appLog(AppLogMgr::eFailure, saving.toString());
  status += saving;
  return QV_CHECK(saving.isOk(), "status.isOk()");
}

bool RecoveryList::saveQuietly(bool flush) const {
  if (Status ignored; flush) return m_document.save(m_file.wstring(), ignored);
  // AutoSavedFileList.xml is first written as AutoSavedFileList.new.xml beside it, so a reader
  // finds the old list or the new one, never half of one.
  const fs::path whole = fs::path(m_file).replace_extension(".new" + m_file.extension().string());
  std::ofstream stream(whole.string(), std::ios::binary);
  stream << m_document.toText();
  // Buffered text may reach the disk only here, so a full disk may show only after close(). The
  // stream is therefore tested afterwards, and before the good file is replaced.
  stream.close();
  const bool isSaved = stream && NetworkDrive::replace(whole.string(), m_file.string());
  boost::system::error_code ignored;
  if (!isSaved) fs::remove(whole, ignored);
  return isSaved;
}

std::vector<AutoSavedFileInfo> RecoveryList::recordsInOrder() const {
  std::vector<AutoSavedFileInfo> records;
  // Each child of the root has a record: load() removes the other children, and put() and remove()
  // change both sides. If that were broken, at() would throw.
  for (const XMLNode& entry : m_document.root().getChildren()) records.push_back(m_records.at(recoveryPathOf(entry)));
  return records;
}

const AutoSavedFileInfo* RecoveryList::find(const std::wstring& recoveryPath) const {
  const auto found = m_records.find(recoveryPath);
  return found == m_records.end() ? nullptr : &found->second;
}

const AutoSavedFileInfo* RecoveryList::findByEntryName(const std::wstring& recoveryPath) const {
  const auto found = m_pathsByName.find(recoveryEntryName(recoveryPath));
  // remove() leaves the name in m_pathsByName, so a known name may lead to a path without a
  // record. The second lookup then returns null.
  return found == m_pathsByName.end() ? nullptr : find(found->second);
}

void RecoveryList::putDocumentEntry(const AutoSavedFileInfo& record) {
  const XMLNode entry = entryWithoutData(m_document, record);
  std::vector<std::wstring> keys = record.customAutoSaveDataKeys();
  // With the keys DocGuid and Note and no source file, DocGuid becomes an attribute of the entry
  // and only Note goes to CustomAttributes. With a source file, both go there.
  for (const wchar_t* const key : identityKeys)
    if (record.oriSourceFile().empty() && std::erase(keys, key) != 0) entry[key] = record.customAutoSaveDataByKey(key);
  addCustomData(m_document, entry, record, keys);
  put(record, entry);
}

void RecoveryList::putRecord(const AutoSavedFileInfo& record) {
  put(record, writeRecoveryManifestNode(m_document, record));
}

// The record must not be a reference into this list, since the removal may destroy it before
// enter() copies it.
void RecoveryList::put(const AutoSavedFileInfo& record, const XMLNode& entry) {
  const auto sameName = m_pathsByName.find(recoveryEntryName(record.autoSavedFile()));
  // After load(), two paths may share a name, which then leads to the later one. That one goes
  // here, and enter() removes an older entry of the same path.
  if (sameName != m_pathsByName.end()) remove(sameName->second);
  m_document.root().pushBack(entry);
  enter(record, entry);
}

// If there are several entries for one path, the last one counts.
void RecoveryList::enter(AutoSavedFileInfo record, const XMLNode& entry) {
  // The path is copied first because the record is moved from below.
  const std::wstring path = record.autoSavedFile();
  remove(path);
  m_nodes.emplace(path, entry);
  m_pathsByName[recoveryEntryName(path)] = path;
  m_records.emplace(path, std::move(record));
}

void RecoveryList::remove(const std::wstring& recoveryPath) {
  // The extracted node keeps the key alive for the erasure below, even if the argument referred to
  // a string that is destroyed on the way. An unknown path changes nothing, and the copy's file
  // isn't touched.
  const auto node = m_nodes.extract(recoveryPath);
  if (!node) return;
  m_document.root().removeChild(node.mapped());
  m_records.erase(node.key());
}

void RecoveryList::claim(const std::wstring& recoveryPath) {
  // The path must be listed, or at() throws. The record is read anew from the changed entry, so
  // the two can't differ.
  const XMLNode entry = m_nodes.at(recoveryPath);
  entry[L"Orvida_PID"] = static_cast<long long>(ThisInstance::id());
  m_records[recoveryPath] = recordOf(entry);
}

void RecoveryList::touch(const std::wstring& recoveryPath) {
  m_records.at(recoveryPath).fileSavedTime(savedTimeNow());
  // The time is taken from the record, since a second call of savedTimeNow() could give a later
  // second.
  m_nodes.at(recoveryPath)[L"SavedTime"] = m_records.at(recoveryPath).fileSavedTime();
}
}
