/*
 * Settles on a type in the constructor: a registered one if possible, else a test type that the
 * finder itself owns.
 */
#include "DataModel/Utility/TestSupport/DocumentTypeFinder.h"

#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
DocumentTypeFinder::DocumentTypeFinder(const TextCommandParameters& parameters, unsigned index)
    : DocumentTypeFinder(ToHString(parameters.parameter(index))) {}

DocumentTypeFinder::DocumentTypeFinder(const std::string& name) {
  DocumentMgr* const mgr = DocumentMgr::get();
  if (!name.empty())
    m_pDocumentType = mgr->documentType(name);
  else
    m_pDocumentType = mgr->documentTypes() == 1 ? mgr->documentType(0u) : nullptr;
  // An empty name also gets here when several types are registered, since none of them is then
  // preferred.
  if (m_pDocumentType || !(name.empty() || name == "VelkornDocument")) return;
  m_pOwned = std::make_shared<DocumentType>("VelkornDocumentTesting", L"vkn", L"Velkorn Model",
                                            L"Velkorn default document type for testing", "Velkorn Document Testing",
                                            "VelkornAssetTesting", nullptr, nullptr);
  // Copies of the finder share the type that was made, so it lives until the last of them ends.
  m_pDocumentType = m_pOwned.get();
}
}
