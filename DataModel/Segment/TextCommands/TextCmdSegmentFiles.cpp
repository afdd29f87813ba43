// The commands that write segments to a file outside their document's package, or read one from there.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "DataModel/Segment/TextCommands/TextCmdSegment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/Utility/TextCommandUtility.h"

namespace Qv {
namespace {
Segment* segmentForFile(const TextCommandParameters& parameters) {
  Segment* const segment = SegmentFinder(SegmentFinder::useExisting()).primarySegment();
  if (!segment) throw Exception(L"No default segment");
  if (parameters[0].empty()) throw Exception(L"No path specified.");
  Utility::initializeAsset(segment->asset());
  return segment;
}
}

TextCmdSegmentSave::TextCmdSegmentSave()
    : TextCommand(L"Segment", L"Save",
                  L"[path] Save default segment data to a stream specified by path. Binary format is used if /Binary "
                  L"flag is set.") {}

TextCommandResult TextCmdSegmentSave::onExecute(const TextCommandParameters& parameters) {
  Segment* const segment = segmentForFile(parameters);
  const SegmentTestor testor(segment, parameters[0], /*load*/ false);
  Status status;
  segment->save(status);
  return Utility::resultOf(status);
}

// Entities come from the file with their ids. So the segment must have no entities, and must not get any back by an
// abort or an undo. The settings of a new document are an exception: they make room for those in the file.
TextCmdSegmentLoad::TextCmdSegmentLoad()
    : TextCommand(L"Segment", L"Load", L"[path] [/Meta] [/Bulk] Loads the XML file into the default segment.") {}

TextCommandResult TextCmdSegmentLoad::onExecute(const TextCommandParameters& parameters) {
  Segment* const segment = segmentForFile(parameters);
  if (const std::wstring refusal = Occupation::refusal(Occupation::eCloseSegment, segment); !refusal.empty())
    return {1, refusal};
  Utility::prepareChange(segment->asset());
  const bool holdsOnlySettings = segment->entities() == 1 && segment->isTransacting() && AssetSettings::find(segment);
  if (segment->entities() != 0 && !holdsOnlySettings)
    return {1, L"The default segment holds entities already. Segment.RemoveRoot takes them out"};
  TransactionMgr* const mgr = segment->document()->transactionMgr();
  const bool isInHistory = segment->getHighestId() != 0 && mgr && mgr->currentTransaction();
  if (isInHistory && mgr->hasActiveTransaction()) return {1, L"A segment cannot be loaded inside a transaction"};
  const bool withEntities = parameters.hasFlag(L"Bulk");
  if (!withEntities && !parameters.hasFlag(L"Meta")) return {};

  // If this scope isn't committed, the asset's settings come back. It is committed when the file has brought others.
  TransactionUtil::Transactor exchange(holdsOnlySettings ? segment->asset() : nullptr, "Segment.Load");
  if (holdsOnlySettings) segment->removeRoot(AssetSettings::segmentRootId());
  Status status;
  segment->impl()->loadFromFile(parameters[0], withEntities, status);
  if (status.isError() || !withEntities) return Utility::resultOf(status);
  exchange.commit();
  if (isInHistory) {
    mgr->trimUndo();
    mgr->trimRedo();
  }
  Utility::markChanged(segment->asset());
  return Utility::resultOf(status);
}

TextCmdDocumentMgtSaveToSimpleFile::TextCmdDocumentMgtSaveToSimpleFile()
    : TextCommand(L"DocumentMgt", L"SaveToSimpleFile",
                  L"[FilePath] /binary Saves default document to given file in either simple text or binary format") {}

TextCommandResult TextCmdDocumentMgtSaveToSimpleFile::onExecute(const TextCommandParameters& parameters) {
  if (parameters[0].empty()) return {1, L"No file path specified."};
  const Document* const document = Utility::getLatestDocument();
  if (!document) return {1, L"No document exists!"};
  for (unsigned int a = 0; a < document->assets(); ++a) Utility::initializeAsset(document->asset(a));
  Status status;
  bool append = false;
  for (unsigned int a = 0; a < document->assets(); ++a) {
    const Asset* const asset = document->asset(a);
    for (unsigned int s = 0; s < asset->segments() && !status.isError(); ++s) {
      asset->segment(s)->impl()->saveToSimpleFile(parameters[0], parameters.hasFlag(L"binary"), append, status);
      append = true;
    }
  }
  return Utility::resultOf(status);
}
}
