#pragma once
// The application, from its start to its end.
#include <boost/filesystem/path.hpp>

namespace Host {
struct Settings {
  // The folder of the user's data; when empty, the user's usual one, or a new folder for a test run.
  boost::filesystem::path home;
  bool testing = false;
  bool keepFiles = false;  // with true, the files of tests stay
  bool oneThread = false;  // whether documents are loaded and saved without workers
};

class Session {
public:
  explicit Session(const Settings&);
  ~Session();  // closes the documents and ends what runs in the background
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  // Delivers queued events and runs queued tasks until there are none. Returns whether there were any.
  static bool pump();

private:
  void useOwnFolders();
  Settings m_settings;
  bool m_removeHome = false;
};
}
