/*
 * Registers the application's rules object with NewestInstance and supplies the fixed message and
 * code for violated rules.
 */
#include "DataModel/Utility/IConfigRulesUtil.h"

#include "DataModel/Utility/Impl/NewestInstance.h"
#include "Platform/Base/Strings.h"

namespace Qv {
IConfigRulesUtil* IConfigRulesUtil::get() { return NewestInstance<IConfigRulesUtil>::get(); }
IConfigRulesUtil::IConfigRulesUtil() { NewestInstance<IConfigRulesUtil>::made(this); }
IConfigRulesUtil::~IConfigRulesUtil() { NewestInstance<IConfigRulesUtil>::ended(this); }

const std::wstring& IConfigRulesUtil::configurationRulesViolation() const {
  // Looked up once, at the first call; later calls return a reference to the same string, even if
  // the localized text would differ by then.
  static const std::wstring text = StringTable::getLocalizedString("QvDataModel", "CONFIGURATION_RULES_VIOLATED_KEY",
                                                                   "Configuration Rules Violated.");
  return text;
}

const std::string& IConfigRulesUtil::configurationRulesViolationCode() const {
  static const std::string code = "CONFIGURATION_RULES_VIOLATED";
  return code;
}
}
