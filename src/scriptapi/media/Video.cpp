#include "scriptapi/media/Video.h"

#include "config/telemetry/PlayerTelemetry.h"
#include "display/SObject.h"
#include "media/stream/NetStream.h"
#include "media/stream/NetStreamNatives.h"
#include "player/ContentRules.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/BitmapImage.h"
#include "scriptapi/media/Camera.h"
#include "scriptapi/net/NetStream.h"

bool VideoObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_source);
    return DisplayObject::gcTrace(collector, cursor);
}

void VideoObject::ctor(int width, int height)
{
    constexpr int kDefaultWidth = 320;
    constexpr int kDefaultHeight = 240;
    if (!IsValidBitmapSize(width, height, player()->GetSwfVersion()))
        toplevel()->throwRangeError(ScriptError::OutOfRange);
    if (node()) {
        if (node()->kind != kKindVideo)
            core()->throwErrorV(toplevel()->playerClass<"InvalidSWFError">(), ScriptError::WrongSymbolClass,
                core()->strings.empty, nullptr, nullptr);
        return;
    }
    ScriptThread* const movie = toplevel()->getCurrentScriptThread()->rootMovie;
    auto* const definition = new CharacterDef(movie, kIdVideo, kKindVideo, kTagPlayerMade);
    definition->bounds = definition->edgeBounds
        = { 0, (width ? width : kDefaultWidth) * kTwips, 0, (height ? height : kDefaultHeight) * kTwips };
    setSObject(host()->createOwnedNode(definition));
}

NetStream* VideoObject::shownStream() const
{
    return node() && node()->kind == kKindVideo ? NetStream::ShownBy(node()) : nullptr;
}

void VideoObject::attachNetStream(NetStreamObject* netStream)
{
    m_source = netStream;
    NetStream* const stream = netStream ? netStream->stream() : nullptr;
    if (node() && node()->kind == kKindVideo && (!netStream || stream))
        AttachVideoSource(node(), stream, nullptr, false);
}

void VideoObject::attachCamera(CameraObject* camera)
{
    m_source = camera;
    CameraInstance* const shown = camera ? camera->camera() : nullptr;
    if (node() && node()->kind == kKindVideo && (!camera || shown))
        AttachVideoSource(node(), nullptr, shown, false);
}

void VideoObject::clear()
{
    if (node() && node()->kind == kKindVideo)
        ClearVideo(node());
}

// --- Looks

int VideoObject::get_deblocking()
{
    return node() && node()->kind == kKindVideo ? node()->GetVideoDeblocking() : 0;
}

void VideoObject::set_deblocking(int value)
{
    if (!node() || node()->kind != kKindVideo)
        return;
    node()->SetVideoDeblocking(value);
    if (NetStream* const stream = shownStream())
        stream->Playback().SetDeblocking(node()->GetVideoDeblocking());
}

bool VideoObject::get_smoothing()
{
    return node() && node()->kind == kKindVideo && node()->HasVideoSmoothing();
}

void VideoObject::set_smoothing(bool on)
{
    if (node() && node()->kind == kKindVideo)
        node()->SetVideoSmoothing(on);
}

int VideoObject::get_videoWidth()
{
    if (const NetStream* const stream = shownStream())
        return stream->VideoWidth();
    const BitmapImage* const image = node() ? node()->props->videoImage : nullptr;
    return image ? image->width : 0;
}

int VideoObject::get_videoHeight()
{
    if (const NetStream* const stream = shownStream())
        return stream->VideoHeight();
    const BitmapImage* const image = node() ? node()->props->videoImage : nullptr;
    return image ? image->height : 0;
}

void VideoObject::tellRenderState(const char* decoder)
{
    constexpr int kNamesDecoders = 13;
    const bool isTrusted = player()->rules.IsTrustedVendorHost();
    if (PlayerTelemetry* const telemetry = player()->telemetry) {
        if (isTrusted)
            telemetry->WriteString(".rend.video.codec", decoder);
        telemetry->WriteInt(".rend.video.hwrender", 0);
    }
    String* const type = host()->name("renderState");
    if (!willReach(type))
        return;
    host()->RunScript(creatorContext(), [&] {
        VMObject* const event
            = Construct(toplevel()->playerClass<"VideoEvent">(), type, false, false, host()->name("software"));
        if (isTrusted && player()->GetSwfVersion() >= kNamesDecoders)
            toplevel()->setPublicProperty(
                event, core()->internCString("codecInfo"), Atom::Of(core()->internStringLatin1(decoder)));
        send(static_cast<PlayerEventObject*>(event));
    });
}
