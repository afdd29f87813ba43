#pragma once
// The order to generate the document of one configuration, and its outcome.
#include "DataModel/Utility/UrnOrPath.h"
#include "Platform/Base/Status.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace Qv {
class Document;

// The library itself fills in only the member's id. All other fields are for the application.
struct ConfigGenerationContext {
  ConfigGenerationContext() = default;
  ConfigGenerationContext(const std::wstring& factory, const std::wstring& row, Document* owner,
                          std::optional<std::wstring> rowRevision)
      : source(factory), rowId(row), document(owner), revision(std::move(rowRevision)) {}
  ConfigGenerationContext(const std::wstring& member, Document* owner) : document(owner), memberId(member) {}

  UrnOrPath source;
  std::wstring rowId;
  std::int32_t number = 0;
  Document* document = nullptr;  // not owned
  std::optional<std::wstring> revision;
  std::optional<std::wstring> memberId;  // the unique id of the member's node in a relationship graph
  std::optional<std::wstring> note;
};

struct ConfigGenerationResult {
  ConfigGenerationResult& operator=(const std::pair<std::wstring, Status>& result) {
    path = result.first;
    status = result.second;
    return *this;
  }
  explicit operator bool() const { return !path.empty() && !status.isError(); }

  std::wstring path;  // the path of the generated file
  Status status;
};
}
