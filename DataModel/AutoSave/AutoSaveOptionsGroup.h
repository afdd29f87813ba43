#pragma once
// The stored options of auto-save, crash recovery and hang detection, and the path of the crash-recovery folder.
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/Options.h"

#include <mutex>
#include <string>

namespace Qv {
// Any thread may read the options. Only the UI thread changes them. All applications of a user share them. To keep a
// change for the next start, an application calls OptionMgr::save before it ends.
class AutoSaveOptionsGroup : public OptionGroup, public FlagsManagerEventSite {
public:
  static AutoSaveOptionsGroup* get();

  // ---- Crash recovery ----
  bool performCrashRecovery() const { return m_crashRecovery.value(); }
  void performCrashRecovery(bool on) { m_crashRecovery.value(on); }
  double crashRecoveryTime() const { return m_crashRecoveryTime.value(); }  // in minutes
  // Returns false for more than 120 minutes, and when this time is set already. If the new time is a whole number of
  // minutes and longer than the time of auto-versioning, auto-versioning gets it, too. The new time begins with the
  // next wait.
  bool crashRecoveryTime(double minutes);
  static double getMinimumCrashRecoveryTime() { return 5.0; }  // The minimum for dialogs. The setter accepts less.
  bool crashRecoveryDuringTests() const { return m_duringTests.value(); }
  void crashRecoveryDuringTests(bool on);                           // with true, crash recovery is switched on too
  int crashRecoveryScanTime() const { return m_scanTime.value(); }  // in seconds
  Option<int>* crashRecoveryScanTimeOption() { return &m_scanTime; }
  bool newRecoveryNotifyTaskAtStart() const { return m_notifyTaskAtStart.value(); }
  void newRecoveryNotifyTaskAtStart(bool on) { m_notifyTaskAtStart.value(on); }

  // The folder of recovery copies, among the user's local data. It is created when it is missing.
  std::wstring crashRecoveryLocation() const;
  bool isInCrashRecoveryLocation(const std::wstring& path) const;
  void switchUserRecoveryLocation();                 // call this after another user has signed in
  static std::wstring legacyUserRecoveryLocation();  // empty on systems without roaming user data

  // Automatic versions. The library only stores these options; the application acts on them.
  bool performAutoVersioning() const { return m_autoVersioning.value(); }
  void performAutoVersioning(bool on) { m_autoVersioning.value(on); }
  unsigned autoVersioningTime() const { return m_autoVersioningTime.value(); }  // in minutes
  // False for more than 120 minutes, for less than the time of crash recovery, and when the time is set already.
  bool autoVersioningTime(unsigned minutes);
  static unsigned getMaximumVersioningTime() { return 120; }
  static unsigned getMinimumVersioningTime() { return 15; }
  static unsigned getVersioningStepTime() { return 5; }
  bool performAutoSaveOnClose() const;  // always false while open-as-latest is enabled
  void performAutoSaveOnClose(bool on) { m_autoSaveOnClose.value(on); }

  // Hang detection. The setters of times return whether the value has changed.
  bool enableHangWindow() const;  // always false while its feature flag is off
  void enableHangWindow(bool on) { m_hangWindow.value(on); }
  Option<bool>* enableHangWindowOption() { return &m_hangWindow; }
  unsigned delayHangWindowTime() const { return m_hangWindowDelay.value(); }  // in seconds
  bool delayHangWindowTime(unsigned seconds);
  unsigned timeBetweenHangChecks() const { return m_timeBetweenHangChecks.value(); }  // in seconds
  bool timeBetweenHangChecks(unsigned seconds);
  bool enableHangDetectorBackground() const { return m_hangDetectorBackground.value(); }
  void enableHangDetectorBackground(bool on) { m_hangDetectorBackground.value(on); }

private:
  class HangConditions;
  AutoSaveOptionsGroup(const std::string& name, const std::wstring& userName, const std::wstring& toolTip);
  void createOptions();
  void onOptionChanged(OptionBase*) override;
  std::wstring onPersistFile(std::vector<std::wstring>& olderFiles) const override;

  void featureFlagsDownloaded(FeatureFlagsDownloadEvent*) override;
  void featureFlagsLoadedCacheOffline(FeatureFlagsLoadCacheOfflineEvent*) override;
  void featureFlagsChanged(FeatureFlagsChangeEvent*) override;
  static void enableFeatureFlags();
  void refreshAutoSaveOnCloseOption();
  void refreshHangDetectorOptions();
  void refreshEnableHangWindow();
  void refreshDelayHangWindowTime();
  void refreshTimeBetweenHangChecks();
  void refreshEnableHangDetectorBackground();

  Option<bool> m_autoSaveOnClose;
  Option<bool> m_autoVersioning;
  Option<unsigned> m_autoVersioningTime;
  Option<bool> m_crashRecovery;
  Option<double> m_crashRecoveryTime;
  Option<bool> m_hangWindow;  // this option and the next three are stored with the bootstrap group
  Option<unsigned> m_hangWindowDelay;
  Option<unsigned> m_timeBetweenHangChecks;
  Option<bool> m_hangDetectorBackground;
  Option<bool> m_duringTests;
  Option<bool> m_notifyTaskAtStart;
  Option<int> m_scanTime;

  mutable std::mutex m_locationMutex;
  std::wstring m_location;
};
}
