#pragma once
// Writes the segments and blobs of the assets of one save, side by side when the options allow it.
#include "Platform/Base/Status.h"

#include <functional>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Blob;
class Document;
class SaveContext;
class Segment;

class SegmentSaver {
public:
  explicit SegmentSaver(Document*);     // writes assets with changes into the document's own package
  explicit SegmentSaver(SaveContext*);  // writes the assets of the context to the place that it names
  void save(Status&);                   // stops at the first failure and reports it in the status
  // The two passes of a save, for a backup. The first one calls the hooks of entities, which may change them.
  void prepare(Status&);
  void write(Status&);

  static bool isToBeSaved(const Asset*);    // whether a save of the document writes the asset
  static bool isPersisted(const Segment*);  // whether packages contain the segment
  // The folder that two of the segments would share in a package. Empty when each has a folder of its own.
  static std::string sharedFolder(const std::vector<std::string>& segmentNames);

private:
  void _selectAsset(Asset*);
  void _preSaveEntities();
  void runPass(Status&, const std::function<void(Status&)>& pass) const;
  std::vector<Blob*> blobsToWrite() const;
  void reportFailure(const Asset*, const char* errorCode, const wchar_t* what, const Status&) const;
  void tellWhatIsLeft(Status&) const;
  void tellOfLostReferences(Status&) const;
  bool isCancelled() const;

  Document* const m_pDocument = nullptr;
  SaveContext* const m_pSaveContext = nullptr;
  std::vector<Asset*> m_assets;
  std::vector<Segment*> m_segments;
  bool m_bMultiThread = false;
};
}
