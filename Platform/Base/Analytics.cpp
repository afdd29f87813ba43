/*
 * Turns usage reports into a name with a list of key and value pairs and delivers them within the
 * process. The report classes and the tracker only collect fields; trackEvent and completeWorkflow
 * pass them to send. It writes one trace line to the log and then calls the installed receiver, if
 * there is one. The receiver is shared by all threads and guarded by a mutex.
 */
#include "Platform/Base/Analytics.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <memory>
#include <mutex>

namespace Qv {
namespace Analytics {
namespace {
using Receiver = std::function<void(const std::wstring&, const Fields&)>;
struct Events {
  std::mutex mutex;
  std::shared_ptr<const Receiver> receiver;
};
// Never destroyed, so that events sent while the program exits still find the mutex and the
// receiver.
Events& events() {
  static Events& events = *new Events;
  return events;
}

// An event "Open" with the field document=a gives the line "[Analytics] Open; document=a". Keys
// and values are not escaped.
void send(const std::wstring& name, const Fields& fields) {
  std::wstring line = L"[Analytics] " + name;
  for (const auto& [key, value] : fields) line += L"; " + key + L"=" + value;
  AppLogMgr::appLog(AppLogMgr::eTrace, line);
  std::shared_ptr<const Receiver> receiver;
  {
    // Only the pointer is copied under the lock. The call happens outside it, so a receiver may
    // replace itself or send events without a deadlock, and the copy keeps it alive meanwhile.
    const std::lock_guard lock(events().mutex);
    receiver = events().receiver;
  }
  if (receiver) (*receiver)(name, fields);
}
}

Report::Report() = default;
Report::Report(const std::wstring& name) : name(name) {}
// The first value of a key wins; later ones are dropped without notice.
void Report::add(const std::wstring& key, const std::wstring& value) {
  const auto has = [&](const auto& property) { return property.first == key; };
  if (std::none_of(m_properties.begin(), m_properties.end(), has)) m_properties.emplace_back(key, value);
}
void Report::setOption(unsigned index, const std::wstring& value, const std::wstring& name) {
  // A later call with the same index replaces the option. The pair holds the name first, in
  // contrast to the order of the parameters.
  m_options[index] = {name, value};
}

std::wstring makeComponentName(const std::wstring& name) { return name; }

ReportV2::ReportV2(const std::wstring& component) : m_component(component) {}
void ReportV2::domainIntent(const std::wstring& text) { addAttribute(L"domainIntent", text); }
void ReportV2::environment(const std::wstring& text) { addAttribute(L"environment", text); }
// Unlike Report::add, this keeps repeated keys, in the order of the calls.
void ReportV2::addAttribute(const std::wstring& key, const std::wstring& value) { m_fields.emplace_back(key, value); }
void ReportV2::addNumberAttribute(const std::wstring& key, std::int32_t value) {
  addAttribute(key, std::to_wstring(value));
}

// Application and category are left out when empty, while options and properties are sent as they
// are. The second parameter has no effect.
void trackEvent(const Report& report, bool) {
  Fields fields;
  if (!report.application.empty()) fields.emplace_back(L"application", report.application);
  if (!report.category.empty()) fields.emplace_back(L"category", report.category);
  for (const auto& [index, option] : report.m_options) fields.push_back(option);
  fields.insert(fields.end(), report.m_properties.begin(), report.m_properties.end());
  send(report.name, fields);
}
void trackEvent(const ReportV2& report) { send(report.m_component, report.m_fields); }

// An empty function removes the receiver. The previous one ends up in `made`, which is declared
// before the lock and therefore destroyed after it is released, so its destructor can't block
// other threads.
void receiver(Receiver receiver) {
  std::shared_ptr<const Receiver> made;
  if (receiver) made = std::make_shared<const Receiver>(std::move(receiver));
  const std::lock_guard lock(events().mutex);
  events().receiver.swap(made);
}

RelationshipGraphTracker::RelationshipGraphTracker(const std::wstring& documentId)
    : m_fields{{L"document", documentId}} {}
// Replaces the timer with a fresh one; completeWorkflow reports the time elapsed on it.
void RelationshipGraphTracker::startWorkflow() { m_timer = {}; }
void RelationshipGraphTracker::setWorkflowID(const std::string& id) {
  m_fields.emplace_back(L"workflow", ToIString(id));
}
void RelationshipGraphTracker::setDownloadFiles(bool on) { m_fields.emplace_back(L"downloadFiles", on ? L"1" : L"0"); }
void RelationshipGraphTracker::setResolutionTime(const std::string& time) {
  m_fields.emplace_back(L"resolutionTime", ToIString(time));
}
void RelationshipGraphTracker::setComposition(const std::string& name) {
  m_fields.emplace_back(L"composition", ToIString(name));
}
void RelationshipGraphTracker::setHistoricalOpen(bool on) {
  m_fields.emplace_back(L"historicalOpen", on ? L"1" : L"0");
}
// Nothing is sent before this call, so the setters must come earlier to be part of the event.
void RelationshipGraphTracker::completeWorkflow(bool success) {
  m_fields.emplace_back(L"success", success ? L"1" : L"0");
  m_fields.emplace_back(L"seconds", formatText(L"%1%", m_timer.elapsed()));
  send(L"RelationshipGraph", m_fields);
}
}

WNRWrapper* WNRWrapper::get() {
  static WNRWrapper wrapper;
  return &wrapper;
}
void WNRWrapper::initialize() {}
}
