#pragma once
// Functions for the copying and loading of whole assets.
namespace Qv {
class Asset;
class Document;
class Status;

namespace AssetVelkorn {
bool isLoadingCopiedAsset(const Asset*);
Asset* sourceAsset(const Asset*);  // the asset from which this one is being copied, while the copy is loaded

// These load all entities that are not in memory yet.
void loadAllPersistedSegments(Asset*, Status&);
void loadAllPersistedSegments(Document*, Status&);
}
}
