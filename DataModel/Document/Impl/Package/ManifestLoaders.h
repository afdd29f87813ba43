#pragma once
// Read the manifests of a package into a document that is being opened, or a document's manifest into a record. They
// throw if the manifest has a newer layout.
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
  DocumentManifestLoader() = default;  // use this for the functions that work on records
  DocumentManifestLoader(Document* document, const IBinaryReadStream* stream)
      : m_pDocument(document), m_pStream(stream) {}
  void load(Status&);  // if the links can't be read, the rest of the manifest isn't read either
  const std::vector<std::wstring>& visibleAssetNames() const { return m_visibleAssetNames; }
  const std::vector<std::wstring>& hiddenAssetNames() const { return m_hiddenAssetNames; }

  // For the manifests of closed files with layouts 6 to 20. A manifest that is written back keeps its layout.
  static bool load(const IBinaryReadStream*, DocumentManifest&);
  static bool writeUpdatedLinkInfos(DocumentManifest&, IBinaryWriteStream*);

  // Set the fields of the document from a manifest of either form. Call applyHead() before the links are loaded, and
  // applyTail() afterwards.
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
  Asset* load(Status&);  // Makes the asset with its segments. The data of the segments isn't read yet.
  static bool getAssetTypeId(ZipPart* manifest, std::string& typeId);

  // Does the same with a manifest that was read already. It may have either form.
  static Asset* load(Document*, AssetManifest, bool newGuids, Status&);
  // Returns a built-in type if no add-in has registered the asset's type.
  static const AssetType* assetType(const AssetManifest&);

private:
  Document* const m_pDocument;
  const IBinaryReadStream* const m_pStream;
  const bool m_bNewGuids;
};
}
