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

  // Nothing stands for a null reference. Damaged records throw.
  static void write(const std::optional<RefXml>& ref, XmlBulkStream* stream, const VisitorContext& context);
  static std::optional<RefXml> read(const XmlBulkStream* stream, const VisitorContext& context);
  // Before a strong reference into another asset is written: that must be referenced by the own one, or the target may
  // not be loaded when the reference is read. Makes good what is missing, or throws when it can't.
  static void verifyCrossAssetRef(const Segment& target, const std::string& metaTypeName,
                                  const VisitorContext& context);
};
}
