#include "DataModel/Request/OpenDocumentRequest.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Utility/ExportedDistributedDesignFile.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"

namespace Qv {
void OpenDocumentRequest::execute(Status& status) {
  ExportedDistributedDesignFile archive(m_path);
  const std::wstring path = archive.isValid() ? archive.getRootAssemblyPath() : m_path;
  m_pDocument = DocumentMgr::get()->open(path, /*noUI*/ !m_bWithUI, /*noGraphics*/ !m_bWithUI, status, nullptr);
  if (!m_pDocument) {
    status.addError(
        StringTable::getLocalizedString("QvDataModel", "OpenDocumentRequestOpenFail", "document open failed"));
    return;
  }
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentFullyOpened(&event);
}
}
