#include "Platform/Objects/DataChange.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/Json.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

namespace Qv {
QV_IMPLEMENT_INTERFACE(DataChange, "Qv::DataChange")

namespace {
// Documents keep the texts of the kinds, so a text must never change. The number of a kind may differ from run to run.
class Kinds {
public:
  static Kinds& get() {
    static auto& kinds = *new Kinds;
    return kinds;
  }

  int number(const std::string& id) {  // negative when there is no room
    std::lock_guard lock(m_mutex);
    const auto known = m_numbers.find(id);
    if (known != m_numbers.end()) return known->second;
    if (m_ids.size() == c_room) return -1;
    m_ids.push_back(id);
    return m_numbers[id] = static_cast<int>(m_ids.size()) - 1;
  }

  std::vector<std::string> idsOf(const DataChange::EChangeType::Bits& bits) {
    std::lock_guard lock(m_mutex);
    std::vector<std::string> ids;
    for (std::size_t i = 0; i < m_ids.size(); ++i)
      if (bits[i / 64] >> (i % 64) & 1) ids.push_back(m_ids[i]);
    std::sort(ids.begin(), ids.end());
    return ids;
  }

private:
  Kinds() {  // the constants of the header, in the order of their bits
    for (const char* id : {"Properties", "ComponentRevisionGUID", "DoNotChangeRevisionGUID"}) number(id);
  }
  static constexpr std::size_t c_room = 255;
  std::mutex m_mutex;
  std::vector<std::string> m_ids;
  std::unordered_map<std::string, int> m_numbers;
};

std::string joined(const std::vector<std::string>& texts, const char* separator) {
  std::string all;
  for (const std::string& text : texts) all += (all.empty() ? "" : separator) + text;
  return all;
}

constexpr std::pair<DataChange::ETransact, const char*> c_transactTexts[] = {
    {DataChange::eTransacted, "transacted"},
    {DataChange::eReplay, "replay"},
    {DataChange::ePreview, "preview"},
    {DataChange::eAbortForRestart, "abortForRestart"},
};
}

DataChange::EChangeType::EChangeType(const std::string& id, bool flag_) : flag(flag_) {
  if (id == "All") bits = eAll.bits;
  if (id == "All" || id == "None") return;
  const int number = Kinds::get().number(id);
  if (QV_CHECK(number >= 0)) bits[number / 64] = 1ull << (number % 64);
}

DataChange::EChangeType DataChange::EChangeType::fromId(const std::string& id) { return {id, false}; }

std::string DataChange::EChangeType::id() const { return *this == eNone ? "None" : joined(ids(), ", "); }

std::vector<std::string> DataChange::EChangeType::ids() const {
  return *this == eAll ? std::vector<std::string>{"All"} : Kinds::get().idsOf(bits);
}

std::string DataChange::transactText(ETransact transact) {
  std::vector<std::string> texts;
  for (const auto& [kind, text] : c_transactTexts)
    if (test(transact, kind)) texts.push_back(text);
  return texts.empty() ? "none" : joined(texts, ", ");
}

void DataChange::transactAsJSON(ETransact transact, JSONNode& object) {
  for (const auto& [kind, text] : c_transactTexts) object[text] = test(transact, kind);
}

void DataChange::changeTypeAsJSON(const EChangeType& type, JSONNode& object) {
  JSONNode ids("[]");
  for (const std::string& id : type.ids()) ids.push_back(id);
  object["ids"] = ids;
}

DataChange::~DataChange() = default;
std::string DataChange::onToString() const { return {}; }
DataChange* DataChange::onClone() const { return new DataChange(*this); }
void DataChange::onAsJSON(JSONNode& object) const { object["text"] = onToString(); }
bool DataChange::onShouldReport() const { return true; }

DataChange* DataChange::clone() const {
  std::unique_ptr<DataChange> copy(onClone());
  for (const DataChange* added : m_added) copy->addDataChange(added->clone(), /*own*/ true);
  return copy.release();
}

void DataChange::addDataChange(DataChange* change, bool own) {
  if (!QV_CHECK(change)) return;
  std::unique_ptr<DataChange> owned(own ? change : nullptr);
  m_added.push_back(change);
  if (own) m_owned.push_back(std::move(owned));
}

void DataChange::asJSON(JSONNode& object) const {
  onAsJSON(object);
  if (m_added.empty()) return;
  JSONNode list("[]");
  for (const DataChange* added : m_added) {
    JSONNode item;
    added->asJSON(item);
    list.push_back(item);
  }
  object["added"] = list;
}

bool DataChange::shouldReport() const {
  return onShouldReport() ||
         std::any_of(m_added.begin(), m_added.end(), [](const DataChange* added) { return added->shouldReport(); });
}

std::string DataChange::toString() const {
  std::vector<std::string> texts{onToString()};
  for (const DataChange* added : m_added) texts.push_back(added->toString());
  std::erase(texts, "");
  return joined(texts, ", ");
}

DataChange::EChangeType DataChangeMigrator::fromOldIndex(int) {
  // The meaning of the old numbers is lost, so the answer is every change. A surplus change does no harm.
  return DataChange::eAll;
}
}
