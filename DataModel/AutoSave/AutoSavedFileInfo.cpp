/*
 * Holds the values of one recovery entry as its constructor receives them. The document's lineage,
 * GUID and folder lie in the custom-data map under fixed keys, and their getters convert them to
 * narrow strings on each call. The file name with extension also depends on which document types
 * are registered at that moment.
 */
#include "DataModel/AutoSave/AutoSavedFileInfo.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
// No parameter sets m_bUnsavedChanges, so it stays true until hasUnsavedChanges(false) is called.
AutoSavedFileInfo::AutoSavedFileInfo(std::wstring fileName, std::wstring sourceFile, std::wstring autoSavedFile,
                                     std::wstring savedTime, std::string docIdentifier, std::wstring contextFolderName,
                                     CustomData customData, std::string hubId, std::wstring hubName,
                                     std::uint32_t processId)
    : m_fileName(std::move(fileName)),
      m_sourceFile(std::move(sourceFile)),
      m_autoSavedFile(std::move(autoSavedFile)),
      m_savedTime(std::move(savedTime)),
      m_docIdentifier(std::move(docIdentifier)),
      m_contextFolderName(std::move(contextFolderName)),
      m_hubId(std::move(hubId)),
      m_hubName(std::move(hubName)),
      m_customData(std::move(customData)),
      m_processId(processId) {}

std::wstring AutoSavedFileInfo::fileNameWithExt() const {
  const DocumentType* const type = DocumentMgr::get()->documentType(m_docIdentifier);
  // An extension that the name already has isn't added again: with .abc, both Plan and Plan.abc
  // give Plan.abc. The comparison is case-sensitive.
  return type && !m_fileName.ends_with(type->extension()) ? m_fileName + type->extension() : m_fileName;
}

std::wstring AutoSavedFileInfo::customAutoSaveDataByKey(const std::wstring& key) const {
  return QV_CHECK(customAutoSaveDataKeyExists(key), "false") ? m_customData.at(key) : std::wstring();
}

std::vector<std::wstring> AutoSavedFileInfo::customAutoSaveDataKeys() const {
  std::vector<std::wstring> keys;
  for (const auto& [key, value] : m_customData) keys.push_back(key);
  return keys;
}

// Looks for the key first, since at() throws when it is absent.
std::string AutoSavedFileInfo::narrowValue(const std::wstring& key) const {
  return customAutoSaveDataKeyExists(key) ? ToHString(m_customData.at(key)) : std::string();
}

std::string AutoSavedFileInfo::lineageID() const { return narrowValue(L"LineageId"); }
std::string AutoSavedFileInfo::documentGuid() const { return narrowValue(L"DocGuid"); }
std::string AutoSavedFileInfo::docFolderUrn() const { return ToHString(m_customData.at(L"FolderUrn")); }
}
