#include "SurrogatePairs.h"
#include "platform/desktop/Canvas.h"
#include "platform/desktop/Fonts.h"
#include "platform/desktop/VisualText.h"
#include "winnls.h"
#include "winuser.h"

#include <algorithm>
#include <numeric>
#include <string>
#include <string_view>

namespace {

ObjectRef<FontObject> FontOf(const ContextObject& context)
{
    if (!context.font.object)
        return FindDesktopObject<FontObject>(context.font.handle);
    context.font.object->AddRef();
    return ObjectRef<FontObject>(static_cast<FontObject*>(context.font.object.Get()));
}

// Takes one character off the front.
char32_t NextCharacter(std::u16string_view& text)
{
    const char32_t first = text[0];
    const bool isPair = IsFirstHalf(first) && text.size() > 1 && IsSecondHalf(text[1]);
    const char32_t character = isPair ? JoinHalves(first, text[1]) : first;
    text.remove_prefix(isPair ? 2 : 1);
    return character;
}

// From left to right.
template <class Use> void ForEachSeen(FontGlyphs& font, std::u16string_view text, Use use)
{
    if (!IsSeenAsWritten(text)) {
        std::ranges::for_each(ArrangeText(font, text), use);
        return;
    }
    for (std::u16string_view rest = text; !rest.empty();) {
        const size_t at = text.size() - rest.size();
        const char32_t character = NextCharacter(rest);
        use(SeenGlyph { .name = character,
            .advance = font.Of(character).advance,
            .at = at,
            .length = text.size() - rest.size() - at });
    }
}

int WidthOf(FontGlyphs& font, std::u16string_view text)
{
    int width = 0;
    ForEachSeen(font, text, [&](const SeenGlyph& seen) { width += seen.advance; });
    return width;
}

// One line of text with its left upper corner at a point.
class LinePainter {
public:
    LinePainter(ContextObject& context, FontObject& font, const RECT* clip)
        : m_context(context)
        , m_font(font)
        , m_glyphs(font.Glyphs())
        , m_canvas(context)
        , m_clip(clip)
    {
    }

    void Fill(RECT rect, COLORREF colour)
    {
        if (!m_clip || IntersectRect(&rect, &rect, m_clip))
            m_canvas.Fill(rect, PixelOf(colour));
    }

    // widths: from each character to the next, instead of the font's own; may be null.
    void Paint(int x, int y, std::u16string_view text, const int* widths)
    {
        const TEXTMETRICW& metrics = m_glyphs.Metrics();
        const int start = x;
        if (m_context.backMode == OPAQUE)
            Fill({ x, y, x + WidthOf(m_glyphs, text), y + metrics.tmHeight }, m_context.backColour);
        int advance = 0; // of the glyphs that show the same characters
        ForEachSeen(m_glyphs, text, [&](const SeenGlyph& seen) {
            const Glyph& glyph = m_glyphs.Of(seen.name);
            PaintGlyph(seen.name, glyph, x + advance + seen.x + glyph.left, y + metrics.tmAscent - seen.y - glyph.top);
            advance += seen.advance;
            if (!seen.length)
                return;
            const int* const own = widths ? widths + seen.at : nullptr;
            x += own ? std::accumulate(own, own + seen.length, 0) : advance;
            advance = 0;
        });
        if (m_font.description.lfUnderline)
            Underline(start, x, y);
        if (m_font.description.lfStrikeOut)
            Fill({ start, y + metrics.tmAscent * 2 / 3, x, y + metrics.tmAscent * 2 / 3 + 1 }, m_context.textColour);
    }

    void Underline(int left, int right, int y)
    {
        const int line = y + m_glyphs.Metrics().tmAscent + 1;
        Fill({ left, line, right, line + 1 }, m_context.textColour);
    }

private:
    void PaintGlyph(GlyphName name, const Glyph& glyph, int x, int y)
    {
        RECT part = { x, y, x + glyph.width, y + glyph.height };
        if (IsRectEmpty(&part) || (m_clip && !IntersectRect(&part, &part, m_clip)))
            return;
        if (glyph.coverage.empty()) {
            PaintLarge(name, part, x, y);
            return;
        }
        const uint8_t* coverage = glyph.coverage.data() + size_t(part.top - y) * glyph.width + (part.left - x);
        m_canvas.Blend(part.left, part.top, part.right - part.left, part.bottom - part.top, coverage, glyph.width,
            m_context.textColour);
    }

    // Only what is seen of it.
    void PaintLarge(GlyphName name, const RECT& part, int x, int y)
    {
        for (const RECT& clip : m_canvas.Clip()) {
            RECT seen;
            if (!IntersectRect(&seen, &part, &clip))
                continue;
            const int width = int(seen.right - seen.left), height = int(seen.bottom - seen.top);
            const std::vector<uint8_t> coverage
                = m_glyphs.Cut(name, { seen.left - x, seen.top - y, seen.right - x, seen.bottom - y });
            m_canvas.Blend(seen.left, seen.top, width, height, coverage.data(), width, m_context.textColour);
        }
    }

    ContextObject& m_context;
    FontObject& m_font;
    FontGlyphs& m_glyphs;
    Canvas m_canvas;
    const RECT* m_clip;
};

struct TextLine {
    std::u16string text;
    int width = 0;
    int underlined = -1; // the character after an "&"
};

// Text as DrawTextW() lays it out, from its lines to what is left of them.
class TextLayout {
public:
    TextLayout(FontGlyphs& font, std::u16string_view text, int width, UINT format)
        : m_font(font)
        , m_width(width)
        , m_format(format)
    {
        TextLine line;
        for (size_t i = 0; i < text.size(); i++) {
            const WCHAR unit = text[i];
            const bool isBreak = unit == u'\n' || unit == u'\r';
            if (isBreak && !(format & DT_SINGLELINE)) {
                if (unit == u'\r' && i + 1 < text.size() && text[i + 1] == u'\n')
                    i++;
                AddWrapped(std::move(line));
                line = {};
            } else if (unit == u'&' && !(format & DT_NOPREFIX)) {
                if (++i == text.size())
                    break;
                if (text[i] != u'&')
                    line.underlined = int(line.text.size());
                line.text += text[i];
            } else if (unit == u'\t' && (format & DT_EXPANDTABS)) {
                line.text.append(8 - line.text.size() % 8, u' ');
            } else {
                line.text += isBreak ? u' ' : unit;
            }
        }
        AddWrapped(std::move(line));
    }

    std::vector<TextLine> lines;

    int Width() const { return std::ranges::max_element(lines, {}, &TextLine::width)->width; }

private:
    // How much of a text fits into the width: whole words, else at least a character.
    size_t Fitting(std::u16string_view text) const
    {
        int width = 0;
        size_t lastSpace = 0;
        std::u16string_view rest = text;
        while (!rest.empty()) {
            const size_t at = text.size() - rest.size();
            if (text[at] == u' ')
                lastSpace = at;
            width += m_font.Of(NextCharacter(rest)).advance;
            if (width > m_width && text[at] != u' ')
                return lastSpace ? lastSpace : std::max(at, text.size() - rest.size() - at);
        }
        return text.size();
    }

    void AddWrapped(TextLine line)
    {
        size_t start = 0;
        while ((m_format & DT_WORDBREAK) && !(m_format & DT_SINGLELINE)) {
            const std::u16string_view rest = std::u16string_view(line.text).substr(start);
            const size_t count = Fitting(rest);
            if (count >= rest.size())
                break;
            const size_t next = rest[count] == u' ' ? count + 1 : count;
            TextLine first { std::u16string(rest.substr(0, count)) };
            if (line.underlined >= 0 && size_t(line.underlined) < count)
                first.underlined = line.underlined;
            line.underlined = line.underlined >= int(next) ? line.underlined - int(next) : -1;
            start += next;
            Add(std::move(first));
        }
        line.text.erase(0, start);
        Add(std::move(line));
    }

    void Add(TextLine line)
    {
        line.width = WidthOf(m_font, line.text);
        if (line.width > m_width && (m_format & (DT_END_ELLIPSIS | DT_PATH_ELLIPSIS | DT_WORD_ELLIPSIS)))
            Shorten(line);
        lines.push_back(std::move(line));
    }

    // Of a path the middle goes, so that the file's name stays.
    void Shorten(TextLine& line)
    {
        const size_t slash = m_format & DT_PATH_ELLIPSIS ? line.text.find_last_of(u"\\/") : std::u16string::npos;
        const std::u16string tail = slash == std::u16string::npos ? u"" : line.text.substr(slash);
        const std::u16string head = line.text.substr(0, line.text.size() - tail.size());
        const auto fits = [&](size_t length) {
            line.text = head.substr(0, length) + u"..." + tail;
            line.width = WidthOf(m_font, line.text);
            return line.width <= m_width;
        };
        size_t kept = 0;
        for (size_t tooMuch = head.size(); tooMuch - kept > 1;) { // by halves: it may be a whole book
            const size_t middle = (kept + tooMuch) / 2;
            (fits(middle) ? kept : tooMuch) = middle;
        }
        fits(kept);
        if (line.underlined >= int(kept))
            line.underlined = -1;
    }

    FontGlyphs& m_font;
    const int m_width;
    const UINT m_format;
};

std::u16string_view View(LPCWSTR text, int length)
{
    if (!text)
        return {};
    return length < 0 ? std::u16string_view(text) : std::u16string_view(text, size_t(length));
}

} // namespace

BOOL WINAPI ExtTextOutW(
    HDC dc, int x, int y, UINT options, const RECT* rect, LPCWSTR text, UINT length, const INT* widths)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font)
        return FALSE;
    if (length == 0 || !text) { // a fast way to fill a rectangle: no font is needed
        if (rect && (options & ETO_OPAQUE))
            Canvas(*context).Fill(*rect, PixelOf(context->backColour));
        return TRUE;
    }
    std::lock_guard hold(TextLock());
    LinePainter painter(*context, *font, options & ETO_CLIPPED ? rect : nullptr);
    if (rect && (options & ETO_OPAQUE))
        painter.Fill(*rect, context->backColour);
    painter.Paint(x, y, { text, length }, widths);
    return TRUE;
}

BOOL WINAPI GetTextExtentPoint32W(HDC dc, LPCWSTR text, int length, LPSIZE size)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font || length < 0)
        return FALSE;
    std::lock_guard hold(TextLock());
    FontGlyphs& glyphs = font->Glyphs();
    *size = { WidthOf(glyphs, View(text, length)), glyphs.Metrics().tmHeight };
    return TRUE;
}

// ends: of each character, from the text's start. How much fits isn't asked for.
BOOL WINAPI GetTextExtentExPointW(HDC dc, LPCWSTR text, int length, int, LPINT, LPINT ends, LPSIZE size)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font || length < 0)
        return FALSE;
    std::lock_guard hold(TextLock());
    FontGlyphs& glyphs = font->Glyphs();
    std::fill_n(ends, length, 0);
    ForEachSeen(glyphs, View(text, length), [&](const SeenGlyph& seen) { ends[seen.at] += seen.advance; });
    std::partial_sum(ends, ends + length, ends);
    *size = { length ? ends[length - 1] : 0, glyphs.Metrics().tmHeight };
    return TRUE;
}

BOOL WINAPI GetTextExtentPoint32A(HDC dc, LPCSTR text, int length, LPSIZE size)
{
    if (length < 0)
        return FALSE;
    std::u16string wide(size_t(length), u'\0'); // never more units than bytes
    const int units = length ? MultiByteToWideChar(CP_ACP, 0, text, length, wide.data(), length) : 0;
    return GetTextExtentPoint32W(dc, wide.data(), units, size);
}

BOOL WINAPI GetTextMetricsW(HDC dc, LPTEXTMETRICW metrics)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font)
        return FALSE;
    std::lock_guard hold(TextLock());
    *metrics = font->Glyphs().Metrics();
    return TRUE;
}

// The table's name is a number with its first letter in the lowest byte.
DWORD WINAPI GetFontData(HDC dc, DWORD table, DWORD offset, PVOID buffer, DWORD length)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font)
        return GDI_ERROR;
    std::lock_guard hold(TextLock());
    const size_t size = font->Glyphs().ReadTable(__builtin_bswap32(table), offset, buffer, buffer ? size_t(length) : 0);
    return size ? DWORD(size) : GDI_ERROR;
}

int WINAPI DrawTextW(HDC dc, LPCWSTR text, int length, LPRECT rect, UINT format)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<FontObject> font = context ? FontOf(*context) : ObjectRef<FontObject>();
    if (!font || !rect)
        return 0;
    std::lock_guard hold(TextLock());
    FontGlyphs& glyphs = font->Glyphs();
    const int lineHeight = int(glyphs.Metrics().tmHeight);
    const TextLayout layout(glyphs, View(text, length), rect->right - rect->left, format);
    const int height = lineHeight * int(layout.lines.size());
    if (format & DT_CALCRECT) {
        rect->right = rect->left + layout.Width();
        rect->bottom = rect->top + height;
        return height;
    }
    int y = rect->top;
    if (format & DT_SINGLELINE) {
        const int room = rect->bottom - rect->top - height;
        y += format & DT_VCENTER ? room / 2 : format & DT_BOTTOM ? room : 0;
    }
    LinePainter painter(*context, *font, format & DT_NOCLIP ? nullptr : rect);
    for (const TextLine& line : layout.lines) {
        const int room = rect->right - rect->left - line.width;
        const int x = rect->left + (format & DT_CENTER ? room / 2 : format & DT_RIGHT ? room : 0);
        painter.Paint(x, y, line.text, nullptr);
        if (line.underlined >= 0) {
            const std::u16string_view all = line.text;
            const int left = x + WidthOf(glyphs, all.substr(0, size_t(line.underlined)));
            painter.Underline(left, left + WidthOf(glyphs, all.substr(size_t(line.underlined), 1)), y);
        }
        y += lineHeight;
    }
    return height;
}
