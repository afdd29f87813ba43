#pragma once
// The notes of the application about references whose targets can't be reached, and the texts that tell the user. The
// library itself only stores these notes.
#include "DataModel/Utility/MissingLinkData.h"
#include "Platform/Commands/Transcripts.h"

#include <map>
#include <memory>
#include <string>

namespace Qv {
class Document;
class LinkInfo;
}

namespace Qv::MissingXRefUtil {
// The names of attributes that are stored with links. The first attribute holds a MissingLinkData, the others "true".
std::string unresolvedLinkReasonAndDetailsAttribute();
std::string strBUComputeNeeded();
std::string strBUComputed();

bool isMissingXRefLink(const std::shared_ptr<LinkInfo>&);  // whether the link has a MissingLinkData
LinkMgmtType::EMissingLinkReason getMissingXRefReason(const std::shared_ptr<LinkInfo>&);
bool removeUnresolvedAttribute(const std::shared_ptr<LinkInfo>&);  // false when it had none
bool buComputeNeeded(const std::shared_ptr<LinkInfo>&);
bool isBUComputed(const std::shared_ptr<LinkInfo>&);
// True when the target was missing and is back, but not computed yet.
bool isReturningXRefLink(const std::shared_ptr<LinkInfo>&);
// Sets `found` when the document has an associative link to a missing document. It never clears `found`.
void hasMissingXRefs(const Document*, bool& found);

// Localised texts. When a reason has no text, the first two return that of an unknown reason.
std::wstring missingReasonUIString(LinkMgmtType::EMissingLinkReason);
std::wstring missingReasonAndActionUIString(const MissingLinkData&);
// For a returning link, this also tells what to do. Empty when there is nothing to tell.
std::wstring missingReasonAndActionUIString(const std::shared_ptr<LinkInfo>&);

// Sends the analytics event of an operation that was refused because references are missing.
void sendAnalyticsForBlockedOperationsDueToMissingXRefs(const std::wstring& operation);

// Two flags of an open document. Passing false does nothing: to clear a flag, call the reset function. When the
// document records transactions, an undo takes changes of the flags back.
bool xrefMissing(const Document*);
void xrefMissing(Document*, bool missing);
void resetXRefMissing(Document*);
bool buComputeNeeded(const Document*);
void buComputeNeeded(Document*, bool needed);
void resetBUComputeNeeded(Document*);

// Whether the application is to load no referenced documents. The command DocumentMgt.ignoreXRefs switches it.
bool ignoreAllXRefs();
void ignoreAllXRefs(bool ignore);

// Pretends that references are missing, for a replayed script. They are kept by version URN, and forgotten when the
// script ends.
class MissingXRefMockHelper : public IReplayObserver {
public:
  static MissingXRefMockHelper& get();
  static void registerMissingXRefMock(const std::wstring& versionUrn, const MissingLinkData&);
  static void addMockedMissingXRefsIfAny(std::map<std::string, MissingLinkData>& missing);  // replaces entries
  static void clear();
  void onEndReplayScript() override { clear(); }

private:
  MissingXRefMockHelper() : IReplayObserver(0) {}
  std::map<std::wstring, MissingLinkData> m_verUrnToMXMocks;
};
}
