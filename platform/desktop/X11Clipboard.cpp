#include "platform/kernel/Text.h"

#include <algorithm>
#include <utility>

#include "platform/desktop/X11Clipboard.h"

#include <X11/Xatom.h>

namespace {

constexpr size_t kPiece = 64 << 10; // fits into any server's longest request
constexpr size_t kMostReceived = 64 << 20;
constexpr size_t kMostSendings = 16; // the oldest one then ends

// What the oldest programs ask for.
std::string ToLatin1(const std::string& text)
{
    std::string out;
    for (const char16_t unit : ToUtf16(text))
        out += unit < 0x100 ? char(unit) : '?';
    return out;
}

} // namespace

X11Clipboard::X11Clipboard(X11Connection& connection)
    : m_connection(connection)
    , m_window(XCreateSimpleWindow(connection.x, connection.root, -10, -10, 1, 1, 0, 0, 0))
{
    const char* names[] = { "CLIPBOARD", "TARGETS", "INCR", "text/plain;charset=utf-8", "CLIPBOARD_PIECE_0",
        "CLIPBOARD_PIECE_1", "CLIPBOARD_PIECE_2", "CLIPBOARD_PIECE_3" };
    XInternAtoms(connection.x, const_cast<char**>(names), int(std::size(names)), False, &m_atoms.CLIPBOARD);
    static_assert(sizeof m_atoms == sizeof(Atom) * std::size(names));
    XSelectInput(connection.x, m_window, PropertyChangeMask);
}

void X11Clipboard::TakeEvent(const XEvent& event)
{
    if (event.type == SelectionRequest && event.xselectionrequest.owner == m_window) {
        Answer(event.xselectionrequest);
    } else if (event.type == SelectionNotify && event.xselection.requestor == m_window) {
        TakeAnswer(event.xselection);
    } else if (event.type == SelectionClear && event.xselectionclear.window == m_window) {
        if (XGetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD) != m_window && m_text)
            ClipboardIsTaken(std::exchange(m_text, nullptr));
    } else if (event.type == PropertyNotify && event.xproperty.window != m_window) {
        if (event.xproperty.state == PropertyDelete && !m_sending.empty())
            SendPiece(event.xproperty);
    } else if (event.type == PropertyNotify && event.xproperty.state == PropertyNewValue && m_comesInPieces
        && event.xproperty.atom == m_piece) {
        TakePiece();
    } else if (event.type == DestroyNotify) {
        std::erase_if(m_sending, [&](const Sending& each) { return each.to == event.xdestroywindow.window; });
    }
}

// ---- To other programs

void X11Clipboard::Offer(const OfferedText& text)
{
    m_text = text;
    XSetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD, m_window, CurrentTime);
}

void X11Clipboard::Answer(const XSelectionRequestEvent& request)
{
    const Atom property = request.property ? request.property : request.target; // very old programs
    XEvent answer {};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    answer.xselection.property = Put(request, property) ? property : Atom(None);
    answer.xselection.time = request.time;
    XSendEvent(m_connection.x, request.requestor, False, 0, &answer);
}

bool X11Clipboard::Put(const XSelectionRequestEvent& request, Atom property)
{
    if (!m_text || m_text->empty())
        return false;
    const Atom utf8 = m_connection.atoms.UTF8_STRING;
    if (request.target == m_atoms.TARGETS) {
        m_connection.SetNumbers(request.requestor, property, XA_ATOM,
            { long(m_atoms.TARGETS), long(utf8), long(m_atoms.plainText), long(XA_STRING) });
        return true;
    }
    if (request.target != utf8 && request.target != m_atoms.plainText && request.target != XA_STRING)
        return false;
    const OfferedText text
        = request.target == XA_STRING ? std::make_shared<const std::string>(ToLatin1(*m_text)) : m_text;
    if (text->size() <= kPiece) {
        m_connection.SetText(request.requestor, property, request.target, *text);
        return true;
    }
    XSelectInput(m_connection.x, request.requestor, PropertyChangeMask | StructureNotifyMask);
    if (m_sending.size() == kMostSendings)
        m_sending.pop_front();
    m_sending.push_back({ request.requestor, property, request.target, text, 0 });
    m_connection.SetNumbers(request.requestor, property, m_atoms.INCR, { long(text->size()) });
    return true;
}

void X11Clipboard::SendPiece(const XPropertyEvent& event)
{
    const auto found = std::ranges::find_if(
        m_sending, [&](const Sending& each) { return each.to == event.window && each.property == event.atom; });
    if (found == m_sending.end())
        return;
    const std::string_view piece = std::string_view(*found->text).substr(found->sent, kPiece);
    m_connection.SetText(found->to, found->property, found->type, piece);
    found->sent += piece.size();
    if (piece.empty()) // which tells the end
        m_sending.erase(found);
}

// ---- From other programs

void X11Clipboard::Ask(std::shared_ptr<ClipboardQuestion> question)
{
    Finish(false); // whoever asked before has given up
    m_question = std::move(question);
    m_piece = m_atoms.pieces[m_questions++ % std::size(m_atoms.pieces)];
    Convert(m_question->onlyWhether ? m_atoms.TARGETS : m_connection.atoms.UTF8_STRING);
}

void X11Clipboard::Convert(Atom target)
{
    XDeleteProperty(m_connection.x, m_window, m_piece);
    XConvertSelection(m_connection.x, m_atoms.CLIPBOARD, target, m_piece, m_window, CurrentTime);
}

void X11Clipboard::Finish(bool hasText)
{
    m_comesInPieces = false;
    if (m_question)
        m_question->Answer(hasText, std::move(m_received));
    m_question.reset();
    m_received.clear();
}

void X11Clipboard::TakeAnswer(const XSelectionEvent& event)
{
    const Atom utf8 = m_connection.atoms.UTF8_STRING;
    if (!m_question || m_comesInPieces)
        return;
    if (event.target == m_atoms.TARGETS) {
        const std::vector<long> targets
            = event.property ? m_connection.GetNumbers(m_window, m_piece) : std::vector<long>();
        Finish(std::ranges::any_of(targets, [&](long each) { return Atom(each) == utf8 || Atom(each) == XA_STRING; }));
        return;
    }
    if (!event.property) {
        if (event.target == utf8)
            Convert(XA_STRING);
        else
            Finish(false);
        return;
    }
    Atom type = None;
    if (!ReadPiece(m_received, type) && type == m_atoms.INCR) {
        m_comesInPieces = true; // from now on, as it was deleted
        return;
    }
    Finish(type == utf8 || type == XA_STRING || type == m_atoms.plainText);
}

bool X11Clipboard::ReadPiece(std::string& piece, Atom& type)
{
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    const bool isText = XGetWindowProperty(m_connection.x, m_window, m_piece, 0, long(kMostReceived / 4), True,
                            AnyPropertyType, &type, &format, &count, &left, &data)
            == Success
        && format == 8;
    if (isText)
        piece.append(reinterpret_cast<char*>(data), count);
    if (data)
        XFree(data);
    return isText;
}

void X11Clipboard::TakePiece()
{
    const size_t before = m_received.size();
    Atom type = None;
    const bool isText = ReadPiece(m_received, type);
    if (!isText || m_received.size() > kMostReceived) {
        m_received.clear();
        Finish(false);
    } else if (m_received.size() == before) {
        Finish(true); // an empty one tells the end
    } else if (m_question) {
        m_question->Progress();
    }
}
