#pragma once
// The crash-recovery folder, which all running instances of the application share:
//
//   AutoSavedFileList.xml   the main list
//   NAME.backup             a recovery copy: a package like any other
//   NAME.backup.entry       its announcement: a list with just its entry
//   NAME.backup.path        the new path to which a save was about to write its document
//   NAME.Blobs/             its external blobs
//   UUID_/, UUID/           a context folder (ContextFolder.h)
//   ID.running              locked by a process that runs (RunningInstances.h)
//
// A copy is whole on disk before its entry is written, and is deleted before its entry goes. So whenever a process is
// killed, the entries name whole copies or missing files, and readers drop the latter. The announcement stays as long
// as the copy: by it a copy is found that was not listed yet, or whose list was lost or damaged. When the two differ,
// it counts more than the entry.
#include "DataModel/AutoSave/Impl/RecoveryList.h"

namespace Qv {
class OtherInstances;
class Status;

class RecoveryFolder {
public:
  RecoveryFolder();  // the folder of the present user
  explicit RecoveryFolder(boost::filesystem::path path) : m_path(std::move(path)) {}
  const boost::filesystem::path& path() const { return m_path; }
  boost::filesystem::path crashRecoveryListPath(const std::wstring& subFolder = {}) const;

  AutoSavedFiles readList(const std::wstring& subFolder, const RecoveryList::IsOwn& = {}) const;
  // The one way to change the main list: lock the folder, load the list, edit it, and replace the file when `edit`
  // returns true. False when it doesn't, when the lock isn't free within two seconds, or when the file can't be read or
  // written; the status has the reason of the last two. A lost or damaged list is made anew first, from the
  // announcements of ended processes.
  bool changeList(const RecoveryList::IsOwn&, const std::function<bool(RecoveryList&)>& edit, Status&) const;
  bool changeList(const RecoveryList::IsOwn&, const std::function<bool(RecoveryList&)>& edit) const;

  static boost::filesystem::path blobsFolderOf(const boost::filesystem::path& copy);
  // Deletes the copy with its blobs and its meta file; a failure is logged.
  static bool deleteCopy(const std::wstring& recoveryPath);

  // Call this before the copy's file is written.
  static bool announceCopy(const AutoSavedFileInfo&, bool flush = false);
  // Whether the copy is there and has its announcement. After a power cut, that may be missing or empty.
  static bool isAnnounced(const std::wstring& recoveryPath);
  static void withdrawAnnouncement(const std::wstring& recoveryPath);  // also removes the note of the new path
  static void noteNewPath(const std::wstring& recoveryPath, const std::wstring& path);  // a failure is ignored
  static std::wstring newPathOf(const std::wstring& recoveryPath);                      // empty: none
  // Reads the main list, which first gets the copies that ended processes have announced and not listed.
  AutoSavedFiles readMainList(const RecoveryList::IsOwn&) const;
  // Makes this process the owner of the copy that the record names, and completes the record. The list gets the new
  // owner when it is next changed.
  enum EClaim { eClaimed, eTaken, eNotAnnounced };
  EClaim claimAnnounced(AutoSavedFileInfo& record) const;

  // Removes what killed processes have left: folders that no entry names, and incomplete files.
  void cleanUp() const;
  // Removes everything that `list` doesn't name and that no running instance is making. If the list is empty, its file
  // is removed, too. Call this inside changeList().
  bool removeUnlisted(const RecoveryList& list) const;
  bool copyDiagnosticFiles(const boost::filesystem::path& destination) const;  // copies the lists and meta files

private:
  // Includes copies of other processes.
  std::vector<AutoSavedFileInfo> copiesNewToList(const RecoveryList&, OtherInstances&) const;
  bool hasCopiesOfEnded(const RecoveryList& list) const;
  bool enterAnnounced(RecoveryList& list) const;  // returns whether there was a new entry
  bool removeLeftovers(const RecoveryList& list, bool withFiles) const;

  boost::filesystem::path m_path;
};
}
