/*
 * Ties the interface to NewestInstance, which get() asks for the object to call.
 */
#include "DataModel/Utility/IConfigMemberUtil.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Utility/Impl/NewestInstance.h"

namespace Qv {
IConfigMemberUtil* IConfigMemberUtil::get() { return NewestInstance<IConfigMemberUtil>::get(); }
IConfigMemberUtil::IConfigMemberUtil() { NewestInstance<IConfigMemberUtil>::made(this); }
// A copy reports its end too, but its address isn't the recorded one, so nothing changes.
IConfigMemberUtil::~IConfigMemberUtil() { NewestInstance<IConfigMemberUtil>::ended(this); }

bool IConfigMemberUtil::isGeneratedConfig(Document* document) const {
  return document && document->isConfigMember() && document->openedForReferenceinXA();
}
}
