#pragma once
// One crash-recovery list in memory. RecoveryList.cpp shows its file.
#include "DataModel/AutoSave/AutoSavedFileInfo.h"
#include "Platform/Streams/Xml.h"

#include <boost/filesystem/path.hpp>
#include <functional>
#include <map>
#include <string>

namespace Qv {
class Document;
class Status;

std::wstring recoveryCopyStem(const std::wstring& recoveryPath);  // the file name without its endings
std::wstring recoveryEntryName(const std::wstring& recoveryPath);
std::wstring savedTimeNow();
XMLNode writeRecoveryManifestNode(XMLDocument&, const AutoSavedFileInfo&);  // makes a node that isn't attached yet
// The entry of a document as it is now, for this process and without a context folder. Fires the custom-data event.
AutoSavedFileInfo recoveryEntryOf(const Document*, const std::wstring& recoveryPath);

class RecoveryList {
public:
  enum EState { eMissing, eRead, eDamaged, eUnreadable };
  using IsOwn = std::function<bool(const std::wstring& recoveryPath)>;
  static constexpr const char* fileName = "AutoSavedFileList.xml";

  explicit RecoveryList(boost::filesystem::path file);  // empty until it is loaded

  // Keeps only entries of files that lie directly in `recoveryFolder` or in a real sub-folder of it, or that this
  // process has recorded. Anybody may have written the list, and the files that its records name get deleted.
  EState load(const boost::filesystem::path& recoveryFolder, const IsOwn& isOwn = {});
  bool save(Status&) const;  // replaces the file whole or not at all; alerts on failure
  // Like save(), but without an alert. If the file isn't flushed, it may be lost when the machine crashes.
  bool saveQuietly(bool flush) const;

  const AutoSavedFiles& records() const { return m_records; }
  std::vector<AutoSavedFileInfo> recordsInOrder() const;  // of the file
  const AutoSavedFileInfo* find(const std::wstring& recoveryPath) const;
  // The found record may have another path.
  const AutoSavedFileInfo* findByEntryName(const std::wstring& recoveryPath) const;
  bool hasEntryName(const std::wstring& recoveryPath) const { return findByEntryName(recoveryPath) != nullptr; }

  // Both replace the entry of the same name. The first function takes a record from recoveryEntryOf(), the second any
  // record.
  void putDocumentEntry(const AutoSavedFileInfo&);
  void putRecord(const AutoSavedFileInfo&);
  void remove(const std::wstring& recoveryPath);
  void claim(const std::wstring& recoveryPath);  // makes this process the owner
  void touch(const std::wstring& recoveryPath);  // sets the saved time to now

private:
  void put(const AutoSavedFileInfo&, const XMLNode&);
  void enter(AutoSavedFileInfo, const XMLNode&);

  const boost::filesystem::path m_file;
  XMLDocument m_document;
  AutoSavedFiles m_records;
  std::map<std::wstring, XMLNode> m_nodes;             // the keys are the paths of the copies
  std::map<std::wstring, std::wstring> m_pathsByName;  // the keys are the names of the entries
};
}
