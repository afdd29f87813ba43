#include "DataModel/entity/TextCommands/PythonEntityObserver.h"

#include "DataModel/Utility/ScriptedCall.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "Platform/Commands/PythonFunctions.h"

#include <algorithm>

namespace Qv {
QV_IMPLEMENT_INTERFACE(PythonEntityObserver, "PythonEntityObserver", INonTxdEntityObserver)

namespace {
std::string member(const char* key, const JSONNode& value) {
  return ",\"" + std::string(key) + "\":" + value.stringify(/*indented*/ false);
}

std::string transactMember(DataChange::ETransact transact) {
  JSONNode json;
  DataChange::transactAsJSON(transact, json);
  return member("transact", json);
}

// The text is cached, since many changes of the same kind follow each other.
const std::string& changeMembers(DataChange::ETransact transact, const DataChange::EChangeType& type) {
  thread_local struct {
    DataChange::ETransact transact{};
    DataChange::EChangeType type;
    std::string text;
  } last;
  if (last.text.empty() || last.transact != transact || last.type != type) {
    JSONNode types;
    DataChange::changeTypeAsJSON(type, types);
    last = {transact, type, transactMember(transact) + member("changeTypes", types)};
  }
  return last.text;
}
}

PythonEntityObserver::PythonEntityObserver(EEvent event, PyObject* function) : m_event(event), m_pFunction(function) {
  const Acquire_Python_GLI_Wrapper lock;
  Py_INCREF(m_pFunction);
}

PythonEntityObserver::~PythonEntityObserver() {
  const Acquire_Python_GLI_Wrapper lock;
  if (Py_IsInitialized()) Py_DECREF(m_pFunction);
}

void PythonEntityObserver::attach(Entity& entity, EEvent event, PyObject* function) {
  entity.subscribe(new PythonEntityObserver(event, function));
}

std::vector<PythonEntityObserver*> PythonEntityObserver::observersOf(const Entity& entity, EEvent event) {
  std::vector<IEntityObserver*> all;
  entity.entityObservers(all);
  std::vector<PythonEntityObserver*> found;
  for (const IEntityObserver* const observer : all) {
    auto* const own = observer ? static_cast<PythonEntityObserver*>(observer->queryInterface(interfaceId())) : nullptr;
    if (own && own->m_event == event) found.push_back(own);
  }
  return found;
}

// In Python, each mention of a method makes a new object. So functions must be compared by value, not by address.
// Comparing and releasing them may run code of the script, which may detach observers too. So no pointer to an observer
// is kept during these steps.
unsigned int PythonEntityObserver::detach(Entity& entity, EEvent event, PyObject* function) {
  const ScriptedCall running(entity);
  const Acquire_Python_GLI_Wrapper lock;
  std::vector<Python::Ref> functions;
  for (const PythonEntityObserver* const observer : observersOf(entity, event))
    functions.emplace_back(Py_NewRef(observer->m_pFunction));
  std::vector<PyObject*> equal;
  for (const Python::Ref& other : functions) {
    if (PyObject_RichCompareBool(other.get(), function, Py_EQ) == 1) equal.push_back(other.get());
    PyErr_Clear();
  }
  unsigned int detached = 0;
  for (PythonEntityObserver* const observer : observersOf(entity, event)) {
    if (std::ranges::find(equal, observer->m_pFunction) == equal.end()) continue;
    entity.unsubscribe(observer);
    delete observer;
    ++detached;
  }
  return detached;
}

void PythonEntityObserver::onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                                     const DataChange::EChangeType& type, DataChange* details) {
  if (m_event == ePreChange) tellChange("preChange", entity, transact, type, details);
}

void PythonEntityObserver::onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                                      const DataChange::EChangeType& type, DataChange* details) {
  if (m_event == ePostChange) tellChange("postChange", entity, transact, type, details);
}

// The entity has unsubscribed this observer already, so the function can't detach it any more.
void PythonEntityObserver::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) {
  if (m_event == ePreDelete && !DataChange::test(transact, DataChange::ePreview))
    call("preDeletion", transactMember(transact), entity);
  const ScriptedCall running(*entity);  // releasing the function may run code of the script
  delete this;
}

void PythonEntityObserver::tellChange(const char* name, const StrongRef<Entity>& entity, DataChange::ETransact transact,
                                      const DataChange::EChangeType& type, const DataChange* details) const {
  if (type == DataChange::eNone || DataChange::test(transact, DataChange::ePreview)) return;
  if (!details) return call(name, changeMembers(transact, type), entity);
  if (!details->shouldReport()) return;
  JSONNode json;
  details->asJSON(json);
  call(name, changeMembers(transact, type) + member("details", json), entity);
}

// The function may detach this observer, which then destroys this object. So no member may be used after the call.
// During the call, a reference keeps the function alive.
void PythonEntityObserver::call(const char* name, const std::string& members, const StrongRef<Entity>& entity) const {
  std::string json = "{\"event\":\"";
  json.append(name).append("\"").append(members).append(",\"entity\":");
  EntityRefConvertor::appendJSON(entity.target(), json);
  json += '}';

  const ScriptedCall running(*entity);
  const Acquire_Python_GLI_Wrapper lock;
  if (!Py_IsInitialized()) return;
  const Python::Ref function = Py_NewRef(m_pFunction);
  const Python::Ref event = PythonTypes::get()->putJSON(json);
  const Python::Ref result = event ? PyObject_CallOneArg(function.get(), event.get()) : nullptr;
  if (!result) PyErr_WriteUnraisable(function.get());
}
}
