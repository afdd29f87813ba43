#include "DataModel/Registration.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityChangeSummarizer.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/TextCommands/TextCmdEntityChange.h"

namespace Qv {
void registerEntity() {
  static InterfaceRegister changeSummarizer("Qv::EntityChangeSummarizer",
                                            &EntityChangeSummarizer::queryInterfaceOrGetInterfaces);
  static InterfaceRegister entity("Qv::Entity", &Entity::queryInterfaceOrGetInterfaces);
  static TextCommandSubjectAreaEntityChange entityChange;
  static TextCmdEntityChangeThreadTracking threadTracking;
  Entity::staticMetaType();
  static InterfaceRegister observer("Qv::IEntityObserver", &IEntityObserver::queryInterfaceOrGetInterfaces);
  static InterfaceRegister otherObserver("Qv::INonTxdEntityObserver",
                                         &INonTxdEntityObserver::queryInterfaceOrGetInterfaces);
  static InterfaceRegister metaTypeFilter("Qv::MetaTypeFilter", &MetaTypeFilter::queryInterfaceOrGetInterfaces);
}
}
