#pragma once
// While this object lives, its segment is written to and read from a file of its own, outside any document.
#include <memory>
#include <string>

namespace Qv {
class Segment;
class Status;
class XMLDocument;
class ZipPackage;

// The persistence options choose between binary and XML. A written file is complete only after save().
class SegmentTestor {
public:
  SegmentTestor(Segment* segment, const std::wstring& path, bool load);  // load: the file exists and will be read
  ~SegmentTestor();
  SegmentTestor(const SegmentTestor&) = delete;
  SegmentTestor& operator=(const SegmentTestor&) = delete;

  const std::wstring& path() const { return m_path; }
  void path(const std::wstring& path) { m_path = path; }
  bool pathExists() const { return !m_path.empty(); }
  // From now on a meta stream of an older version fails to load, and does not mark the asset as migrating.
  void refuseOlderFiles() { m_bRefusesOlderFiles = true; }
  bool refusesOlderFiles() const { return m_bRefusesOlderFiles; }

  // Both are opened or made at the first call. The package is null when that failed. The document is null when the
  // testor only loads.
  const std::unique_ptr<ZipPackage>& zipPackage();
  XMLDocument* xmlDocument();
  void save(Status& status);

private:
  Segment* const m_pSegment;
  const bool m_bLoad;
  bool m_bRefusesOlderFiles = false;
  std::wstring m_path;
  std::unique_ptr<XMLDocument> m_pXmlDocument;
  std::unique_ptr<ZipPackage> m_pZipPackage;
};
}
