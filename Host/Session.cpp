#include "Host/Session.h"

#include "Host/Application.h"
#include "Host/Recovery.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/Event.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/Operations.h"

#include <boost/filesystem/operations.hpp>
#include <cstdlib>

namespace Host {
namespace fs = boost::filesystem;

Session::Session(const Settings& settings) : m_settings(settings) {
  useOwnFolders();
  // This variable would override the flag that tests of segments switch.
  if (m_settings.testing) unsetenv("BrowserSegmentationEnabled");
  if (m_settings.oneThread) {
    Qv::MultiThreadOptionGroup::multiThreadLoad(false);
    Qv::MultiThreadOptionGroup::multiThreadSave(false);
    Qv::MultiThreadOptionGroup::multiThread(false);
  }
  startApplication();
  Qv::Initializer::runAll();
  startBackups();
  pump();
}

// Gives a test run folders of its own. Processes that share a home would empty each other's folder for crash recovery.
void Session::useOwnFolders() {
  if (m_settings.testing && m_settings.home.empty()) {
    m_settings.home = fs::temp_directory_path() / fs::unique_path("qvhost-%%%%-%%%%-%%%%");
    m_removeHome = !m_settings.keepFiles;
  }
  if (m_settings.home.empty()) return;
  m_settings.home = Qv::absolutePathOf(m_settings.home.wstring());
  fs::create_directories(m_settings.home);
  Qv::PathInfo::root(m_settings.home);
  if (!m_settings.testing) return;
  Qv::UnitTestMgr::get()->filesFolder((m_settings.home / "tests").wstring());
  Qv::AppLogMgr::file(m_settings.home / "log.txt");
}

Session::~Session() {
  pump();
  endApplication();
  pump();
  Qv::PythonManager::get()->stop();  // comes last, since observers of entities hold references to Python functions
  if (!m_settings.testing) return;
  Qv::AppLogMgr::file({});
  boost::system::error_code ignored;
  if (m_removeHome)
    fs::remove_all(m_settings.home, ignored);
  else if (!m_settings.keepFiles)
    fs::remove_all(m_settings.home / "tests", ignored);
}

bool Session::pump() {
  // The number of rounds is limited, since a task that always adds another one would never let the console go on.
  for (int round = 0; round < 100; ++round) {
    const bool events = Qv::DelayedEventMgr::get()->fireEvents();
    const bool tasks = Qv::Application::get()->tasks().executeAll();
    if (!events && !tasks) return round != 0;
  }
  return true;
}
}
