/*
 * Gives tests two kinds of entity whose text lives in a blob, and helpers that edit, save and read
 * documents. A note holds new text in memory until a callback before the save moves it into a
 * blob, whose serializer writes it to a part through a temporary file. A chart keeps no text
 * itself: the blob in its folder has it and is loaded on demand. Both callbacks mark what they
 * use, since a save sweeps what stays unmarked. Reading ends in contents(), where "?" stands for
 * text or bytes that could not be read.
 */
#include "Tests/DataModel/Blob/Blobs.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipPackage.h"

#include <fstream>
#include <random>

namespace Qv {
namespace {
// A file that can't be opened gives "?", an empty one "". Streaming an empty buffer sets the fail
// bit of the output stream, not of the file, so the test of the file below still tells the two
// apart.
std::string bytesOfFile(const std::wstring& path) {
  std::ifstream file(ToHString(path), std::ios::binary);
  std::ostringstream bytes;
  bytes << file.rdbuf();
  return file ? bytes.str() : "?";
}

struct NoteBlob : Blob {
  NoteBlob(Asset* asset, BlobPart* part) : Blob(asset, part) {}
  // Text in the blob means that it still waits to be stored. The serializer clears it after
  // success, so a failed save leaves the blob dirty for the next one.
  bool isDirtyForSave(bool) const override { return !text.empty(); }
  std::string text;
};

struct NoteSerializer : BlobSerializer {
  NoteSerializer() : BlobSerializer(UniqueString::find(".note", true), /*shouldAutoload*/ true) {}
  // Does not read the part, so a loaded blob has no text and isn't dirty. Note::storedText() reads
  // the part itself.
  Blob* doLoad(Asset* asset, BlobPart* part, Status&) const override { return new NoteBlob(asset, part); }
  void doSave(Blob* blob, Status& status) const override {
    const TemporaryFile file(L"note");
    std::string& text = static_cast<NoteBlob*>(blob)->text;
    // The unnamed stream closes at the end of the statement, so the bytes are in the file before
    // the next line reads it.
    std::ofstream(ToHString(file)) << text;
    // Returns before the text is cleared, which keeps it for another attempt and for storedText().
    if (!blob->blobPart()->createZipPartFromFile(file)) return status.addError(L"The note could not be stored");
    text.clear();
  }
};

struct ChartBlob : Blob {
  ChartBlob(Asset* asset, BlobFolder* folder, std::string text) : Blob(asset, folder), text(std::move(text)) {}
  const std::string text;
};

struct ChartSerializer : BlobSerializer {
  ChartSerializer() : BlobSerializer(UniqueString::find("chart", true), /*shouldAutoload*/ true) {}
  Blob* doLoad(Asset* asset, BlobFolder* folder, Status&) const override {
    const TemporaryFile file(L"chart");
    // Null if the folder has no archive yet, for example when it has just been created.
    return folder->extractZipArchiveToFile(file) ? new ChartBlob(asset, folder, bytesOfFile(file)) : nullptr;
  }
  void doSave(Blob* blob, Status& status) const override {
    const TemporaryFile file(L"chart");
    std::ofstream(ToHString(file)) << static_cast<ChartBlob*>(blob)->text;
    if (!blob->blobFolder()->createZipArchiveFromFile(file)) status.addError(L"The chart could not be stored");
  }
};
}

QV_IMPLEMENT_ENTITY_CLASS(Note, BlobSerializerTrigger, "", "0B5C2E52-6E0B-4C0E-8A55-1F7A3D9C4E21", 0)

StrongRefCreator<Note> Note::make(Segment* segment, const std::string& text, bool external) {
  // Constructed by the first call and kept until the program ends, so it also serves documents
  // that are opened later.
  static const NoteSerializer serializer;
  auto* const note = new Note(segment);
  note->m_text = text;
  note->m_bExternal = external;
  return created(note);
}

Note::Note(Segment* segment) : BlobSerializerTrigger(segment) { initializeMemberSetIfNeeded(); }
Note::Note(Segment* segment, uint64 id) : BlobSerializerTrigger(segment, id) { initializeMemberSetIfNeeded(); }

void Note::initializeMemberSet(std::uint32_t, MemberSet* set) {
  struct Callback : DataModelCallback {
    void onPreSegmentSave(Entity* entity) override {
      static_cast<Note*>(entity)->prepare(entity->asset()->blobFolder(L"Notes", false, true));
    }
    void onPostSegmentLoad(Entity* entity) override {
      static_cast<Note*>(entity)->m_lastPartName = static_cast<Note*>(entity)->partName();
    }
  };
  // The text is not added to the set, so a loaded note starts with an empty m_text and its text
  // has to come from the part.
  set->addNewMember("external", &m_bExternal);
  // Static because the meta type keeps the pointer beyond this call.
  static Callback callback;
  callback.performPreSegmentSave();
  callback.performPostSegmentLoad();
  s_metaType()->dataModelCallback(&callback);
}

// Runs before each save of the segment. An ordinary save hands over pending text, or just marks
// the blob if there is none. A copy needs the text in any case, since its folder doesn't have the
// part yet.
void Note::prepare(IBlobFolder* folder) {
  const bool isCopy = asset()->impl()->saveContext();
  const std::string text = isCopy && m_text.empty() ? storedText() : m_text;
  // Stops before a part is made, so an unreadable note does not end up in the copy as a question
  // mark.
  if (text == "?") throw std::runtime_error("The note can't be read");
  BlobPart* const part = makeBlobPart(folder, L"Note", L"note", m_bExternal, /*owner*/ true, /*exactName*/ false);
  auto* const blob = part->blob() ? static_cast<NoteBlob*>(part->blob()) : new NoteBlob(asset(), part);
  // Leaves the blob's text alone if there is nothing new, since it may hold text from a save that
  // failed.
  if (!text.empty()) blob->text = text;
  blob->markUsed();
  // A copy must not change the note: m_text may still wait for the note's own save, and
  // m_lastPartName must go on naming the part in its own document.
  if (isCopy) return;
  m_text.clear();
  m_lastPartName = partName();
}

// Searches the asset's own lists, so that the source is still found while a copy is written
// elsewhere. Null before the first save, when the folder or the name is missing.
BlobPart* Note::part() const {
  const BlobPartFolder* const folder = BlobPartFolder::from(asset()->impl()->ownBlobLists().find(asset(), L"Notes"));
  return folder ? folder->blobPart(m_lastPartName) : nullptr;
}

// Gives what has been handed to the blob or the part, not m_text. A note that was never saved
// therefore gives "?", and one with a newer text gives the old text until the next save.
std::string Note::storedText() const {
  if (const auto* const blob = part() ? static_cast<const NoteBlob*>(part()->blob()) : nullptr;
      blob && !blob->text.empty())
    return blob->text;  // the save that should have stored the text has failed
  const TemporaryFile file(L"note");
  return part() && part()->extractZipPartToFile(file) ? bytesOfFile(file) : "?";
}

QV_IMPLEMENT_ENTITY_CLASS(Chart, Entity, "", "7C0E9B64-1D0F-4B55-9C3A-2F8E6A41D7B0", 0)

StrongRefCreator<Chart> Chart::make(Segment* segment, const std::string& text) {
  static const ChartSerializer serializer;
  auto* const folder = static_cast<BlobFolder*>(segment->asset()->blobFolder(L"Chart", true, /*create*/ true));
  // The folder holds the blob from here on and blob({}) finds it, so the entity keeps no pointer.
  new ChartBlob(segment->asset(), folder, text);
  return created(new Chart(segment));
}

void Chart::initializeMemberSet(std::uint32_t, MemberSet*) {
  struct Callback : DataModelCallback {
    void onPreSegmentSave(Entity* entity) override { static_cast<Chart*>(entity)->prepare(); }
  };
  static Callback callback;
  callback.performPreSegmentSave();
  s_metaType()->dataModelCallback(&callback);
}

std::string Chart::text() const {
  auto* const folder = static_cast<BlobFolder*>(asset()->impl()->ownBlobLists().find(asset(), L"Chart"));
  Status status;
  // The status is dropped because a failed load shows as a missing blob, which becomes "?" below.
  if (folder) folder->loadData(status);
  return folder && folder->blob({}) ? static_cast<const ChartBlob*>(folder->blob({}))->text : "?";
}

void Chart::prepare() const {
  auto* const folder = static_cast<BlobFolder*>(asset()->blobFolder(L"Chart", true, /*create*/ true));
  // The text comes from the asset's own lists, while the folder here can be the one of the copy.
  if (!folder->blob({})) new ChartBlob(asset(), folder, text());  // only a copy or a backup needs a new blob
  // Blob and folder are marked separately, as the save sweeps unmarked ones of either kind.
  folder->blob({})->markUsed();
  folder->markUsed();
}

std::wstring BlobsTest::writeFile(const std::string& name, const std::string& bytes) const {
  std::ofstream(m_folder.path() / name, std::ios::binary) << bytes;
  return path(name);
}

std::string BlobsTest::readFile(const std::wstring& path) { return bytesOfFile(path); }

// The same seed gives the same bytes in each run. They hardly compress, which lets a test predict
// the size of a package.
std::string BlobsTest::randomBytes(std::size_t count, unsigned seed) {
  std::mt19937 random(seed);
  std::string bytes(count, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// For a.design this lists a.Blobs. With the error code a missing folder gives an empty list
// instead of an exception. The lock file is left out because it belongs to no blob.
std::vector<std::filesystem::path> BlobsTest::externalFiles(const std::wstring& document) {
  std::vector<std::filesystem::path> files;
  std::error_code none;
  for (const std::filesystem::path& file :
       std::filesystem::directory_iterator(std::filesystem::path(document).replace_extension("Blobs"), none))
    if (file.filename() != ".lock") files.push_back(file);
  return files;
}

// Reads the package directly, so it shows what was written and not what a document has in memory.
// The search is case-sensitive and covers the whole name with its folders, so an asset's name
// finds its parts.
std::vector<std::string> BlobsTest::partsOf(const std::wstring& package, const std::string& containing) {
  const Zip::Reader reader(ToHString(package));
  std::vector<std::string> names;
  for (const Zip::Entry& entry : reader.entries())
    if (!entry.isFolder() && entry.name.find(containing) != std::string::npos) names.push_back(entry.name);
  return names;
}

Segment* BlobsTest::design(const Asset* asset) { return asset->segment(SegmentType::eDesign); }

Document* BlobsTest::open(const std::wstring& path, bool initialize) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  // A null document skips the loop, so a failed open is reported by the check below and returned
  // as null.
  for (unsigned i = 0; document && initialize && i < document->allAssets(); ++i)
    document->allAsset(i)->fullyInitializeIfNeeded(status);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  return document;
}

void BlobsTest::save(Document* document) {
  Status status;
  EXPECT_TRUE(document->save(status, nullptr) && status.isOk()) << ToHString(status.toString());
  // Files are deleted apart from the save itself, so a test that checks the directory right away
  // could otherwise still see them.
  document->impl()->externalFiles().waitForCleanUp();
}

void BlobsTest::saveElsewhere(const std::wstring& path, const std::string& text) {
  Status status;
  // Its own instance, separate from that of an open document, as another process would have.
  ExternalFiles files;
  const TemporaryFile note(L"note");
  std::ofstream(ToHString(note)) << text;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path, status);
  for (unsigned i = 0; i < package->getRoot()->folders(); ++i) {
    ZipFolder* const notes = package->getRoot()->folder(i)->getFolder(L"Notes.BlobParts");
    for (unsigned j = 0; notes && j < notes->parts(); ++j) {
      const std::wstring name = notes->part(j)->getName();
      if (const std::optional<ExternalRecord> old = ExternalRecord::read(notes->part(j));
          old && name.ends_with(L".lnk")) {
        // Drops the four characters of ".lnk", so "x.note.lnk" reserves a file for "x.note".
        const ExternalRecord record = files.reserve({path, L"elsewhere", name.substr(0, name.size() - 4), L""}, path);
        EXPECT_TRUE(files.store(note, record, path));
        // The old file is released only after the new one is stored, and the record keeps its name
        // so that the note still finds its part.
        files.release(*old, path);
        record.write(*notes, name);
      } else {
        notes->createPartFromFile(note, name);
      }
    }
  }
  EXPECT_TRUE(package->save(status)) << ToHString(status.toString());
  // Comes after the package is saved, because until then the package on disk still names the
  // released files.
  files.commit(path, *package);
}

StrongRef<ImageSerializer> BlobsTest::image(const Asset* asset, const std::string& name) {
  return StrongRef<ImageSerializer>(design(asset)->rootEntity(name));
}

void BlobsTest::setImage(Asset* asset, const std::string& name, const std::wstring& file) {
  TransactionUtil::Transactor transaction(asset, "");
  if (file.empty()) {
    design(asset)->removeRoot(name);
  } else {
    // An existing image keeps its entity and gets only a new file name, so an undo leads back to
    // the earlier file of the same image.
    if (!image(asset, name)) design(asset)->addRoot(ImageSerializer::make(design(asset)), name);
    image(asset, name)->fileName(file, /*recordChange*/ true);
  }
  asset->markDirty(/*newRevision*/ true);
  transaction.commit();
}

void BlobsTest::addNote(Asset* asset, const std::string& name, const std::string& text, bool external) {
  TransactionUtil::Transactor transaction(asset, "");
  // The text stays in memory until the next save, so contents() shows "?" for the note until then.
  design(asset)->addRoot(Note::make(design(asset), text, external), name);
  asset->markDirty(/*newRevision*/ true);
  transaction.commit();
}

void BlobsTest::addChart(Asset* asset, const std::string& name, const std::string& text) {
  TransactionUtil::Transactor transaction(asset, "");
  design(asset)->addRoot(Chart::make(design(asset), text), name);
  asset->markDirty(/*newRevision*/ true);
  transaction.commit();
}

BlobsTest::Images BlobsTest::contents(Document* document) {
  Images images;
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    const Asset* const asset = document->allAsset(i);
    std::vector<std::string> names;
    design(asset)->rootEntityIds(names);
    for (const std::string& name : names) {
      const StrongRef<Entity> entity = design(asset)->rootEntity(name);
      // A root "i" of the first asset has the key "i", one of an asset named Other the key
      // "Other/i". Roots of other kinds get no entry.
      const std::string key = (asset == document->asset(0u) ? "" : ToHString(asset->name()) + "/") + name;
      if (const auto* const one = dynamic_cast<ImageSerializer*>(entity.target()))
        images[key] = readFile(one->fileName());
      if (const auto* const note = dynamic_cast<Note*>(entity.target())) images[key] = note->storedText();
      if (const auto* const chart = dynamic_cast<Chart*>(entity.target())) images[key] = chart->text();
    }
  }
  return images;
}

BlobsTest::Images BlobsTest::contents(const std::wstring& path) {
  Document* const document = open(path);
  // A map with an unlikely key makes the caller's comparison fail instead of crashing on a null
  // document.
  if (!document) return {{"?", "?"}};
  const Images images = contents(document);
  EXPECT_TRUE(document->close());
  return images;
}
}
