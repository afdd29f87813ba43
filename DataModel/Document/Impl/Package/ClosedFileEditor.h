#pragma once
// Changes the manifest and other root parts of a package on disk, without opening it as a document. commit() replaces
// the file. If that fails, the old file stays as it was. If a document is open from the file, it uses the new file from
// then on, so that its next save doesn't report a change by another program.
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
  static bool isWritable(const std::wstring& path);  // true when the file exists and is not read-only

  bool isOpen() const { return m_pPackage != nullptr; }
  bool hasManifestPart() const;
  const Status& status() const { return m_status; }  // the reason why the file could not be opened or saved

  // The first call reads the manifest. Null when the file has no binary manifest, or one of a layout that can't be
  // written back.
  DocumentManifest* manifest();
  const DocumentManifest* anyManifest();  // For callers that only read. This also returns an XML manifest.
  // Use this for the package of an open document.
  static std::unique_ptr<const DocumentManifest> manifestIn(const ZipPackage&);
  void manifestChanged() { m_bManifestChanged = true; }
  void setProperties(const std::string& json);
  void removeRedirections();

  bool commit();  // Saves the file if anything has changed. Returns false when the file could not be opened or saved.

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
