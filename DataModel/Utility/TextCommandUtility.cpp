#include "DataModel/Utility/TextCommandUtility.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/TextCommandsContext.h"

namespace Qv::Utility {
namespace {
constexpr int currentWorkspace = -1;

void* currentObject(const char* type) {
  return TextCommandsContext::get().getCurrentObject(UniqueString::find(type, true), currentWorkspace);
}
}

Asset* getActiveAsset(std::wstring& error) {
  auto* asset = static_cast<Asset*>(currentObject("asset"));
  if (!asset) error = L"There is no active asset to use";
  return asset;
}

Segment* getActiveSegment(std::wstring& error) {
  auto* segment = static_cast<Segment*>(currentObject("segment"));
  if (!segment) error = L"There is no active segment to use";
  return segment;
}

Document* getDefaultDocument(std::wstring& error) {
  if (auto* document = static_cast<Document*>(currentObject("document"))) return document;
  const unsigned documents = DocumentMgr::get()->documents();
  if (documents > 0) return DocumentMgr::get()->document(documents - 1);
  error = L"No document exists!";
  return nullptr;
}

Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, unsigned index, std::wstring& error) {
  if (index >= parameters.parameters()) {
    error = L"Not enough inputs";
    return nullptr;
  }
  int id = 0;
  try {
    id = parameters.parameterAsInt(index);
  } catch (const std::exception&) {
    error = L"The given sessionWideId is invalid";
    return nullptr;
  }
  const UniqueString* type = nullptr;
  void* document = nullptr;
  if (TextCommandsContext::get().getQualifiedPointer(id, type, document) &&
      type == UniqueString::find("document", true))
    return static_cast<Document*>(document);
  error = L"No document matches that sessionWideId";
  return nullptr;
}

Segment* getLastDesignSegment() {
  const unsigned documents = DocumentMgr::get()->documents();
  const Asset* const asset = documents > 0 ? DocumentMgr::get()->document(documents - 1)->activeAsset() : nullptr;
  return asset ? asset->segment(SegmentType::eDesign) : nullptr;
}

std::wstring getDocumentSessionWideId(const std::wstring& path) {
  const Document* document = DocumentMgr::get()->document(path);
  return document ? std::to_wstring(document->sessionWideID()) : std::wstring();
}
}
