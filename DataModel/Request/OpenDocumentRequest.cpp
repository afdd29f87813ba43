#include "DataModel/Request/OpenDocumentRequest.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"

namespace Qv {
void OpenDocumentRequest::execute(Status& status) {
  m_pDocument = DocumentMgr::get()->open(m_path, /*noUI*/ !m_bWithUI, /*noGraphics*/ !m_bWithUI, status, nullptr);
  if (!m_pDocument) {
    status.addError(
        StringTable::getLocalizedString("QvDataModel", "OpenDocumentRequestOpenFail", "document open failed"));
    return;
  }
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentFullyOpened(&event);
}
}
