// The file of options:
//   <Options>
//     <Group Name="AutoSaveOptionsGroup">
//       <Option Id="CrashRecoveryOptionId" Value="1"/> ...
//     </Group> ...
//   </Options>
// Values: bool 1 or 0, numbers in decimal. Groups and options that this program does not know stay in it.
#include "Platform/Events/Options.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/XmlTexts.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// The groups that exist now. OptionGroup's constructor and destructor add and remove the pointers;
// the list does not own them.
struct Groups {
  std::mutex mutex;
  std::vector<OptionGroup*> all;
};
Groups& groups() {
  // Not destroyed, since a group with static lifetime still removes itself from the list at
  // program exit.
  static auto& groups = *new Groups;
  return groups;
}

// The first child whose attribute has the value. If there is none, the document makes it; without a document the answer
// is an empty node.
XMLNode childWith(const XMLNode& parent, const wchar_t* attribute, const std::string& value,
                  XMLDocument* document = nullptr, const wchar_t* element = nullptr) {
  // If several children match, the first one wins.
  for (const XMLNode& child : parent.getChildren())
    if (child[attribute].asHStr() == value) return child;
  if (!document) return {};
  XMLNode child = document->createNode(element);
  child[attribute] = value;
  // The parent is const, so a copy of the node handle does the adding.
  XMLNode(parent).pushBack(child);
  return child;
}

bool exists(const std::wstring& file) {
  boost::system::error_code error;
  // The error code keeps a failed check from throwing. A file that is not found counts as existing
  // if AsideFile can put it back.
  return boost::filesystem::exists(file, error) || Zip::AsideFile::putBack(ToHString(file));
}
}

// ---- options ----

OptionBase::OptionBase(const std::string& id, const std::wstring& userName, const std::wstring& toolTip,
                       OptionGroup* owner)
    : m_userName(userName), m_toolTip(toolTip), m_id(id), m_owner(owner) {}

OptionBase::~OptionBase() {
  // The owner is null if there was none or if the group ended first, as ~OptionGroup() clears it.
  if (!m_owner) return;
  std::lock_guard lock(m_owner->m_mutex);
  std::erase(m_owner->m_options, this);
}

// Kept apart from the constructor because takeStored() calls fromText(), which belongs to the
// derived class and cannot be reached while the base is being built. An option that joins after
// load() gets its stored value here; one that joined earlier gets it in load().
void OptionBase::joinOwner() {
  if (!m_owner) return;
  std::lock_guard lock(m_owner->m_mutex);
  m_owner->m_options.push_back(this);
  m_owner->takeStored(*this);
}

void OptionBase::changed() {
  // Without an owner the new value stays in the option and is not saved.
  if (m_owner) m_owner->onOptionChanged(this);
}

template <class T>
std::string Option<T>::toText() const {
  return numberToText(value());
}

template <class T>
bool Option<T>::fromText(const std::string& text) {
  T number{};
  const bool isNegative = text.starts_with('-');  // a negative number would be read as a huge one
  // A refused text leaves m_value as it was. The sign check covers bool too, which counts as an
  // unsigned type, so "-1" is refused for it.
  if ((std::is_unsigned_v<T> && isNegative) || !numberFromText(text, number)) return false;
  m_value = number;
  return true;
}

// The members are defined in this file, so an option of another type would not link without a line
// here.
template class Option<bool>;
template class Option<int>;
template class Option<unsigned int>;
template class Option<double>;

// ---- groups ----

OptionGroup::OptionGroup(const std::string& name, const std::wstring& userName, const std::wstring& toolTip)
    : m_name(name), m_userName(userName), m_toolTip(toolTip) {
  std::lock_guard lock(groups().mutex);
  groups().all.push_back(this);
}

OptionGroup::~OptionGroup() {
  {
    std::lock_guard lock(groups().mutex);
    std::erase(groups().all, this);
  }
  // Options may outlive their group. Without this their destructors and changed() would reach into
  // a group that is gone.
  for (OptionBase* option : m_options) option->m_owner = nullptr;
}

// Returns the file that is written. A group with older files can add them to the list, and load()
// then tries them in that order after this one.
std::wstring OptionGroup::onPersistFile(std::vector<std::wstring>&) const {
  return (PathInfo::optionsDirectory() / (globalOptionFileName() + L".xml")).generic_wstring();
}

// Takes the group from the first file that has it and does not look at the rest. Files are read
// without the lock; the results then replace m_stored and m_changed together, so changes not yet
// saved are dropped from both.
bool OptionGroup::load(Status& status, bool) {
  std::vector<std::wstring> files;
  const std::wstring file = onPersistFile(files);
  files.insert(files.begin(), file);

  bool isReadable = true;
  Texts stored, changed;
  for (const std::wstring& candidate : files) {
    XMLDocument document;
    if (!exists(candidate)) continue;
    // A file that cannot be read makes the result false, but the search goes on.
    if (!document.load(candidate, status)) isReadable = false;
    const XMLNode group = childWith(document.root(), L"Name", m_name);
    if (!group.exists()) continue;
    for (const XMLNode& option : group.getChildren()) stored[option[L"Id"].asHStr()] = option[L"Value"].asHStr();
    if (candidate != file) changed = stored;  // options of an older file are saved to the present file
    break;
  }

  std::lock_guard lock(m_mutex);
  m_file = file;
  m_stored = std::move(stored);
  m_changed = std::move(changed);
  // An option without a stored text keeps the value it has.
  for (OptionBase* option : m_options) takeStored(*option);
  return isReadable;
}

// The caller must hold m_mutex, as load() and joinOwner() do. A text that does not fit the type is
// logged, and the option keeps its value.
void OptionGroup::takeStored(OptionBase& option) {
  const auto found = m_stored.find(option.id());
  if (found != m_stored.end() && !option.fromText(found->second))
    AppLogMgr::appLog(AppLogMgr::eWarning, "The option " + option.id() + " cannot be \"" + found->second + "\".");
}

void OptionGroup::onOptionChanged(OptionBase* option) {
  std::lock_guard lock(m_mutex);
  // m_stored serves an option that joins later with the same id, and m_changed is what save()
  // writes. Switching a bool on puts "1" in both.
  m_stored[option->id()] = m_changed[option->id()] = option->toText();
}

// Works in three steps: copies the changes under the lock, merges them into the file without it,
// and then forgets those that were written. Options can thus be changed while the disk is slow.
bool OptionGroup::save(Status& status) {
  Texts changed;
  std::wstring file;
  {
    std::lock_guard lock(m_mutex);
    changed = m_changed;
    file = m_file;
  }
  // With nothing to write, the file is not touched.
  if (changed.empty()) return true;
  std::vector<std::wstring> olderFiles;
  // The path is still empty if load() has not run.
  if (file.empty()) file = onPersistFile(olderFiles);

  // Savers take turns, since one could undo what another has just written. The wait is limited, because a saver may be
  // stuck.
  const boost::filesystem::path folder = boost::filesystem::path(absolutePathOf(file)).parent_path();
  boost::system::error_code error;  // ignored, since writing the file reports what is wrong with the folder
  boost::filesystem::create_directories(folder, error);
  // Held until the function returns, so that reading, merging and writing happen in one turn.
  const FolderLock turn(folder, std::chrono::seconds(5));

  // Read anew rather than taken from m_stored: only the changed ids are overwritten, and what
  // others wrote to other options survives.
  XMLDocument document;  // the file as other processes left it
  Status reading;
  if (exists(file) && !document.load(file, reading)) AppLogMgr::appLog(AppLogMgr::eWarning, reading.toString());
  if (!document.root().exists()) document.setRoot(document.createNode(L"Options"));
  const XMLNode group = childWith(document.root(), L"Name", m_name, &document, L"Group");
  for (const auto& [id, text] : changed) childWith(group, L"Id", id, &document, L"Option")[L"Value"] = text;
  // After a failure m_changed is still complete, so the next save tries the same options again.
  if (!document.save(file, status)) return false;

  std::lock_guard lock(m_mutex);
  std::erase_if(m_changed, [&](const auto& option) {  // keeps options that were set again meanwhile
    const auto saved = changed.find(option.first);
    // If "1" was written and the option has since become "0", it stays for the next save. If it
    // was set to "1" again, it goes, because the file already says so.
    return saved != changed.end() && saved->second == option.second;
  });
  return true;
}

BootstrapOptionGroup::BootstrapOptionGroup() : OptionGroup("BootstrapOptionGroup", L"Bootstrap Options", {}) {}
BootstrapOptionGroup* BootstrapOptionGroup::get() {
  // Loading is part of making the static object, so other threads wait for it and see a loaded
  // group. A failure is logged, and the group is handed out all the same.
  static auto* const group = [] {
    auto* const made = new BootstrapOptionGroup;
    Status status;
    if (!made->load(status, false)) AppLogMgr::appLog(AppLogMgr::eWarning, status.toString());
    return made;
  }();
  return group;
}

// ---- manager ----

OptionMgr* OptionMgr::get() {
  static auto* const manager = new OptionMgr;
  return manager;
}

// An empty list of names means every group.
bool OptionMgr::save(const std::vector<std::wstring>& names, Status& status, bool, bool, bool) {
  std::vector<OptionGroup*> chosen;
  {
    // The lock covers only the choice, so that slow file work does not hold up groups being made
    // or ended. The chosen groups must live until their save is done.
    std::lock_guard lock(groups().mutex);
    for (OptionGroup* group : groups().all)
      if (names.empty() || std::find(names.begin(), names.end(), ToIString(group->name())) != names.end())
        chosen.push_back(group);
  }
  bool isSaved = true;
  // The &= does not stop at a failure, so the remaining groups are still saved.
  for (OptionGroup* group : chosen) isSaved &= group->save(status);
  return isSaved;
}

std::wstring OptionMgr::userFolderId() const {
  std::lock_guard lock(m_mutex);
  return m_userFolderId;
}
void OptionMgr::userFolderId(const std::wstring& id) {
  std::lock_guard lock(m_mutex);
  m_userFolderId = id;
  // Done under the lock, so that two callers at once cannot leave PathInfo with a different id
  // than this object.
  PathInfo::userFolderId(id);
}

std::wstring globalOptionFileName() { return L"GlobalOptions"; }
std::wstring serverOptionFileName() { return L"ServerOptions"; }
}
