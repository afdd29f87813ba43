#pragma once
// The declarations of migrators in the lists of asset, segment and document types, and their numbers.
#include <algorithm>
#include <boost/container/flat_map.hpp>
#include <boost/container/small_vector.hpp>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class DelayedAssetMigratorData;  // the library only passes it on

class AssetMigrationInfo {
public:
  AssetMigrationInfo(const std::string& name, unsigned number, const std::string& author,
                     const std::string& description, bool server, const std::string& module,
                     std::shared_ptr<DelayedAssetMigratorData> delayedData)
      : author(author),
        description(description),
        name(name),
        module(!module.empty() ? module
               : server        ? serverModuleName()
                               : appModuleName()),
        number(number),
        server(server),
        delayedData(std::move(delayedData)) {}
  static const std::string& appModuleName();
  static const std::string& serverModuleName();

  std::string author, description;
  std::string name;  // the migrator's name in its registry
  std::string module;
  unsigned number;
  bool server;
  std::shared_ptr<DelayedAssetMigratorData> delayedData;
};

class SegmentMigrationInfo {
public:
  SegmentMigrationInfo(const std::string& name, unsigned number, const std::string& author,
                       const std::string& description, bool server, const std::string& module)
      : author(author),
        description(description),
        name(name),
        number(number),
        module(!module.empty() ? module
               : server        ? serverModuleName()
                               : appModuleName()),
        server(server) {}
  static const std::string& appModuleName();
  static const std::string& serverModuleName();

  std::string author, description;
  std::string name;
  unsigned number;
  std::string module;
  bool server;
};

class DocumentMigrationInfo {
public:
  DocumentMigrationInfo(const std::string& name, unsigned number, const std::string& author,
                        const std::string& description, const std::string& module)
      : author(author),
        description(description),
        name(name),
        module(!module.empty() ? module : appModuleName()),
        number(number) {}
  static const std::string& appModuleName();

  std::string author, description;
  std::string name;
  std::string module;
  unsigned number;
};

// A number for each module. Each segment has such a map, which takes no extra memory for up to two modules, as is
// usual.
using MigratorNumbers = boost::container::small_flat_map<std::string, unsigned, 2>;

// For each module, the highest declared number plus one. A module without an entry counts as 1.
class MaxMigratorNumbers : public MigratorNumbers {
public:
  using MigratorNumbers::MigratorNumbers;
  unsigned of(const std::string& module) const {
    const auto found = find(module);
    return found == end() ? 1 : found->second;
  }
  // These two are for the numbers that data was stored with. Data of a newer program keeps its higher numbers.
  // Otherwise that program would run its migrators again.
  bool isBehind(const MaxMigratorNumbers& ofType) const {
    return std::any_of(ofType.begin(), ofType.end(), [this](const auto& one) { return of(one.first) < one.second; });
  }
  void raiseTo(const MaxMigratorNumbers& ofType) {
    for (const auto& [module, number] : ofType) (*this)[module] = std::max(of(module), number);
  }

  template <class Info>
  void append(std::vector<Info>& infos, Info info) {
    declared(info);
    infos.push_back(std::move(info));
  }
  // Inserts the declaration before or after the one with the name `anchor`, or at the end when there is none.
  template <class Info>
  void insert(std::vector<Info>& infos, Info info, const std::string& anchor, bool after) {
    declared(info);
    auto place = findInfo(infos, anchor);
    if (after && place != infos.end()) ++place;
    infos.insert(place, std::move(info));
  }
  // Removes the declaration of that name. `others` is a second list whose declarations count in the same numbers.
  template <class Info>
  void erase(std::vector<Info>& infos, const std::string& name, const std::vector<Info>& others = {}) {
    const auto found = findInfo(infos, name);
    if (found == infos.end()) return;
    const Info erased = std::move(*found);
    infos.erase(found);
    if (erased.number + 1 != of(erased.module)) return;
    (*this)[erased.module] = 1;
    for (const std::vector<Info>* const list : {&std::as_const(infos), &others})
      for (const Info& info : *list)
        if (info.module == erased.module) declared(info);
  }

private:
  template <class Info>
  void declared(const Info& info) {
    if (info.number >= of(info.module)) (*this)[info.module] = info.number + 1;
  }
  template <class Info>
  static auto findInfo(std::vector<Info>& infos, const std::string& name) {
    return std::find_if(infos.begin(), infos.end(), [&](const Info& info) { return info.name == name; });
  }
};
}
