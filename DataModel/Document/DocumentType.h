#pragma once
// A type of document: its identifier and file extensions, and the data that new documents begin with. Each type
// registers itself with DocumentMgr.
#include "DataModel/Migration/MigrationInfo.h"

#include <functional>
#include <string>
#include <vector>

namespace Qv {
class Document;
class ImageSetResource;
class Segment;

class DocumentType {
public:
  using DocDataSegmentProvider = std::function<Segment*(const Document*)>;

  DocumentType(const std::string& identifier, const std::wstring& name, const std::wstring& description,
               const std::string& addIn, const std::string& defaultAssetType, std::vector<std::wstring> extensions,
               bool isOrvidaDocument, ImageSetResource* icon, const char* interfaceId, bool hideFileExtensions);
  DocumentType(const std::string& identifier, const std::wstring& extension, const std::wstring& name,
               const std::wstring& description, const std::string& addIn, const std::string& defaultAssetType,
               ImageSetResource* icon = nullptr, const char* interfaceId = nullptr);
  ~DocumentType();
  DocumentType(const DocumentType&) = delete;
  DocumentType& operator=(const DocumentType&) = delete;

  // The type of the default common-data server add-in. Null without such an add-in.
  static DocumentType* defaultDocumentType();
  static DocumentType* unitTestDocumentType();

  const std::string& identifier() const { return m_identifier; }
  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name) { m_name = name; }
  const std::wstring& description() const { return m_description; }
  void description(const std::wstring& description) { m_description = description; }
  const std::string& addIn() const { return m_addIn; }
  const std::string& defaultAssetType() const { return m_defaultAssetType; }
  ImageSetResource* icon() const { return m_pIcon; }          // not owned
  const char* interfaceId() const { return m_pInterfaceId; }  // Not owned. May be null.
  void interfaceId(const char* id) { m_pInterfaceId = id; }
  const std::vector<std::wstring>& extensions() const { return m_extensions; }  // each extension includes the point
  const std::wstring& extension() const;  // The first extension. Empty when there is none.
  void extension(const std::wstring& extension) { m_extensions.insert(m_extensions.begin(), extension); }
  bool isOrvidaDocument() const { return m_bOrvidaDocument; }
  bool isHideFileExtensions() const { return m_bHideFileExtensions; }
  DocDataSegmentProvider docDataSegmentProvider() const { return m_docDataSegmentProvider; }
  void setDocDataSegmentProvider(DocDataSegmentProvider provider) { m_docDataSegmentProvider = std::move(provider); }

  bool matchesByIdentifier(const std::string&) const;  // letter case doesn't matter
  // For the product's own types, letter case doesn't matter in the first extension.
  bool matchesByExtension(const std::wstring&) const;

  void appendDocumentMigrator(const std::string& name, unsigned number, const std::string& author,
                              const std::string& description, const std::string& module);

protected:
  friend class DocumentImpl;
  friend class DocumentMigrators;
  friend class DocumentManifestLoader;
  friend class DocumentManifestSaver;
  friend class MaxMigratorStateValidator;
  friend class MigrationDebugHelper;
  friend class TextCmdMetaTypesDumpData;
  friend class XmlDocumentStreamer;
  const std::vector<DocumentMigrationInfo>& documentMigrationInfos() const { return m_documentMigrationInfos; }
  const MaxMigratorNumbers& maxMigratorNumbers() const { return m_maxMigratorNumbers; }
  unsigned maxMigratorNumber(const std::string& module) const { return m_maxMigratorNumbers.of(module); }
  void maxMigratorNumber(const std::string& module, unsigned number) { m_maxMigratorNumbers[module] = number; }

private:
  std::string m_identifier;
  std::wstring m_name;
  std::wstring m_description;
  std::string m_addIn;
  std::string m_defaultAssetType;
  ImageSetResource* m_pIcon;
  std::vector<DocumentMigrationInfo> m_documentMigrationInfos;
  MaxMigratorNumbers m_maxMigratorNumbers;
  const char* m_pInterfaceId;
  std::vector<std::wstring> m_extensions;
  bool m_bOrvidaDocument;
  bool m_bHideFileExtensions;
  DocDataSegmentProvider m_docDataSegmentProvider;
};
}
