#include "display/CharacterDef.h"

#include "player/CorePlayer.h"
#include "player/movie/ScriptThread.h"
#include "raster/BitmapDataLink.h"
#include "raster/BitmapImage.h"

#include <cstring>

void CharacterDef::Init(ScriptThread* definingMovie, int id, int characterKind, int tag)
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

CorePlayer* CharacterDef::GetPlayer() const
{
    return movie ? CorePlayer::Of(movie) : nullptr; // it may have gone first
}

void CharacterDef::FreeData()
{
    CorePlayer* player = GetPlayer();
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
            player->media->StopChannelsOfSource(&sound);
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
