#pragma once
// A folder of a package. Any thread may use it.
#include "Platform/Streams/ZipPart.h"

namespace Qv {
class JSONNode;
class XMLDocument;

class ZipFolder : public ZipData {
public:
  ~ZipFolder() override;
  unsigned int folders() const;
  ZipFolder* folder(unsigned int index) const;
  ZipFolder* folder(const std::wstring& name) const;
  ZipFolder* getFolder(const std::wstring& name) const { return folder(name); }
  ZipFolder* createFolder(const std::wstring& name);  // returns the existing folder if there is one
  bool deleteFolder(const std::wstring& name);
  bool removeFolder(ZipFolder* folder, bool deleteIt);  // when `deleteIt` is false, the caller becomes the owner
  bool addFolder(ZipFolder* folder);                    // takes back a removed folder; false when the name is taken
  // Copies the folder under its own name, in place of a folder that has this name there.
  virtual bool copyTo(ZipFolder* destination) const;

  unsigned int parts() const;
  ZipPart* part(unsigned int index) const;
  ZipPart* getPart(const std::wstring& name) const;
  std::vector<ZipPart*> partsThatEndWith(const std::wstring& ending) const;  // at any depth
  // If there is a part of that name, its content is replaced, and pointers to the part stay valid. When the answer is
  // null, nothing has changed.
  ZipPart* createPart(const std::wstring& name, std::size_t expectedSize, std::size_t growBy);
  // The part shares the bytes, also with a part of another package.
  ZipPart* createPart(const std::wstring& name, ZipContent content);
  bool deletePart(const std::wstring& name);
  void deleteParts(const std::vector<std::wstring>& names);  // in one pass
  // Reads the file at once. `stop` is asked between two pieces of a large file whether to give up.
  ZipPart* createPartFromFile(const std::wstring& filePath, const std::wstring& name,
                              const std::function<bool()>& stop = {});
  bool extractPartToFile(const std::wstring& filePath, const std::wstring& name) const;
  ZipPart* createPartFromXmlDoc(const XMLDocument&, const std::wstring& name);
  bool extractPartToXmlDoc(XMLDocument&, const std::wstring& name) const;
  ZipPart* createPartFromJSONNode(const std::wstring& name, const JSONNode&);  // here the name comes first
  bool extractPartToJSONNode(const std::wstring& name, JSONNode&) const;

private:
  friend class ZipData;
  friend class ZipPart;
  friend class ZipPackage;
  ZipFolder(std::shared_ptr<std::mutex> treeMutex, const std::wstring& name) : ZipData(std::move(treeMutex), name) {}

  std::unique_ptr<ZipFolder> copyFor(const std::shared_ptr<std::mutex>& treeMutex) const;
  ZipPart* createPartFromText(const std::wstring& name, const std::string& text);
  bool extractPartToText(const std::wstring& name, std::string& text) const;
  ZipPart* addPart(const std::wstring& name);  // returns the existing part if there is one; the caller holds the lock
  bool takeOut(ZipPart*);
  void belongTo(const std::shared_ptr<std::mutex>& treeMutex);

  ZipChildren<ZipFolder> m_folders;  // owned
  ZipChildren<ZipPart> m_parts;      // owned
};
}
