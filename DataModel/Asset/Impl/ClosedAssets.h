#pragma once
// The assets that an open document has only in its package, since they were closed. They belong to it as they were last
// saved: whoever writes the document, or asks what it holds, needs or names, asks here as well as the assets in memory.
//
// The document's link manager keeps their links, with a use for each of their references.
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"

#include <cstddef>
#include <deque>

namespace Qv {
class Asset;
class Document;
class ExternalFiles;
class Status;
class ZipFolder;

class ClosedAssets {
public:
  struct One {
    AssetManifest manifest;
    std::size_t place;                               // among the assets in memory, when it was closed
    std::map<std::wstring, std::wstring> fileBases;  // of its records of external files, by their relative places
  };
  struct MovedFile {  // an external file, and the part of the package whose record shall name its copy
    ZipFolder* folder;
    std::wstring part;
    ExternalCopy copy;
  };

  explicit ClosedAssets(Document* document) : m_pDocument(document) {}
  void add(Asset*);  // while it still has its references
  const std::deque<One>& all() const { return m_assets; }

  bool contains(const boost::uuids::uuid&) const;
  boost::uuids::uuid active() const;              // the one to activate when all are closed; nil without a visible one
  bool usesLink(const std::wstring& name) const;  // for a reference; segments may use others
  std::wstring nameOfUser(const Asset*) const;    // of one that references the asset; else empty
  // Adds theirs to those of the assets in memory, each where it was.
  void addNames(std::vector<std::wstring>& names, bool hidden) const;

  ZipFolder* folder(const One&) const;
  bool isLost(const One&) const;  // Another program has written over its data, which nobody can read any more.
  std::wstring lostText(const One&) const;
  // The external files that a package at the path needs for the asset, whose folder is its own or a copy.
  std::vector<MovedFile> filesToMove(const One&, ZipFolder& folder, const std::wstring& path, ExternalFiles&) const;
  void moveExternalFiles(Status&);  // They follow the document to its path.

private:
  void noteActive(const Asset*);

  Document* const m_pDocument;
  boost::uuids::uuid m_activeGuid{};
  std::deque<One> m_assets;  // Copies that are being written point to some.
};
}
