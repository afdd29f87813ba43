#pragma once
// Documents with images, and an application's own kinds of blob, for tests.
#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
// An entity that keeps a text in a part of the folder "Notes", inside the package or beside it.
class Note : public BlobSerializerTrigger {
  QV_ENTITY_CLASS(Note)

public:
  static StrongRefCreator<Note> make(Segment*, const std::string& text, bool external);
  std::string storedText() const;                        // reads the part; "?" when that fails
  void text(const std::string& text) { m_text = text; }  // the next save stores the text in the same part
  BlobPart* part() const;
  void prepare(IBlobFolder*);

private:
  explicit Note(Segment*);
  Note(Segment*, uint64 id);
  std::wstring onToString() override { return {}; }

  std::string m_text;  // kept in memory until it is stored
  std::wstring m_lastPartName;
  bool m_bExternal = false;
};

// An entity with a text that only its blob holds, in the folder "Chart" of its asset.
class Chart : public Entity {
  QV_ENTITY_CLASS(Chart)

public:
  static StrongRefCreator<Chart> make(Segment*, const std::string& text);
  std::string text() const;  // "?" when there is none

private:
  explicit Chart(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Chart(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  void prepare() const;
};

class BlobsTest : public DocumentsTest {
protected:
  // The bytes of images by "[asset/]root name". The first asset has no name here.
  using Images = std::map<std::string, std::string>;

  std::wstring path(const std::string& name) const { return (m_folder.path() / name).wstring(); }
  std::wstring writeFile(const std::string& name, const std::string& bytes) const;
  static std::string readFile(const std::wstring& path);  // "?" when there is none
  static std::string randomBytes(std::size_t count, unsigned seed);
  // Includes the marks of the files.
  static std::vector<std::filesystem::path> externalFiles(const std::wstring& document);
  static std::vector<std::string> partsOf(const std::wstring& package, const std::string& containing);

  static Segment* design(const Asset*);
  static Document* open(const std::wstring& path, bool initialize = true);
  static void save(Document*);  // also waits until external files that are not needed any more are deleted
  // Saves the file as another process does that has it open, too. All its notes get the text.
  static void saveElsewhere(const std::wstring& path, const std::string& text);
  // Each of these is a transaction of its own. An empty file removes the image.
  static void setImage(Asset*, const std::string& name, const std::wstring& file);
  static void addNote(Asset*, const std::string& name, const std::string& text, bool external);
  static void addChart(Asset*, const std::string& name, const std::string& text);
  static StrongRef<ImageSerializer> image(const Asset*, const std::string& name);
  static Images contents(Document*);                 // of the document's images, notes and charts
  static Images contents(const std::wstring& path);  // of a file that isn't open

  const TemporaryFolder m_folder;
};
}
