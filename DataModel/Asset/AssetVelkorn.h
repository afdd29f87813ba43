#pragma once
// What the copying and the loading of whole assets need beside the class.
namespace Qv {
class Asset;
class Document;
class Status;

namespace AssetVelkorn {
bool isLoadingCopiedAsset(const Asset*);
Asset* sourceAsset(const Asset*);  // the one that it is a copy of, while it is loaded

// Load the entity data that is not in memory yet, whatever state the assets are in.
void loadAllPersistedSegments(Asset*, Status&);
void loadAllPersistedSegments(Document*, Status&);
}
}
