/*
 * Hands out the shared option groups and holds a few settings as plain values in memory. The
 * accessors of those settings go through Guarded, so threads may read and write them at the same
 * time; nothing here writes them to a file.
 */
#include "Platform/Events/OptionGroups.h"

#include <mutex>

namespace Qv {
#define QV_GET(Group)   \
  Group* Group::get() { \
    static Group group; \
    return &group;      \
  }
QV_GET(PersistenceOptionGroup)
QV_GET(MultiThreadOptionGroup)
QV_GET(TransactionOptionGroup)
QV_GET(GeneralOptionGroup)
QV_GET(GeneralSearchPathOptionGroup)
QV_GET(CloudOptionGroup)
QV_GET(DConfigOptionGroup)
QV_GET(ApplicationOptions)
#undef QV_GET

namespace {
// Both ways copy the whole value under the lock, so no reference to it gets out.
template <class T>
struct Guarded {
  std::mutex mutex;
  T value{};
  T get() {
    std::lock_guard lock(mutex);
    return value;
  }
  void set(const T& newValue) {
    std::lock_guard lock(mutex);
    value = newValue;
  }
};
Guarded<std::vector<std::wstring>>& theSearchPaths() {
  // Not destroyed, so the value outlives static objects that may still read it at program exit.
  static auto& paths = *new Guarded<std::vector<std::wstring>>;
  return paths;
}
Guarded<std::string>& theStackName() {
  static auto& name = *new Guarded<std::string>;
  return name;
}
Guarded<std::string>& theExportChoice() {
  // The empty braces make the mutex, and the text is what readers get until a choice is set.
  static auto& choice = *new Guarded<std::string>{{}, "ActiveConfiguration"};
  return choice;
}
}

std::vector<std::wstring> GeneralSearchPathOptionGroup::searchPaths() { return theSearchPaths().get(); }
void GeneralSearchPathOptionGroup::searchPaths(const std::vector<std::wstring>& paths) { theSearchPaths().set(paths); }
std::string CloudOptionGroup::stackName() { return theStackName().get(); }
void CloudOptionGroup::stackName(const std::string& name) { theStackName().set(name); }
std::string DConfigOptionGroup::configuredDesignChoice() { return "ConfiguredDesign"; }
std::string DConfigOptionGroup::exportConfiguredCompsAsConfiguredDesigns() { return theExportChoice().get(); }
void DConfigOptionGroup::exportConfiguredCompsAsConfiguredDesigns(const std::string& choice) {
  theExportChoice().set(choice);
}
}
