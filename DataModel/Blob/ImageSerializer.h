#pragma once
// An entity that holds one image of a document. The application sets the name of a file. Saves, copies, pastes, undo
// and redo keep the bytes of that file, and the entity can always name a file that holds them. DDS, EXR, HDR, JPEG, PNG
// and TIFF files are stored. For other files a save gives a warning.
//
// Other kinds of file can be stored too, if the application has a static object for the file extension:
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
  static const std::wstring& folderName();                    // the name of the asset's blob-part folder for images
  static std::wstring newPartName(const std::wstring& file);  // a new name like "Image.UUID.png"

  // The file that was set, while it exists. Otherwise this call writes the stored bytes into a temporary file and
  // returns its name. The application may write into the file: the next save of the asset stores the new content.
  const std::wstring& fileName() const;
  // The file must exist until the next save of the document.
  void fileName(const std::wstring& name, bool recordChange);
  const std::wstring& partName() const { return m_partName; }  // empty until the next save
  void partName(const std::wstring& name) { m_partName = name; }

  // Called when an undo or redo has brought the asset back. Meanwhile saves have stored nothing of the asset, and its
  // images may have lost their parts or files.
  static void findImagesAgain(const Asset*);
  // The hooks for saving, loading and cloning call these functions. The stream is null unless the entity is copied or
  // pasted.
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
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  QV_ENTITY_CLASS(ImageSerializer)

private:
  friend class ImageSerializerDataModelCallback;
  BlobPart* ownPart() const;  // the part in the asset's own package, even while a copy is being written
  void prepareOwnPart(BlobPartFolder&);
  void prepareCopy(BlobPartFolder&, CloningStream*);
  void copyBlobFile(IBlobFolder*, bool cloning);
  void bindTo(BlobPart&);
  void findImageAgain();

  std::wstring m_partName;
  mutable std::wstring m_fileName;
  // The part to which m_fileName belongs: the file was last stored there, or written out from there.
  std::wstring m_boundPartName;
};
using ImageSerializerMetaType = ConcreteEntityMetaType<ImageSerializer>;
}
