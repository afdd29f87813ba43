#include "DataModel/Document/OrvidaDOCSoftwareVersion.h"

#include "DataModel/Document/Document.h"
#include "Platform/Base/SoftwareVersion.h"

#include <iostream>

namespace Qv::OrvidaDOCSoftwareVersion {
void logDocSoftwareVersion(const Document* document) {
  const std::uint64_t saved = document->lastSavedSoftwareVersion();
  const std::string version = saved ? SoftwareVersion::versionString(saved) : SoftwareVersion::currentSoftwareVersion();
  std::cout << (saved ? "Orvida document version is: "
                      : "Orvida document has no last saved doc version, its software version is: ")
            << version << "\nversion number: " << std::to_string(SoftwareVersion::versionInfo(version).versionNumber())
            << std::endl;
}
}
