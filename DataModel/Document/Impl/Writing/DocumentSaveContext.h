#pragma once
// Accompanies the save of one document: a backup of its file while the save runs, and the change marks that come back
// when it fails. The file itself is replaced whole or not at all, so the backup is never put in its place.
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Document/Impl/DocumentImpl.h"

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Status;

class DocumentSaveContext {
public:
  // A free name beside the file, for a version of it that would otherwise be lost.
  static std::wstring pathForOtherVersion(const std::wstring& path);
  // Gives the file such a name as well, which no other process takes at the same time. Throws when that can't be done.
  static std::wstring keepAsOtherVersion(const std::wstring& file, const std::wstring& path);
  // Whether the file holds a save that the document is not based on, or can't be read, perhaps because it is being
  // written.
  static bool hasWorkOfOthers(const std::wstring& file, const Document*);

  enum ESaveState : std::uint32_t { eSaveOk = 1, eBackupFailed = 2, eSaveFailed = 4, eRestoreFailed = 8 };

  explicit DocumentSaveContext(Document* rootDocument);
  ~DocumentSaveContext();  // However the save has ended, the next one finds the document free and writes what is left.
  DocumentSaveContext(const DocumentSaveContext&) = delete;
  DocumentSaveContext& operator=(const DocumentSaveContext&) = delete;

  // Why the document can't be saved to its path. The application may give it another one until startSaving().
  std::wstring refusal() const;
  void startSaving();  // From now on the document counts as being saved, and has no backups.
  void preSave(Status&);
  // Just before the file is replaced, on any thread: if another program has written it since it was opened, that
  // version gets a name of its own, and the call throws when it can't be kept. Then the backup goes: the new file is
  // whole, and a backup left after the replacement could not be told from a copy that the user has made. `isOwnFile`:
  // the package still reads the file, so nobody else has replaced it.
  void beforeReplace(bool isOwnFile);
  void postSave(Status&);
  void cancelSave(Status&);

  void setSaveState(ESaveState state) { m_eState = state; }  // from any thread
  bool statusOk() const { return m_eState == eSaveOk; }
  void fileReplaced() { m_bFileReplaced = true; }
  bool isSaveAs() const { return m_bSaveAs; }
  void isSaveAs(bool saveAs) { m_bSaveAs = saveAs; }
  // The user has not chosen the path, and so not agreed to lose what another program has put there.
  void sparesWorkOfOthers(bool spares) { m_bSparesWorkOfOthers = spares; }
  bool saveWithReference() const { return m_bSaveWithReference; }
  void saveWithReference(bool with) { m_bSaveWithReference = with; }

private:
  struct AssetMarks {
    Asset* asset;
    EChangeType change;
    bool migrated;
  };
  void restoreAssets();
  void backupDocument();
  void keepOtherVersion();
  void endBackup(Status&, const char* failureKey, const char* failureText);

  Document* const m_pRootDocument;
  const DocumentImpl::Writing m_writing;
  bool m_bStarted = false;  // A save inside another one is refused before that.
  std::optional<AutoSaveDisabler> m_noAutoSave;
  std::vector<AssetMarks> m_assets;
  EChangeType m_eDocumentChange = EChangeType::eClean;
  bool m_bWasMigrated = false;
  bool m_bSaveAs = false;
  bool m_bSparesWorkOfOthers;
  bool m_bSaveWithReference = false;
  bool m_bWasPathFree = false;  // when the save began
  std::atomic<ESaveState> m_eState = eSaveOk;
  std::wstring m_backupPath;  // empty while there is no backup
  std::wstring m_otherVersionPath;
  bool m_bBackupRemoved = false;
  bool m_bFileReplaced = false;
};
}
