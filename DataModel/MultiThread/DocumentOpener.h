#pragma once
// Opens several documents in one call, side by side when the options allow it.
#include "Platform/Base/Status.h"

#include <boost/filesystem/path.hpp>
#include <memory>
#include <vector>

namespace Qv {
class Document;
class DocumentNode;

class DocumentOpener {
public:
  enum EOpenOption {    // the options can be combined
    eLoadSegments = 1,  // loads all entities of the documents
    eForceWait = 2,     // announces the documents only when all are open
    eForceNotUseMT = 4
  };

  // Each document is opened from its resolved path. When it is opened for reference, the file there may be a copy, and
  // stands for the original at the other path.
  DocumentOpener(const std::vector<boost::filesystem::path>& resolvedPaths,
                 const std::vector<boost::filesystem::path>& toPaths, bool forReference);
  DocumentOpener(std::vector<std::shared_ptr<DocumentNode>> nodes, bool forReference);

  // Call this once. The result replaces the former status. With `checkStatus`, an error in any document closes all
  // documents that this call has opened.
  void open(Status&, EOpenOption, bool checkStatus);

  unsigned documentsOpened() const { return static_cast<unsigned>(m_documents.size()); }
  // Null when the open failed, when the document was open already, and when a receiver of its events has closed it.
  Document* documentOpened(unsigned i) const { return m_documents[i]; }
  const Status& documentStatus(unsigned i) const { return m_documentStatuses[i]; }
  const Status& overallStatus() const { return m_status; }
  const std::vector<boost::filesystem::path>& filesResolvedPath() const { return m_filesResolvedPath; }
  const std::vector<boost::filesystem::path>& filesToPath() const { return m_filesToPath; }
  bool multiThreaded() const { return m_bMultiThreaded; }
  bool wereSegmentsLoaded() const { return m_bWereSegmentsLoaded; }
  bool hasOpened() const { return m_bHasOpened; }
  bool forceWait() const { return m_bForceWait; }
  bool forceNotUseMT() const { return m_bForceNotUseMT; }

private:
  std::vector<Document*> openItems();
  void loadSegments(const std::vector<Document*>&);
  void announce() const;

  std::vector<boost::filesystem::path> m_filesResolvedPath;
  std::vector<boost::filesystem::path> m_filesToPath;
  std::vector<std::shared_ptr<DocumentNode>> m_nodes;
  const bool m_bForReference;
  std::vector<Document*> m_documents;
  std::vector<Document*> m_needPostOpen;  // without referenced documents, whose post-open step has run already
  std::vector<Status> m_documentStatuses;
  Status m_status;
  bool m_bMultiThreaded = false;
  bool m_bWereSegmentsLoaded = false;
  bool m_bHasOpened = false;
  bool m_bForceWait = false;
  bool m_bForceNotUseMT = false;
};
}
