/*
 * Carries a string of bytes between an entity and a blob part, through a temporary file on each
 * trip. Before a segment is saved, a callback has the entity copy its bytes into a blob, and the
 * serializer writes them out. After a segment is loaded, the same callback has the entity find the
 * blob by its part name and copy the bytes back. A failed read gives "?" or "no blob" as the
 * bytes, so it shows when bytes are compared.
 */
#include "Tests/DataModel/Whole/Mesh.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"

#include <fstream>
#include <sstream>

namespace Qv::WholeTests {
namespace {
constexpr const wchar_t* folderName = L"Meshes";

struct MeshBlob : Blob {
  MeshBlob(Asset* asset, BlobPart* part) : Blob(asset, part) {}
  // Dirty until its part is stored, whatever the argument says.
  bool isDirtyForSave(bool) const override { return !blobPart()->isStored(); }
  std::string bytes;
};

struct MeshSerializer : BlobSerializer {
  MeshSerializer() : BlobSerializer(UniqueString::find(".mesh", true), /*shouldAutoload*/ true) {}
  Blob* doLoad(Asset* asset, BlobPart* part, Status&) const override {
    auto* const blob = new MeshBlob(asset, part);
    const TemporaryFile file(L"mesh");
    // Reads twice, since a save may load the blob, and the test may make one of the save's writes fail.
    blob->bytes = part->extractZipPartToFile(file) || part->extractZipPartToFile(file) ? readFile(file) : "?";
    return blob;
  }
  void doSave(Blob* blob, Status& status) const override {
    const TemporaryFile file(L"mesh");
    // The unnamed stream is destroyed at the end of this statement, which flushes and closes the
    // file before the part is made from it.
    std::ofstream(ToHString(file)) << static_cast<MeshBlob*>(blob)->bytes;
    if (!blob->blobPart()->createZipPartFromFile(file)) status.addError(L"The mesh could not be stored");
  }
};
}

std::string readFile(const std::wstring& path) {
  std::ifstream file(ToHString(path), std::ios::binary);
  std::ostringstream bytes;
  bytes << file.rdbuf();
  // Tests the input stream, not the output one. An empty file makes only the output stream fail,
  // so it still gives an empty string.
  return file ? bytes.str() : "?";
}

QV_IMPLEMENT_ENTITY_CLASS(Mesh, BlobSerializerTrigger, "", "WholeTests.Mesh", 0)

StrongRefCreator<Mesh> Mesh::make(Segment* segment, bool external) {
  static const MeshSerializer serializer;
  auto* const mesh = new Mesh(segment);
  mesh->m_bExternal = external;
  return created(mesh);
}

Mesh::Mesh(Segment* segment) : BlobSerializerTrigger(segment) { initializeMemberSetIfNeeded(); }
Mesh::Mesh(Segment* segment, uint64 id) : BlobSerializerTrigger(segment, id) { initializeMemberSetIfNeeded(); }

void Mesh::initializeMemberSet(std::uint32_t, MemberSet* set) {
  struct Callback : DataModelCallback {
    void onPreSegmentSave(Entity* entity) override { static_cast<Mesh*>(entity)->prepareSave(); }
    void onPostSegmentLoad(Entity* entity) override { static_cast<Mesh*>(entity)->load(); }
  };
  // Without ePersist the bytes are not saved with the entity, so prepareSave() and load() must
  // carry them.
  set->addNewMember("bytes", &m_bytes)->clear(Member::ePersist);
  set->addNewMember("external", &m_bExternal);
  // Static, so the pointer handed to the meta type stays valid after this call.
  static Callback callback;
  callback.performPreSegmentSave();
  callback.performPostSegmentLoad();
  s_metaType()->dataModelCallback(&callback);
}

// The entity gets a new part for other bytes.
void Mesh::bytes(const std::string& bytes) {
  const EntityChange change(this);
  m_bytes = bytes;
  partName({});
}

void Mesh::prepareSave() {
  IBlobFolder* const folder = asset()->blobFolder(folderName, /*isBlobFolder*/ false, /*create*/ true);
  BlobPart* const part = makeBlobPart(folder, L"Mesh", L"mesh", m_bExternal, /*owner*/ true, /*exactName*/ false);
  // A blob that the part already has is reused, and only its bytes are replaced.
  auto* const blob = part->blob() ? static_cast<MeshBlob*>(part->blob()) : new MeshBlob(asset(), part);
  blob->bytes = m_bytes;
  blob->markUsed();
}

void Mesh::load() {
  // Nothing is created here, so a missing folder, part or blob ends as "no blob".
  const BlobPartFolder* const folder =
      BlobPartFolder::from(asset()->blobFolder(folderName, /*isBlobFolder*/ false, /*create*/ false));
  const BlobPart* const part = folder ? folder->blobPart(partName()) : nullptr;
  m_bytes = part && part->blob() ? static_cast<MeshBlob*>(part->blob())->bytes : "no blob";
}
}
