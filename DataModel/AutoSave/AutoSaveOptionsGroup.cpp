/*
 * Defines the stored options with their defaults, texts and dialog limits, and loads the saved
 * values over the defaults. From then on changes run in two directions. A changed option goes
 * through onOptionChanged() to the auto-save controller, while feature flags reach the options
 * through the refresh methods. HangConditions surrounds those refreshes and restarts the hang
 * detector when a time differs afterwards. The path of the recovery folder is kept apart from the
 * options, under its own mutex.
 */
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
constexpr const char* hangWindowFlag = "hang-detector-enable-detection";
constexpr const char* hangWindowDelayFlag = "hang-detector-window-delay-seconds";
constexpr const char* hangChecksFlag = "hang-detector-seconds-between-checks";
constexpr const char* hangBackgroundFlag = "common-hang-detector-background-analytics";
constexpr const char* recoveryFolderName = "CrashRecovery";
// In minutes. The dialog's range and the setter crashRecoveryTime() share this limit.
constexpr double longestCrashRecoveryTime = 120;
// In minutes. It keeps rounding in a double from making two equal times look different when the
// two intervals are compared.
constexpr double tolerance = 0.000001;

std::wstring localized(const std::string& key, const std::string& text) {
  return StringTable::getLocalizedString("QvDataModel", key, text);
}

// The constructor asks for the texts with false. Those for true can appear only later, through
// refreshAutoSaveOnCloseOption().
std::wstring autoSaveOnCloseUserName(bool rebranded) {
  return rebranded ? localized("AutoSaveOnCloseUserName_ccy", "Automatic save on close")
                   : localized("AutoSaveOnCloseUserName", "Automatic version on close");
}

std::wstring autoSaveOnCloseToolTip(bool rebranded) {
  return rebranded ? localized("AutoSaveOnCloseToolTip_ccy", "Automatically save changes before closing")
                   : localized("AutoSaveOnCloseToolTip", "Automatically version the document before closing");
}

// The shortcut is put together from the platform's own names for the modifier keys, for example
// "Ctrl+Shift+S". It is inserted after the lookup of the localized text, so a translation must
// keep the placeholder %1%.
std::wstring crashRecoveryTimeToolTip() {
  const std::string shortcut =
      formatText("%1%+%2%+S", OS::keyModifiersToString(OS::eControl), OS::keyModifiersToString(OS::eShift));
  return formatText(localized("CrashRecoveryTimeToolTip",
                              "<p>Set how often design data is backed up (in minutes).</p>\t\t\t\t\t  <p>Recovery "
                              "documents are cached locally. Use <b>File > Recover Documents</b> to recover design "
                              "data if Orvida closes unexpectedly.</p>\t\t\t\t\t   <p>Press <b>%1%</b> to manually "
                              "back up data in the active design.</p>"),
                    shortcut);
}

// type_identity_t takes the limit out of the deduction, so T comes from the option alone. Without
// it, setMinimum(m_hangWindowDelay, 5) wouldn't compile, because the option would ask for unsigned
// and the literal for int.
template <class T>
void setMinimum(Option<T>& option, std::type_identity_t<T> minimum) {
  option.hasMinimum(true);
  option.minimum(minimum);
}

template <class T>
void setRange(Option<T>& option, std::type_identity_t<T> minimum, std::type_identity_t<T> maximum) {
  setMinimum(option, minimum);
  option.hasMaximum(true);
  option.maximum(maximum);
}

template <class T>
void setStep(Option<T>& option, std::type_identity_t<T> step) {
  option.hasSingleStep(true);
  option.singleStep(step);
}

void hideFromUsers(OptionBase& option, OptionBase* under) {
  option.hide(true);
  option.developer(true);
  option.subGroup(under);
}

// Leaves an option alone that has the value already, so the result tells callers whether anything
// changed. T is deduced from both arguments here, so the value must have exactly the option's
// type.
template <class T>
bool change(Option<T>& option, T value) {
  if (value == option.value()) return false;
  option.value(value);
  return true;
}

// The flag carries text, and only "true" counts as on. A flag with the text "1" is off.
bool isHangWindowFlagOn() { return IFlagsManager::instance()->featureText(hangWindowFlag, "") == "true"; }
}

// The group is created by the first call and never deleted, so code that runs while the program
// ends can still use it. Nothing in the constructor may call get(), because entering the
// initialization of a static again on the same thread is undefined behavior.
AutoSaveOptionsGroup* AutoSaveOptionsGroup::get() {
  static auto* const group =
      new AutoSaveOptionsGroup("AutoSaveOptionsGroup", localized("AutoSaveOptionsUserName", "Auto-save Options"),
                               localized("AutoSaveOptionsToolTip", "Auto-save options"));
  return group;
}

AutoSaveOptionsGroup::AutoSaveOptionsGroup(const std::string& name, const std::wstring& userName,
                                           const std::wstring& toolTip)
    : OptionGroup(name, userName, toolTip),
      m_autoSaveOnClose("AutoSaveOnCloseOptionId", false, autoSaveOnCloseUserName(/*rebranded*/ false),
                        autoSaveOnCloseToolTip(/*rebranded*/ false), this),
      m_autoVersioning(
          "AutoVersioningOptionId", false, localized("AutoVersioningUserName", "Automatic versioning"),
          localized("AutoVersioningToolTip", "Automatically save a new version of the file using a background thread"),
          this),
      m_autoVersioningTime("AutoVersioningTimeOptionId", 60,
                           localized("AutoVersioningTimeUserName", "Automatic versioning time interval (min)"),
                           localized("AutoVersioningTimeToolTip", "Set automatic versioning time in minutes"), this),
      m_crashRecovery(
          "CrashRecoveryOptionId", true, localized("CrashRecoveryUserName", "Crash Recovery"),
          localized("CrashRecoveryToolTip",
                    "Automatically save a crash-recovery or backup copy the file using a background thread"),
          this),
      m_crashRecoveryTime("CrashRecoveryTimeOptionId", 5.0,
                          localized("CrashRecoveryTimeUserName", "Automatic recovery backup interval (minutes)"),
                          crashRecoveryTimeToolTip(), this),
      m_hangWindow("EnableHangNotificationWindowId", false,
                   localized("EnableHangNotificationWindowName", "Enable hang detection"),
                   localized("EnableHangNotificationWindowToolTip", "Enable hang detection"),
                   BootstrapOptionGroup::get()),
      m_hangWindowDelay("DelayHangNotificationWindowId", 180, BootstrapOptionGroup::get()),
      m_timeBetweenHangChecks("TimeBetweenHangChecksId", 90, BootstrapOptionGroup::get()),
      m_hangDetectorBackground("EnableHangDetectorBackgroundId", false, BootstrapOptionGroup::get()),
      m_duringTests("CrashRecoveryDuringTestsOptionId", false, this),
      m_notifyTaskAtStart("CreatingRecoveryNotifyTaskAtStartId", false, this),
      m_scanTime("RecoveryScanTime", 15, localized("RecoveryScanTimeWindowName", "Recovery Save Scan Frequency"),
                 localized("RecoveryScanTimeWindowToolTip", "Recovery Save Scan Frequency (seconds)"), this) {
  // The limits are set before the stored values are loaded. This call also sets the path of the
  // recovery folder, so whoever receives the group from get() finds a path in it.
  createOptions();
  Status dropped;  // options that the file lacks keep their defaults
  load(dropped, false);
  // Subscribing follows the loading, so a stored value can't overwrite what a flag event has set
  // through this subscription.
  FlagsManagerEventSource::get()->subscribe(this);
  enableFeatureFlags();
}

// Sets how a dialog shows the options.
void AutoSaveOptionsGroup::createOptions() {
  hideFromUsers(m_autoVersioning, nullptr);
  hideFromUsers(m_autoVersioningTime, &m_autoVersioning);
  // A dialog offers 15 to 120 minutes in steps of 5. The setter autoVersioningTime() compares with
  // the maximum and with the time of crash recovery, but not with the 15.
  setRange(m_autoVersioningTime, getMinimumVersioningTime(), getMaximumVersioningTime());
  setStep(m_autoVersioningTime, getVersioningStepTime());

  hideFromUsers(m_crashRecovery, nullptr);
  m_crashRecovery.readOnly(true);
  setRange(m_crashRecoveryTime, getMinimumCrashRecoveryTime(), longestCrashRecoveryTime);
  setStep(m_crashRecoveryTime, 5.0);
  // A dialog shows whole minutes, although the option holds a double and code may set a fraction.
  m_crashRecoveryTime.hasPrecisions(true);
  m_crashRecoveryTime.precisions(0);
  hideFromUsers(m_duringTests, &m_crashRecovery);
  hideFromUsers(m_notifyTaskAtStart, &m_crashRecovery);
  setRange(m_scanTime, 1, 1000);

  // At this point only the platform decides. refreshEnableHangWindow() later asks the feature flag
  // and the background option as well, but changes nothing where hangs can't be detected.
  m_hangWindow.hide(!OS::hangDetectorSupported());
  setMinimum(m_hangWindowDelay, 5);
  setMinimum(m_timeBetweenHangChecks, 5);
  OptionBase* const details[] = {&m_hangWindowDelay, &m_timeBetweenHangChecks, &m_hangDetectorBackground};
  for (OptionBase* const option : details) {
    option->hide(true);
    option->subGroup(&m_hangWindow);
  }
  switchUserRecoveryLocation();
}

// Adds two further candidates behind those already in the list: the server file name in the
// current options directory, then the global file name in the old one. The base class gets the
// longer list and determines the result.
std::wstring AutoSaveOptionsGroup::onPersistFile(std::vector<std::wstring>& olderFiles) const {
  olderFiles.push_back((PathInfo::optionsDirectory() / (serverOptionFileName() + L".xml")).generic_wstring());
  olderFiles.push_back((PathInfo::optionsDirectoryOld() / (globalOptionFileName() + L".xml")).generic_wstring());
  return OptionGroup::onPersistFile(olderFiles);
}

// The base class handles the change first. The controller then hears of three options only: the
// switch of crash recovery, with its current value, and the two intervals. A change of the scan
// time isn't passed on here.
void AutoSaveOptionsGroup::onOptionChanged(OptionBase* option) {
  OptionGroup::onOptionChanged(option);
  AutoSaveController* const controller = AutoSaveController::get();
  if (option == &m_crashRecovery) controller->crashRecoverySwitched(performCrashRecovery());
  if (option == &m_crashRecoveryTime || option == &m_autoVersioningTime) controller->autoSaveTimingsChanged(true);
}

// ---- Values ----

bool AutoSaveOptionsGroup::crashRecoveryTime(double minutes) {
  // The limit is tested first, so a time above 120 is refused before anything is stored.
  if (minutes > longestCrashRecoveryTime || !change(m_crashRecoveryTime, minutes)) return false;
  // The new time is stored by now, and autoVersioningTime() compares with it. With auto-versioning
  // at 60, a new time of 90 moves it to 90. For 90.5 the cast gives 90, which is less than 90.5
  // and is refused, so auto-versioning stays at 60.
  if (minutes > autoVersioningTime() - tolerance) autoVersioningTime(static_cast<unsigned>(minutes));
  return true;
}

// Equal intervals are allowed. With crash recovery at 30, the value 30 passes because it is above
// 29.999999, while 29 is refused.
bool AutoSaveOptionsGroup::autoVersioningTime(unsigned minutes) {
  if (minutes > getMaximumVersioningTime() || minutes <= crashRecoveryTime() - tolerance) return false;
  return change(m_autoVersioningTime, minutes);
}

// Passing false leaves crash recovery itself as it is. It isn't switched off again.
void AutoSaveOptionsGroup::crashRecoveryDuringTests(bool on) {
  m_duringTests.value(on);
  if (on) performCrashRecovery(true);
}

// Open-as-latest only masks the stored choice. The choice counts again as soon as that mode is
// off.
bool AutoSaveOptionsGroup::performAutoSaveOnClose() const {
  return !Utility::openAsLatestEnabled() && m_autoSaveOnClose.value();
}

// Needs both the user's option and the flag. The background option affects whether a dialog shows
// this option, but not this result.
bool AutoSaveOptionsGroup::enableHangWindow() const { return m_hangWindow.value() && isHangWindowFlagOn(); }
bool AutoSaveOptionsGroup::delayHangWindowTime(unsigned seconds) { return change(m_hangWindowDelay, seconds); }
bool AutoSaveOptionsGroup::timeBetweenHangChecks(unsigned seconds) { return change(m_timeBetweenHangChecks, seconds); }

// ---- The recovery folder ----

std::wstring AutoSaveOptionsGroup::crashRecoveryLocation() const {
  // Returns a copy made under the lock, since switchUserRecoveryLocation() may replace the string
  // while another thread asks.
  const std::lock_guard lock(m_locationMutex);
  return m_location;
}

bool AutoSaveOptionsGroup::isInCrashRecoveryLocation(const std::wstring& path) const {
  // The search for the folder's name comes first because it is cheap: most work, including the
  // lock, is spared for paths without it. The name alone proves nothing, as other folders may have
  // it too, so the directories are compared afterwards.
  return path.find(ToIString(recoveryFolderName)) != std::wstring::npos &&
         PathInfo::subDirectoryOf(crashRecoveryLocation(), path);
}

// An error is ignored here: every open asks this group, and must not fail because the folder can't be made. The backups
// fail then, and report the reason.
void AutoSaveOptionsGroup::switchUserRecoveryLocation() {
  const boost::filesystem::path folder = PathInfo::userDataDirectoryLocal() / recoveryFolderName;
  boost::system::error_code ignored;
  // Creates the last level only, so the parent must exist. A folder that is there already is no
  // error. The path is stored below in either case.
  boost::filesystem::create_directory(folder, ignored);
  // Locked only after the work on the disk, so readers of the path don't wait for the file system.
  const std::lock_guard lock(m_locationMutex);
  m_location = folder.generic_wstring();
}

std::wstring AutoSaveOptionsGroup::legacyUserRecoveryLocation() {
  if (!OS::isWindows()) return {};
  // Only forms the path. Whether the folder exists isn't checked.
  return (PathInfo::userDataDirectory(/*create*/ false) / recoveryFolderName).generic_wstring();
}

// ---- Feature flags ----

// Restarts the detection of hangs when its options have changed during the scope.
class AutoSaveOptionsGroup::HangConditions {
public:
  // Remembers the times at the start of the scope, so it must be created before the first refresh.
  // Whether to report is decided here as well: if the background option is off now, or a test or
  // debugger is running, the destructor does nothing.
  explicit HangConditions(const AutoSaveOptionsGroup& group)
      : m_group(group),
        m_bReporting(OS::hangDetectorSupported() && !Test::TestMgr::inTestingContext() && !OS::IsDebuggerPresent() &&
                     group.enableHangDetectorBackground()),
        m_delay(group.delayHangWindowTime()),
        m_checks(group.timeBetweenHangChecks()) {}
  // Compares once at the end, so several refreshes cause one restart at most. If a download
  // changes the delay from 180 to 240 and the checks from 90 to 60, the detector is started once
  // with 240 and 60.
  ~HangConditions() {
    const unsigned delay = m_group.delayHangWindowTime(), checks = m_group.timeBetweenHangChecks();
    if (!m_bReporting || (delay == m_delay && checks == m_checks)) return;
    OS::platformReinitializeHangReporting(delay, checks);
    AppLogMgr::appLog(AppLogMgr::eTrace,
                      formatText("[Hang Detection] Conditions updated: timeout: %1%s, checks: %2%s", delay, checks));
  }

private:
  const AutoSaveOptionsGroup& m_group;
  const bool m_bReporting;
  const unsigned m_delay, m_checks;
};

void AutoSaveOptionsGroup::enableFeatureFlags() {
  IFlagsManager* const flags = IFlagsManager::instance();
  if (OS::hangDetectorSupported())
    for (const char* const flag : {hangWindowFlag, hangWindowDelayFlag, hangChecksFlag, hangBackgroundFlag})
      flags->registerFeature(flag);
  flags->registerFeature(Utility::preferencesSaveCyclicTaskFeatureFlagName());
  flags->registerFeature(Utility::connectedComponentAnalysisFlag());
}

void AutoSaveOptionsGroup::featureFlagsChanged(FeatureFlagsChangeEvent* event) {
  if (!event) return;
  // Lives until the method returns. For a flag that has nothing to do with the times, both stay
  // equal and nothing is restarted.
  const HangConditions conditions(*this);
  const std::string& flag = event->flagName();
  if (flag == hangWindowFlag) refreshEnableHangWindow();
  if (flag == hangWindowDelayFlag) refreshDelayHangWindowTime();
  if (flag == hangChecksFlag) refreshTimeBetweenHangChecks();
  if (flag == hangBackgroundFlag) refreshEnableHangDetectorBackground();
  // No option of this group depends on these two flags, so they only get a notice.
  if (flag == Utility::preferencesSaveCyclicTaskFeatureFlagName() || flag == Utility::connectedComponentAnalysisFlag())
    IFlagsManager::instance()->featureNotice(flag);
}

void AutoSaveOptionsGroup::featureFlagsDownloaded(FeatureFlagsDownloadEvent*) {
  refreshHangDetectorOptions();
  refreshAutoSaveOnCloseOption();
}

// Unlike a download, this leaves the texts of the option for saving on close alone.
void AutoSaveOptionsGroup::featureFlagsLoadedCacheOffline(FeatureFlagsLoadCacheOfflineEvent*) {
  refreshHangDetectorOptions();
}

void AutoSaveOptionsGroup::refreshAutoSaveOnCloseOption() {
  const bool rebranded = Utility::isVersionRebrandingEnabled();
  m_autoSaveOnClose.userName(autoSaveOnCloseUserName(rebranded));
  m_autoSaveOnClose.toolTip(autoSaveOnCloseToolTip(rebranded));
}

void AutoSaveOptionsGroup::refreshHangDetectorOptions() {
  const HangConditions conditions(*this);
  // Has to come first, because refreshEnableHangWindow() reads the option that this call sets.
  refreshEnableHangDetectorBackground();
  refreshEnableHangWindow();
  refreshDelayHangWindowTime();
  refreshTimeBetweenHangChecks();
}

// Changes only whether a dialog shows the option. The stored value stays, and enableHangWindow()
// checks the flag for itself.
void AutoSaveOptionsGroup::refreshEnableHangWindow() {
  if (OS::hangDetectorSupported()) m_hangWindow.hide(!(isHangWindowFlagOn() && enableHangDetectorBackground()));
}

void AutoSaveOptionsGroup::refreshDelayHangWindowTime() {
  // Passes the current time as the fallback. If that comes back, change() sees an equal value and
  // leaves the option alone.
  delayHangWindowTime(IFlagsManager::instance()->featureNumber(hangWindowDelayFlag, delayHangWindowTime()));
}

void AutoSaveOptionsGroup::refreshTimeBetweenHangChecks() {
  timeBetweenHangChecks(IFlagsManager::instance()->featureNumber(hangChecksFlag, timeBetweenHangChecks()));
}

void AutoSaveOptionsGroup::refreshEnableHangDetectorBackground() {
  IFlagsManager::instance()->featureNotice(hangBackgroundFlag);
  const bool on = IFlagsManager::instance()->isFeatureEnabled(hangBackgroundFlag, true, false);
  enableHangDetectorBackground(on);
  // Switching off takes effect at once. Switching on only stores the option here and starts
  // nothing.
  if (!on) OS::platformDisableHangReporting();
}
}
