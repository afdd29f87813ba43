/*
 * Edits the root parts of a package file without loading a document from it. The constructor opens
 * the package, the manifest is read on demand, the caller changes it in place and calls
 * manifestChanged(), and commit() writes it into the package and replaces the file. These steps
 * share one status, so an error while opening or reading makes a later commit() refuse. Only a
 * binary manifest can be written back.
 */
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkPersistence.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Streams/MadeFiles.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
std::unique_ptr<DocumentManifest> readBinary(const ZipPackage& package, Status& status) {
  const IBinaryReadStream* const stream = DocManifestStreamCreator(package.getRoot()).openManifestStream();
  if (!stream) return nullptr;
  auto manifest = std::make_unique<DocumentManifest>();
  // Stays false after an exception or when the layout is too new. The partly filled manifest is
  // then dropped, so that commit() can't write it back.
  bool isRead = false;
  catchInto(status, L"Got an unknown exception when loading document manifest.", [&] {
    stream->seek(0);
    isRead = DocumentManifestLoader::load(stream, *manifest);
  });
  return isRead ? std::move(manifest) : nullptr;
}

std::unique_ptr<DocumentManifest> readXml(const ZipPackage& package, Status& status) {
  std::unique_ptr<DocumentManifest> read;
  catchInto(status, L"Got an unknown exception when loading document manifest.", [&] {
    XMLDocument document(false);
    if (!package.getRoot()->extractPartToXmlDoc(document, XmlManifestStream::manifestFileName())) return;
    auto manifest = std::make_unique<DocumentManifest>();
    manifest->read(document.root());
    for (const XMLNode& node : document.root().child(XmlManifestStream::linksKey()).getChildren()) {
      const std::shared_ptr<LinkInfo> link = Link::load(node);
      manifest->m_links.push_back({link, link->useCount()});
    }
    // Set only after the last link has been read, so an exception on the way leaves null and not
    // half a manifest.
    read = std::move(manifest);
  });
  return read;
}
}

ClosedFileEditor::ClosedFileEditor(const std::wstring& path, const Document* opening)
    : m_path(path), m_pOpening(opening), m_pPackage(ZipPackage::open(path, m_status)) {}

ClosedFileEditor::~ClosedFileEditor() = default;

bool ClosedFileEditor::isWritable(const std::wstring& path) {
  boost::system::error_code error;
  return boost::filesystem::exists(path, error) && !OS::platformIsReadOnly(path);
}

bool ClosedFileEditor::hasManifestPart() const {
  // Looks only for the part. The result is also true when manifest() returns null because the
  // layout is too new.
  return m_pPackage && m_pPackage->getRoot()->getPart(IManifestStreamCreator::manifestFileName());
}

DocumentManifest* ClosedFileEditor::manifest() {
  // Only a success is kept. After a null result the next call reads again.
  if (!m_pManifest && m_pPackage) m_pManifest = readBinary(*m_pPackage, m_status);
  return m_pManifest.get();
}

const DocumentManifest* ClosedFileEditor::anyManifest() {
  // The binary form comes first. The XML form has a member of its own, which commit() never
  // writes.
  if (manifest() || !m_pPackage) return m_pManifest.get();
  if (!m_pXmlManifest) m_pXmlManifest = readXml(*m_pPackage, m_status);
  return m_pXmlManifest.get();
}

std::unique_ptr<const DocumentManifest> ClosedFileEditor::manifestIn(const ZipPackage& package) {
  // Errors end in this local status, so the caller sees a failure only as a null result.
  Status status;
  std::unique_ptr<const DocumentManifest> manifest = readBinary(package, status);
  return manifest ? std::move(manifest) : readXml(package, status);
}

void ClosedFileEditor::setProperties(const std::string& json) {
  if (!m_pPackage) return;
  PropertyStreamSaver(DocManifestStreamCreator(m_pPackage->getRoot()).createPropertyStream(), json).save(m_status);
  m_changedParts.push_back(IManifestStreamCreator::propertiesFileName);
}

void ClosedFileEditor::removeRedirections() {
  // The part is listed only if it was deleted, so that commit() doesn't replace the file for
  // nothing.
  if (m_pPackage && m_pPackage->getRoot()->deletePart(IManifestStreamCreator::redirectionsFileName))
    m_changedParts.push_back(IManifestStreamCreator::redirectionsFileName);
}

bool ClosedFileEditor::commit() {
  if (!m_pPackage || m_status.isError()) return false;
  // manifestChanged() requires that manifest() has returned a manifest before, since m_pManifest
  // is dereferenced here. The flag is cleared at once, so a second commit() without a new change
  // doesn't write the manifest again.
  if (std::exchange(m_bManifestChanged, false)) {
    // In the file this flag stands before the links and tells a reader whether any follow, so it
    // must fit the edited list.
    m_pManifest->m_bHasLinks = !m_pManifest->m_links.empty();
    DocumentManifestLoader::writeUpdatedLinkInfos(
        *m_pManifest, DocManifestStreamCreator(m_pPackage->getRoot()).createManifestStream());
    m_changedParts.push_back(IManifestStreamCreator::manifestFileName());
  }
  if (m_changedParts.empty()) return true;
  const Document* const document = m_pOpening ? m_pOpening : DocumentMgr::get()->document(m_path);
  ZipPackage* const open = document ? document->impl()->zipPackage() : nullptr;
  // A copy of a referenced file is made anew from its original. If only this class has written into the copy, the copy
  // contains no work that must be kept.
  const bool isOwnCopy = LinkUtility::isReferencedFilePath(m_path) &&
                         LinkUtility::getContextFolderFilePath(m_path).empty() && MadeFiles::areAsMade(m_path);
  bool isOpenFromIt = false;
  const bool saved = m_pPackage->save(m_status, [&] {
    // This runs before the file is replaced. Both questions are about the old file and could not
    // be answered after the save. The exception keeps the changes of the other program.
    if (!m_pPackage->readsFileAt(m_path)) throw std::runtime_error("Another program has changed the file meanwhile");
    isOpenFromIt = open && open->readsFileAt(m_path);
  });
  if (saved && isOwnCopy) MadeFiles::note(m_path);
  if (saved && isOpenFromIt) {
    AutoSaveGate::pass(document);
    open->adopt(*m_pPackage, m_changedParts);
  }
  // Cleared only now, since adopt() needs the list.
  m_changedParts.clear();
  return saved;
}
}
