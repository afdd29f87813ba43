#pragma once
// Short forms of the interface protocol.
#include "Platform/Objects/Object.h"

namespace Qv {
// Returns the object as one of its interfaces or classes. Null when the object doesn't have that interface, and for a
// null object.
template <class Interface, class From>
Interface* interfaceOf(const From* object) {
  return object ? static_cast<Interface*>(object->queryInterface(Interface::interfaceId())) : nullptr;
}

// Registers each of the interfaces under its own id, until the end of the process.
template <class... Interfaces>
void registerInterfaces() {
  static const InterfaceRegister registers[] = {
      {Interfaces::interfaceId()->name(), &Interfaces::queryInterfaceOrGetInterfaces}...};
}
}
