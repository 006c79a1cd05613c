// Links in a field's HTML: where they lead, and how they look under the mouse.

#include "text/RichEditOperation.h"

#include "display/SObject.h"
#include "memory/CStrings.h"
#include "player/CorePlayer.h"
#include "player/RequestQueue.h"
#include "text/FieldHooks.h"
#include "vm/VMObject.h"

// The character there; -1 where the text has none.
int RichEdit::CharUnder(IntPoint point)
{
    int line, column;
    PointToLineColumn(point, false, line, column);
    const Span place = PlaceOf(line, column, column + 1);
    int32_t top;
    bool isInside;
    FindLineAtY(point.y, top, isInside);
    // Where two characters meet belongs to the first, as for every other question about a point.
    const bool isHit = isInside && column < m_lines[line].count && point.x >= place.left - m_hscroll
        && point.x <= place.right - m_hscroll;
    return isHit ? m_lines[line].start + column : -1;
}

// The format of the picture or character there, when it leads somewhere.
const TextFormatRecord* RichEdit::LinkAt(int x, int y)
{
    if (!(m_flags & kHtml) || m_textArea.IsEmpty())
        return nullptr;
    const IntPoint point = ToLayoutPoint(x, y);
    if (!m_textArea.ContainsPoint(point))
        return nullptr;
    const InlineImage* const image = ImageAt(point);
    if (image && !FormatAt(image->position).url.IsEmpty())
        return &FormatAt(image->position);
    const int at = CharUnder(point);
    return at >= 0 && !FormatAt(at).url.IsEmpty() ? &FormatAt(at) : nullptr;
}

bool RichEdit::HasLinkAtPoint(int x, int y)
{
    CheckTransform();
    return LinkAt(x, y);
}

void RichEdit::OpenLink(const char* url, const char* target)
{
    constexpr char kEvent[] = "event:";
    VMObject* const object = m_node ? m_node->GetScriptObject() : nullptr;
    if (object) {
        if (const char* const text = SkipPrefixNoCase(url, kEvent)) {
            if (auto* const field = dynamic_cast<FieldObjectHooks*>(object))
                field->DispatchLink(text);
            return;
        }
    }
    m_player->requests.AddLink(m_node, url, *target ? target : "_self");
}

// ---- Under the mouse

void RichEdit::UpdateLinkHover(int x, int y, bool isPressed)
{
    if (!m_styleSheet)
        return;
    CheckTransform();
    const IntPoint point = ToLayoutPoint(x, y);
    const int at = m_textArea.ContainsPoint(point) && !ImageAt(point) ? CharUnder(point) : -1;
    LinkHover next;
    if (at >= 0 && !FormatAt(at).url.IsEmpty()) {
        const CharString url = FormatAt(at).url;
        const auto leadsThere = [&](int index) { return FormatAt(index).url.Equals(url); };
        next.kind = isPressed ? LinkHover::pressed : LinkHover::over;
        next.start = at;
        next.end = at + 1;
        while (next.start > 0 && leadsThere(next.start - 1))
            next.start--;
        while (next.end < m_text.Count() && leadsThere(next.end))
            next.end++;
    }
    if (next.kind != m_hover.kind || next.start != m_hover.start || next.end != m_hover.end)
        ShowLinkHover(next);
}

void RichEdit::ShowLinkHover(const LinkHover& next)
{
    const Operation operation(*this);
    if (m_hover.kind != LinkHover::none) {
        std::copy(m_hover.before.begin(), m_hover.before.end(), &m_text[m_hover.start]);
        FormatsChanged(m_hover.start, m_hover.end);
    }
    m_hover = next;
    if (next.kind == LinkHover::none)
        return;
    const int count = next.end - next.start;
    std::copy_n(&m_text[next.start], count, m_hover.before.Insert(0, count));
    if (const TextFormatData* const style = FindStyle(next.kind == LinkHover::pressed ? "a:active" : "a:hover"))
        SetTextFormatRange(*style, *this, next.start, next.end);
}
