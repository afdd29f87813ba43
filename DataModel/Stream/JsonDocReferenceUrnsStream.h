#pragma once
// The component reference data of a document, a JSON object that also names the versions of referenced documents.
#include <string>
#include <vector>

namespace Qv {
class JSONNode;
class Status;
class ZipFolder;

class JsonDocReferenceUrnsStream {
public:
  explicit JsonDocReferenceUrnsStream(ZipFolder* folder) : m_pFolder(folder) {}
  static const std::wstring& referenceUrnsPartName();
  void load(Status&, JSONNode&) const;  // keeps the node when there is no such part; failures are warnings
  void save(Status&, const JSONNode&) const;
  static std::vector<std::string> getUrns(const JSONNode&);

private:
  ZipFolder* const m_pFolder;
};
}
