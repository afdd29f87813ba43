#pragma once
// Accompanies the save of one document. It keeps a backup of the file while the save runs, and restores the change
// marks if the save fails. The file is replaced in one step, so it never has to be restored from the backup.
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
  // Returns a free name beside the file. Under this name, a version of the file can be kept that would be lost
  // otherwise.
  static std::wstring pathForOtherVersion(const std::wstring& path);
  // Keeps the file under such a name. No other process can take the name at the same time. Throws on failure.
  static std::wstring keepAsOtherVersion(const std::wstring& file, const std::wstring& path);
  // Whether the file contains a save that the document is not based on. Also true if the file can't be read, perhaps
  // because another program is writing it.
  static bool hasWorkOfOthers(const std::wstring& file, const Document*);

  enum ESaveState : std::uint32_t { eSaveOk = 1, eBackupFailed = 2, eSaveFailed = 4, eRestoreFailed = 8 };

  explicit DocumentSaveContext(Document* rootDocument);
  // Ends the save, so that the document can be saved again. If the file wasn't replaced, the assets get their change
  // marks back, so that the next save writes them.
  ~DocumentSaveContext();
  DocumentSaveContext(const DocumentSaveContext&) = delete;
  DocumentSaveContext& operator=(const DocumentSaveContext&) = delete;

  // Returns the reason why the document can't be saved to its path, or an empty text. Until startSaving(), the
  // application may still change the path.
  std::wstring refusal() const;
  void startSaving();  // from now on, the document counts as being saved, and no automatic backups of it are made
  void preSave(Status&);
  // Call this just before the document is written. It notes the marks of the assets, which they lose when they are
  // written. By then the receivers of assetSaving have made their changes.
  void beforeWrite();
  // Call this just before the file is replaced. Any thread may do so. If another program has written the file since it
  // was opened, that version is kept under another name. If this is impossible, the call throws.
  // It also deletes the backup. After the replacement, a backup could not be told from a copy that the user has made.
  // Pass true for `isOwnFile` if the package still reads the file, so that nobody else can have replaced it.
  void beforeReplace(bool isOwnFile);
  void postSave(Status&);
  void cancelSave(Status&);

  void setSaveState(ESaveState state) { m_eState = state; }  // any thread may call this
  bool statusOk() const { return m_eState == eSaveOk; }
  void fileReplaced() { m_bFileReplaced = true; }
  bool isSaveAs() const { return m_bSaveAs; }
  void isSaveAs(bool saveAs) { m_bSaveAs = saveAs; }
  // Set this if the user has not chosen the path. Then the save keeps a version that another program has written there.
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
  bool m_bStarted = false;  // this stays false when a save is refused because another save of the document is running
  std::optional<AutoSaveDisabler> m_noAutoSave;
  std::vector<AssetMarks> m_assets;
  EChangeType m_eDocumentChange = EChangeType::eClean;
  bool m_bWasMigrated = false;
  bool m_bSaveAs = false;
  bool m_bSparesWorkOfOthers;
  bool m_bSaveWithReference = false;
  bool m_bWasPathFree = false;  // there was no file at the path when the save began
  std::atomic<ESaveState> m_eState = eSaveOk;
  std::wstring m_backupPath;  // empty when there is no backup
  std::wstring m_otherVersionPath;
  bool m_bBackupRemoved = false;
  bool m_bFileReplaced = false;
};
}
