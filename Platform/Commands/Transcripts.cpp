#include "Platform/Commands/Transcripts.h"

#include <vector>

namespace Qv {
namespace {
auto& observers() {
  // Never freed, since observers leave it while the process ends.
  static auto& all = *new std::vector<IReplayObserver*>;
  return all;
}
}

IReplayObserver::IReplayObserver(int) { observers().push_back(this); }
IReplayObserver::~IReplayObserver() { std::erase(observers(), this); }

void IReplayObserver::notify(void (IReplayObserver::*operation)()) {
  for (IReplayObserver* observer : std::vector(observers())) (observer->*operation)();
}

CommandLineMgr* CommandLineMgr::get() {
  static auto* const manager = new CommandLineMgr;
  return manager;
}

bool CommandLineMgr::hasAction(const std::string& name) const { return m_actions.contains(name); }
bool CommandLineMgr::hasOption(const std::string&) const { return false; }
void CommandLineMgr::addAction(const std::string& name) { m_actions.insert(name); }
}
