#include "display/EditTextHooks.h"
#include "display/SObject.h"

#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/DrawCommandBuffer.h"
#include "display/PerspectiveProjection.h"
#include "display/StageCanvas.h"
#include "display/StaticText.h"
#include "display/TextHooks.h"
#include "display/TextRenderOptions.h"
#include "display/VideoHooks.h"
#include "display/node/Changes.h"
#include "memory/CStrings.h"
#include "raster/BitmapImage.h"
#include "raster/ShaderProgram.h"
#include "runtime/PlayerTrace.h"
#include "swf/SParser.h"

#include <algorithm>
#include <cstring>
#include <utility>

// ---- The record

SObjectProps* SObjectProps::Create(DisplayHooks* player, bool shared)
{
    constexpr uint32_t flags = kGCZeroFill | kGCPointers | kGCFinalize | kGCExactTrace;
    auto* props = new (player->GetCollector(), flags) SObjectProps;
    props->isShared = shared;
    return props;
}

SObjectProps::~SObjectProps()
{
    FreeOwned();
}

bool SObjectProps::gcTrace(Collector* collector, uint32_t)
{
    collector->TraceObject(maskLink);
    collector->TraceObject(dropTargetObject);
    collector->TraceObject(transformObject);
    collector->TraceObject(matrix3DObject);
    collector->TraceObject(videoStream);
    // These are seen through a later base, which lies inside the object.
    collector->TraceWord(ToWord(static_cast<EditTextHooks*>(editText)));
    return false;
}

void SObjectProps::FreeOwned()
{
    delete std::exchange(videoImage, nullptr);
    delete std::exchange(textSettings, nullptr);
    FixedFree(std::exchange(dropTargetPath, nullptr));
    delete std::exchange(textSelection, nullptr);
    delete std::exchange(perspective, nullptr);
    delete std::exchange(drawCommands, nullptr);
    DestroyShaderRunners(std::exchange(blendShader, nullptr));
    if (VideoHooks* source = std::exchange(videoSource, nullptr))
        source->Release();
    if (DisplaySurface* surface = std::exchange(cacheSurface, nullptr))
        surface->Release();
}

// ---- Setters

void SObject::EnsureOwnProps()
{
    if (props->isShared)
        props = SObjectProps::Create(GetPlayer(), false);
}

template <class Field, class Value> bool SObject::Change(Field SObjectProps::*field, const Value& value)
{
    if (props->*field == value)
        return false;
    EnsureOwnProps();
    props->*field = value;
    return true;
}

void SObject::SetMaskLink(SObject* node)
{
    Change(&SObjectProps::maskLink, node);
}
void SObject::SetDropTargetObject(VMObject* object)
{
    Change(&SObjectProps::dropTargetObject, object);
}
void SObject::SetEditText(EditTextHooks* field)
{
    Change(&SObjectProps::editText, field);
}
void SObject::SetAccessibilityId(int64_t id)
{
    Change(&SObjectProps::accessibilityId, id);
}
void SObject::SetVideoStream(MediaStreamHooks* stream)
{
    Change(&SObjectProps::videoStream, stream);
}
void SObject::SetDecodedFrame(uint16_t frame)
{
    Change(&SObjectProps::decodedFrame, frame);
}

bool SObject::HasVideoSmoothing() const
{
    return props->videoSmoothing < 0 ? character->video.flags & VideoData::kSmoothing : props->videoSmoothing > 0;
}
void SObject::SetVideoSmoothing(bool on)
{
    if (Change(&SObjectProps::videoSmoothing, int8_t(on)))
        SetDirty(kChanged);
}
int SObject::GetVideoDeblocking() const
{
    return props->videoDeblocking < 0 ? (character->video.flags & VideoData::kDeblockingMask) >> 1
                                      : props->videoDeblocking;
}
void SObject::SetVideoDeblocking(int level)
{
    constexpr int kMost = 7;
    Change(&SObjectProps::videoDeblocking, int8_t(std::clamp(level, 0, kMost)));
}

void SObject::SetClipDepth(uint16_t depth)
{
    // A scripted mask is none of the timeline's. As both it would be built twice for one
    // picture, and the second time frees what the rasteriser was given the first time.
    if ((depth && props->maskLink) || depth == props->clipDepth)
        return;
    MarkMaskedSiblings(*this);
    Change(&SObjectProps::clipDepth, depth);
    MarkMaskedSiblings(*this);
    if (depth && parent)
        parent->flags |= kHasMasks;
}
void SObject::SetBlendMode(uint8_t mode)
{
    Change(&SObjectProps::blendMode, mode);
}
void SObject::SetScale9Grid(const IntRect& grid)
{
    if (Change(&SObjectProps::scale9Grid, grid) && props->cacheSurface)
        props->cacheSurface->MarkForFullUpdate();
}
void SObject::SetTabIndex(int32_t index)
{
    Change(&SObjectProps::tabIndex, index);
}
void SObject::SetColorTransform(const ColorTransformData& transform)
{
    Change(&SObjectProps::colorTransform, transform);
}
void SObject::SetRatio(uint16_t ratio)
{
    Change(&SObjectProps::ratio, ratio);
}

void SObject::SetVideoImage(BitmapImage* image)
{
    BitmapImage* old = props->videoImage;
    if (!Change(&SObjectProps::videoImage, image))
        return;
    FreeCachedEdges(); // its fills show the old one
    delete old;
}

void SObject::SetTextSettings(TextRenderOptions* settings)
{
    TextRenderOptions* old = props->textSettings;
    if (Change(&SObjectProps::textSettings, settings))
        delete old;
}

void SObject::SetTextSelection(SelectionRecord* selection)
{
    SelectionRecord* old = props->textSelection;
    if (Change(&SObjectProps::textSelection, selection))
        delete old;
}

void SObject::SetDrawCommandBuffer(DrawCommandBuffer* buffer)
{
    DrawCommandBuffer* old = props->drawCommands;
    if (!Change(&SObjectProps::drawCommands, buffer))
        return;
    FreeCachedEdges(); // its fills may show pictures of the old one
    delete old;
}

DrawCommandBuffer* SObject::EnsureDrawCommandBuffer()
{
    if (!props->drawCommands)
        SetDrawCommandBuffer(new DrawCommandBuffer(this));
    return props->drawCommands;
}

void SObject::SetDropTargetPath(const char* path)
{
    const char* old = props->dropTargetPath;
    const bool same = path && old ? std::strcmp(path, old) == 0 : path == old;
    if (same)
        return;
    EnsureOwnProps();
    FixedFree(std::exchange(props->dropTargetPath, DupCString(path)));
}

void SObject::SetCacheSurface(DisplaySurface* surface)
{
    DisplaySurface* old = props->cacheSurface;
    if (!Change(&SObjectProps::cacheSurface, surface))
        return;
    if (surface)
        surface->AddRef();
    if (old)
        old->Release();
}

void SObject::SetVideoSource(VideoHooks* source)
{
    VideoHooks* old = props->videoSource;
    if (!Change(&SObjectProps::videoSource, source))
        return;
    if (source)
        source->AddRef();
    else if (props->videoImage)
        props->videoImage->PurgeBits(); // scripts still read its size
    if (old)
        old->Release();
}

void SObject::SetPerspective(PerspectiveProjectionData* projection)
{
    PerspectiveProjectionData* old = props->perspective;
    if (Change(&SObjectProps::perspective, projection))
        delete old;
}

void SObject::SetMatrix3DObject(VMObject* object)
{
    VMObject* old = props->matrix3DObject;
    if (old && old != object)
        GetPlayer()->DetachFromNode(old);
    Change(&SObjectProps::matrix3DObject, object);
}

// ---- Flags

void SObject::SetPropFlags(uint32_t bits, bool on)
{
    const uint32_t changed = on ? props->propFlags | bits : props->propFlags & ~bits;
    Change(&SObjectProps::propFlags, changed);
}

void SObject::SetForceSmoothing(bool on)
{
    SetPropFlags(SObjectProps::kForceSmoothing, on);
}

std::optional<bool> SObject::GetFocusRect() const
{
    const uint32_t mode = props->propFlags & SObjectProps::kFocusRectMask;
    return mode >= SObjectProps::kFocusRectUnset ? std::nullopt : std::optional(mode == 1);
}

void SObject::SetFocusRect(std::optional<bool> isShown)
{
    const uint32_t bits = isShown ? uint32_t(*isShown) : SObjectProps::kFocusRectUnset;
    Change(&SObjectProps::propFlags, (props->propFlags & ~SObjectProps::kFocusRectMask) | bits);
}

// ---- What is made on demand

void SObject::CreateEditText()
{
    SetEditText(GetPlayer()->text->CreateEditText(this));
}

TextRenderOptions* SObject::GetTextObject()
{
    const uint16_t id = character ? character->characterId : 0;
    if (props->textSettings && props->textSettings->characterId == id)
        return props->textSettings;

    auto* options = new TextRenderOptions;
    options->node = this;
    options->characterId = id;
    if (kind == kKindTextLine) {
        options->antiAliasType = TextRenderOptions::kDefault;
    } else if ((kind == kKindStaticText || kind == kKindEditText) && character->text.settings) {
        SParser reader;
        reader.Attach(character->text.settings, 0, character->text.settingsLength);
        const int types = reader.GetByte();
        const uint32_t thickness = reader.GetDWord();
        const uint32_t sharpness = reader.GetDWord();
        if (!reader.IsUnsafe()) {
            options->antiAliasType = uint8_t(types >> 6);
            options->gridFitType = uint8_t(types >> 3 & 7);
            std::memcpy(&options->thickness, &thickness, sizeof thickness);
            std::memcpy(&options->sharpness, &sharpness, sizeof sharpness);
        }
    }
    SetTextSettings(options);
    return props->textSettings;
}

void SObject::SetBlendShader(ShaderProgram* shader)
{
    ShaderProgram* old = props->blendShader;
    if (Change(&SObjectProps::blendShader, shader))
        DestroyShaderRunners(old);
}
