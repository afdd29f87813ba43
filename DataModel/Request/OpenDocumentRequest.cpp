#include "DataModel/Request/OpenDocumentRequest.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Utility/ExportedDistributedDesignFile.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Unpacks the archive and returns the path of its root document. After an error, which the status tells, the path is
// empty.
std::wstring unpack(ExportedDistributedDesignFile& archive, const std::wstring& file, Status& status) {
  std::wstring root;
  catchInto(status, L"Got an unknown exception when unpacking an archive.",
            [&] { root = archive.getRootAssemblyPath(); });
  if (root.empty())
    status.addError(formatText(L"The archive \"%1%\" cannot be unpacked, or names no document inside it.", file));
  return root;
}
}

void OpenDocumentRequest::execute(Status& status) {
  ExportedDistributedDesignFile archive(m_path);
  const std::wstring path = archive.isValid() ? unpack(archive, m_path, status) : m_path;
  // The folder is deleted at the end of this function, unless a document holds it.
  const std::shared_ptr<ArchiveFolder> unpacked = archive.folder();
  m_pDocument = archive.isValid() && path.empty()
                    ? nullptr
                    : DocumentMgr::get()->open(path, /*noUI*/ !m_bWithUI, /*noGraphics*/ !m_bWithUI, status, nullptr);
  if (!m_pDocument) {
    status.addError(
        StringTable::getLocalizedString("QvDataModel", "OpenDocumentRequestOpenFail", "document open failed"));
    return;
  }
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentFullyOpened(&event);
}
}
