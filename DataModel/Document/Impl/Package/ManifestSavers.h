#pragma once
// Each writes one part of a package, from its start.
#include <string>

namespace Qv {
class Asset;
struct AssetManifest;
class Document;
struct DocumentManifest;
class DocumentType;
class IBinaryWriteStream;
class SaveContext;
class Status;

class IManifestSaver {
public:
  virtual ~IManifestSaver();
  virtual void doSave(Status&) = 0;
  void save(Status& status) { doSave(status); }

protected:
  explicit IManifestSaver(IBinaryWriteStream* stream) : m_pStream(stream) {}
  IBinaryWriteStream* const m_pStream;
};

class AssetManifestSaver : public IManifestSaver {
public:
  AssetManifestSaver(IBinaryWriteStream* stream, Asset* asset) : IManifestSaver(stream), m_pAsset(asset) {}
  void doSave(Status&) override;

  // What the manifest says, in either form. Without a context it is that of the asset's own package.
  static AssetManifest manifest(Asset*, SaveContext*);

private:
  Asset* const m_pAsset;
};

class DocumentManifestSaver : public IManifestSaver {
public:
  DocumentManifestSaver(IBinaryWriteStream* stream, Document* document)
      : IManifestSaver(stream), m_pDocument(document) {}
  void doSave(Status&) override;

  static DocumentManifest manifest(const Document*);            // for either form, but without the links
  static void setType(DocumentManifest&, const DocumentType*);  // with its latest migrator numbers; it may be null

private:
  Document* const m_pDocument;
};

class PropertyStreamSaver : public IManifestSaver {
public:
  PropertyStreamSaver(IBinaryWriteStream*, Document*);  // null: an empty text
  PropertyStreamSaver(IBinaryWriteStream* stream, std::string text) : IManifestSaver(stream), m_text(std::move(text)) {}
  void doSave(Status&) override;

private:
  const std::string m_text;  // JSON
};
}
