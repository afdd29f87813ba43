#include "DataModel/Stream/XmlMetaStream.h"

#include "DataModel/Stream/XmlPart.h"
#include "Platform/Base/Status.h"

namespace Qv {
void XmlMetaStream::initialize(Status& status) {
  if (m_bReading && !loadXmlPart(*m_pSegment, metaStreamPartName(), m_document, status))
    status.addError(L"Initializing segment xml meta stream failed!");
}

void XmlMetaStream::terminate(Status& status) {
  if (!m_bReading && !saveXmlPart(*m_pSegment, metaStreamPartName(), m_document, m_pWriteStream, status))
    status.addError(L"Creating segment xml meta file failed!");
}

// The file of a testor has both streams of the segment below its root.
XMLNode XmlMetaStream::metaStreamNode() const {
  const XMLNode inner = rootNode().child(metaStreamKey());
  return inner.exists() ? inner : rootNode();
}

const std::wstring& XmlMetaStream::metaStreamPartName() {
  static const auto& name = *new std::wstring(L"MetaStream.xml");
  return name;
}
}
