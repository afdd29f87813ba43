#pragma once
// Where the references of a document lie now, as whoever prepared its package has written into it.
#include <map>
#include <string>

namespace Qv {
struct Redirections {
  struct Design {
    std::wstring versionUrn, lineageUrn, displayName, targetFileName;
    int fileVersion = 0;
  };
  struct Reference {
    std::wstring type, relativePath, from;
    std::wstring role;  // The name of the link that is redirected.
  };
  struct Target {
    std::wstring relativePath;
    bool isDerived = false;
  };

  std::map<std::wstring, Design> designs;        // Each stands under its file name, version URN and lineage URN.
  std::map<std::wstring, Reference> references;  // By relative path.
  std::map<std::wstring, Target> targetsByRole;  // What the references say of each link.
};
}
