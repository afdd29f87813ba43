#pragma once
// What the copying and the loading of whole assets need beside the class.
namespace Qv {
class Asset;
class Document;
class Status;

namespace AssetVelkorn {
bool isLoadingCopiedAsset(const Asset*);
Asset* sourceAsset(const Asset*);  // which it is a copy of, while it is loaded

// The entity data that is not in memory yet, whatever state the assets are in.
void loadAllPersistedSegments(Asset*, Status&);
void loadAllPersistedSegments(Document*, Status&);
}
}
