#pragma once
// Read the manifests of a package into an opening document, or a document's manifest into a record. Files of a newer
// layout throw.
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
struct DocumentManifest;
class IBinaryReadStream;
class IBinaryWriteStream;
class Status;
class ZipPart;

class DocumentManifestLoader {
public:
  DocumentManifestLoader() = default;  // for the operations on records
  DocumentManifestLoader(Document* document, const IBinaryReadStream* stream)
      : m_pDocument(document), m_pStream(stream) {}
  void load(Status&);  // ends after the links when they fail
  const std::vector<std::wstring>& visibleAssetNames() const { return m_visibleAssetNames; }
  const std::vector<std::wstring>& hiddenAssetNames() const { return m_hiddenAssetNames; }

  // For manifests of closed files, of the layouts 6 to 20. What is written back has the layout that was read.
  static bool load(const IBinaryReadStream*, DocumentManifest&);
  static bool writeUpdatedLinkInfos(DocumentManifest&, IBinaryWriteStream*);

private:
  void applyHead(const DocumentManifest&) const;
  void applyTail(const DocumentManifest&) const;

  Document* m_pDocument = nullptr;
  const IBinaryReadStream* m_pStream = nullptr;
  std::vector<std::wstring> m_visibleAssetNames;
  std::vector<std::wstring> m_hiddenAssetNames;
};

class AssetManifestLoader {
public:
  AssetManifestLoader(Document* document, const IBinaryReadStream* stream, bool newGuids)
      : m_pDocument(document), m_pStream(stream), m_bNewGuids(newGuids) {}
  Asset* load(Status&);  // the asset with its segments, of which only the meta data is read
  static bool getAssetTypeId(ZipPart* manifest, std::string& typeId);

private:
  Document* const m_pDocument;
  const IBinaryReadStream* const m_pStream;
  const bool m_bNewGuids;
};
}
