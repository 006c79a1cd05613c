// Marks of a Tibetan stack may be typed in any order.

#include "textengine/font/FontSource.h"
#include "textengine/shaping/Shaper.h"
#include "textengine/unicode/Characters.h"

#include <algorithm>
#include <iterator>

namespace {

struct VowelParts {
    int32_t vowel;
    int32_t parts[3]; // 0: none
};

constexpr VowelParts kComposites[] = {
    { 0x0f73, { 0x0f71, 0x0f72, 0 } },
    { 0x0f75, { 0x0f71, 0x0f74, 0 } },
    { 0x0f76, { 0x0fb2, 0x0f80, 0 } },
    { 0x0f77, { 0x0fb2, 0x0f71, 0x0f80 } },
    { 0x0f78, { 0x0fb3, 0x0f80, 0 } },
    { 0x0f79, { 0x0fb3, 0x0f71, 0x0f80 } },
    { 0x0f81, { 0x0f71, 0x0f80, 0 } },
};

struct RankRange {
    int32_t first;
    int32_t last;
    int rank;
};

constexpr RankRange kRanks[] = {
    { 0x0f18, 0x0f18, 9 },
    { 0x0f35, 0x0f35, 9 },
    { 0x0f37, 0x0f37, 9 },
    { 0x0f39, 0x0f39, 1 },
    { 0x0f71, 0x0f71, 3 },
    { 0x0f72, 0x0f72, 6 },
    { 0x0f74, 0x0f74, 4 },
    { 0x0f7a, 0x0f7e, 6 },
    { 0x0f7f, 0x0f7f, 9 },
    { 0x0f80, 0x0f80, 6 },
    { 0x0f82, 0x0f83, 7 },
    { 0x0f84, 0x0f84, 5 },
    { 0x0f86, 0x0f87, 8 },
    { 0x0f90, 0x0fbc, 2 },
    { 0x0fc6, 0x0fc6, 9 },
};

int RankOf(int32_t character)
{
    for (const RankRange& range : kRanks) {
        if (character >= range.first && character <= range.last)
            return range.rank;
    }
    return 0;
}

int Decompose(tle_buffer* buffer, int start, int end)
{
    for (int i = start; i < end; i++) {
        const int32_t character = (*buffer)[i].kind == kCharacter ? (*buffer)[i].code : 0;
        const auto found = std::find_if(std::begin(kComposites), std::end(kComposites),
            [=](const VowelParts& each) { return each.vowel == character; });
        if (found == std::end(kComposites))
            continue;
        const int count = found->parts[2] ? 3 : 2;
        tle_buffer_expand(buffer, i, found->parts, count);
        if (buffer->status)
            return end;
        i += count - 1;
        end += count - 1;
    }
    return end;
}

void SortMarks(tle_buffer* buffer, int start, int end)
{
    constexpr int kLongest = 64; // stacks are short; anything else would take too long

    for (int i = start + 2; i < std::min(end, start + kLongest); i++) {
        const int rank = RankOf((*buffer)[i].code);
        int to = i;
        while (to > start + 1 && rank < RankOf((*buffer)[to - 1].code))
            to--;
        if (to < i)
            tle_buffer_move(buffer, i, to);
    }
}

} // namespace

int tle_tibetan_prepare(tle_buffer* buffer, int start, int end)
{
    end = Decompose(buffer, start, end);
    for (int i = start; i < end;) {
        const int clusterEnd = tle_buffer_cluster_end(buffer, i, end);
        const int32_t first = (*buffer)[i].code;
        if ((*buffer)[i].kind == kCharacter && !tle_is_line_control(first) && first >= ' '
            && !tle_is_default_ignorable(first))
            SortMarks(buffer, i, clusterEnd);
        i = clusterEnd;
    }
    return tle_shape_prepare_generic(buffer, start, end, 0, 0);
}

int tle_tibetan_shape(tle_buffer* buffer, int start, int end, int32_t resolution)
{
    static constexpr tle_script_feature kSubstitutions[] = { { tle_tag("abvs"), {} }, { tle_tag("blws"), {} } };
    static constexpr tle_script_feature kPositions[] = { { tle_tag("abvm"), {} }, { tle_tag("blwm"), {} } };

    return tle_shape_features(buffer, start, end, resolution, tle_script_ot_tag((*buffer)[start].script),
        { kSubstitutions, 2 }, { kPositions, 2 });
}
