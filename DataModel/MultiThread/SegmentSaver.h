#pragma once
// Writes the segments and blobs of the assets of one save, side by side when the options allow it.
#include "Platform/Base/Status.h"

#include <vector>

namespace Qv {
class Asset;
class Document;
class SaveContext;
class Segment;

class SegmentSaver {
public:
  explicit SegmentSaver(Document*);     // the assets with changes, into the document's own package
  explicit SegmentSaver(SaveContext*);  // the assets of the context, into its place
  void save(Status&);                   // stops at the first failure; one status for all

  static bool isToBeSaved(const Asset*);    // by a save of its document
  static bool isPersisted(const Segment*);  // whether packages hold it

private:
  void _selectAsset(Asset*);
  void _preSaveEntities();
  void saveSegments();
  void saveSegment(std::size_t index);
  bool isCancelled() const;

  Document* const m_pDocument = nullptr;
  SaveContext* const m_pSaveContext = nullptr;
  std::vector<Segment*> m_segments;
  std::vector<Status> m_segmentStatuses;
  bool m_bMultiThread = false;
};
}
