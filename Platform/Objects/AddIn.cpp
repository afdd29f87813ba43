/*
 * Loads add-ins on demand and keeps the registry through which they are found. Registration stores
 * plain pointers, which must stay valid as long as the manager is used. loadCoreAddIns() goes
 * through the registry and calls loadInterface(), which runs the add-in's load function once and
 * reports failures through the status.
 */
#include "Platform/Objects/AddIn.h"

#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <utility>

namespace Qv {
AddIn::AddIn(Info info, std::function<Object*(Status&)> load) : m_info(std::move(info)), m_load(std::move(load)) {}

void AddIn::loadInterface(Status& status, bool) {
  // Held during the whole load, so a second thread waits for the interface instead of finding it
  // unset.
  std::lock_guard lock(m_loading);
  ScopedStatusMerger result(status);
  // The flag is set before loading, so a failed load isn't tried again; later calls just reach the
  // check below.
  if (!std::exchange(m_isLoaded, true)) load(result);
  // The general message is added only when the load function gave no error of its own.
  if (!addInInterface() && !result.isError())
    result.addError(L"The add-in " + ToIString(identifier()) + L" could not be loaded.");
}

void AddIn::load(Status& status) {
  // Exceptions from the load function end here, and m_interface then keeps its former value.
  try {
    if (m_load) m_interface = m_load(status);
  } catch (const std::exception& e) {
    status.add(StatusCode::makeError(e));
  } catch (...) {  // the caller reports that the interface is missing
  }
}

AddInMgr* AddInMgr::get() {
  // The manager is never deleted, so it stays usable while static objects are destroyed at exit.
  static auto* const manager = new AddInMgr;
  return manager;
}

void AddInMgr::registerAddIn(AddIn* addIn) {
  std::lock_guard lock(m_mutex);
  m_addIns.push_back(addIn);
}
void AddInMgr::registerTranslator(Translator* translator) {
  // For a repeated identifier, emplace keeps the translator registered first.
  m_translators.emplace(translator->identifier(), translator);
}
void AddInMgr::setDefaultServerAddIns(AddIn* commonData, AddIn* component) {
  m_commonData = commonData;
  m_component = component;
}

AddIn* AddInMgr::addIn(const std::string& identifier) const {
  if (identifier.empty()) return nullptr;
  std::lock_guard lock(m_mutex);
  // Among add-ins with the same identifier, the first registered wins.
  const auto found = std::find_if(m_addIns.begin(), m_addIns.end(),
                                  [&](const AddIn* addIn) { return addIn->identifier() == identifier; });
  return found == m_addIns.end() ? nullptr : *found;
}

std::uint32_t AddInMgr::addIns() const {
  std::lock_guard lock(m_mutex);
  return static_cast<std::uint32_t>(m_addIns.size());
}
AddIn* AddInMgr::addIn(std::uint32_t index) const {
  std::lock_guard lock(m_mutex);
  return index < m_addIns.size() ? m_addIns[index] : nullptr;
}

void AddInMgr::loadCoreAddIns(Status& status) {
  // The count is read anew in each round and no registry lock is held during a load, so add-ins
  // that a load function registers are visited too.
  for (std::uint32_t i = 0; i < addIns(); ++i)
    if (addIn(i)->isCoreAddIn()) addIn(i)->loadInterface(status, /*server*/ false);
}

AddIn* AddInMgr::defaultCommonDataServerAddIn() { return get()->m_commonData; }
AddIn* AddInMgr::defaultComponentServerAddIn() { return get()->m_component; }
bool AddInMgr::isInternalBuild() { return false; }
const std::map<std::string, Translator*>& AddInMgr::translators() const { return m_translators; }

QV_IMPLEMENT_INTERFACE(IAddInInitializeAsset, "Qv::IAddInInitializeAsset")
void IAddInInitializeAsset::postCreateAsset(Asset*, Status&) {}
void IAddInInitializeAsset::postLoadAsset(Asset*, Status&) {}
void IAddInInitializeAsset::postFullyInitializeAsset(Asset*, Status&) {}

QV_IMPLEMENT_INTERFACE(IAddInInitializeSegment, "Qv::IAddInInitializeSegment")
void IAddInInitializeSegment::postCreateSegment(Segment*, Status&) {}

QV_IMPLEMENT_INTERFACE(IAddInOutOfContext, "Qv::IAddInOutOfContext")
void IAddInOutOfContext::outOfContextChange(Asset*, const std::vector<Asset*>&) {}

// By default, dumpMetaTypes() writes nothing and still reports success.
QV_IMPLEMENT_INTERFACE(IApplicationServerAddIn, "Qv::IApplicationServerAddIn")
bool IApplicationServerAddIn::dumpMetaTypes(XMLDocument&, XMLNode&) { return true; }

ITranslator::~ITranslator() = default;
Translator::~Translator() = default;
}
