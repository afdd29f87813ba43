#pragma once
// Calls a script's function for one kind of event of one entity, with a dictionary that describes the event:
//   {"event": "preChange" | "postChange" | "preDeletion", "transact": {...}, "changeTypes": {...}, "details": {...},
//    "entity": reference}              ; a deletion has neither change types nor details, most changes no details
#include "DataModel/entity/IEntityObserver.h"
#include "Platform/Commands/Scripting.h"

#include <string>

namespace Qv {
// An observer owns itself: it ends when it is detached or its entity is deleted, and no undo brings it back. Previews
// are not reported. What the function raises is printed, and the change goes on.
class PythonEntityObserver : public INonTxdEntityObserver {
public:
  enum EEvent { ePreChange, ePostChange, ePreDelete };
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static void attach(Entity& entity, EEvent event, PyObject* function);
  // Detaches the observers whose function is equal to this one, and answers how many there were.
  static unsigned int detach(Entity& entity, EEvent event, PyObject* function);

protected:
  void onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                 const DataChange::EChangeType& type, DataChange* details) override;
  void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                  const DataChange::EChangeType& type, DataChange* details) override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;

private:
  PythonEntityObserver(EEvent event, PyObject* function);
  ~PythonEntityObserver() override;
  static std::vector<PythonEntityObserver*> observersOf(const Entity& entity, EEvent event);
  void tellChange(const char* name, const StrongRef<Entity>& entity, DataChange::ETransact transact,
                  const DataChange::EChangeType& type, const DataChange* details) const;
  void call(const char* name, const std::string& members, const StrongRef<Entity>& entity) const;

  const EEvent m_event;
  PyObject* const m_pFunction;  // counted
};
}
