#include "Host/DocumentCommands.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

namespace Host {
namespace {
using namespace Qv;

class Settings : public AssetSettings {  // carries the references of a design to others
public:
  static void make(Segment* segment) {
    const StrongRefCreator<Settings> settings(new Settings(segment));
    settings->postCreation(DataChange::eTransacted);
  }

private:
  explicit Settings(Segment* segment) : AssetSettings(segment) {}
};

void makeCurrent(Document* document) {
  TextCommandsContext& context = TextCommandsContext::get();
  context.setCurrentObject(UniqueString::find("document", true), document, -1);
  context.setCurrentObject(UniqueString::find("asset", true), document->activeAsset(), -1);
}

class TextCmdDocumentCreate : public TextCommand {
public:
  TextCmdDocumentCreate()
      : TextCommand(L"Document", L"Create", L"<asset type id> Creates a document with an asset of the type", "", false,
                    false, MCPCmdType(0)) {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    AssetType* const type = AssetTypeMgr::get()->assetType(ToHString(parameters[0]));
    if (!type) return {1, formatText(L"Unknown asset type: %1%", parameters[0])};
    Status status;
    Document* const document = DocumentMgr::get()->create(type, status, L"");
    if (!document) return {1, status.toString()};
    if (Segment* const design = document->activeAsset()->segment(SegmentType::eDesign)) Settings::make(design);
    makeCurrent(document);
    return {status.exitCode(), formatText(L"Document %1%: %2%", document->sessionWideID(), document->displayName())};
  }
};

class TextCmdDocumentOpen : public TextCommand {
public:
  TextCmdDocumentOpen()
      : TextCommand(L"Document", L"Open", L"[/NoChangeMRU] <path> Opens a document and loads its active asset", "",
                    false, false, MCPCmdType(0)) {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    Status status;
    Document* const document = DocumentMgr::get()->open(parameters[0], status, nullptr);
    if (!document) return {1, status.toString()};
    document->activeAsset()->fullyInitializeIfNeeded(status);
    makeCurrent(document);
    return {status.exitCode(),
            status.isError()
                ? status.toString()
                : formatText(L"Document %1%: %2%", document->sessionWideID(), document->displayName()),
            document};
  }
};

class TextCmdDocumentClose : public TextCommand {
public:
  TextCmdDocumentClose()
      : TextCommand(L"Document", L"Close", L"<session-wide id> Closes the document", "", false, false, MCPCmdType(0)) {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    Document* const document = DocumentMgr::get()->documentBySessionWideId(parameters.parameterAsInt(0));
    if (!document) return {1, formatText(L"No document has the id %1%", parameters[0])};
    return document->close() ? TextCommandResult(0, L"") : TextCommandResult(1, L"The document stays open");
  }
};
}

void registerDocumentCommands() {
  static TextCmdDocumentCreate create;
  static TextCmdDocumentOpen open;
  static TextCmdDocumentClose close;
}

// Those that others hold locked close with the last of these.
void closeAllDocuments() {
  DocumentMgr* const mgr = DocumentMgr::get();
  for (unsigned i = mgr->documents(); i > 0;) {
    Document* const document = mgr->document(--i);
    if (document->lockCount() == 0 && document->close()) i = mgr->documents();
  }
}
}
