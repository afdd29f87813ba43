#include "DataModel/Stream/JSONSetStream.h"

#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityChange.h"

namespace Qv {
JSONSetStream::JSONSetStream(const std::string& text) : m_node(text) {}

JSONSetStream::~JSONSetStream() {
  while (!m_changes.empty()) m_changes.pop_back();  // left by a walk that was interrupted
}

bool JSONSetStream::makeReady() {
  if (!m_node.isValid()) return false;
  if (m_levels.empty()) m_levels.push_back({m_node.ref().pinned(), {}});
  return true;
}

void JSONSetStream::pushDown() { m_levels.push_back({currentJSONRef(), {}}); }
void JSONSetStream::popBack() { m_levels.pop_back(); }

JSONRef JSONSetStream::currentJSONRef() const {
  const Level& level = m_levels.back();
  return level.index == none ? level.node[level.member] : level.node[level.index];
}

void JSONSetStream::openChange() {
  m_changes.push_back(std::make_unique<EntityChange>(lastVisitedEntity(), DataChange::eTransacted, DataChange::eAll,
                                                     DataChange::ePreAndPost, nullptr, m_bNotifyOfChange));
}

void JSONSetStream::closeChange() { m_changes.pop_back(); }

Entity* JSONSetStream::lastVisitedEntity() const {
  return m_pVisitorContext ? m_pVisitorContext->currentEntity() : nullptr;
}

void JSONSetStream::startComparing() {
  m_bComparing = true;
  m_bDiffers = false;
}

bool JSONSetStream::endComparing() {
  m_bComparing = false;
  return m_bDiffers;
}

std::string JSONSetStream::place() const {
  std::string text;
  for (const Level& level : m_levels) text += '/' + (level.index == none ? level.member : std::to_string(level.index));
  return text;
}

void JSONSetStream::restore(StrongRef<Entity>& ref) {
  if (auto kept = m_keptStrongRefs.extract(place())) ref = std::move(kept.mapped());
}

void JSONSetStream::restore(PassiveRef<Entity>& ref) {
  if (auto kept = m_keptPassiveRefs.extract(place())) ref = std::move(kept.mapped());
}

void JSONSetStream::release() {
  m_keptStrongRefs.clear();
  m_keptPassiveRefs.clear();
  m_held.clear();
}
}
