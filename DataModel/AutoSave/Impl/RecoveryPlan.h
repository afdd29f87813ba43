#pragma once
// Which copies are recovered together, and in which order.
#include "DataModel/AutoSave/AutoSavedFileInfo.h"

#include <unordered_map>
#include <unordered_set>

namespace Qv {
// A document opens the files that it references. If one of these files has a copy, the copy must be opened before:
// otherwise the older state in the file is used, and the copy finds its path taken. So a plan holds the copies of all
// files that the document leads to, at any depth. A copy in a context folder brings along the main copy of that folder,
// with all copies which that one needs. Use one plan for many documents, one after the other. If each had a plan of its
// own, the time would grow with the square of their number.
class RecoveryPlan {
public:
  struct Copy {
    AutoSavedFileInfo record;
    std::wstring mainCopy;  // the copy in the main list: this one, or the one whose context folder holds it
  };

  // The document's own file, if the process that has made the copy has saved the document later. That may have been
  // under a new path. Otherwise empty.
  static std::wstring supersedingFile(const AutoSavedFileInfo&);
  // Whether the copy and all copies in its context folder are superseded in this way, so that nothing is left to
  // recover.
  static bool isWholeSuperseded(const AutoSavedFileInfo&);
  // Whether the copy's context folder holds unsaved changes of other documents. They would be deleted with the copy.
  static bool holdsOtherWork(const AutoSavedFileInfo&);
  // Whether the copy holds no more than its document's file, since the document was unchanged. The copy of a document
  // in a context may hold more: what was saved there, and links to changed parts.
  static bool isAsItsFile(const AutoSavedFileInfo&);

  explicit RecoveryPlan(const std::vector<AutoSavedFileInfo>& available);  // the newest copies come first
  // Returns the wanted copy and those that it needs, each after those that it references. Later calls don't return them
  // again.
  std::vector<Copy> take(const AutoSavedFileInfo& wanted);

private:
  void enter(const AutoSavedFileInfo& mainRecord);
  std::vector<std::wstring> filesBelow(const std::wstring& file);

  std::unordered_map<std::wstring, Copy> m_available;               // the keys are the paths of the copies
  std::unordered_map<std::wstring, std::wstring> m_copiesBySource;  // the keys are those of the documents' files
  // The keys are the paths of the main copies.
  std::unordered_map<std::wstring, std::vector<std::wstring>> m_inContextFolder;
  std::unordered_set<std::wstring> m_visited;  // the copies that were visited for the present document
};
}
