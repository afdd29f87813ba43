#include "DataModel/Utility/IConfigMemberUtil.h"

#include "Platform/Base/ReplaceableServiceImpl.h"

namespace Qv {
template class ReplaceableService<IConfigMemberUtil>;

IConfigMemberUtil::~IConfigMemberUtil() = default;
bool IConfigMemberUtil::isConfigurationDesign(const Document&, bool) const { return false; }

std::wstring IConfigMemberUtil::getConfigDesignVersionUrnFromConfigMember(const std::wstring&, bool) const {
  return {};
}
}
