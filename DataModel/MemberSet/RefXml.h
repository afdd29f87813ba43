#pragma once
// A reference in XML bulk streams.
#include "DataModel/MemberSet/RefMetaPersister.h"

#include <optional>

namespace Qv {
class XmlBulkStream;

struct RefXml {
  uint64 id = 0;
  RefPlace place;            // its segment is the record's own, or what was found when it was read
  bool isOwnSegment = true;  // of the record; then the rest of the place stays empty
  bool isOwnAsset = true;
  bool isOwnDocument = true;

  // An empty optional stands for a null reference. A damaged record throws.
  static void write(const std::optional<RefXml>& ref, XmlBulkStream* stream, const VisitorContext& context);
  static std::optional<RefXml> read(const XmlBulkStream* stream, const VisitorContext& context);
  // Called before a strong reference into another asset is written. The own asset must reference that asset, or the
  // target may not be loaded when the reference is read. When it doesn't, an alert is raised and the asset reference is
  // added; into another document that can't be done, and this throws.
  static void verifyCrossAssetRef(const Segment& target, const std::string& metaTypeName,
                                  const VisitorContext& context);
};
}
