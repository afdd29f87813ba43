#pragma once
// The controller that takes the process's online status from the offline file cache.
#include "Platform/Events/OnlineStatus.h"

namespace Qv {
class OnlineStatusControllerBaseImpl : public OnlineStatusController {
public:
  EState currentState() const override;
  void goOnline(const ReasonInfo&, std::function<void(const ResultInfo&)>) override;
  ResultInfo goOnline(const ReasonInfo&) override;
  ResultInfo goOffline(const ReasonInfo&, const ResultInfo&) override;
};
}
