/*
 * Guards the fields of a relationship with its mutex and hands out copies, so results stay valid
 * after the lock ends. Changing the type or the target also raises a counter shared by all nodes,
 * which makes the hashes kept in them outdated.
 */
#include "Platform/Graph/Graph.h"

#include <algorithm>

namespace Qv::GDX {
Relationship::ERelType Relationship::type() const {
  const std::lock_guard lock(m_mutex);
  return m_fields.type;
}

void Relationship::type(ERelType type) {
  const std::lock_guard lock(m_mutex);
  m_fields.type = type;
  ++DocumentNode::s_shape;
}

std::shared_ptr<DocumentNode> Relationship::docNode() const {
  const std::lock_guard lock(m_mutex);
  return m_fields.docNode;
}

void Relationship::docNode(const std::shared_ptr<DocumentNode>& target) {
  // Locals end in reverse order, so the old target is released after unlocking. Otherwise, a
  // node's destructor could run under this mutex.
  std::shared_ptr<DocumentNode> former = target;  // ends after the lock
  const std::lock_guard lock(m_mutex);
  std::swap(m_fields.docNode, former);
  ++DocumentNode::s_shape;
}

void Relationship::addAttribute(const std::string& key, const std::wstring& value) {
  const std::lock_guard lock(m_mutex);
  // Keys may repeat; attributeValue() then finds the first one added.
  m_fields.attributes.emplace_back(key, value);
}

std::wstring Relationship::attributeValue(const std::string& key) const {
  const std::lock_guard lock(m_mutex);
  const auto& all = m_fields.attributes;
  const auto found =
      std::find_if(all.begin(), all.end(), [&](const auto& attribute) { return attribute.first == key; });
  // A missing key and an empty value look alike to the caller.
  return found == all.end() ? std::wstring() : found->second;
}

std::vector<std::pair<std::string, std::wstring>> Relationship::attributes() const {
  const std::lock_guard lock(m_mutex);
  return m_fields.attributes;
}

std::shared_ptr<Relationship> Relationship::clone(const std::shared_ptr<DocumentNode>& target) const {
  auto copy = std::make_shared<Relationship>();
  const std::lock_guard lock(m_mutex);
  copy->m_fields = m_fields;
  copy->m_fields.docNode = target;
  return copy;
}

bool Relationship::isMissingXRef() const { return !attributeValue("UnresolvedLinkReasonAndDetails").empty(); }
}
