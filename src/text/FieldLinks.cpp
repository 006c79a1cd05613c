// Links in a field's HTML: where they lead, and how they look under the mouse.

#include "text/FieldLinks.h"

#include "display/SObject.h"
#include "memory/CStrings.h"
#include "player/CorePlayer.h"
#include "player/RequestQueue.h"
#include "text/FieldHooks.h"
#include "text/RichEditOperation.h"
#include "vm/VMObject.h"

// The character there; -1 where the text has none.
int FieldLinks::CharUnder(IntPoint point)
{
    int line, column;
    m_field.PointToLineColumn(point, false, line, column);
    const FieldColumns::Span place = m_field.columns.PlaceOf(line, column, column + 1);
    int32_t top;
    bool isInside;
    m_field.FindLineAtY(point.y, top, isInside);
    // Where two characters meet belongs to the first, as for every other question about a point.
    const bool isHit = isInside && column < m_field.GetLine(line).count && point.x >= place.left - m_field.GetHScroll()
        && point.x <= place.right - m_field.GetHScroll();
    return isHit ? m_field.GetLine(line).start + column : -1;
}

// The format of the picture or character there, when it leads somewhere.
const TextFormatRecord* FieldLinks::GetAt(int x, int y)
{
    if (!(m_field.GetFlags() & RichEdit::kHtml) || m_field.GetTextArea().IsEmpty())
        return nullptr;
    const IntPoint point = m_field.ToLayoutPoint(x, y);
    if (!m_field.GetTextArea().ContainsPoint(point))
        return nullptr;
    const InlineImage* const image = m_field.images.GetAt(point);
    if (image && !m_field.FormatAt(image->position).url.IsEmpty())
        return &m_field.FormatAt(image->position);
    const int at = CharUnder(point);
    return at >= 0 && !m_field.FormatAt(at).url.IsEmpty() ? &m_field.FormatAt(at) : nullptr;
}

void FieldLinks::Open(const char* url, const char* target)
{
    constexpr char kEvent[] = "event:";
    VMObject* const object = m_field.GetNode() ? m_field.GetNode()->GetScriptObject() : nullptr;
    if (object) {
        if (const char* const text = SkipPrefixNoCase(url, kEvent)) {
            if (auto* const field = dynamic_cast<FieldObjectHooks*>(object))
                field->DispatchLink(text);
            return;
        }
    }
    m_field.GetPlayer()->requests.AddLink(m_field.GetNode(), url, *target ? target : "_self");
}

// ---- Under the mouse

void FieldLinks::UpdateHover(int x, int y, bool isPressed)
{
    if (!m_field.GetStyleSheet())
        return;
    m_field.CheckTransform();
    const IntPoint point = m_field.ToLayoutPoint(x, y);
    const int at = m_field.GetTextArea().ContainsPoint(point) && !m_field.images.GetAt(point) ? CharUnder(point) : -1;
    Hover next;
    if (at >= 0 && !m_field.FormatAt(at).url.IsEmpty()) {
        const CharString url = m_field.FormatAt(at).url;
        const auto leadsThere = [&](int index) { return m_field.FormatAt(index).url.Equals(url); };
        next.kind = isPressed ? Hover::pressed : Hover::over;
        next.start = at;
        next.end = at + 1;
        while (next.start > 0 && leadsThere(next.start - 1))
            next.start--;
        while (next.end < m_field.GetTextLength() && leadsThere(next.end))
            next.end++;
    }
    if (next.kind != m_hover.kind || next.start != m_hover.start || next.end != m_hover.end)
        ShowHover(next);
}

void FieldLinks::ShowHover(const Hover& next)
{
    const RichEdit::Operation operation(m_field);
    if (m_hover.kind != Hover::none) {
        m_field.RestoreFormats(m_hover.start, m_hover.before);
    }
    m_hover = next;
    if (next.kind == Hover::none)
        return;
    for (int i = next.start; i < next.end; i++)
        m_hover.before.Add(m_field.At(i));
    if (const TextFormatData* const style = m_field.FindStyle(next.kind == Hover::pressed ? "a:active" : "a:hover"))
        SetTextFormatRange(*style, m_field, next.start, next.end);
}
