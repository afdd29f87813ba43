#include "Platform/Objects/SerializableObject.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(SerializableObject, "Qv::SerializableObject", Object)
QV_IMPLEMENT_INTERFACE(SerializableObjectFactory, "Qv::SerializableObjectFactory", Object)

SerializableObjectFactory::SerializableObjectFactory(const UniqueString* factoryName) : m_factoryName(factoryName) {}
}
