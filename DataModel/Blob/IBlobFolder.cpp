/*
 * Holds what both kinds of blob folder share: the owner, the lists that contain the folder, and
 * its place in the package. The lists come from the owner and must outlive the folder, whose
 * destructor takes it out of them.
 */
#include "DataModel/Blob/IBlobFolder.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Cloning/CloningStream.h"
#include "Platform/Streams/ZipFolder.h"

#include <utility>

namespace Qv {
IBlobFolder::IBlobFolder(Asset* asset, ZipFolder* zipFolder, const std::wstring& name)
    : m_pAsset(asset),
      m_lists(asset->impl()->blobLists()),
      m_pZipFolder(zipFolder),
      m_name(name),
      m_bOnDisk(zipFolder) {}

IBlobFolder::IBlobFolder(CloningStream* stream, ZipFolder* zipFolder, const std::wstring& name)
    : m_pCloningStream(stream),
      m_lists(stream->blobLists()),
      m_pZipFolder(zipFolder),
      m_name(name),
      m_bOnDisk(zipFolder) {}

IBlobFolder::~IBlobFolder() { m_lists._remove(this); }

void IBlobFolder::findZipFolderAgain() {
  // A folder that was never stored has nothing to find, and one in a cloning stream has no asset
  // to search.
  if (!m_pZipFolder || !m_pAsset) return;
  const ZipFolder* const assetFolder = m_pAsset->impl()->packageAssetFolder();
  m_pZipFolder = assetFolder ? assetFolder->getFolder(BlobLists::zipFolderName(m_name, multiLevelFolder())) : nullptr;
}

// Deletes by pointer, not by name, since a stored folder may spell the suffix of its name in another letter case.
void IBlobFolder::deleteZipFolder() { delete std::exchange(m_pZipFolder, nullptr); }
}
