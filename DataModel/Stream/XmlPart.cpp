#include "DataModel/Stream/XmlPart.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
bool loadXmlPart(const Segment& segment, const std::wstring& name, XMLDocument& document, Status& status) {
  if (const SegmentTestor* const pTestor = segment.impl()->segmentTestor())
    return document.load(pTestor->path(), status);
  const ZipFolder* const pFolder = segment.impl()->streamFolder();
  return QV_CHECK(pFolder) && pFolder->extractPartToXmlDoc(document, name);
}

bool saveXmlPart(const Segment& segment, const std::wstring& name, const XMLDocument& document,
                 IXmlWriteStream* pStream, Status& status) {
  if (pStream) return document.save(pStream, status);
  if (SegmentTestor* const pTestor = segment.impl()->segmentTestor()) {
    XMLDocument* const pWhole = pTestor->xmlDocument();
    if (pWhole) pWhole->root().pushBack(pWhole->importNode(document.root()));
    return pWhole;
  }
  ZipFolder* const pFolder = segment.impl()->streamFolder();
  return QV_CHECK(pFolder) && pFolder->createPartFromXmlDoc(document, name);
}
}
