/*
 * Queues tasks from callers and runs them on the UI thread, one pass for each call of
 * executeAll(). The queue owns a task from add() on. A pass stops early while a
 * GeneralTaskDisabler exists, and what is left waits for a later pass.
 */
#include "Platform/Events/Tasks.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
constinit std::atomic<IIdleHandler*> IIdleHandler::s_installed{nullptr};
IIdleHandler::~IIdleHandler() = default;
// Returns the handler that was installed before, so the caller can put it back.
IIdleHandler* IIdleHandler::install(IIdleHandler* handler) { return s_installed.exchange(handler); }
void IIdleHandler::tickInstalled() {
  if (!OS::platformIsUIThread()) return;
  if (IIdleHandler* const handler = s_installed) handler->onTick();
}

QV_IMPLEMENT_INTERFACE(Task, "Qv::Task", Object)
Task::~Task() = default;
bool Task::isValid() const { return true; }
void Task::onPreDelete() {}
std::wstring Task::onToString() const { return {}; }
bool Task::execute() { return isValid() && onExecute(); }
// The task must come from new. onPreDelete() runs first, while the derived part of the object
// still exists.
void Task::destroy() {
  runLogged("The end of a task", [this] { onPreDelete(); });
  delete this;
}

Task* LambdaTask::make(const std::string& name, std::function<bool()> body) {
  return new LambdaTask(name, std::move(body));
}
bool LambdaTask::onExecute() { return m_body(); }
std::wstring LambdaTask::onToString() const { return ToIString(m_name); }

// A count, so disablers can overlap: with two alive, ending one leaves 1 and tasks stay stopped.
static constinit std::atomic<int> s_taskDisablers{0};
GeneralTaskDisabler::GeneralTaskDisabler() { ++s_taskDisablers; }
GeneralTaskDisabler::~GeneralTaskDisabler() { --s_taskDisablers; }

void Tasks::add(Task* task) {
  if (QV_CHECK(task)) m_tasks.add(std::unique_ptr<Task, Destroy>(task));
}

bool Tasks::executeAll() {
  if (!QV_CHECK(OS::platformIsUIThread())) return false;
  bool hasAny = false;
  // If the newest number is 5, a task that adds number 6 during the pass leaves it for the next
  // one, so the loop ends.
  const std::uint64_t last = m_tasks.last();
  while (s_taskDisablers == 0) {
    const auto task = m_tasks.take(last);
    if (!task) break;
    hasAny = true;
    runLogged("A task", [&] { (*task)->execute(); });
  }
  return hasAny;
}

GeneralTaskHandler* GeneralTaskHandler::get() {
  static GeneralTaskHandler handler;
  return &handler;
}
}
