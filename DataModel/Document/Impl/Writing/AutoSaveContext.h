#pragma once
// Writes a backup for crash recovery. It contains the same data as a save, in the form of the document's package. Only
// assets that have changed since the last backup or save are written; the others are copied. This class moves and
// deletes no files. The old backup is replaced when the new package is saved.
#include "DataModel/Document/Impl/Writing/WriteToDiskSaveContext.h"

namespace Qv {
class AutoSaveContext : public WriteToDiskSaveContext {
public:
  // The backup becomes "NAME.backup" in that sub-folder of the crash-recovery folder. The constructor makes the
  // sub-folder. If the name is empty, a random one is used. While built-in tests run, the backup is a scratch file.
  AutoSaveContext(Document*, const std::wstring& backupName, const std::wstring& subFolder, Status&);

  // When this is set, all loaded assets are written, even unchanged ones.
  void forced(bool forced) { m_bForced = forced; }
  // The last backup of this document since its last save, if there is one. This class only reads from it.
  void previousBackup(std::shared_ptr<ZipPackage> package) { m_pPreviousBackup = std::move(package); }
  // Null when there is no previous backup, or when it doesn't contain the asset.
  const ZipFolder* previousBackupAssetFolder(const std::wstring& assetName) const;
  bool isBinary() const override { return m_bBinary; }

protected:
  void initialize() override;
  const ZipFolder* folderToCopy(const Asset*) const override;

private:
  void addLinkToFactory();

  bool m_bForced = false;
  bool m_bBinary;
  std::shared_ptr<ZipPackage> m_pPreviousBackup;
};
}
