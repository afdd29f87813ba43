#pragma once
// The process's online status: what the offline file cache says.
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
