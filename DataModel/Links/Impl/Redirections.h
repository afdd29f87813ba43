#pragma once
// Tells where the referenced files of a document are now. The program that has prepared the package writes this into
// it.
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
    std::wstring role;  // the name of the redirected link
  };
  struct Target {
    std::wstring relativePath;
    bool isDerived = false;
  };

  std::map<std::wstring, Design> designs;  // each design has three keys: its file name, version URN and lineage URN
  std::map<std::wstring, Reference> references;  // the keys are the relative paths
  // The redirected target of each link. The keys are the names of the links.
  std::map<std::wstring, Target> targetsByRole;
};
}
