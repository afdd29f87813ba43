#pragma once
// A reference in XML bulk streams.
#include "DataModel/MemberSet/RefMetaPersister.h"

#include <optional>

namespace Qv {
class XmlBulkStream;

struct RefXml {
  uint64 id = 0;
  RefPlace place;  // the segment in this place is that of the reference itself, or the one that a read has found
  // True when the target lies in the same segment as the reference. Then the other fields of `place` are empty.
  bool isOwnSegment = true;
  bool isOwnAsset = true;
  bool isOwnDocument = true;

  // An empty optional stands for a null reference. read() throws when the record is damaged.
  static void write(const std::optional<RefXml>& ref, XmlBulkStream* stream, const VisitorContext& context);
  static std::optional<RefXml> read(const XmlBulkStream* stream, const VisitorContext& context);
  // Called before a strong reference into another asset is written. The own asset must reference that asset. Otherwise
  // the target may not be loaded when the reference is read. If that reference is missing, it is added with an alert.
  // If the other asset lies in another document, this is impossible, and the function throws.
  static void verifyCrossAssetRef(const Segment& target, const std::string& metaTypeName,
                                  const VisitorContext& context);
};
}
