#include "Platform/Base/BugAlert.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"

#include <memory>
#include <mutex>
#include <string_view>

namespace Qv {
namespace {
struct Alerts {
  std::mutex mutex;
  std::shared_ptr<const BugAlertReceiver> receiver;
};
Alerts& alerts() {
  static Alerts& alerts = *new Alerts;
  return alerts;
}

// The qualified name in a function's signature: "int Qv::A::f(int) const [with T = int]" gives "Qv::A::f".
std::string qualifiedName(std::string_view signature) {
  signature = signature.substr(0, signature.find(" [with "));
  constexpr std::string_view unnamed = "(anonymous namespace)";
  std::size_t begin = 0, depth = 0;
  for (std::size_t i = 0; i < signature.size(); ++i) {
    const char c = signature[i];
    if (c == '<') ++depth;
    if (c == '>' && depth) --depth;
    if (depth) continue;
    if (signature.substr(i).starts_with(unnamed)) {
      i += unnamed.size() - 1;
      continue;
    }
    if (c == ' ' || c == '*' || c == '&') begin = i + 1;
    if (c == '(') return std::string(signature.substr(begin, i - begin));
  }
  return std::string(signature);
}

void alert(const BugAlert& bug) {
  AppLogMgr::appLogEx(AppLogMgr::eFailure, formatText(L"Alert in %1%: %2%", bug.file, bug.text), bug.function.c_str(),
                      bug.line);
  // Whether this thread is inside the receiver; an alert from there is only logged.
  static thread_local bool receiving = false;
  if (receiving) return;
  std::shared_ptr<const BugAlertReceiver> receiver;
  {
    const std::lock_guard lock(alerts().mutex);
    receiver = alerts().receiver;
  }
  if (!receiver) return;
  receiving = true;
  try {
    (*receiver)(bug);
  } catch (...) {}
  receiving = false;
}
}

// Removes the way that leads from the build folder, where compilers run, up to the source root.
std::string sourceName(std::string_view file) {
  while (file.starts_with("../") || file.starts_with("./")) file.remove_prefix(file.find('/') + 1);
  const std::size_t dot = file.rfind('.');
  return std::string(dot == file.npos || file.find('/', dot) != file.npos ? file : file.substr(0, dot));
}

void bugAlertInternal(const std::wstring& message, const char* function, const char* file, int line) {
  try {
    alert({message, qualifiedName(function ? function : ""), sourceName(file ? file : ""), line});
  } catch (...) {  // an alert never stops the program
  }
}

void bugAlertInternal(const std::string& condition, const char* function, const char* file, int line) {
  try {
    bugAlertInternal(ToIString(condition), function, file, line);
  } catch (...) {}
}

BugAlertReceiver setBugAlertReceiver(BugAlertReceiver receiver) {
  std::shared_ptr<const BugAlertReceiver> made;
  if (receiver) made = std::make_shared<const BugAlertReceiver>(std::move(receiver));
  {
    const std::lock_guard lock(alerts().mutex);
    alerts().receiver.swap(made);
  }
  return made ? *made : BugAlertReceiver();
}
}
