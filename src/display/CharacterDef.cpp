#include "display/CharacterDef.h"

#include "display/DisplayHooks.h"
#include "display/TextHooks.h"
#include "raster/BitmapDataLink.h"
#include "raster/BitmapImage.h"
#include "swf/FrameTable.h"

#include <cstring>

void CharacterDef::Init(TimelineHooks* definingMovie, int id, int characterKind, int tag)
{
    std::memset(kindData, 0, sizeof kindData);
    edgeBounds.SetEmpty();
    bounds.SetEmpty();
    scalingGridData = nullptr;
    scalingGridLength = 0;
    nextInBucket = nullptr;
    movie = definingMovie;
    exportName = nullptr;
    tagData = nullptr;
    tagLength = kUnknownLength;
    kind = characterKind;
    characterId = uint16_t(id);
    tagCode = uint16_t(tag);
    defFlags = 0;
}

DisplayHooks* CharacterDef::GetPlayer() const
{
    return movie ? DisplayHooks::Of(movie) : nullptr; // it may have gone first
}

void CharacterDef::ReportCorrupt(DisplayHooks& player) const
{
    if (movie)
        movie->ReportCorrupt();
    else
        player.ReportCorruptSwf();
}

void CharacterDef::FreeData()
{
    DisplayHooks* player = GetPlayer();
    switch (kind) {
    case kKindBitmap:
        BitmapImage::ReleaseFromCharacter(image);
        break;
    case kKindFont:
        if (player && (defFlags & kInFontRegistry))
            player->text->ForgetFont(this);
        FreeEngineFont();
        break;
    case kKindSound:
        if (player)
            player->StopSound(sound);
        break;
    case kKindSprite:
        delete sprite.frames;
        break;
    case kKindVideo:
        FixedFree(video.frameOffsets);
        FixedFree(video.frameLengths);
        break;
    case kKindScriptBitmap:
        delete bitmapLink;
        break;
    }
    defFlags &= ~kInFontRegistry;
    std::memset(kindData, 0, sizeof kindData);
}
