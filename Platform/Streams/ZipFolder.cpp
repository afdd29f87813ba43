/*
 * Keeps the tree of folders and parts, and turns files, texts, XML and JSON into parts and back.
 * One mutex, shared by the whole tree, guards names, parents and lists; it isn't recursive, so
 * code that holds it calls helpers such as addPart() that don't lock. Reading files and unpacking
 * happen outside the lock, on a content that shares the bytes. A folder owns its children, and
 * whoever takes a child out clears its parent before deleting it.
 */
#include "Platform/Streams/ZipFolder.h"

#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/ZipBlock.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace Qv {

// ---- what folders and parts share ----

ZipData::~ZipData() = default;

std::wstring ZipData::getName() const {
  std::lock_guard lock(*m_treeMutex);
  return m_name;
}

bool ZipData::setName(const std::wstring& name, bool) {
  if (name.empty()) return false;
  std::lock_guard lock(*m_treeMutex);
  // Without a parent there are no siblings to compare with and no list that refers to the name.
  if (!m_parent) {
    m_name = name;
    return true;
  }
  // The folder has to do the renaming, because the keys of its map are views of the children's
  // names. Assigning `m_name` directly would leave a key that points to old text. Giving a child
  // the name it already has succeeds.
  if (auto* folder = dynamic_cast<ZipFolder*>(this)) return m_parent->m_folders.rename(folder, name);
  return m_parent->m_parts.rename(static_cast<ZipPart*>(this), name);
}

// ---- folders ----

ZipFolder::~ZipFolder() {
  // The destructor is already running, so the parent must only forget this folder and not delete
  // it.
  if (m_parent) m_parent->removeFolder(this, /*deleteIt*/ false);
  for (ZipFolder* folder : m_folders.inOrder()) {
    // With a parent set, the child's destructor would call removeFolder() and change the list that
    // this loop walks through.
    folder->m_parent = nullptr;
    delete folder;
  }
  for (ZipPart* part : m_parts.inOrder()) {
    part->m_parent = nullptr;
    delete part;
  }
}

unsigned int ZipFolder::folders() const {
  std::lock_guard lock(*m_treeMutex);
  return static_cast<unsigned int>(m_folders.inOrder().size());
}

// The lock ends with the call. The pointer stays valid only until the folder is deleted, and an
// index past the end gives null.
ZipFolder* ZipFolder::folder(unsigned int index) const {
  std::lock_guard lock(*m_treeMutex);
  return m_folders.at(index);
}

ZipFolder* ZipFolder::folder(const std::wstring& name) const {
  std::lock_guard lock(*m_treeMutex);
  return m_folders.find(name);
}

ZipFolder* ZipFolder::createFolder(const std::wstring& name) {
  // An empty name is the mark of a root, by which copyTo() knows one.
  if (name.empty()) return nullptr;
  std::lock_guard lock(*m_treeMutex);
  if (ZipFolder* existing = m_folders.find(name)) return existing;
  auto* folder = new ZipFolder(m_treeMutex, name);
  folder->m_parent = this;
  m_folders.add(folder);
  return folder;
}

bool ZipFolder::deleteFolder(const std::wstring& name) { return removeFolder(folder(name), /*deleteIt*/ true); }

bool ZipFolder::removeFolder(ZipFolder* folder, bool deleteIt) {
  {
    std::lock_guard lock(*m_treeMutex);
    // The list is searched for the pointer itself, so a folder that isn't a direct child gives
    // false and keeps its parent.
    if (!folder || !m_folders.remove(folder)) return false;
    folder->m_parent = nullptr;
  }
  // Runs without the lock, as a large tree takes time to destroy. The parent is null by now, so
  // the destructor doesn't come back here.
  if (deleteIt) delete folder;
  return true;
}

bool ZipFolder::addFolder(ZipFolder* folder) {
  if (!folder) return false;
  std::lock_guard lock(*m_treeMutex);
  // On false the caller still owns the folder. A folder that has a parent must be removed there
  // first, or two folders would own it.
  if (folder->m_parent || folder == this || m_folders.find(folder->m_name)) return false;
  // A folder from another package brings another mutex. All that is below it must change to this
  // one, or the same tree would be guarded by two locks.
  if (folder->m_treeMutex != m_treeMutex) folder->belongTo(m_treeMutex);
  folder->m_parent = this;
  m_folders.add(folder);
  return true;
}

void ZipFolder::belongTo(const std::shared_ptr<std::mutex>& treeMutex) {
  m_treeMutex = treeMutex;
  for (ZipPart* part : m_parts.inOrder()) part->m_treeMutex = treeMutex;
  for (ZipFolder* folder : m_folders.inOrder()) folder->belongTo(treeMutex);
}

// Works in two steps, each under one lock: first the whole copy is made under the lock of the
// source, then it is put in under that of the destination. Holding both would block forever within
// one package, where they are the same mutex, and could do so when two packages copy to each
// other. Since the copy is complete before it is put in, copying into a folder below this one ends
// too.
bool ZipFolder::copyTo(ZipFolder* destination) const {
  if (!destination) return false;
  std::unique_ptr<ZipFolder> copy;
  {
    std::lock_guard lock(*m_treeMutex);
    // The folder is already there under its name, and going on would replace it with its own copy.
    if (m_parent == destination) return true;
    if (m_name.empty()) return false;  // a root
    copy = copyFor(destination->m_treeMutex);
  }
  std::unique_ptr<ZipFolder> replaced;  // destroyed after the lock, since that may take time
  std::lock_guard lock(*destination->m_treeMutex);
  copy->m_parent = destination;
  if (ZipFolder* old = destination->m_folders.find(copy->m_name)) {
    destination->m_folders.replace(old, copy.release());
    old->m_parent = nullptr;
    replaced.reset(old);
  } else {
    destination->m_folders.add(copy.release());
  }
  return true;
}

// The caller holds the lock of this folder's package.
std::unique_ptr<ZipFolder> ZipFolder::copyFor(const std::shared_ptr<std::mutex>& treeMutex) const {
  // The constructor is private, so std::make_unique can't call it.
  std::unique_ptr<ZipFolder> copy(new ZipFolder(treeMutex, m_name));
  for (const ZipFolder* folder : m_folders.inOrder()) {
    auto child = folder->copyFor(treeMutex);
    child->m_parent = copy.get();
    copy->m_folders.add(child.release());
  }
  for (const ZipPart* part : m_parts.inOrder()) {
    // The new part shares the bytes of the old one, so copying a folder takes little memory even
    // if its parts are large.
    copy->addPart(part->m_name)->refill(part->content());
  }
  return copy;
}

// ---- parts ----

unsigned int ZipFolder::parts() const {
  std::lock_guard lock(*m_treeMutex);
  return static_cast<unsigned int>(m_parts.inOrder().size());
}

ZipPart* ZipFolder::part(unsigned int index) const {
  std::lock_guard lock(*m_treeMutex);
  return m_parts.at(index);
}

std::vector<ZipPart*> ZipFolder::partsThatEndWith(const std::wstring& ending) const {
  std::lock_guard lock(*m_treeMutex);
  std::vector<ZipPart*> found;
  std::vector<const ZipFolder*> folders{this};
  // Goes through the tree level by level, so parts of upper folders come first: "b.xml" in this
  // folder precedes "x.xml" in a subfolder. The loop counts by index because the vector grows
  // meanwhile, which would invalidate iterators.
  for (std::size_t i = 0; i < folders.size(); ++i) {
    const ZipFolder& folder = *folders[i];
    std::ranges::copy_if(folder.m_parts.inOrder(), std::back_inserter(found),
                         [&](const ZipPart* part) { return part->m_name.ends_with(ending); });
    folders.insert(folders.end(), folder.m_folders.inOrder().begin(), folder.m_folders.inOrder().end());
  }
  return found;
}

ZipPart* ZipFolder::getPart(const std::wstring& name) const {
  std::lock_guard lock(*m_treeMutex);
  return m_parts.find(name);
}

ZipPart* ZipFolder::createPart(const std::wstring& name, std::size_t expectedSize, std::size_t growBy) {
  if (name.empty()) return nullptr;
  std::lock_guard lock(*m_treeMutex);
  ZipPart* part = addPart(name);
  // The lock is held here, so refill() must not take it.
  part->refill(expectedSize, growBy);
  return part;
}

ZipPart* ZipFolder::addPart(const std::wstring& name) {
  if (ZipPart* existing = m_parts.find(name)) return existing;
  auto* part = new ZipPart(m_treeMutex, name);
  part->m_parent = this;
  m_parts.add(part);
  return part;
}

bool ZipFolder::deletePart(const std::wstring& name) {
  ZipPart* part = getPart(name);
  // If two threads delete the same part, takeOut() succeeds for only one of them, and only that
  // one deletes it.
  if (!part || !takeOut(part)) return false;
  part->m_parent = nullptr;
  delete part;
  return true;
}

bool ZipFolder::takeOut(ZipPart* part) {
  std::lock_guard lock(*m_treeMutex);
  return m_parts.remove(part);
}

void ZipFolder::deleteParts(const std::vector<std::wstring>& names) {
  std::vector<std::unique_ptr<ZipPart>> deleted;  // destroyed after the lock, since that may take time
  std::lock_guard lock(*m_treeMutex);
  // Names without a part are ignored. With parts a, b, c and the names c, a, the list keeps b and
  // returns a, c in their old order.
  for (ZipPart* part : m_parts.removeAll(names)) {
    part->m_parent = nullptr;
    deleted.emplace_back(part);
  }
}

ZipPart* ZipFolder::createPartFromFile(const std::wstring& filePath, const std::wstring& name,
                                       const std::function<bool()>& stop) {
  // The file is read before createPart() takes the lock, so a slow disk doesn't hold up other
  // threads.
  std::optional<ZipContent> content = ZipContent::ofFile(filePath, stop);
  return content ? createPart(name, std::move(*content)) : nullptr;
}

ZipPart* ZipFolder::createPart(const std::wstring& name, ZipContent content) {
  if (name.empty()) return nullptr;
  std::lock_guard lock(*m_treeMutex);
  ZipPart* part = addPart(name);
  part->refill(std::move(content));
  return part;
}

bool ZipFolder::extractPartToFile(const std::wstring& filePath, const std::wstring& name) const {
  const ZipPart* part = getPart(name);
  return part && part->content().extractTo(filePath);
}

// ---- parts that hold texts ----

ZipPart* ZipFolder::createPartFromText(const std::wstring& name, const std::string& text) {
  ZipContent content;
  content.size = text.size();
  // An empty text works too, since a ZipBlock asks for at least one byte and its pointer isn't
  // null.
  content.block = std::make_shared<ZipBlock>(text.size());
  std::memcpy(content.block->bytes(), text.data(), text.size());
  return createPart(name, std::move(content));
}

bool ZipFolder::extractPartToText(const std::wstring& name, std::string& text) const {
  const ZipPart* part = getPart(name);
  if (!part) return false;
  try {
    // This copy keeps the bytes alive even if the part gets other content meanwhile.
    const ZipContent content = part->content();
    const auto bytes = content.bytes();
    // The size is given, so zero bytes in the text don't end it. A content without a block gives
    // an empty text. If unpacking throws, `text` keeps its old value.
    text.assign(bytes ? reinterpret_cast<const char*>(bytes->bytes()) : "", content.size);
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

// Writes the text straight into the part, so that a large document needs no second copy of its text.
ZipPart* ZipFolder::createPartFromXmlDoc(const XMLDocument& document, const std::wstring& name) {
  struct : IXmlWriteStream {
    ZipPart* part;
    bool write(const std::string& utf8) override {
      constexpr std::size_t most = 1 << 30;  // a single write counts its bytes in 32 bits
      // A text of 2.5 GiB is written as 1, 1 and 0.5 GiB.
      for (std::size_t at = 0; at < utf8.size(); at += most)
        if (!part->write(utf8.data() + at, static_cast<unsigned int>(std::min(most, utf8.size() - at)))) return false;
      return true;
    }
  } stream;
  Status status;
  stream.part = createPart(name, 0, 0x20000);
  return stream.part && document.save(&stream, status) ? stream.part : nullptr;
}

bool ZipFolder::extractPartToXmlDoc(XMLDocument& document, const std::wstring& name) const {
  std::string text;
  Status status;
  return extractPartToText(name, text) && document.parse(std::move(text), status);
}

ZipPart* ZipFolder::createPartFromJSONNode(const std::wstring& name, const JSONNode& node) {
  return createPartFromText(name, node.stringify(/*indented*/ false));
}

bool ZipFolder::extractPartToJSONNode(const std::wstring& name, JSONNode& node) const {
  std::string text;
  if (!extractPartToText(name, text)) return false;
  // The node loses its old value even when the text turns out not to be valid and the answer is
  // false.
  node.reset(text);
  return node.isValid();
}
}
