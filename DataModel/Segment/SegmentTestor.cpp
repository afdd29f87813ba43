/*
 * Hooks itself into a segment for as long as it lives, so that the segment can find the package or
 * XML document to use here. Either one is made when it is first asked for. save() writes only
 * those that were made.
 */
#include "DataModel/Segment/SegmentTestor.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
SegmentTestor::SegmentTestor(Segment* segment, const std::wstring& path, bool load)
    : m_pSegment(segment), m_bLoad(load), m_path(path) {
  segment->impl()->setSegmentTestor(this);
  if (load) segment->impl()->markUnloaded();
}

SegmentTestor::~SegmentTestor() {
  // The segment must outlive this object, though its impl() may be null by now.
  if (SegmentImpl* const segment = m_pSegment->impl()) segment->setSegmentTestor(nullptr);
}

const std::unique_ptr<ZipPackage>& SegmentTestor::zipPackage() {
  Status status;  // the streams report a missing package themselves
  if (!m_pZipPackage) m_pZipPackage = m_bLoad ? ZipPackage::open(m_path, status) : ZipPackage::create(m_path, status);
  return m_pZipPackage;
}

XMLDocument* SegmentTestor::xmlDocument() {
  if (!m_pXmlDocument && !m_bLoad) {
    m_pXmlDocument = std::make_unique<XMLDocument>();
    m_pXmlDocument->setRoot(m_pXmlDocument->createNode(L"Segment"));
  }
  return m_pXmlDocument.get();
}

void SegmentTestor::save(Status& status) {
  if (m_pZipPackage) m_pZipPackage->save(status);
  if (m_pXmlDocument) m_pXmlDocument->save(m_path, status);
  // A later xmlDocument() call starts a new document, while the package stays.
  m_pXmlDocument.reset();
}
}
