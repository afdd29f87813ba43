#pragma once
// Keeps the transactors that are bound to assets, and destroys them when their asset closes.
#include "DataModel/Asset/AssetEventSource.h"

#include <map>
#include <mutex>

namespace Qv {
class ITransactor;

class AssetScopedTransactor : public AssetEventSite {
public:
  static AssetScopedTransactor* get();
  void addTransactor(Asset* asset, ITransactor* transactor);  // the transactor itself calls both, on any thread
  void removeTransactor(Asset* asset, ITransactor* transactor);

protected:
  void assetClosing(AssetEvent* event) override;

private:
  AssetScopedTransactor();
  ~AssetScopedTransactor() override;

  std::mutex m_mutex;
  std::map<Asset*, std::vector<ITransactor*>> m_transactors;  // in the order of registration
};
}
