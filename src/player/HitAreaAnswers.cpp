#include "player/HitAreaAnswers.h"

#include "display/SObject.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptThread.h"
#include "player/script/NodeMembers.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptTargets.h"

HitAreaAnswers::HitAreaAnswers(CorePlayer& player)
    : m_player(player)
    , m_isCurrent(s_current, this)
{
    m_places.init(0);
}

HitAreaAnswers::~HitAreaAnswers()
{
    m_places.destroy();
}

static SObject* NodeOf(CorePlayer& player, SObject& clip, const ScriptValue& area)
{
    ScriptThread* const found = area.IsUndefined() ? nullptr : player.targets.FindTarget(ScriptThread::Of(&clip), area);
    return found ? static_cast<SObject*>(found->node) : nullptr;
}

SObject* HitAreaAnswers::AreaOf(SObject& clip)
{
    const ScriptThread* const timeline = clip.character ? ScriptThread::Of(&clip) : nullptr;
    ScriptObject* const object = timeline ? static_cast<ScriptObject*>(timeline->scriptObject) : nullptr;
    if (!object)
        return nullptr;
    CorePlayer& player = *CorePlayer::Of(&clip);
    const EnterSecurityContext context(object);
    const ScriptProperty* const property = object->FindProperty(player.machine.known.hitArea, false);
    if (!property)
        return nullptr;
    const bool runsScript = property->HasAccessor() || property->value.IsObject(); // which has a path as its text
    if (!runsScript)
        return NodeOf(player, clip, property->value);
    return s_current ? s_current->Find(clip) : nullptr;
}

SObject* HitAreaAnswers::Find(SObject& clip)
{
    uint32_t place;
    if (!m_places.get(&clip, &place)) {
        m_places.put(&clip, uint32_t(m_clips.Count()));
        m_clips.Add(m_player.collector, &clip);
        return nullptr;
    }
    SObject* const area = int(place) < m_areas.Count() ? m_areas.At(int(place)) : nullptr;
    return area == &clip || (area && area->kind == kKindNone) ? nullptr : area;
}

bool HitAreaAnswers::Ask()
{
    constexpr int kMostRounds = 4; // scripts may make new clips each time
    if (m_areas.Count() == m_clips.Count() || m_rounds++ == kMostRounds)
        return false;
    for (int i = m_areas.Count(); i < m_clips.Count(); i++) {
        SObject& clip = *m_clips.At(i);
        SObject* area = nullptr;
        if (clip.kind != kKindNone) {
            const ScriptValue answer = GetNodeMember(clip, "hitArea");
            area = clip.kind != kKindNone ? NodeOf(m_player, clip, answer) : nullptr;
        }
        m_areas.Add(m_player.collector, area ? area : &clip);
    }
    return true;
}
