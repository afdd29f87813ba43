#pragma once
// Writes a crash-recovery backup, which holds what a save of the document would, in the form of its package. Only
// assets that have changed since the last backup or save are written; the others are copied. The context moves and
// deletes no file: the new backup takes the place of the old one when its package is saved.
#include "DataModel/Document/Impl/Writing/WriteToDiskSaveContext.h"

namespace Qv {
class AutoSaveContext : public WriteToDiskSaveContext {
public:
  // The file is "NAME.backup" in that sub-folder of the crash-recovery folder, which is made; while built-in tests run
  // it is a scratch file. An empty name stands for a new random one.
  AutoSaveContext(Document*, const std::wstring& backupName, const std::wstring& subFolder, Status&);

  void forced(bool forced) { m_bForced = forced; }  // every loaded asset is written
  // The last backup of this document object since its last save, if there is one. It is only read.
  void previousBackup(std::shared_ptr<ZipPackage> package) { m_pPreviousBackup = std::move(package); }
  const ZipFolder* previousBackupAssetFolder(const std::wstring& assetName) const;  // null when there is none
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
