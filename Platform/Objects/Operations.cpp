#include "Platform/Objects/Operations.h"

#include "Platform/Base/AppLog.h"

#include <deque>
#include <map>
#include <utility>

namespace Qv {
namespace {
constexpr std::size_t c_kinds = 16;
// The counters have no destructor, since destructors of static objects still ask for them.
constinit std::atomic<int> s_active[c_kinds]{};

struct ObjectOperations {
  std::mutex mutex;
  std::map<std::pair<OperationContext::EOpType, const void*>, int> counts;
};
ObjectOperations& objectOperations() {
  static auto& operations = *new ObjectOperations;
  return operations;
}

void log(OperationContext::EOpType type, const wchar_t* what, const std::wstring& text) {
  if (!AppLogMgr::isHeard(AppLogMgr::eState)) return;
  try {
    AppLogMgr::appLog(AppLogMgr::eState, L"Operation " + std::to_wstring(type) + what + text);
  } catch (const std::exception&) {  // out of memory: nothing can be said
  }
}
}

void OperationContext::startOperation(EOpType type, const std::wstring& text, const void* object) {
  if (!QV_CHECK(type < c_kinds)) return;
  {
    std::lock_guard lock(objectOperations().mutex);
    ++objectOperations().counts[{type, object}];
    ++s_active[type];
  }
  log(type, L" starts: ", text);
}

void OperationContext::endOperation(EOpType type, const std::wstring& text, bool failed, const void* object) {
  bool isStarted = false;
  {
    auto& [mutex, counts] = objectOperations();
    std::lock_guard lock(mutex);
    const auto operation = counts.find({type, object});
    if ((isStarted = operation != counts.end())) {
      if (--operation->second == 0) counts.erase(operation);
      --s_active[type];
    }
  }
  if (QV_CHECK(isStarted)) log(type, failed ? L" fails: " : L" ends: ", text);
}

bool OperationContext::isOperationActive(EOpType type, const void* object) {
  if (type >= c_kinds || s_active[type] == 0) return false;
  if (!object) return true;
  std::lock_guard lock(objectOperations().mutex);
  return objectOperations().counts.contains({type, object});
}

OperationContextSetter::OperationContextSetter(OperationContext::EOpType type, const std::wstring& text,
                                               const void* object, const std::wstring& endText)
    : m_type(type), m_endText(endText.empty() ? text : endText), m_object(object) {
  OperationContext::startOperation(m_type, text, m_object);
}
OperationContextSetter::~OperationContextSetter() {
  OperationContext::endOperation(m_type, m_endText, /*failed*/ !m_finishedNormally, m_object);
}

bool runLogged(const std::string& what, const std::function<void()>& body) {
  try {
    body();
    return true;
  } catch (const std::exception& e) {
    AppLogMgr::appLog(AppLogMgr::eFailure, what + " fails: " + e.what());
  } catch (...) {
    AppLogMgr::appLog(AppLogMgr::eFailure, what + " fails.");
  }
  return false;
}

namespace {
struct Hook {
  std::string name;
  std::function<void()> run;
};
// Never freed. A deque, since a hook may register another one while it runs. Only the UI thread uses it.
std::deque<Hook>& hooks() {
  static auto& all = *new std::deque<Hook>;
  return all;
}

void runOnce(Hook& hook) {
  if (const auto run = std::exchange(hook.run, nullptr)) runLogged("The start-up hook " + hook.name, run);
}
}

Initializer::Initializer(std::function<void()> hook, const std::string& name, bool) {
  hooks().push_back({name, std::move(hook)});
}

void Initializer::runAll() {
  for (std::size_t i = 0; i < hooks().size(); ++i) runOnce(hooks()[i]);
}

bool Initializer::run(const std::string& name) {
  bool isKnown = false;
  for (std::size_t i = 0; i < hooks().size(); ++i)
    if (hooks()[i].name == name) {
      isKnown = true;
      runOnce(hooks()[i]);
    }
  return isKnown;
}
}
