// Pictures that are loaded as movies: one frame that shows one bitmap.

#include "player/CorePlayer.h"
#include "player/PlaceInfo.h"
#include "player/ScriptPlayer.h"
#include "raster/BitmapDataLink.h"

#include "display/SObject.h"

// What its timeline plays: a ShowFrame and an End tag.
static constexpr uint8_t kOneFrame[] = { 0x40, 0, 0, 0 };
static constexpr int kBehindFrame = 2;

// The file's own character, like that of a tag that holds an image file.
CharacterDef* ScriptPlayer::DefineImage()
{
    constexpr int kDefineBitsJpeg2 = 21;
    CharacterDef* file = CreateCharacter(1);
    file->kind = kKindBitmap;
    file->tagCode = kDefineBitsJpeg2;
    file->tagData = m_head;
    file->tagLength = m_headLength;
    file->image = new BitmapImage;
    file->image->source = { this, m_head, m_headLength, kDefineBitsJpeg2 };
    file->image->EnsureDecoded(true);
    const IntRect size = { 0, file->image->width * 20, 0, file->image->height * 20 };
    if (file->image->width <= 0 || file->image->height <= 0)
        return nullptr;
    frameSize = size;

    // What the node shows; its pixels are decoded when they are first drawn.
    CharacterDef* shown = CreateCharacter(kIdBitmap);
    shown->kind = kKindScriptBitmap;
    shown->tagCode = kTagPlayerMade;
    shown->bounds = shown->edgeBounds = size;
    auto* pixels = new PlayerBitmapData;
    pixels->image.source = file->image->source;
    pixels->image.EnsureDecoded(true);
    shown->bitmapLink = new BitmapDataLink(pixels);
    return shown;
}

// All of the file is there. False when it is no picture that can be shown.
bool ScriptPlayer::ShowImage()
{
    CharacterDef* image = DefineImage();
    isSl3 = node && (node->flags & SObject::kLoaderRoot); // a Loader makes a Bitmap of it
    if (!image || !ChooseContext())
        return false;
    buffer = new SParserBuffer(kOneFrame, sizeof kOneFrame);
    received = int(sizeof kOneFrame);
    frameTable->Begin(0);
    frameTable->EndFrame(kBehindFrame);
    totalFrames = 1;
    m_hasBegun = m_parsedAll = true;
    if (!node)
        player->PlaceMovie(this);
    if (!node)
        return false;
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript;
    place.definition = image;
    place.depth = 1;
    CreateDisplayObject(*player, node, place);
    RunFirst();
    return true;
}
