#pragma once
#include "Platform/Graph/Graph.h"

#include <filesystem>
#include <unordered_map>

namespace Qv {
// Tells when each design of a graph was last written, or one of the designs that it uses. One object serves the whole
// graph: at the first question it reads the time of each file once.
class LastChanges {
public:
  using Time = std::filesystem::file_time_type;

  explicit LastChanges(std::shared_ptr<DocumentNode> root) : m_pRoot(std::move(root)) {}
  Time atOrBelow(const DocumentNode&);  // the earliest time when no file is there

private:
  void readTimes();

  const std::shared_ptr<DocumentNode> m_pRoot;
  std::unordered_map<const DocumentNode*, Time> m_times;
};
}
