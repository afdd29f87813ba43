#pragma once
// Each writes one part of a package, from its start.
#include <string>

namespace Qv {
class Asset;
struct AssetManifest;
class Document;
struct DocumentManifest;
class IBinaryWriteStream;
class SaveContext;
class Status;

class IManifestSaver {
public:
  virtual ~IManifestSaver();
  virtual void doSave(Status&) = 0;
  virtual void doSetSaveContext(SaveContext*) = 0;  // the place that is written to, when it is not the own package
  void save(Status& status) { doSave(status); }
  void setSaveContext(SaveContext* context) { doSetSaveContext(context); }

protected:
  explicit IManifestSaver(IBinaryWriteStream* stream) : m_pStream(stream) {}
  IBinaryWriteStream* const m_pStream;
};

class AssetManifestSaver : public IManifestSaver {
public:
  AssetManifestSaver(IBinaryWriteStream* stream, Asset* asset, const std::wstring& name)  // empty: the asset's own
      : IManifestSaver(stream), m_pAsset(asset), m_name(name) {}
  void doSave(Status&) override;
  void doSetSaveContext(SaveContext* context) override { m_pSaveContext = context; }

  // What any form of the manifest says. Without a context: of the asset in its own package.
  static AssetManifest manifest(Asset*, SaveContext*);

private:
  Asset* const m_pAsset;
  SaveContext* m_pSaveContext = nullptr;
  const std::wstring m_name;
};

class DocumentManifestSaver : public IManifestSaver {
public:
  DocumentManifestSaver(IBinaryWriteStream* stream, Document* document)
      : IManifestSaver(stream), m_pDocument(document) {}
  void doSave(Status&) override;
  void doSetSaveContext(SaveContext* context) override { m_pSaveContext = context; }

  static DocumentManifest manifest(const Document*);  // what any form of it says, but for the links

private:
  Document* const m_pDocument;
  SaveContext* m_pSaveContext = nullptr;
};

class PropertyStreamSaver : public IManifestSaver {
public:
  PropertyStreamSaver(IBinaryWriteStream*, Document*);  // null: an empty text
  PropertyStreamSaver(IBinaryWriteStream* stream, std::string text) : IManifestSaver(stream), m_text(std::move(text)) {}
  void doSave(Status&) override;
  void doSetSaveContext(SaveContext*) override {}

private:
  const std::string m_text;  // JSON
};
}
