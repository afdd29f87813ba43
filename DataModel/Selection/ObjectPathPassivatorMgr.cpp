/*
 * Turns object paths into bytes and back through passivators that enlist themselves: the base
 * constructor adds one to a shared list and the destructor takes it out. Passivating offers the
 * path along the list until a passivator accepts, then stamps that passivator on the result.
 * Activating follows the stamp and does not search.
 */
#include "DataModel/Selection/ObjectPathPassivatorMgr.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"

#include <algorithm>

namespace Qv {
void PassiveObjectPath::passiveData(Segment* startingSegment, const Bytes& bytes) {
  m_pStartingSegment = startingSegment;
  m_bytes = bytes;
}

IObjectPathPassivator::IObjectPathPassivator() { ObjectPathPassivatorMgr::get()->add(this); }
IObjectPathPassivator::~IObjectPathPassivator() { ObjectPathPassivatorMgr::get()->remove(this); }

ObjectPathPassivatorMgr::ObjectPathPassivatorMgr() { QV_CHECK(OS::platformIsUIThread()); }

ObjectPathPassivatorMgr* ObjectPathPassivatorMgr::get() {
  // Never deleted, so a passivator with static storage can still remove itself while the process
  // ends.
  static auto* const manager = new ObjectPathPassivatorMgr;
  return manager;
}

void ObjectPathPassivatorMgr::add(IObjectPathPassivator* passivator) {
  QV_CHECK(std::ranges::find(m_passivators, passivator) == m_passivators.end(),
           "std::find(m_passivators.begin(), m_passivators.end(), pPassivator) == m_passivators.end()");
  m_passivators.push_back(passivator);
}

void ObjectPathPassivatorMgr::remove(IObjectPathPassivator* passivator) {
  const auto found = std::ranges::find(m_passivators, passivator);
  // Erasing keeps the order of the others, which decides who is asked first.
  if (QV_CHECK(found != m_passivators.end(), "it != m_passivators.end()")) m_passivators.erase(found);
}

// Walks by index: a passivator may make others while it is asked.
bool ObjectPathPassivatorMgr::passivate(const ObjectPath& path, PassiveObjectPath& passivePath) {
  for (std::size_t i = 0; i < m_passivators.size(); ++i) {
    IObjectPathPassivator* const passivator = m_passivators[i];
    if (!passivator->passivate(path, passivePath)) continue;
    QV_CHECK(passivePath.hasPassiveData());
    // Stamped here, so a passivator has to supply only the bytes.
    passivePath.passivator(passivator);
    return true;
  }
  return false;
}

void ObjectPathPassivatorMgr::activate(const PassiveObjectPath& passivePath, std::vector<ObjectPath>& paths) {
  QV_CHECK(passivePath.canAttemptActivation());
  // Without a stamp, the paths stay as they were.
  if (IObjectPathPassivator* const passivator = passivePath.passivator()) passivator->activate(passivePath, paths);
}
}
