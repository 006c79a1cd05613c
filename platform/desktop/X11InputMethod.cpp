#include "imm.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <algorithm>
#include <bit>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/desktop/X11InputMethod.h"
#include "platform/desktop/X11Window.h"

namespace {

constexpr XIMStyle kShownByProgram = XIMPreeditCallbacks | XIMStatusNothing;
constexpr XIMStyle kShownByMethod = XIMPreeditNothing | XIMStatusNothing;

std::u32string Decode(std::string_view text)
{
    std::u32string out;
    while (!text.empty()) {
        char32_t character = 0xfffd;
        const size_t length = std::max<size_t>(DecodeUtf8(text, character), 1);
        out += character;
        text.remove_prefix(length);
    }
    return out;
}

BYTE AttributeOf(XIMFeedback feedback)
{
    return feedback & (XIMReverse | XIMHighlight) ? ATTR_TARGET_CONVERTED : ATTR_INPUT;
}

void Tell(const X11Composer& composer, ComposedText::Step step)
{
    ComposedText told { .step = step };
    for (size_t i = 0; i <= composer.text.size(); i++) {
        if (int(i) == composer.cursor)
            told.cursor = int(told.text.size());
        if (i == composer.text.size())
            break;
        const char32_t character = composer.text[i];
        if (character >= 0x10000)
            told.text += char16_t(0xd7c0 + (character >> 10));
        told.text += char16_t(character < 0x10000 ? character : 0xdc00 + (character & 0x3ff));
        told.attributes.resize(told.text.size(), composer.attributes[i]);
    }
    EnterComposition(std::move(told), GetTickCount());
}

// ---- Called by the method. Its numbers are another program's.

int Start(XIC, XPointer data, XPointer)
{
    Tell(*reinterpret_cast<X11Composer*>(data), ComposedText::Started);
    return -1; // any length will do
}

void Done(XIC, XPointer data, XPointer)
{
    X11Composer& composer = *reinterpret_cast<X11Composer*>(data);
    composer.text.clear();
    composer.attributes.clear();
    composer.cursor = 0;
    Tell(composer, ComposedText::Ended);
}

void Draw(XIC, XPointer data, XIMPreeditDrawCallbackStruct* change)
{
    X11Composer& composer = *reinterpret_cast<X11Composer*>(data);
    const int length = int(composer.text.size());
    const size_t first = size_t(std::clamp(change->chg_first, 0, length));
    const size_t count = size_t(std::clamp(change->chg_length, 0, length - int(first)));
    const XIMText* const text = change->text;
    const auto from = composer.attributes.begin() + ptrdiff_t(first);
    if (!text || text->string.multi_byte) {
        const std::u32string inserted
            = text && !text->encoding_is_wchar ? Decode(text->string.multi_byte) : std::u32string();
        composer.text.replace(first, count, inserted);
        const auto place = composer.attributes.erase(from, from + ptrdiff_t(count));
        composer.attributes.insert(place, inserted.size(), ATTR_INPUT);
    }
    const size_t looks = text && text->feedback ? std::min<size_t>(text->length, composer.text.size() - first) : 0;
    for (size_t i = 0; i < looks; i++)
        composer.attributes[first + i] = AttributeOf(text->feedback[i]);
    composer.cursor = std::clamp(change->caret, 0, int(composer.text.size()));
    Tell(composer, ComposedText::Changed);
}

void MoveCursor(XIC, XPointer data, XIMPreeditCaretCallbackStruct* move)
{
    X11Composer& composer = *reinterpret_cast<X11Composer*>(data);
    const int length = int(composer.text.size());
    const int places[] = { composer.cursor + 1, composer.cursor - 1 }; // XIMForwardChar, XIMBackwardChar
    if (move->direction == XIMAbsolutePosition)
        composer.cursor = std::clamp(move->position, 0, length);
    else if (move->direction == XIMForwardChar || move->direction == XIMBackwardChar)
        composer.cursor = std::clamp(places[move->direction], 0, length);
    move->position = composer.cursor;
    Tell(composer, ComposedText::Changed);
}

void ContextIsGone(XIC, XPointer data, XPointer)
{
    reinterpret_cast<X11Composer*>(data)->context = nullptr;
}

void MethodIsGone(XIM, XPointer data, XPointer)
{
    *reinterpret_cast<XIM*>(data) = nullptr;
}

// X keeps callbacks of several kinds under one type.
template <class Callback> XIMCallback Call(Callback* callback, void* data)
{
    return { static_cast<XPointer>(data), std::bit_cast<XIMProc>(callback) };
}

} // namespace

X11Composer::~X11Composer()
{
    if (context)
        XDestroyIC(context);
}

std::u16string LookUpText(XIC context, XKeyEvent& event)
{
    std::string text(64, '\0');
    KeySym symbol;
    Status status;
    int length = Xutf8LookupString(context, &event, text.data(), int(text.size()), &symbol, &status);
    if (status == XBufferOverflow) {
        text.resize(size_t(length));
        length = Xutf8LookupString(context, &event, text.data(), int(text.size()), &symbol, &status);
    }
    if (status != XLookupChars && status != XLookupBoth)
        return {};
    std::u16string result = ToUtf16(std::string_view(text).substr(0, size_t(length)));
    std::erase_if(result, [](char16_t unit) { return unit < 0x20 || unit == 0x7f; });
    return result;
}

X11InputMethod::X11InputMethod(X11Connection& connection)
    : m_connection(connection)
{
}

X11InputMethod::~X11InputMethod()
{
    if (m_method)
        XCloseIM(m_method);
}

void X11InputMethod::Open()
{
    m_hasTried = true;
    const char* const named = getenv("XMODIFIERS");
    if (!named || !strstr(named, "@im=") || strstr(named, "@im=none"))
        return; // the keyboard composes by itself
    // X takes the encoding from here; the rest of the program's texts do not depend on it.
    const char* const locale = std::setlocale(LC_CTYPE, "");
    if (!locale || !strcasestr(locale, "utf"))
        std::setlocale(LC_CTYPE, "C.UTF-8");
    XSetLocaleModifiers("");
    m_method = XOpenIM(m_connection.x, nullptr, nullptr, nullptr);
    if (!m_method)
        return;
    XIMCallback gone = Call(MethodIsGone, &m_method);
    XSetIMValues(m_method, XNDestroyCallback, &gone, nullptr);
    XIMStyles* styles = nullptr;
    XGetIMValues(m_method, XNQueryInputStyle, &styles, nullptr);
    for (int i = 0; styles && i < int(styles->count_styles); i++)
        m_canProgramsShow |= styles->supported_styles[i] == kShownByProgram;
    if (styles)
        XFree(styles);
    EnterCompositionStyle(m_canProgramsShow);
}

void X11InputMethod::Connect(X11Window& window)
{
    window.composer = std::make_shared<X11Composer>();
    X11Composer* const composer = window.composer.get();
    composer->isShownByProgram = m_canProgramsShow && window.ShowsCompositions();
    XIMCallback gone = Call(ContextIsGone, composer);
    if (composer->isShownByProgram) {
        XIMCallback start = Call(Start, composer), done = Call(Done, composer), draw = Call(Draw, composer),
                    move = Call(MoveCursor, composer);
        const XVaNestedList callbacks = XVaCreateNestedList(0, XNPreeditStartCallback, &start, XNPreeditDoneCallback,
            &done, XNPreeditDrawCallback, &draw, XNPreeditCaretCallback, &move, nullptr);
        composer->context = XCreateIC(m_method, XNInputStyle, kShownByProgram, XNClientWindow, window.Id(),
            XNFocusWindow, window.Id(), XNPreeditAttributes, callbacks, XNDestroyCallback, &gone, nullptr);
        XFree(callbacks);
    } else {
        composer->context = XCreateIC(m_method, XNInputStyle, kShownByMethod, XNClientWindow, window.Id(),
            XNFocusWindow, window.Id(), XNDestroyCallback, &gone, nullptr);
    }
    if (!composer->context)
        return;
    unsigned long events = 0;
    XGetICValues(composer->context, XNFilterEvents, &events, nullptr);
    window.SelectMore(long(events));
    SetFocus(&window);
}

bool X11InputMethod::Filter(XEvent& event, X11Window* window)
{
    const bool isKey = event.type == KeyPress || event.type == KeyRelease;
    if (isKey && !m_hasTried)
        Open();
    if (!m_method || (isKey && (!window || !window->UsesInputMethod())))
        return false;
    if (isKey && !window->composer)
        Connect(*window);
    return XFilterEvent(&event, 0);
}

bool X11InputMethod::TakeResult(XKeyEvent& event, X11Window& window, DWORD time)
{
    if (event.keycode != 0 || !window.composer || !window.composer->context)
        return false;
    const std::u16string text = LookUpText(window.composer->context, event);
    if (!text.empty() && event.type == KeyPress)
        EnterComposition({ .step = ComposedText::Result, .text = text }, time);
    return true;
}

void X11InputMethod::Use(X11Window& window, bool isOn)
{
    if (!isOn)
        window.composer.reset();
}

void X11InputMethod::SetFocus(X11Window* window)
{
    const std::shared_ptr<X11Composer> before = m_focused.lock();
    if (before && before->context)
        XUnsetICFocus(before->context);
    m_focused = window ? window->composer : nullptr;
    if (window && window->composer && window->composer->context)
        XSetICFocus(window->composer->context);
}

void X11InputMethod::MoveSpot(X11Window& window, const RECT& caret)
{
    if (!window.composer || !window.composer->context)
        return;
    XPoint spot { short(caret.left), short(caret.bottom) };
    const XVaNestedList attributes = XVaCreateNestedList(0, XNSpotLocation, &spot, nullptr);
    XSetICValues(window.composer->context, XNPreeditAttributes, attributes, nullptr);
    XFree(attributes);
}

void X11InputMethod::End(X11Window& window)
{
    if (!window.composer || !window.composer->context)
        return;
    // What it gives back the program has already taken.
    if (char* const rest = Xutf8ResetIC(window.composer->context))
        XFree(rest);
    window.composer->text.clear();
    window.composer->attributes.clear();
    window.composer->cursor = 0;
}
