/*
 * Implements a value of three numbers that the data model knows as three separate members. The
 * single meta type is built at first use, and the default constructor passes the new object to it.
 */
#include "DataModel/MemberSet/TangentPointData.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <iterator>

namespace Qv {
TangentPointDataValueMetaType* TangentPointData::s_metaType() {
  static TangentPointDataValueMetaType type("7ACE3A9E-A339-4754-B283-3AD3BDDD5314", 0, "TangentPointData");
  return &type;
}

TangentPointData::TangentPointData() { s_metaType()->initializeValue(this); }

void TangentPointData::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  // Members are described for version 0 alone. For another version the set is left as it was.
  if (version != 0) return;
  set->addNewMember("tangentPointParam0", &m_params[0]);
  set->addNewMember("tangentPointParam1", &m_params[1]);
  set->addNewMember("tangentPointParam2", &m_params[2]);
}

// Null tells the caller that this object isn't of the requested type.
void* TangentPointData::queryMTInterface(const MetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }

bool TangentPointData::operator==(const TangentPointData& other) const {
  // Compares the numbers pairwise by position and ignores the migration fields.
  return std::equal(std::begin(m_params), std::end(m_params), other.m_params, Utility::essentiallyEqual);
}

std::wstring TangentPointData::toString() const {
  return formatText(L"TangentPointData tangentPointParam0=%1% tangentPointParam1=%2% tangentPointParam2=%3%",
                    m_params[0], m_params[1], m_params[2]);
}
}
