#pragma once
// One entry of a crash-recovery list: a recovery copy, and information about the document from which it was made.
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Qv {
class AutoSavedFileInfo {
public:
  using CustomData = std::map<std::wstring, std::wstring>;

  AutoSavedFileInfo() = default;
  AutoSavedFileInfo(std::wstring fileName, std::wstring sourceFile, std::wstring autoSavedFile, std::wstring savedTime,
                    std::string docIdentifier, std::wstring contextFolderName, CustomData, std::string hubId,
                    std::wstring hubName, std::uint32_t processId);
  bool operator==(const AutoSavedFileInfo&) const = default;

  // The document's display name.
  const std::wstring& fileName() const { return m_fileName; }
  void fileName(const std::wstring& name) { m_fileName = name; }
  std::wstring fileNameWithExt() const;  // has the extension of the document's type, when that type is registered
  // The path of the document's own file; empty when it had none.
  const std::wstring& oriSourceFile() const { return m_sourceFile; }
  void oriSourceFile(const std::wstring& path) { m_sourceFile = path; }
  // The path of the copy.
  const std::wstring& autoSavedFile() const { return m_autoSavedFile; }
  void autoSavedFile(const std::wstring& path) { m_autoSavedFile = path; }
  // The local time of the backup, like 20240305T091502.
  const std::wstring& fileSavedTime() const { return m_savedTime; }
  void fileSavedTime(const std::wstring& time) { m_savedTime = time; }
  // The identifier of the document's type.
  const std::string& docIdentifier() const { return m_docIdentifier; }
  void docIdentifier(const std::string& identifier) { m_docIdentifier = identifier; }
  // The sub-folder with the copies of the changed documents that this document references. Empty when there is none.
  const std::wstring& contextFolderName() const { return m_contextFolderName; }
  void contextFolderName(const std::wstring& name) { m_contextFolderName = name; }
  const std::string& docHubId() const { return m_hubId; }
  void docHubId(const std::string& id) { m_hubId = id; }
  const std::wstring& docHubName() const { return m_hubName; }
  void docHubName(const std::wstring& name) { m_hubName = name; }
  // The process that the copy belongs to.
  std::uint32_t orvidaPID() const { return m_processId; }
  void orvidaPID(std::uint32_t id) { m_processId = id; }
  // False for the copy of an unchanged document. Such a copy is needed when links to changed documents lead through it.
  bool hasUnsavedChanges() const { return m_bUnsavedChanges; }
  void hasUnsavedChanges(bool has) { m_bUnsavedChanges = has; }

  // The data that receivers of the custom-data event have added. It also identifies a document without a file.
  std::wstring customAutoSaveDataByKey(const std::wstring& key) const;  // raises an alert when the key is absent
  bool customAutoSaveDataKeyExists(const std::wstring& key) const { return m_customData.contains(key); }
  std::vector<std::wstring> customAutoSaveDataKeys() const;  // in ascending order
  std::string lineageID() const;                             // empty when it is absent, like documentGuid()
  std::string documentGuid() const;
  std::string docFolderUrn() const;  // throws std::out_of_range when it is absent

private:
  std::string narrowValue(const std::wstring& key) const;

  std::wstring m_fileName;
  std::wstring m_sourceFile;
  std::wstring m_autoSavedFile;
  std::wstring m_savedTime;
  std::string m_docIdentifier;
  std::wstring m_contextFolderName;
  std::string m_hubId;
  std::wstring m_hubName;
  CustomData m_customData;
  std::uint32_t m_processId = 0;
  bool m_bUnsavedChanges = true;
};

using AutoSavedFiles = std::map<std::wstring, AutoSavedFileInfo>;  // the keys are the paths of the copies
}
