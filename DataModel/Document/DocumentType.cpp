#include "DataModel/Document/DocumentType.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
DocumentType::DocumentType(const std::string& identifier, const std::wstring& name, const std::wstring& description,
                           const std::string& addIn, const std::string& defaultAssetType,
                           std::vector<std::wstring> extensions, bool isOrvidaDocument, ImageSetResource* icon,
                           const char* interfaceId, bool hideFileExtensions)
    : m_identifier(identifier),
      m_name(name),
      m_description(description),
      m_addIn(addIn),
      m_defaultAssetType(defaultAssetType),
      m_pIcon(icon),
      m_maxMigratorNumbers{{DocumentMigrationInfo::appModuleName(), 1}},
      m_pInterfaceId(interfaceId),
      m_extensions(std::move(extensions)),
      m_bOrvidaDocument(isOrvidaDocument),
      m_bHideFileExtensions(hideFileExtensions) {
  DocumentMgr::get()->registerType(this);
}

DocumentType::DocumentType(const std::string& identifier, const std::wstring& extension, const std::wstring& name,
                           const std::wstring& description, const std::string& addIn,
                           const std::string& defaultAssetType, ImageSetResource* icon, const char* interfaceId)
    : DocumentType(identifier, name, description, addIn, defaultAssetType, {extension}, /*isOrvidaDocument*/ true, icon,
                   interfaceId, /*hideFileExtensions*/ true) {}

DocumentType::~DocumentType() {
  if (!OperationContext::isOperationActive(OperationContext::eShutdown)) DocumentMgr::get()->unregisterType(this);
}

DocumentType* DocumentType::defaultDocumentType() {
  const AddIn* const addIn = AddInMgr::defaultCommonDataServerAddIn();
  if (!QV_CHECK(addIn)) return nullptr;
  static DocumentType type(addIn->docTypeId(), addIn->docTypeExt(), addIn->docTypeName(), addIn->docTypeDesc(),
                           addIn->assetTypeAddinId(), addIn->assetTypeId(), nullptr, nullptr);
  return &type;
}

DocumentType* DocumentType::unitTestDocumentType() {
  static DocumentType type("UnitTestDocType", L".ut", L"UnitTestDocument", L"UnitTest Document Type", "",
                           "UnitTestAssetTypeId", nullptr, nullptr);
  return &type;
}

const std::wstring& DocumentType::extension() const {
  static const std::wstring none;
  return m_extensions.empty() ? none : m_extensions.front();
}

bool DocumentType::matchesByIdentifier(const std::string& identifier) const {
  return equalIgnoreCase(m_identifier, identifier);
}

bool DocumentType::matchesByExtension(const std::wstring& extension) const {
  if (m_bOrvidaDocument && !m_extensions.empty() && equalIgnoreCase(m_extensions.front(), extension)) return true;
  return std::find(m_extensions.begin(), m_extensions.end(), extension) != m_extensions.end();
}

void DocumentType::appendDocumentMigrator(const std::string& name, unsigned number, const std::string& author,
                                          const std::string& description, const std::string& module) {
  m_maxMigratorNumbers.append(m_documentMigrationInfos, {name, number, author, description, module});
}
}
