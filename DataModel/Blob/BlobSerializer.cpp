/*
 * Registers serializers with BlobMgr and puts a guard around their loading. Both load functions
 * pass their doLoad hook to guardedLoad, which marks a loaded blob and turns an exception into an
 * error status, an alert, a log entry and a null result. A serializer enters itself in its
 * constructor and leaves in its destructor.
 */
#include "DataModel/Blob/BlobSerializer.h"

#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobMgr.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
namespace {
template <class Load>
Blob* guardedLoad(Status& status, Load load) {
  // Stays as the logged reason when the thrown object isn't a std::exception and so has no text.
  std::string reason = "UnknownExceptionThrown";
  try {
    Blob* const blob = load();
    // Stands inside the try block, so an exception from here is reported like one from the hook.
    if (blob) blob->loaded(true);
    return blob;
  } catch (const std::exception& e) {
    reason = e.what();
    status.add(StatusCode::makeError(e));
  } catch (...) {
    status.addError(StringTable::getLocalizedString("QvDataModel", "UnknowExceptionThrown", "Internal error"));
  }
  // Reached only after an exception. A hook that returns null without throwing causes no alert or
  // log entry here.
  QV_ALERT("false");
  AppLogMgr::appLogEx(AppLogMgr::eFailure, reason, "Qv::BlobSerializer::load");
  return nullptr;
}
}

BlobSerializer::BlobSerializer(const UniqueString* identifier, bool shouldAutoload)
    : m_pIdentifier(identifier), m_bShouldAutoload(shouldAutoload) {
  const std::string text = identifier->name();
  QV_CHECK(text == foldedCase(text), "id == boost::to_lower_copy(id)");
  QV_CHECK(!text.empty(), "!id.empty()");
  // The derived class isn't constructed yet at this point, so its hooks can't be used until its
  // own constructor has finished.
  BlobMgr::get()->registerSerializer(this);
}

BlobSerializer::~BlobSerializer() {
  // While the application closes, BlobMgr isn't called at all.
  if (!OperationContext::isOperationActive(OperationContext::eApplicationClosing))
    BlobMgr::get()->unregisterSerializer(this);
}

Blob* BlobSerializer::load(Asset* asset, BlobFolder* folder, Status& status) const {
  return guardedLoad(status, [&] { return doLoad(asset, folder, status); });
}

Blob* BlobSerializer::load(Asset* asset, BlobPart* part, Status& status) const {
  return guardedLoad(status, [&] { return doLoad(asset, part, status); });
}

Blob* BlobSerializer::doLoad(Asset*, BlobFolder*, Status&) const {
  // Reached when a derived class is asked for a kind of storage that it doesn't override. It adds
  // nothing to the status.
  QV_ALERT("false");
  return nullptr;
}

Blob* BlobSerializer::doLoad(Asset*, BlobPart*, Status&) const {
  QV_ALERT("false");
  return nullptr;
}

void BlobSerializer::shareWithBlobIdentifier(const UniqueString* identifier) const {
  // The identifier isn't checked for lower case here as it is in the constructor, so the caller
  // has to see to that.
  BlobMgr::get()->registerSerializer(identifier, this);
}

std::wstring BlobSerializer::toString() const {
  return formatText(L"BlobSerialize Identifier: %1%, ShouldAutoload: %2%", m_pIdentifier->name(), m_bShouldAutoload);
}
}
