#include "Platform/Streams/SecondName.h"

#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

void removePassage(const bfs::path& passage, const bfs::path& name) {
  boost::system::error_code ignored;
  MadeFiles::forget(passage, name);
  bfs::remove(passage, ignored);
}

// Of a killed process. It may hold what a user had just put in the place of the name.
void endPassage(const bfs::path& file, const bfs::path& passage, const bfs::path& name) {
  boost::system::error_code error;
  if (!bfs::exists(bfs::symlink_status(passage, error))) return;
  if (MadeFiles::isNoted(passage, name) || bfs::equivalent(passage, file, error))
    removePassage(passage, name);
  else
    Zip::AsideFile::moveToFreeName(passage.string(), name.string());
}
}

void SecondName::make(const Path& file, const Path& name, boost::system::error_code& error) {
  const Path passage = Zip::AsideFile::passageTo(name.string());
  endPassage(file, passage, name);
  bfs::create_hard_link(file, passage, error);
  if (error) {  // It tells nothing of the name.
    error = make_error_code(boost::system::errc::not_supported);
    return;
  }
  MadeFiles::note(passage, name);
  if (Zip::AsideFile::moveToFreeName(passage.string(), name.string())) return;
  error.assign(errno, boost::system::generic_category());
  removePassage(passage, name);
}

void SecondName::remove(const Path& file, const Path& name, boost::system::error_code& error) {
  const Path passage = Zip::AsideFile::passageTo(name.string());
  endPassage(file, passage, name);
  error.clear();
  if (!MadeFiles::areAsMade(name)) return;
  bfs::rename(name, passage, error);
  if (error) return;
  if (MadeFiles::isNoted(passage, name))
    removePassage(passage, name);
  else  // A user has replaced it since the look.
    Zip::AsideFile::moveToFreeName(passage.string(), name.string());
}
}
