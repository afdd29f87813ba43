#include "DataModel/Stream/XmlPart.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
bool loadXmlPart(const Segment& segment, const std::wstring& name, XMLDocument& document, Status& status) {
  if (const SegmentTestor* const testor = segment.impl()->segmentTestor()) return document.load(testor->path(), status);
  const ZipFolder* const folder = segment.impl()->storedFolder();
  return QV_CHECK(folder, "pFolder") && folder->extractPartToXmlDoc(document, name);
}

bool saveXmlPart(const Segment& segment, const std::wstring& name, const XMLDocument& document, IXmlWriteStream* stream,
                 Status& status) {
  if (stream) return document.save(stream, status);
  if (SegmentTestor* const testor = segment.impl()->segmentTestor()) {
    XMLDocument* const whole = testor->xmlDocument();
    if (whole) whole->root().pushBack(whole->importNode(document.root()));
    return whole;
  }
  ZipFolder* const folder = segment.impl()->streamFolder();
  return QV_CHECK(folder, "pFolder") && folder->createPartFromXmlDoc(document, name);
}
}
