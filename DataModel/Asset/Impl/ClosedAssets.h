#pragma once
// The closed assets of an open document. They are only in its package, in the state of the last save, but they still
// belong to the document. So code that writes the document or lists its contents must include them.
//
// The document's link manager keeps the links of closed assets, with one use for each reference.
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
    std::size_t place;  // the asset's position among the assets in memory when it was closed
    // The bases of the asset's records of external files, by their relative places.
    std::map<std::wstring, std::wstring> fileBases;
  };
  // An external file that has to move, and the part of the package whose record must then name the new file.
  struct MovedFile {
    ZipFolder* folder;
    std::wstring part;
    ExternalCopy copy;
  };

  explicit ClosedAssets(Document* document) : m_pDocument(document) {}
  void add(Asset*);  // call this while the asset still has its references
  const std::deque<One>& all() const { return m_assets; }

  bool contains(const boost::uuids::uuid&) const;
  boost::uuids::uuid active() const;  // the asset to activate when all are closed; nil when there is no visible one
  // True when a reference of a closed asset uses the link. The link may also be used by segments, which this ignores.
  bool usesLink(const std::wstring& name) const;
  // The name of a closed asset that references the given one; empty when there is none.
  std::wstring nameOfUser(const Asset*) const;
  // Adds the names of the closed assets to those of the assets in memory. Each name gets its former position.
  void addNames(std::vector<std::wstring>& names, bool hidden) const;

  ZipFolder* folder(const One&) const;
  // True when another program has overwritten the asset's data, so that nobody can read it any more.
  bool isLost(const One&) const;
  std::wstring lostText(const One&) const;
  // The external files that the asset needs in a package at the path. `folder` is the asset's own folder or a copy of
  // it.
  std::vector<MovedFile> filesToMove(const One&, ZipFolder& folder, const std::wstring& path, ExternalFiles&) const;
  void moveExternalFiles(Status&);  // moves the external files beside the document's new path

private:
  void noteActive(const Asset*);

  Document* const m_pDocument;
  boost::uuids::uuid m_activeGuid{};
  std::deque<One> m_assets;  // pointers into this list stay valid while copies are written, which need them
};
}
