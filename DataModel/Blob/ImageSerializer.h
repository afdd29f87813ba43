#pragma once
// The entity that puts one image into a document. The application names a file; saves, copies, pastes, undo and redo
// keep its bytes, and the entity answers a file that holds them. DDS, EXR, HDR, JPEG, PNG and TIFF files are stored;
// for others a save warns.
//
// Any other kind of file is kept in the same way once the application has a static object for its extension:
//   static Qv::ImageBlobSerializer anyFile(Qv::UniqueString::find(".bin", true));
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class BlobPart;
class BlobPartFolder;
class CloningStream;
class IBlobFolder;
class ImageBlob;

class ImageSerializer : public Entity {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static StrongRefCreator<ImageSerializer> make(Segment*);
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static const std::wstring& folderName();                    // of the asset's blob-part folder for images
  static std::wstring newPartName(const std::wstring& file);  // "Image.UUID.png"

  // The file that was set, as long as it is there; else a temporary file with the stored bytes, written at this call.
  // What the application writes into it is stored when the asset is next saved.
  const std::wstring& fileName() const;
  // The file must stay until the next save of the document.
  void fileName(const std::wstring& name, bool recordChange);
  const std::wstring& partName() const { return m_partName; }  // empty until the next save
  void partName(const std::wstring& name) { m_partName = name; }

  // Called when an undo or redo has brought the asset back. While it was away, saves have stored nothing of it, and its
  // images may have lost their parts or files.
  static void findImagesAgain(const Asset*);
  // The hooks of saving, loading and cloning call these. The stream is null unless the entity is copied or pasted.
  virtual void prepareBlobPreSave(IBlobFolder*, CloningStream*);
  virtual void syncToBlobAfterLoad(IBlobFolder*, CloningStream*);
  virtual void doTransactPostCreate() {}
  virtual void doTransactPreDelete() {}

  VisitorResult accept(Visitor*, bool returnPass) override;

protected:
  explicit ImageSerializer(Segment*);
  ImageSerializer(Segment*, uint64 id);
  ~ImageSerializer() override = default;
  std::wstring onToString() override { return {}; }
  QV_ENTITY_CLASS(ImageSerializer)

private:
  friend class ImageSerializerDataModelCallback;
  BlobPart* ownPart() const;  // in the asset's own package, whatever is being written
  void prepareOwnPart(BlobPartFolder&);
  void prepareCopy(BlobPartFolder&, CloningStream*);
  void copyBlobFile(IBlobFolder*, bool cloning);
  void bindTo(BlobPart&);
  void findImageAgain();

  std::wstring m_partName;
  mutable std::wstring m_fileName;
  std::wstring m_boundPartName;  // the part that the file was last stored in or taken from
};
using ImageSerializerMetaType = ConcreteEntityMetaType<ImageSerializer>;
}
