#pragma once
// Which copies are recovered together, and in which order.
#include "DataModel/AutoSave/AutoSavedFileInfo.h"

#include <unordered_map>
#include <unordered_set>

namespace Qv {
// A document opens the files that it references. If one of them has a copy, that has to be open before: otherwise the
// file's older state takes its place, and the copy finds its path taken. So a plan holds the copies of all files that
// the document leads to, at any depth. A copy in a context folder brings along the copy that the folder belongs to,
// with all that this one needs. One plan serves for many documents, one after the other: to look at all copies for each
// would take the square of their number.
class RecoveryPlan {
public:
  struct Copy {
    AutoSavedFileInfo record;
    std::wstring mainCopy;  // that of the record in the main list: itself, or the one whose context folder holds it
  };

  // The document's own file when it was saved after the copy had been made, by the process that has made it. That may
  // have been under a new path. Else empty.
  static std::wstring supersedingFile(const AutoSavedFileInfo&);
  // The same for the copy and all in its context folder: nothing is left to recover.
  static bool isWholeSuperseded(const AutoSavedFileInfo&);
  // Whether the copy's context folder holds unsaved changes of other documents. They would be deleted with the copy.
  static bool holdsOtherWork(const AutoSavedFileInfo&);
  // Whether the copy holds no more than its document's file, since that was unchanged. The copy of a document in a
  // context may hold more: what was saved there, and links to changed parts.
  static bool isAsItsFile(const AutoSavedFileInfo&);

  explicit RecoveryPlan(const std::vector<AutoSavedFileInfo>& available);  // the newest first
  // The wanted copy and those that it needs, each after those that it references. No later answer has them again.
  std::vector<Copy> take(const AutoSavedFileInfo& wanted);

private:
  void enter(const AutoSavedFileInfo& mainRecord);
  std::vector<std::wstring> filesBelow(const std::wstring& file);

  std::unordered_map<std::wstring, Copy> m_available;                             // by the path of the copy
  std::unordered_map<std::wstring, std::wstring> m_copiesBySource;                // by the key of the document's file
  std::unordered_map<std::wstring, std::vector<std::wstring>> m_inContextFolder;  // by the main copy
  std::unordered_set<std::wstring> m_visited;                                     // for the present document
};
}
