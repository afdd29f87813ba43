#pragma once
// What the application is between its start and its end.
#include <boost/filesystem/path.hpp>

namespace Host {
struct Settings {
  boost::filesystem::path home;  // where user data goes; empty: the user's own, or a new folder for a test run
  bool testing = false;
  bool keepFiles = false;  // test files stay
  bool oneThread = false;  // documents are loaded and saved without workers
};

class Session {
public:
  explicit Session(const Settings&);
  ~Session();  // closes the documents and ends what runs in the background
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  static bool pump();  // delivers queued events and runs queued tasks until there are none; whether there were any

private:
  void useOwnFolders();
  Settings m_settings;
  bool m_removeHome = false;
};
}
