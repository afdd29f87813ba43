/*
 * Registers the application's table object and holds the empty strings that the interface's
 * default answers refer to.
 */
#include "DataModel/Utility/IConfigTableUtil.h"

#include "DataModel/Utility/Impl/NewestInstance.h"

namespace Qv {
IConfigTableUtil* IConfigTableUtil::get() { return NewestInstance<IConfigTableUtil>::get(); }
IConfigTableUtil::IConfigTableUtil() { NewestInstance<IConfigTableUtil>::made(this); }
IConfigTableUtil::~IConfigTableUtil() { NewestInstance<IConfigTableUtil>::ended(this); }

// A static string, since a reference to a temporary would dangle.
const std::wstring& IConfigTableUtil::noText() {
  static const std::wstring text;
  return text;
}

const std::string& IConfigTableUtil::noId() {
  static const std::string id;
  return id;
}
}
