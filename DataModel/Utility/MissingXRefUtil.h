#pragma once
// What the application notes about references whose targets can't be reached, and the texts that tell the user. The
// library itself only keeps these notes.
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

bool isMissingXRefLink(const std::shared_ptr<LinkInfo>&);  // Whether it carries a MissingLinkData.
LinkMgmtType::EMissingLinkReason getMissingXRefReason(const std::shared_ptr<LinkInfo>&);
bool removeUnresolvedAttribute(const std::shared_ptr<LinkInfo>&);  // False when it had none.
bool buComputeNeeded(const std::shared_ptr<LinkInfo>&);
bool isBUComputed(const std::shared_ptr<LinkInfo>&);
bool isReturningXRefLink(const std::shared_ptr<LinkInfo>&);  // Its target was missing and is back, but not computed.
// Sets `found` when associative links lead from the document to one that is missing. It never clears it.
void hasMissingXRefs(const Document*, bool& found);

// Localised texts. For a reason that has none, the first two answer the text of an unknown reason.
std::wstring missingReasonUIString(LinkMgmtType::EMissingLinkReason);
std::wstring missingReasonAndActionUIString(const MissingLinkData&);
// Also tells what to do about a returning link. Empty when there is nothing to tell.
std::wstring missingReasonAndActionUIString(const std::shared_ptr<LinkInfo>&);

// Sends the analytics event of an operation that was refused because references are missing.
void sendAnalyticsForBlockedOperationsDueToMissingXRefs(const std::wstring& operation);

// Two flags of an open document. Passing false clears nothing: that is what the reset functions are for. In a document
// that records transactions, an undo takes changes of the flags back.
bool xrefMissing(const Document*);
void xrefMissing(Document*, bool missing);
void resetXRefMissing(Document*);
bool buComputeNeeded(const Document*);
void buComputeNeeded(Document*, bool needed);
void resetBUComputeNeeded(Document*);

// Whether the application is to load no referenced documents. The command DocumentMgt.ignoreXRefs switches it.
bool ignoreAllXRefs();
void ignoreAllXRefs(bool ignore);

// Missing references that a replayed script makes up, by version URN. They are forgotten at the script's end.
class MissingXRefMockHelper : public IReplayObserver {
public:
  static MissingXRefMockHelper& get();
  static void registerMissingXRefMock(const std::wstring& versionUrn, const MissingLinkData&);
  static void addMockedMissingXRefsIfAny(std::map<std::string, MissingLinkData>& missing);  // Replaces entries.
  static void clear();
  void onEndReplayScript() override { clear(); }

private:
  MissingXRefMockHelper() : IReplayObserver(0) {}
  std::map<std::wstring, MissingLinkData> m_verUrnToMXMocks;
};
}
