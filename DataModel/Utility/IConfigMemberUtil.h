#pragma once
// What the application knows of configured designs, whose table of configurations generates member documents. The
// built-in answers are those for a system without them.
#include "Platform/Base/ReplaceableService.h"

#include <string>

namespace Qv {
class Document;

class IConfigMemberUtil : public ReplaceableService<IConfigMemberUtil> {
public:
  virtual ~IConfigMemberUtil();
  virtual bool isConfigurationDesign(const Document&, bool) const;
  virtual std::wstring getConfigDesignVersionUrnFromConfigMember(const std::wstring& path, bool) const;
};
}
