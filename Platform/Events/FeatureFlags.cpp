/*
 * Keeps the texts of feature flags in a map behind a mutex and tells subscribers when the text
 * that readers see has changed. Readers go through value(), which falls back to the built-in text,
 * and then turn the text into a bool, a number or a string, or take the caller's default. The
 * setters and the reset go through change(), which compares the visible text before and after and
 * fires an event through FlagsManagerEventSource if they differ. The functions in Utility ask the
 * one shared manager for a flag by its name.
 */
#include "Platform/Events/FeatureFlags.h"

#include <charconv>

namespace Qv {
namespace {
// The value of a flag that nobody has set. These flags are on; all others have no value.
const char* configuredValue(const std::string& flag) {
  // The match is exact, including case. A flag outside this list gets an empty text, which the
  // readers below answer with the caller's default.
  for (const char* on :
       {"openWithRGEnabled", "openCrashRecoveryWithRGEnabled", "openAtTimeEnabled", "isComputeCacheEnabled"})
    if (flag == on) return "true";
  return "";
}
}

FlagsManager* FlagsManager::get() {
  // Made at the first call, which the language makes safe across threads, and not deleted, so that
  // code running at program exit can still ask for flags.
  static auto* const manager = new FlagsManager;
  return manager;
}
FlagsManager* FlagsManager::instance() { return get(); }

std::string FlagsManager::value(const std::string& flag) const {
  std::lock_guard lock(m_mutex);
  const auto found = m_values.find(flag);
  // The text is copied into the result while the lock is held, so a later change on another thread
  // cannot disturb the caller.
  return found == m_values.end() ? configuredValue(flag) : found->second;
}

std::string FlagsManager::featureText(const std::string& flag, const std::string& defaultValue, bool) const {
  const std::string text = value(flag);
  // A flag set to an empty text reads the same as one without a value.
  return text.empty() ? defaultValue : text;
}

bool FlagsManager::isFeatureEnabled(const std::string& flag, bool, bool defaultValue) const {
  const std::string text = value(flag);
  // Anything but the exact words leaves the choice to the default: "false" gives false, while "",
  // "1" or "TRUE" give defaultValue.
  return text == "true" || (text != "false" && defaultValue);
}

unsigned int FlagsManager::featureNumber(const std::string& flag, unsigned int defaultValue) const {
  const std::string text = value(flag);
  unsigned int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The number counts only if the whole text was read: "12" gives 12, but "12px" stops at the "p"
  // and gives the default. So do an empty text, a "-1" and a number too large for the type.
  return error == std::errc() && end == text.data() + text.size() ? number : defaultValue;
}

void FlagsManager::registerFeature(const std::string&) {}
void FlagsManager::featureNotice(const std::string&) {}
void FlagsManager::setFeatureValue(const std::string& flag, bool on) { change(flag, on ? "true" : "false"); }
void FlagsManager::setFeatureText(const std::string& flag, const std::string& text) { change(flag, text); }
void FlagsManager::resetFeatureValue(const std::string& flag) { change(flag, std::nullopt); }

// An empty newValue removes the entry, so that the built-in text shows through again.
void FlagsManager::change(const std::string& flag, const std::optional<std::string>& newValue) {
  const std::string before = value(flag);
  {
    // The lock ends with this block, because value() below takes the same mutex and because sites
    // may read flags while they handle the event.
    std::lock_guard lock(m_mutex);
    if (newValue)
      m_values[flag] = *newValue;
    else
      m_values.erase(flag);
  }
  // Compares what readers see, not what the map holds. Resetting openAtTimeEnabled from "true"
  // removes an entry but fires nothing, since the built-in text is "true" too; resetting it from
  // "false" fires.
  if (value(flag) == before) return;
  // The event lives on the stack, so a site must not keep the pointer after its handler returns.
  FeatureFlagsChangeEvent event(flag);
  FlagsManagerEventSource::get()->fireFeatureFlagsChanged(&event);
}

// The base versions do nothing, so a site needs its own version only for the events it cares
// about.
void FlagsManagerEventSite::featureFlagsDownloaded(FeatureFlagsDownloadEvent*) {}
void FlagsManagerEventSite::featureFlagsContextDownloaded(FeatureFlagsDownloadEvent*) {}
void FlagsManagerEventSite::featureFlagsLoadedCacheOffline(FeatureFlagsLoadCacheOfflineEvent*) {}
void FlagsManagerEventSite::featureFlagsChanged(FeatureFlagsChangeEvent*) {}

FlagsManagerEventSource::FlagsManagerEventSource() : EventSource("FlagsManagerEventSource", false) {}
FlagsManagerEventSource* FlagsManagerEventSource::get() {
  static auto* const source = new FlagsManagerEventSource;
  return source;
}
void FlagsManagerEventSource::subscribe(FlagsManagerEventSite* site) { EventSource::subscribe(site, nullptr); }
void FlagsManagerEventSource::unsubscribe(FlagsManagerEventSite* site) { EventSource::unsubscribe(site, nullptr); }
void FlagsManagerEventSource::fireFeatureFlagsDownloaded(FeatureFlagsDownloadEvent* event) {
  fireToSites(*this, &FlagsManagerEventSite::featureFlagsDownloaded, event);
}
void FlagsManagerEventSource::fireFeatureFlagsContextDownloaded(FeatureFlagsDownloadEvent* event) {
  fireToSites(*this, &FlagsManagerEventSite::featureFlagsContextDownloaded, event);
}
void FlagsManagerEventSource::fireFeatureFlagsLoadedCacheOffline(FeatureFlagsLoadCacheOfflineEvent* event) {
  fireToSites(*this, &FlagsManagerEventSite::featureFlagsLoadedCacheOffline, event);
}
void FlagsManagerEventSource::fireFeatureFlagsChanged(FeatureFlagsChangeEvent* event) {
  fireToSites(*this, &FlagsManagerEventSite::featureFlagsChanged, event);
}

namespace Utility {
std::string preferencesSaveCyclicTaskFeatureFlagName() { return "preferences-save-cyclic-task"; }
std::string connectedComponentAnalysisFlag() { return "connected-component-analysis"; }

// The function's name becomes the flag's text, so renaming a function here also changes which flag
// it asks for.
#define QV_SWITCH(name) \
  bool name() { return FlagsManager::get()->isFeatureEnabled(#name); }
QV_SWITCH(openAsLatestEnabled)
QV_SWITCH(openWithRGEnabled)
QV_SWITCH(openCrashRecoveryWithRGEnabled)
QV_SWITCH(openAtTimeEnabled)
QV_SWITCH(openWithDualHomeEnabled)
QV_SWITCH(isTallowbrookOptInEnabledHub)
QV_SWITCH(isComputeCacheEnabled)
QV_SWITCH(isConfigVersionsOnDemandEnabled)
QV_SWITCH(isConfigurationsExportConfigurableAssemblyEnabled)
QV_SWITCH(deepDeriveUpdateEnabled)
QV_SWITCH(reducedReservationEnabled)
QV_SWITCH(isVersionRebrandingEnabled)
QV_SWITCH(isAddToOfflineCacheThroughRGEnabled)
#undef QV_SWITCH

void setAddToOfflineCacheThroughRGEnabled(bool on) {
  // This text has to match the name in the QV_SWITCH list, or the setter would change a flag that
  // the getter does not read.
  FlagsManager::get()->setFeatureValue("isAddToOfflineCacheThroughRGEnabled", on);
}
}
}
