// Mouse, touch and gesture events of SL3 content: who is meant, and what happened.

#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"

#include <utility>

enum MouseEventKind : int {
    kMouseMove = 1,
    kMouseDown = 3,
    kMouseUp = 4,
    kMouseLeave = 5,
    kRightMouseDown = 6,
    kRightMouseUp = 7,
    kMiddleMouseDown = 8,
    kMiddleMouseUp = 9,
    kRelativeMove = 11,
};

enum InteractiveFlag : uint32_t { kMouseEnabled = 0x1, kMouseChildren = 0x2, kDoubleClickEnabled = 0x40 };

namespace {

// Sends the events of one movement or click.
class MouseSender {
public:
    MouseSender(CorePlayer& player, IntPoint onStage)
        : m_player(player)
        , m_x(onStage.x)
        , m_y(onStage.y)
    {
    }

    bool Send(SObject* target, const char* type, bool bubbles, SObject* related = nullptr)
    {
        bool taken = false;
        if (target)
            prevented |= m_player.vmHost->dispatchMouseEvent(target, type, bubbles, true, m_x, m_y, related, 0, &taken);
        handled |= taken;
        return taken;
    }

    // From one object to another, with the ancestors that they don't share.
    void MoveTo(SObject* target)
    {
        SObject* old = m_player.mouseOverTarget;
        if (old == target)
            return;
        m_player.mouseOverTarget = target;
        Send(old, "mouseOut", true, target);
        for (SObject* node = old; node && !(target && target->HasAncestor(node)); node = node->parent)
            Send(node, "rollOut", false, target);
        Send(target, "mouseOver", true, old);
        for (SObject* node = target; node && !(old && old->HasAncestor(node)); node = node->parent)
            Send(node, "rollOver", false, old);
    }

    bool handled = false;
    bool prevented = false;

private:
    CorePlayer& m_player;
    double m_x;
    double m_y;
};

} // namespace

// The interactive object that an event at this point goes to.
static SObject* FindEventTarget(CorePlayer& player, DisplayContext* display, int x, int y)
{
    SObject* hit = display->HitTestAtPoint({ x, y }, 1);
    SObject* target = nullptr;
    for (SObject* node = hit; node; node = node->parent) {
        const uint32_t flags = player.vmHost->getInteractiveFlags(node);
        // A container that keeps the mouse from its children is meant itself.
        if (node != hit && !(flags & kMouseChildren))
            target = nullptr;
        const bool isInteractive = node->scriptThread || node->kind == kKindButton || node->kind == kKindEditText
            || node->kind == kKindTextLine;
        if (!target && isInteractive && (flags & kMouseEnabled))
            target = node;
    }
    return target ? target : display->stage;
}

void CorePlayer::TrackMouse(DisplayContext* display, int x, int y)
{
    mousePosition = { x, y };
    display->trackedNode = vmHost ? FindEventTarget(*this, display, x, y) : nullptr;
}

void CorePlayer::TrackLinks(SObject* field, IntPoint onStage, bool down)
{
    constexpr int kNowhere = -0x7ffffff;
    SObject* const left = std::exchange(overText, field);
    if (left && left != field && left->GetEditText())
        left->GetEditText()->UpdateLinkHover(kNowhere, kNowhere, false);
    if (!overText) // also when a script has taken the field away
        return;
    GlobalToLocal(field, onStage);
    field->GetEditText()->UpdateLinkHover(onStage.x, onStage.y, down);
}

// While a movie keeps the mouse, it gets its way instead of its place.
static IntPoint ToStageDistance(const DisplayContext& display, int x, int y)
{
    const IntPoint origin = display.ToStage({ 0, 0 });
    const IntPoint point = display.ToStage({ x, y });
    return { point.x - origin.x, point.y - origin.y };
}

bool CorePlayer::DispatchMouseEvent(DisplayContext* display, int kind, int x, int y, int modifiers, bool* cancelled)
{
    constexpr double kDoubleClickMs = 500;
    if (!vmHost || !sl3Movie || IsShuttingDown())
        return false;
    MouseSender events(*this, kind == kRelativeMove ? ToStageDistance(*display, x, y) : display->ToStage({ x, y }));
    SObject* target = kind == kMouseLeave ? nullptr : FindEventTarget(*this, display, x, y);
    events.MoveTo(target);
    switch (kind) {
    case kMouseMove:
    case kRelativeMove:
        events.Send(target, "mouseMove", true);
        break;
    case kMouseDown:
        mouseDownTarget = target;
        events.Send(target, "mouseDown", true);
        break;
    case kMouseUp: {
        events.Send(target, "mouseUp", true);
        const bool isClick = target && target == mouseDownTarget;
        mouseDownTarget = nullptr;
        if (!isClick)
            break;
        const bool isSecond = target == lastClickTarget && Now() - lastClickTime <= kDoubleClickMs
            && (vmHost->getInteractiveFlags(target) & kDoubleClickEnabled);
        events.Send(target, isSecond ? "doubleClick" : "click", true);
        lastClickTarget = isSecond ? nullptr : target;
        lastClickTime = Now();
        break;
    }
    case kRightMouseDown:
        events.Send(target, "rightMouseDown", true);
        break;
    }
    if (cancelled)
        *cancelled = events.prevented;
    RenderAfterEvent();
    return events.handled;
}

bool CorePlayer::ExtraMouseEvent(int kind, int x, int y)
{
    const int button = kind == kRightMouseDown || kind == kRightMouseUp ? 2 : 1;
    mouseButtonDown[button] = kind == kRightMouseDown || kind == kMiddleMouseDown;
    if (!vmHost || !sl3Movie || IsShuttingDown())
        return false;
    MouseSender events(*this, mainDisplay->ToStage({ x, y }));
    SObject* target = FindEventTarget(*this, mainDisplay, x, y);
    SObject*& pressed = kind == kRightMouseDown || kind == kRightMouseUp ? rightDownTarget : middleDownTarget;
    switch (kind) {
    case kRightMouseDown:
    case kMiddleMouseDown:
        pressed = target;
        events.Send(target, kind == kRightMouseDown ? "rightMouseDown" : "middleMouseDown", true);
        break;
    case kRightMouseUp:
    case kMiddleMouseUp:
        events.Send(target, kind == kRightMouseUp ? "rightMouseUp" : "middleMouseUp", true);
        if (target && target == pressed)
            events.Send(target, kind == kRightMouseUp ? "rightClick" : "middleClick", true);
        pressed = nullptr;
        break;
    }
    RenderAfterEvent();
    return events.handled;
}

// ---- Touch

bool CorePlayer::DispatchTouchEvent(DisplayContext* display, const TouchRecord& record, int flags)
{
    constexpr int kBegins = 2;
    constexpr int kEnds = 4;
    if (!vmHost || !sl3Movie || IsShuttingDown())
        return false;
    const IntPoint pixel = { RoundToInt(record.stageX), RoundToInt(record.stageY) };
    const IntPoint onStage = display->ToStage(pixel);
    SObject* target = FindEventTarget(*this, display, pixel.x, pixel.y);
    TouchRecord sent = record;
    sent.stageX = float(onStage.x);
    sent.stageY = float(onStage.y);
    bool handled = false;
    const auto send = [&](const char* type) {
        bool taken = false;
        vmHost->dispatchTouchEvent(target, type, true, false, sent, nullptr, &taken);
        handled |= taken;
    };
    if (record.phases & kBegins) {
        touchDownTarget = target;
        send("touchBegin");
    } else if (record.phases & kEnds) {
        send("touchEnd");
        if (target == touchDownTarget)
            send("touchTap");
        touchDownTarget = nullptr;
    } else {
        send("touchMove");
    }
    RenderAfterEvent();
    return handled;
}

VMObject* CorePlayer::GetSupportedGestures()
{
    if (!supportedGestures)
        BuildSupportedGestures();
    return supportedGestures;
}

bool CorePlayer::DispatchGestureEvent(DisplayContext* display, const GestureRecord& record)
{
    if (!vmHost || !sl3Movie || IsShuttingDown())
        return false;
    SObject* target = FindEventTarget(*this, display, record.stageX, record.stageY);
    const IntPoint onStage = display->ToStage({ record.stageX, record.stageY });
    GestureRecord sent = record;
    sent.stageX = onStage.x;
    sent.stageY = onStage.y;
    bool handled = false;
    vmHost->dispatchGestureEvent(target, record.type, true, false, sent, &handled);
    RenderAfterEvent();
    return handled;
}

SObject* CorePlayer::MouseTarget(IntPoint point)
{
    if (vmHost)
        return FindEventTarget(*this, mainDisplay, point.x, point.y);
    SObject* const target = mainDisplay->HitTestAtPoint(point, 0);
    return target ? target : mainDisplay->FindContentAt(point); // which may listen to the mouse itself
}
