#include "DataModel/Migration/Samples/MigratorRuns.h"

#include <mutex>

namespace Qv {
namespace {
struct RunLogs {
  std::mutex mutex;
  std::vector<std::string> assets, documents, segments;
};

RunLogs& runLogs() {
  static RunLogs logs;
  return logs;
}

void recordRun(std::vector<std::string>& log, const std::string& name) {
  const std::lock_guard lock(runLogs().mutex);
  log.push_back(name);
}
}

void recordAssetMigratorRun(const std::string& name) { recordRun(ranAssetMigrators(), name); }
void recordDocumentMigratorRun(const std::string& name) { recordRun(ranDocumentMigrators(), name); }
void recordSegmentMigratorRun(const std::string& name) { recordRun(ranSegmentMigrators(), name); }

std::vector<std::string>& ranAssetMigrators() { return runLogs().assets; }
std::vector<std::string>& ranDocumentMigrators() { return runLogs().documents; }
std::vector<std::string>& ranSegmentMigrators() { return runLogs().segments; }
}
