#pragma once
// Read the manifests of a package into an opening document, or a document's manifest into a record. Files of a newer
// layout throw.
#include <string>
#include <vector>

namespace Qv {
class Asset;
struct AssetManifest;
class AssetType;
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

  // What a manifest of any form means for the document: before its links are loaded, and afterwards.
  static void applyHead(Document*, const DocumentManifest&);
  static void applyTail(Document*, const DocumentManifest&);

private:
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

  // The same from a manifest that has been read already, whatever its form.
  static Asset* load(Document*, AssetManifest, bool newGuids, Status&);
  static const AssetType* assetType(const AssetManifest&);  // or a built-in one when no add-in has registered it

private:
  Document* const m_pDocument;
  const IBinaryReadStream* const m_pStream;
  const bool m_bNewGuids;
};
}
