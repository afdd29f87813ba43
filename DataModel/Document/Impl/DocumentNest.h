#pragma once
// One call's opening of some files, the roots, with all that their assets reference.
//
// 1. The files are read level by level, side by side. Each file is read once, and no worker waits for another.
// 2. A file fails when it, or any file that it leads to, cannot be read. Nothing is registered up to here.
// 3. From each root that is left, the caller's thread walks depth first in the order of the references. A document gets
//    its references after those below it, and is registered when another one first uses it. A reference to a file on
//    the walk's own path would close a cycle, and stays without a target.
// 4. What was read but not reached goes again.
//
// Receivers of the events in steps 1 and 3 may open files themselves. The nest then takes their document in place of
// the one that it has read. A root, or a file on the walk's path, cannot give way, so the receiver's open fails.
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
  using Request = FileRequest;
  struct File;
  struct Reference {
    DocumentImpl::PendingRefdAssetInfo stored;  // Without a source it only fetches a design for a crash recovery.
    std::shared_ptr<LinkInfo> link;
    File* target = nullptr;  // Null when the open does not follow the link.
    Asset* asset = nullptr;
  };
  struct File {
    Request request;
    std::wstring key;              // the registry's
    Document* document = nullptr;  // Null when the file has failed.
    std::wstring original;         // Its real path.
    Status status;                 // For a root: the errors of all that failed below it, or its cycles.
    bool isRoot = false;
    bool isRegistered = false;
    bool isVersionTold = false;  // A warning tells that it isn't what a referrer was saved with.

    enum EState { eRead, eUnreadable, eFailedBelow, eOnPath, eConnected } state = eRead;
    std::vector<Reference> references;
    std::vector<File*> referrers;
    std::optional<DocumentImpl::Busy> busy;  // No receiver of an event closes it while the nest runs.
  };

  explicit DocumentNest(bool parallel) : m_bParallel(parallel) {}
  const File& addRoot(Request);  // The file must not be open. Two paths of one file give one root.
  // A root that no other root references is left to the caller to register and to post-open.
  void open();

private:
  struct Unfollowed {  // A reference with an auxiliary or a derived link.
    Asset* source;
    std::wstring linkName;
    boost::uuids::uuid targetAsset;
  };

  File& fileFor(Request, bool mayBeOpen);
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
  const DocumentNest* m_pOuter = nullptr;  // whose event has started this one
  std::deque<File> m_files;                // The roots come first.
  std::size_t m_nRoots = 0;
  std::unordered_map<std::wstring, File*> m_filesByPath;  // Also by the registry's key.
  std::unordered_multiset<std::wstring> m_originalsOnPath;
  std::vector<Unfollowed> m_unfollowed;
};
}
