#include "Platform/Graph/Cloud.h"

#include "Platform/Base/ReplaceableServiceImpl.h"

namespace Qv {
template class ReplaceableService<ICloudBrowserUtilities>;

// The built-in object belongs to no hub and knows no path.
ICloudBrowserUtilities::~ICloudBrowserUtilities() = default;
std::string ICloudBrowserUtilities::regionId(const std::wstring&) const { return {}; }
bool ICloudBrowserUtilities::isCrossTeamDesign(const std::wstring&) const { return false; }
ICloudBrowserUtilities::Hub ICloudBrowserUtilities::hub() const { return {}; }
}
