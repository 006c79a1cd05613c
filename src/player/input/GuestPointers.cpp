#include "player/input/GuestPointers.h"

#include "display/SObject.h"
#include "net/GuestSite.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/NodeDrawing.h"
#include "player/input/MeantTarget.h"
#include "player/input/PlayerInput.h"
#include "player/input/UserEvent.h"
#include "player/movie/ScriptPlayer.h"

#include <cmath>

static double Length(IntPoint way)
{
    return std::hypot(way.x, way.y);
}

static IntPoint Way(IntPoint from, IntPoint to)
{
    return { WrapSub(to.x, from.x), WrapSub(to.y, from.y) };
}

static IntPoint OriginOf(SObject& node)
{
    Matrix2D toStage;
    node.GetMatrixToStage(toStage);
    return { toStage.tx, toStage.ty };
}

static IntPoint MiddleOf(SObject& node)
{
    const IntRect bounds = node.GetBoundsOnStage();
    return { bounds.xmin + bounds.Width() / 2, bounds.ymin + bounds.Height() / 2 };
}

bool GuestPointers::Follows(int node) const
{
    constexpr double kLeast = 2, kPlain = 16; // pixels
    const Place& before = m_places[size_t(node)];
    const IntPoint mouse = CorePlayer::Of(m_display.stage)->input.mousePosition;
    const double gone = Length(Way(m_mouse, mouse));
    SObject& thing = *m_nodes.At(node);
    if (m_isHeld || gone < kLeast || thing.kind == kKindNone)
        return before.followed;
    const IntPoint way = Way(m_display.ToStage(m_mouse), m_display.ToStage(mouse));
    const auto keepsUp = [&](IntPoint from, IntPoint to) { return Length(Way(way, Way(from, to))) <= Length(way) / 2; };
    return keepsUp(before.origin, OriginOf(thing)) || (before.hasMiddle && keepsUp(before.middle, MiddleOf(thing)))
        || (before.followed && gone < kPlain); // it may come a little later
}

SObject* GuestPointers::Find(SObject& thing) const
{
    const PlayerInput& input = CorePlayer::Of(&thing)->input;
    SObject* pointer = nullptr;
    for (SObject* node = &thing; node; node = node->parent) {
        const int known = m_nodes.Find(node);
        const bool isDragged = !m_isHeld && input.Drags(*node); // without a press
        if (isDragged || (known >= 0 && Follows(known)))
            pointer = node;
    }
    return pointer;
}

static constexpr int kMostNodes = 400;

// The clips of a guest's movie down to some depth, where pointers are.
static void ListClips(CorePlayer& player, SObject& parent, int depth, TracedList<SObject>& out)
{
    for (SObject* node = parent.firstChild; node && depth > 0 && out.Count() < kMostNodes; node = node->nextSibling) {
        out.Add(player.collector, node);
        ListClips(player, *node, depth - 1, out);
    }
}

void GuestPointers::LookAgain(IntPoint pixel)
{
    constexpr int kDepth = 3;
    CorePlayer& player = *CorePlayer::Of(m_display.stage);
    TracedList<SObject> nodes, under;
    if (HasContentOfOthers(player)) {
        ListGuestsAt(m_display, pixel, under);
        for (int i = 0; i < under.Count(); i++)
            nodes.Add(player.collector, under.At(i));
        for (int i = 0; i < player.clipCount && nodes.Count() < kMostNodes; i++) {
            const ScriptPlayer* const movie = player.clips[i] ? player.clips[i]->AsMovie() : nullptr;
            if (!movie || !movie->node || !GuestSiteOf(movie->context))
                continue;
            nodes.Add(player.collector, movie->node);
            ListClips(player, *movie->node, kDepth, nodes);
        }
    }
    std::vector<Place>& places = m_newPlaces; // no local: running out of memory would leave it behind
    places.clear();
    for (int i = 0; i < nodes.Count(); i++) {
        SObject& node = *nodes.At(i);
        const bool isUnder = i < under.Count();
        places.push_back({ OriginOf(node), isUnder ? MiddleOf(node) : IntPoint(), isUnder, Have(node) });
    }
    m_nodes.Clear();
    m_places.swap(places);
    m_mouse = pixel;
    for (int i = 0; i < nodes.Count(); i++) // last: when memory runs out, each that is there has its place
        m_nodes.Add(player.collector, nodes.At(i));
}

void GuestPointers::Leave(IntPoint pixel)
{
    constexpr double kPlain = 16; // pixels
    if (!m_isHeld && (m_nodes.Count() == 0 || Length(Way(m_mouse, pixel)) >= kPlain))
        LookAgain(pixel);
}

void GuestPointers::Hold(IntPoint pixel)
{
    LookAgain(pixel);
    m_isHeld = true;
}

void GuestPointers::LetGo(IntPoint pixel)
{
    LookAgain(pixel);
    m_isHeld = false;
}

void GuestPointers::Forget(const SObject& movie)
{
    for (int i = m_nodes.Count() - 1; i >= 0; i--) {
        if (!m_nodes.At(i)->HasAncestor(&movie))
            continue;
        m_nodes.RemoveAt(i);
        m_places.erase(m_places.begin() + i);
    }
}
