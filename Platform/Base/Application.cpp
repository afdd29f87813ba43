/*
 * Holds state that the whole process shares: the application's name, its task queue, a registry of
 * services by type, and a few mode flags. The accessors reach it through function-local statics,
 * which are created at first use and so don't depend on the order in which source files are
 * initialized. The registry has a mutex, and the flags are atomic.
 */
#include "Platform/Base/Application.h"

#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Events/Tasks.h"

#include <atomic>
#include <map>
#include <mutex>
#include <typeindex>

namespace Qv {
namespace {
// Never destroyed, so the reference that Application::name returns stays valid during exit.
std::string& applicationName() {
  static std::string& name = *new std::string("Orvida");
  return name;
}

// Holds bare pointers and owns no service; whoever activates one must keep it alive while it can
// be looked up.
struct ActiveServices {
  std::mutex mutex;
  std::map<std::type_index, Services::Service*> byType;
};
ActiveServices& activeServices() {
  static ActiveServices& services = *new ActiveServices;
  return services;
}

std::atomic<bool> s_safeMode{false}, s_zrtContext{false}, s_twoLegged{false};
}

Application* Application::get() {
  static Application application;
  return &application;
}
const std::string& Application::name() const { return applicationName(); }
void Application::name(const std::string& name) { applicationName() = name; }
Tasks& Application::tasks() {
  // Also left undestroyed, so that code running at exit can still reach the queue.
  static Tasks& tasks = *new Tasks;
  return tasks;
}

namespace Services {
Service::~Service() = default;

ServiceType<ApplicationEditionService> ApplicationEditionService::getType() { return {}; }
std::string ApplicationEditionService::productName() const { return "Orvida"; }
std::string ApplicationEditionService::productNameWithVersion() const {
  return productName() + " " + SoftwareVersion::currentSoftwareVersion();
}
bool ApplicationEditionService::isHeadless() const { return false; }
bool ApplicationEditionService::isServerOrCloudTranslator() { return false; }

ServiceMgr* ServiceMgr::get() {
  static ServiceMgr manager;
  return &manager;
}
// Null when no service was activated for exactly this type; base and derived types are separate
// keys. The lock covers the lookup, not the later use of the service.
Service* ServiceMgr::active(const std::type_info& type) {
  const std::lock_guard lock(activeServices().mutex);
  const auto found = activeServices().byType.find(type);
  return found == activeServices().byType.end() ? nullptr : found->second;
}
void ServiceMgr::activate(const std::type_info& type, Service* service) {
  const std::lock_guard lock(activeServices().mutex);
  // Replaces an earlier service of the type. Passing null makes active return null again.
  activeServices().byType[type] = service;
}
}

bool SafeMode::enabled() { return s_safeMode; }
void SafeMode::enable(bool on) { s_safeMode = on; }

bool ZRTUtil::isZRTContext() { return s_zrtContext; }
bool ZRTUtil::is2LeggedZRTContext() { return s_twoLegged; }
void ZRTUtil::context(bool zrt, bool twoLegged) {
  s_zrtContext = zrt;
  s_twoLegged = twoLegged;
}
}
