#include "textengine/layout/VisualOrder.h"

#include <algorithm>

tle_visual_order::Neighbours tle_visual_order::Append(int piece, uint8_t ofPiece)
{
    const int level = std::min<int>(ofPiece, kLevels - 1);
    // What was higher is one with it now.
    Stretch whole = { level, -1, -1 };
    while (m_count > 0 && m_stretches[m_count - 1].level >= level) {
        const Stretch& before = m_stretches[--m_count];
        if (whole.left < 0)
            whole = { level, before.left, before.right };
        else
            (before.level % 2 ? whole.right : whole.left) = before.level % 2 ? before.right : before.left;
    }
    Neighbours found;
    (level % 2 ? found.right : found.left) = level % 2 ? whole.left : whole.right;
    for (int i = m_count; i-- > 0;) {
        const Stretch& outer = m_stretches[i];
        if (outer.level % 2 && found.right < 0)
            found.right = outer.left;
        else if (outer.level % 2 == 0 && found.left < 0)
            found.left = outer.right;
    }
    if (whole.left < 0)
        whole.left = whole.right = piece;
    else
        (level % 2 ? whole.left : whole.right) = piece;
    m_stretches[m_count++] = whole;
    return found;
}
