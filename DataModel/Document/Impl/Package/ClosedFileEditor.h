#pragma once
// Changes the root parts of a package on disk without opening it as a document: the record of the manifest is edited in
// memory, and the file is replaced once, whole or not at all. When a document is open from the file, it goes on with
// the new one, so that its next save doesn't take the edit for another program's.
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "Platform/Base/Status.h"

#include <memory>
#include <string>

namespace Qv {
class Document;
class ZipPackage;

class ClosedFileEditor {
public:
  // `opening` is a document of that file that the document manager doesn't list yet.
  explicit ClosedFileEditor(const std::wstring& path, const Document* opening = nullptr);
  ~ClosedFileEditor();
  static bool isWritable(const std::wstring& path);  // it exists and is not read-only

  bool isOpen() const { return m_pPackage != nullptr; }
  bool hasManifestPart() const;
  const Status& status() const { return m_status; }  // why the file could not be opened or saved

  // Read at the first call. Null when the file has no binary manifest, or one of a layout that can't be written back.
  DocumentManifest* manifest();
  const DocumentManifest* anyManifest();  // the same for readers, who can also use one in XML
  static std::unique_ptr<const DocumentManifest> manifestIn(const ZipPackage&);  // for the package of an open document
  void manifestChanged() { m_bManifestChanged = true; }
  void setProperties(const std::string& json);
  void removeRedirections();

  bool commit();  // saves the file if anything has changed; false when it could not be opened or saved

private:
  const std::wstring m_path;
  const Document* const m_pOpening;
  Status m_status;
  std::unique_ptr<ZipPackage> m_pPackage;
  std::unique_ptr<DocumentManifest> m_pManifest;
  std::unique_ptr<const DocumentManifest> m_pXmlManifest;
  bool m_bManifestChanged = false;
  std::vector<std::wstring> m_changedParts;
};
}
