#pragma once
// Calls a Python function for one kind of event of one entity. The function gets a dictionary that describes the event:
//   {"event": "preChange" | "postChange" | "preDeletion", "transact": {...}, "changeTypes": {...}, "details": {...},
//    "entity": reference}              ; a deletion has neither change types nor details, most changes no details
#include "DataModel/entity/IEntityObserver.h"
#include "Platform/Commands/Scripting.h"

#include <string>

namespace Qv {
// An observer destroys itself when it is detached or its entity is deleted. No undo brings it back. Changes of a
// preview are not reported. If the function raises an exception, that is printed, and the change goes on.
class PythonEntityObserver : public INonTxdEntityObserver {
public:
  enum EEvent { ePreChange, ePostChange, ePreDelete };
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static void attach(Entity& entity, EEvent event, PyObject* function);
  // Detaches all observers whose function is equal to this one, and returns their number.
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
  PyObject* const m_pFunction;  // this object holds a counted reference to the function
};
}
