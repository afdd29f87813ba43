#pragma once
// Opens some files, the roots, and all documents that their assets reference. One object serves one call.
//
// 1. The nest reads the files level by level, several at the same time. It reads each file once, and no worker waits
//    for another.
// 2. A file fails when it, or any file below it, cannot be read. Until here no document is registered.
// 3. From each remaining root, the calling thread walks depth first in the order of the references. A document gets its
//    references after the documents below it got theirs, and is registered when another document first uses it. A
//    reference to a file on the path of this walk would close a cycle, so it gets no target.
// 4. The nest deletes documents that it has read, but that this walk has not reached.
//
// Receivers of the events in steps 1 and 3 may open files themselves. The nest then uses their document instead of the
// one that it has read. But it can't do so for a root or for a file on the path of the walk. Then the receiver's open
// fails.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/Status.h"

#include <deque>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
class LinkInfo;

class DocumentNest {
public:
  static constexpr const wchar_t* unknownException = L"Got an unknown exception when loading document.";
  struct File;
  struct Reference {
    // In a crash recovery, this may only serve to fetch a configured design. Then it has no source.
    DocumentImpl::PendingRefdAssetInfo stored;
    std::shared_ptr<LinkInfo> link;
    File* target = nullptr;  // null when the open does not follow the link
    Asset* asset = nullptr;
  };
  struct File {
    FileRequest request;
    std::wstring key;              // the key of the registry of documents
    Document* document = nullptr;  // null when the file has failed
    std::wstring original;         // the real path of the file
    Status status;                 // for a root, this has the errors of all files below it, and its cycles
    bool isRoot = false;
    bool isRegistered = false;
    bool isVersionTold = false;  // the user was warned that a referrer was saved with another version of this file

    enum EState { eRead, eUnreadable, eFailedBelow, eOnPath, eConnected } state = eRead;
    std::vector<Reference> references;
    std::vector<File*> referrers;
    // While the nest runs, this keeps receivers of events from closing the document.
    std::optional<DocumentImpl::Busy> busy;
  };

  explicit DocumentNest(bool parallel) : m_bParallel(parallel) {}
  // The file must not be open yet. When two paths name the same file, there is only one root for them.
  const File& addRoot(FileRequest);
  // If no other root references a root, the caller must register and post-open it.
  void open();

private:
  struct Unfollowed {  // a reference that the open does not follow, because its link is auxiliary or derived
    Asset* source;
    std::wstring linkName;
    boost::uuids::uuid targetAsset;
  };

  File& fileFor(FileRequest, bool mayBeOpen);
  static void takeOpenDocument(File&, Document*);
  static bool isHeldByOuterNest(const std::wstring& key);
  void readFiles(std::size_t begin, std::size_t end);
  static void read(File&);
  void findTargets(File&);
  void spreadFailures();
  void connect(File& root);
  bool isCycle(const File& target) const;
  void bind(File&);
  void use(File&) const;
  void bindUnfollowed();
  void dropUnconnected();

  const bool m_bParallel;
  const DocumentNest* m_pOuter = nullptr;  // the nest during which this one was started, by a receiver of an event
  std::deque<File> m_files;                // the roots come first
  std::size_t m_nRoots = 0;
  std::unordered_map<std::wstring, File*> m_filesByPath;  // the keys are paths, and also keys of the registry
  std::unordered_multiset<std::wstring> m_originalsOnPath;
  std::vector<Unfollowed> m_unfollowed;
};
}
