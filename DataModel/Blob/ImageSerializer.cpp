#include "DataModel/Blob/ImageSerializer.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/ImageBlob.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
bool isFile(const std::wstring& path) {
  boost::system::error_code error;
  return boost::filesystem::is_regular_file(path, error);
}

ImageBlob* imageOf(const BlobPart* part) { return part ? dynamic_cast<ImageBlob*>(part->blob()) : nullptr; }

// The folder for images in the cloning stream, in the save context that is attached to the asset, or in the asset
// itself.
IBlobFolder* images(const Entity* entity, CloningStream* stream, bool create) {
  const std::wstring& name = ImageSerializer::folderName();
  if (stream) return stream->blobFolder(name, /*isBlobFolder*/ false, create);
  return entity->asset() ? entity->asset()->blobFolder(name, /*isBlobFolder*/ false, create) : nullptr;
}
}

class ImageSerializerDataModelCallback : public DataModelCallback {
  static ImageSerializer* image(Entity* entity) { return static_cast<ImageSerializer*>(entity); }
  static void prepare(Entity* entity, CloningStream* stream) {
    if (IBlobFolder* const folder = images(entity, stream, /*create*/ true))
      image(entity)->prepareBlobPreSave(folder, stream);
  }
  static void sync(Entity* entity, CloningStream* stream) {
    if (IBlobFolder* const folder = images(entity, stream, /*create*/ stream != nullptr))
      image(entity)->syncToBlobAfterLoad(folder, stream);
  }

  void onPostLoad(Entity* entity, std::uint32_t, const IReadStreamBase*, Context context) override {
    if (context.isUndoRedoOrAbort()) image(entity)->findImageAgain();
  }
  void onPostSegmentLoad(Entity* entity) override { sync(entity, nullptr); }
  void onPreSegmentSave(Entity* entity) override { prepare(entity, nullptr); }
  void onPreCloneCopy(Entity* entity, CloningStream* stream, CloningContext*) override { prepare(entity, stream); }
  void onPostClonePaste(Entity* entity, CloningStream* stream, CloningContext*) override { sync(entity, stream); }
};

QV_IMPLEMENT_INTERFACE(ImageSerializer, "Qv::ImageSerializer", Entity)
QV_IMPLEMENT_ENTITY_CLASS(ImageSerializer, Entity, "", "830A2A2B-0AA9-4D6A-ACA1-F7A2B2A06573", 0)

StrongRefCreator<ImageSerializer> ImageSerializer::make(Segment* segment) {
  return created(new ImageSerializer(segment));
}

ImageSerializer::ImageSerializer(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
ImageSerializer::ImageSerializer(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void ImageSerializer::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("partName", &m_partName, "partName");
  set->addNewMember("fileName", &m_fileName, "fileName")->clear(Member::ePersist);
  static ImageSerializerDataModelCallback callback;
  callback.performPostSegmentLoad();
  callback.performPreSegmentSave();
  callback.performPreCloneCopy();
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

const std::wstring& ImageSerializer::folderName() {
  static const std::wstring name = L"Images";
  return name;
}

std::wstring ImageSerializer::newPartName(const std::wstring& file) {
  std::wstring extension = isFile(file) ? foldedCase(boost::filesystem::path(file).extension().wstring()) : L"";
  if (extension.size() < 2 || extension == L".jpeg") extension = L".jpg";
  if (extension == L".tiff") extension = L".tif";
  // This extension would make the part an external one.
  if (extension == BlobPart::externalSuffix()) extension += L"_";
  return L"Image." + fromUuid(UuidGenerator::generateRandomUuid()) + extension;
}

// ---- The file ----

BlobPart* ImageSerializer::ownPart() const {
  if (m_partName.empty() || !segment() || !asset()) return nullptr;
  const BlobPartFolder* const folder =
      BlobPartFolder::from(asset()->impl()->ownBlobLists().find(asset(), folderName()));
  return folder ? folder->blobPart(m_partName) : nullptr;
}

const std::wstring& ImageSerializer::fileName() const {
  const BlobPart* const part = ownPart();
  ImageBlob* const blob = imageOf(part);
  if (!blob) return m_fileName;
  const std::lock_guard lock(part->mutex());
  if (!part->isStored() || isFile(m_fileName)) return m_fileName;
  if (!blob->m_bUnwritten && !isFile(blob->m_fileName)) blob->chooseTemporaryFile();
  blob->writeOut();
  if (m_fileName != blob->m_fileName) m_fileName = blob->m_fileName;
  return m_fileName;
}

void ImageSerializer::fileName(const std::wstring& name, bool recordChange) {
  // A copy, since `name` may refer to m_fileName, which a receiver of the change may replace.
  const std::wstring file = name;
  const EntityChange change(this, DataChange::eTransacted, DataChange::eAll, DataChange::ePreAndPost, nullptr,
                            recordChange);
  m_fileName = file;
  m_partName.clear();
  m_boundPartName.clear();
  if (!file.empty() && asset() && isTransacting()) asset()->impl()->blobHistory().fileNamed(file);
}

// Scripts read the member m_fileName directly, and expect that the file exists. So fileName() writes it here.
VisitorResult ImageSerializer::accept(Visitor* visitor, bool returnPass) {
  if (!returnPass && dynamic_cast<JSONGetMembersVisitor*>(visitor)) fileName();
  return Entity::accept(visitor, returnPass);
}

// ---- Saving and copying ----

void ImageSerializer::prepareBlobPreSave(IBlobFolder* folder, CloningStream* stream) {
  folder->markUsed();
  BlobPartFolder* const parts = BlobPartFolder::from(folder);
  if (!parts || (m_fileName.empty() && m_partName.empty())) return;
  if (stream || asset()->impl()->saveContext())
    prepareCopy(*parts, stream);
  else
    prepareOwnPart(*parts);
}

void ImageSerializer::prepareOwnPart(BlobPartFolder& folder) {
  BlobPart* part = m_partName.empty() ? nullptr : folder.blobPart(m_partName);
  if (!part && m_fileName.empty()) return;
  if (!part || (!part->isStored() && !part->isExternal() && isFile(m_fileName))) {
    // A new name, since an empty part was named before its file existed, and may have the wrong extension.
    m_partName = newPartName(m_fileName);
    part = folder.makeBlobPart(m_partName, /*owner*/ false);
    if (isTransacting() && isFile(m_fileName)) asset()->impl()->blobHistory().fileStored(m_fileName, m_partName);
  }
  part->markUsed();
  const std::lock_guard lock(part->mutex());
  if (!part->blob() && !m_fileName.empty()) ImageBlob::make(asset(), part, m_fileName);
  if (part->blob()) part->blob()->markUsed();
  ImageBlob* const blob = imageOf(part);
  if (blob && blob->m_fileName != m_fileName && isFile(m_fileName)) blob->setFile(m_fileName);
  m_boundPartName = m_partName;
}

// Prepares the image's part in a copy or a cloning stream. It shares the stored bytes, unless the file is newer. An
// entity without a part gets a part name here. A save context takes that name away at its end. After a cloning stream
// the entity keeps the name, although its asset has no such part.
void ImageSerializer::prepareCopy(BlobPartFolder& folder, CloningStream* stream) {
  const BlobPart* const own = ownPart();
  if (!own && m_fileName.empty()) return;
  if (m_partName.empty()) {
    if (!stream) asset()->impl()->saveContext()->cacheImageSerializer(this);
    m_partName = newPartName(m_fileName);
  }
  BlobPart* const part = folder.blobPartByPath(m_partName, /*create*/ true, /*owner*/ false);
  if (!part) return;
  const std::lock_guard lock(part->mutex());
  if (part->blob() || part->isStored()) return;  // another entity shows the same image and has filled the part
  if (own) {
    const std::lock_guard ownLock(own->mutex());
    const ImageBlob* const blob = imageOf(own);
    const bool isCurrent = blob && blob->m_fileName == m_fileName && blob->isCurrent() && !own->isLost();
    if ((isCurrent || !isFile(m_fileName)) && part->shareContent(*own)) return;
  }
  ImageBlob::make(stream ? nullptr : asset(), part, fileName());
}

// ---- Loading, pasting and undoing ----

void ImageSerializer::syncToBlobAfterLoad(IBlobFolder* folder, CloningStream* stream) {
  copyBlobFile(folder, /*cloning*/ stream != nullptr);
}

// Binds the entity to its part after a load. A pasted image gets a file of its own, which nobody deletes, and at the
// next save a part of its own.
void ImageSerializer::copyBlobFile(IBlobFolder* folder, bool cloning) {
  const BlobPartFolder* const parts = BlobPartFolder::from(folder);
  BlobPart* const part = parts && !m_partName.empty() ? parts->blobPart(m_partName) : nullptr;
  if (!cloning) {
    if (part) bindTo(*part);
    return;
  }
  m_partName.clear();
  if (!part) return;
  const std::wstring file =
      (PathInfo::temporaryDirectory() / (fromUuid(UuidGenerator::generateRandomUuid()) + part->extension()))
          .generic_wstring();
  if (!part->extractZipPartToFile(file)) throw Exception(formatText(L"The image \"%1%\" could not be written.", file));
  m_fileName = file;
}

// Takes the file that belongs to the part. If that file has changed meanwhile, the stored bytes are written out anew.
void ImageSerializer::bindTo(BlobPart& part) {
  if (m_boundPartName == m_partName) return;
  const std::lock_guard lock(part.mutex());
  ImageBlob* const blob = imageOf(&part);
  if (!blob || !part.isStored()) return;
  if (!blob->isCurrent()) blob->chooseTemporaryFile();
  m_fileName = blob->m_fileName;
  m_boundPartName = m_partName;
}

void ImageSerializer::findImagesAgain(const Asset* asset) {
  if (asset->impl()->blobHistory().isEmpty()) return;
  std::vector<StrongRef<Entity>> entities;
  for (unsigned i = 0; i < asset->segments(); ++i) asset->segment(i)->entities(entities);
  for (const StrongRef<Entity>& entity : entities)
    if (auto* const image = dynamic_cast<ImageSerializer*>(entity.target())) image->findImageAgain();
}

// Called after an undo, redo or abort. The entity may have got back the name of a part or file that is gone. While the
// asset is deleted or undone, the package has no place for its parts. Then this is done when the asset comes back.
void ImageSerializer::findImageAgain() {
  if (!asset() || !asset()->impl()->belongsToDocument()) return;
  BlobHistory& history = asset()->impl()->blobHistory();
  const auto find = [&] {
    BlobPart* const part = ownPart();
    return part || m_partName.empty() ? part : history.takeBack(folderName(), m_partName);
  };
  BlobPart* part = find();
  if (!part) {
    if (const std::wstring stored = history.partOfFile(m_fileName); !stored.empty()) m_partName = stored;
    part = find();
  }
  if (!part || !part->blob()) m_boundPartName.clear();
  if (!part) return;
  if (!part->blob()) ImageBlob::make(asset(), part, std::wstring());
  bindTo(*part);
}
}
