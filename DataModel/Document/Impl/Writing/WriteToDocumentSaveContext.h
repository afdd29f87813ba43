#pragma once
// Writes assets into the package of an open document. There they get new guids, and names that aren't used yet.
#include "DataModel/Document/Impl/Writing/SaveContext.h"

#include <set>
#include <unordered_map>

namespace Qv {
class AssetUuidGenerator;

class WriteToDocumentSaveContext : public SaveContext {
public:
  // Takes ownership of the generator of guids, which may be null.
  WriteToDocumentSaveContext(std::vector<Asset*> assets, Document* target, std::unique_ptr<AssetUuidGenerator>);
  ~WriteToDocumentSaveContext() override;
  void initialize(Status&);  // chooses the guids, attaches the context and tells receivers of events

  const std::wstring& uniqueAssetName(const Asset*) const;
  bool isCopiedAsset(const Asset* asset) const { return m_assetSet.contains(asset); }

  ZipFolder* assetFolder(Asset*) override;
  const boost::uuids::uuid& documentIdentifier() const override;
  // Also true if the assets are in the target already.
  bool bothAssetsSaved(const Asset*, const Asset*) const override;
  const boost::uuids::uuid& guid(const Asset*) override;
  bool isCopyingAssetToDocument() const override { return true; }
  const std::wstring& assetName(const Asset* asset) const override { return uniqueAssetName(asset); }
  std::wstring externalBlobsBase() const override;
  ExternalFiles& externalFiles() const override;

private:
  void _assignAssetGuids(Status&);
  void _assignUniqueAssetNames();
  bool isInTarget(const Asset*) const;

  Document* const m_pTargetDocument;
  const std::unique_ptr<AssetUuidGenerator> m_pUuidGenerator;
  std::set<boost::uuids::uuid> m_guidsInTarget;
  std::unordered_map<const Asset*, std::wstring> m_uniqueAssetNames;
  std::unordered_map<const Asset*, boost::uuids::uuid> m_assetGuids;
};
}
