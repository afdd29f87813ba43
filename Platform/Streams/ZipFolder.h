#pragma once
// A folder of a package. Free for all threads.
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
  ZipFolder* createFolder(const std::wstring& name);  // the existing one, if there is one
  bool deleteFolder(const std::wstring& name);
  bool removeFolder(ZipFolder* folder, bool deleteIt);  // false: the caller owns it now
  bool addFolder(ZipFolder* folder);                    // takes a removed folder back; false when the name is taken
  virtual bool copyTo(ZipFolder* destination) const;    // under its own name, in place of what stood there

  unsigned int parts() const;
  ZipPart* part(unsigned int index) const;
  ZipPart* getPart(const std::wstring& name) const;
  std::vector<ZipPart*> partsThatEndWith(const std::wstring& ending) const;  // at any depth
  // An existing part is emptied and refilled: pointers to it stay valid. A null answer leaves all as it was.
  ZipPart* createPart(const std::wstring& name, std::size_t expectedSize, std::size_t growBy);
  ZipPart* createPart(const std::wstring& name, ZipContent content);  // shares the bytes, also with another package
  bool deletePart(const std::wstring& name);
  void deleteParts(const std::vector<std::wstring>& names);  // in one pass
  // The file is read now. `stop` is asked between two pieces of a large one.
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
  ZipPart* addPart(const std::wstring& name);  // or the existing one; the caller holds the lock
  bool takeOut(ZipPart*);
  void belongTo(const std::shared_ptr<std::mutex>& treeMutex);

  ZipChildren<ZipFolder> m_folders;  // owned
  ZipChildren<ZipPart> m_parts;      // owned
};
}
