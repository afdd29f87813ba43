#include "DataModel/MemberSet/MemberTypes.h"

namespace Qv {
MemberMetaType* strongRefMemberType() { return MemberMetaType::find(UniqueString::find("StrongRefMetaType", true)); }
MemberMetaType* passiveRefMemberType() { return MemberMetaType::find(UniqueString::find("PassiveRefMetaType", true)); }
}
