#include "DataModel/Interfaces/Capabilities.h"

namespace Qv::DataModel {
QV_IMPLEMENT_INTERFACE(IDeletable, "Qv::DataModel::IDeletable")
QV_IMPLEMENT_INTERFACE(IExportable, "Qv::DataModel::IExportable")
QV_IMPLEMENT_INTERFACE(IPasteSink, "Qv::DataModel::IPasteSink")
QV_IMPLEMENT_INTERFACE(IPasteSource, "Qv::DataModel::IPasteSource")
QV_IMPLEMENT_INTERFACE(IUserName, "Qv::DataModel::IUserName")
QV_IMPLEMENT_INTERFACE(IValidatorData, "Qv::DataModel::IValidatorData")
}
