// Letters that join: the form of each follows from its neighbours.

#include "textengine/font/FontSource.h"
#include "textengine/shaping/Shaper.h"
#include "textengine/unicode/Characters.h"

#include <algorithm>
#include <iterator>

enum JoiningForm : uint8_t { kIsolated = 0, kInitial = 1, kMedial = 2, kFinal = 3, kTransparent = 4 };

static void ChooseForms(tle_buffer* buffer, int start, int end)
{
    int previous = -1;
    int previousType = kJoinsNot;
    bool joinsBack = false; // the previous letter, with the one before it
    for (int i = start; i <= end; i++) {
        const tle_element* const element = i < end ? &(*buffer)[i] : nullptr;
        const int type = element && element->kind == kCharacter ? tle_joining_type(element->code) : int(kJoinsNot);
        if (type == kJoinsTransparent) {
            (*buffer)[i].shaperValue = kTransparent;
            continue;
        }
        const bool joins = (type == kJoinsCausing || type == kJoinsBoth || type == kJoinsRight)
            && (previousType == kJoinsCausing || previousType == kJoinsBoth || previousType == kJoinsLeft);
        if (previous >= 0) {
            (*buffer)[previous].shaperValue = joins ? joinsBack ? kMedial : kInitial : joinsBack ? kFinal : kIsolated;
        }
        joinsBack = joins;
        previous = i;
        previousType = type;
    }
}

static bool HasForm(const tle_buffer& buffer, const int* positions, int count, int form)
{
    return std::all_of(positions, positions + count, [&](int i) { return buffer[i].shaperValue == form; });
}

int tle_arabic_prepare(tle_buffer* buffer, int start, int end)
{
    ChooseForms(buffer, start, end);
    return tle_shape_prepare_generic(buffer, start, end, 0, 0, true);
}

int tle_arabic_shape(tle_buffer* buffer, int start, int end, int32_t resolution)
{
    static constexpr tle_script_feature kForms[] = {
        { tle_tag("init"), { HasForm, kInitial, 0, 0 } },
        { tle_tag("medi"), { HasForm, kMedial, 0, 0 } },
        { tle_tag("fina"), { HasForm, kFinal, 0, 0 } },
        { tle_tag("isol"), { HasForm, kIsolated, 0, 0 } },
        { tle_tag("calt"), {} },
        { tle_tag("cswh"), {} },
        { tle_tag("mset"), {} },
    };
    static constexpr tle_script_feature kCursive[] = { { tle_tag("curs"), {} } };

    return tle_shape_features(buffer, start, end, resolution, tle_script_ot_tag((*buffer)[start].script),
        { kForms, int(std::size(kForms)) }, { kCursive, 1 });
}
