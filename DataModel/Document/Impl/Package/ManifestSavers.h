#pragma once
// Each of these classes writes one part of a package, and replaces what the part contained.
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

  // The contents of the manifest for either form. Without a context, they are those for the asset's own package.
  static AssetManifest manifest(Asset*, SaveContext*);

private:
  Asset* const m_pAsset;
};

class DocumentManifestSaver : public IManifestSaver {
public:
  DocumentManifestSaver(IBinaryWriteStream* stream, Document* document)
      : IManifestSaver(stream), m_pDocument(document) {}
  void doSave(Status&) override;

  // The contents of the manifest for either form, without the links.
  static DocumentManifest manifest(const Document*);
  // Sets the type, which may be null, and its latest migrator numbers.
  static void setType(DocumentManifest&, const DocumentType*);

private:
  Document* const m_pDocument;
};

class PropertyStreamSaver : public IManifestSaver {
public:
  PropertyStreamSaver(IBinaryWriteStream*, Document*);  // without a document, the part gets an empty text
  PropertyStreamSaver(IBinaryWriteStream* stream, std::string text) : IManifestSaver(stream), m_text(std::move(text)) {}
  void doSave(Status&) override;

private:
  const std::string m_text;  // JSON
};
}
