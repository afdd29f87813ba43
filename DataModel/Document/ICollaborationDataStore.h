#pragma once
// Tells who has reserved a cloud document, and which lineages belong together. The application provides an object for
// it. Without one, every document counts as reserved by the current user.
#include "Platform/Graph/Cloud.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace Qv {
class Document;
namespace CloudBrowser {
class User;
}

class ICollaborationDataStore {
public:
  static bool init(const std::function<ICollaborationDataStore*()>& factory);  // call it only once
  static ICollaborationDataStore* get();

  using Lineage = const std::string&;
  using UserPtr = std::shared_ptr<CloudBrowser::User>;

  virtual bool isEligibleForReservation(const Document*) { return true; }
  virtual bool isEligibleForReservation(Lineage) { return true; }
  virtual bool isExtensionSupportedForReservation(const std::string& /*extension*/) { return true; }
  virtual bool isReservationSatisfied(const Document*) { return true; }
  virtual bool isReservationSatisfied(Lineage) { return true; }
  virtual bool isReservedByMe(const Document*) { return true; }
  virtual bool isReservedByMe(Lineage) { return true; }
  virtual bool isReservedBySomeoneElse(const Document*) { return false; }
  virtual bool isReservedBySomeoneElse(Lineage) { return false; }
  virtual bool isReservationRequestPending(Lineage) { return false; }
  virtual bool allowUnreservedSave() { return false; }
  virtual bool getReservedUser(Lineage, CollaboratorDataTempStructName&) { return false; }
  virtual std::wstring getUserLumivoIdForReservedLineage(Lineage) { return {}; }
  virtual void getInUseByData(Lineage, std::vector<CollaboratorDataTempStructName>&, bool) {}
  virtual void getCollaboratorsSortedByTimeStamp(Lineage, std::vector<std::pair<UserPtr, CollaboratorState>>&) {}
  virtual void getCollaboratorsSortedByTimeStamp(Lineage,
                                                 std::vector<std::tuple<UserPtr, CollaboratorState, std::int64_t>>&) {}

  // ---- Bundles of lineages that belong together ----
  virtual void addOrUpdateBundle(Lineage, const std::set<std::string>&) {}
  virtual void removeBundle(Lineage) {}
  virtual void setBundleHead(Lineage) {}
  virtual void resetBundleHead(Lineage) {}
  virtual std::set<std::string> getBundle(Lineage) { return {}; }
  virtual std::string getBundleHead(Lineage) { return {}; }
  virtual bool isPartOfBundle(Lineage) { return false; }
  virtual bool isPartOfBundleAndHead(Lineage) { return false; }
  virtual bool isPartOfActiveBundle(Lineage) { return false; }
  virtual bool isPartOfActiveBundleAndNotHead(Lineage) { return false; }

protected:
  virtual ~ICollaborationDataStore();  // the code that has made the store must destroy it
};
}
