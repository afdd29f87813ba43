#include "Platform/Objects/ApiObjects.h"

namespace vtok::core {
const char* Document::classType() { return "vtok::core::Document"; }
const char* Documents::classType() { return "vtok::core::Documents"; }
const char* Selection::classType() { return "vtok::core::Selection"; }
const char* Selections::classType() { return "vtok::core::Selections"; }
}
