/*
 * CDataModel copies nDataModel when constructed, and X() replaces zero by 42.
 */
#include "DataModel/Utility/CDataModel.h"

namespace Qv {
int nDataModel = 0;
int fnDataModel() { return 42; }
CDataModel::CDataModel() : m_n(nDataModel) {}
int CDataModel::X()
const { return m_n != 0 ? m_n : 42; }
}
