#include "platform/kernel/Text.h"

#include <algorithm>
#include <utility>

#include "platform/desktop/X11Clipboard.h"

#include <X11/Xatom.h>

namespace {

constexpr size_t kPiece = 192 << 10; // fits into any server's longest request
constexpr size_t kMostReceived = 64 << 20;
constexpr size_t kMostSendings = 16; // the oldest one then ends
constexpr size_t kMostNames = 256;   // that another program's offer is read for

// What the oldest programs ask for.
ClipboardBytes ToLatin1(const ClipboardBytes& text)
{
    std::string out;
    for (const char16_t unit : ToUtf16(*text))
        out += unit < 0x100 ? char(unit) : '?';
    return std::make_shared<const std::string>(std::move(out));
}

constexpr char kText[] = "UTF8_STRING";

} // namespace

X11Clipboard::X11Clipboard(X11Connection& connection)
    : m_connection(connection)
    , m_window(XCreateSimpleWindow(connection.x, connection.root, -10, -10, 1, 1, 0, 0, 0))
{
    const char* names[] = { "CLIPBOARD", "TARGETS", "MULTIPLE", "TIMESTAMP", "INCR", "CLIPBOARD_MANAGER",
        "SAVE_TARGETS", "ATOM_PAIR", "text/plain;charset=utf-8", "CLIPBOARD_PIECE_0", "CLIPBOARD_PIECE_1",
        "CLIPBOARD_PIECE_2", "CLIPBOARD_PIECE_3" };
    XInternAtoms(connection.x, const_cast<char**>(names), int(std::size(names)), False, &m_atoms.CLIPBOARD);
    static_assert(sizeof m_atoms == sizeof(Atom) * std::size(names));
    XSelectInput(connection.x, m_window, PropertyChangeMask);
}

void X11Clipboard::TakeEvent(const XEvent& event)
{
    if (event.type == SelectionRequest && event.xselectionrequest.owner == m_window) {
        Answer(event.xselectionrequest);
    } else if (event.type == SelectionNotify && event.xselection.requestor == m_window) {
        if (event.xselection.selection == m_atoms.CLIPBOARD)
            TakeAnswer(event.xselection);
        else if (m_saved)
            std::exchange(m_saved, nullptr)->Answer(true);
    } else if (event.type == SelectionClear && event.xselectionclear.window == m_window) {
        if (XGetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD) != m_window && m_offer)
            ClipboardIsTaken(std::exchange(m_offer, nullptr));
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

std::string X11Clipboard::NameOf(Atom atom) const
{
    char* name = XGetAtomName(m_connection.x, atom);
    const std::string copy = name ? name : "";
    if (name)
        XFree(name);
    return copy;
}

Atom X11Clipboard::AtomOf(const std::string& name) const
{
    return XInternAtom(m_connection.x, name.c_str(), False);
}

// ---- To other programs

void X11Clipboard::Offer(const OfferedClipboard& offer)
{
    m_offer = offer;
    m_offeredAt = m_connection.lastTime;
    XSetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD, m_window, CurrentTime);
    XSync(m_connection.x, False);
}

void X11Clipboard::Save(std::shared_ptr<ClipboardQuestion> saved)
{
    if (!m_offer || m_offer->forms.empty() || !XGetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD_MANAGER)) {
        saved->Answer(false);
        return;
    }
    m_saved = std::move(saved);
    m_connection.SetNumbers(m_window, m_atoms.SAVE_TARGETS, XA_ATOM, Targets());
    XConvertSelection(
        m_connection.x, m_atoms.CLIPBOARD_MANAGER, m_atoms.SAVE_TARGETS, m_atoms.SAVE_TARGETS, m_window, CurrentTime);
}

std::vector<long> X11Clipboard::Targets() const
{
    std::vector<long> targets;
    for (const ClipboardForm& form : m_offer->forms) {
        targets.push_back(long(AtomOf(form.name)));
        if (form.name == kText)
            targets.insert(targets.end(), { long(m_atoms.plainText), long(XA_STRING) });
    }
    return targets;
}

void X11Clipboard::Answer(const XSelectionRequestEvent& asked)
{
    XSelectionRequestEvent request = asked;
    if (!request.property)
        request.property = request.target; // as very old programs want it
    if (request.target == m_atoms.MULTIPLE)
        PutSeveral(request);
    const Reply reply = request.target == m_atoms.MULTIPLE ? Reply::done : Put(request);
    if (reply != Reply::later)
        Notify(request, reply == Reply::done);
}

void X11Clipboard::Notify(const XSelectionRequestEvent& request, bool isDone)
{
    XEvent answer {};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    answer.xselection.property = isDone ? request.property : Atom(None);
    answer.xselection.time = request.time;
    XSendEvent(m_connection.x, request.requestor, False, 0, &answer);
}

X11Clipboard::Reply X11Clipboard::Put(const XSelectionRequestEvent& request)
{
    if (!m_offer || m_offer->forms.empty())
        return Reply::refused;
    if (request.target == m_atoms.TARGETS) {
        std::vector<long> targets = Targets();
        targets.insert(targets.end(), { long(m_atoms.TARGETS), long(m_atoms.MULTIPLE), long(m_atoms.TIMESTAMP) });
        m_connection.SetNumbers(request.requestor, request.property, XA_ATOM, targets);
        return Reply::done;
    }
    if (request.target == m_atoms.TIMESTAMP) {
        m_connection.SetNumbers(request.requestor, request.property, XA_INTEGER, { long(m_offeredAt) });
        return Reply::done;
    }
    const bool isText = request.target == m_atoms.plainText || request.target == XA_STRING;
    const ClipboardForm* form = m_offer->Find(isText ? kText : NameOf(request.target));
    if (!form)
        return Reply::refused;
    if (form->data) {
        PutData(request, form->data);
        return Reply::done;
    }
    if (m_pending.size() == kMostSendings)
        return Reply::refused;
    m_pending.push_back({ request, std::make_shared<ClipboardQuestion>(std::vector { form->name }) });
    RenderClipboardForm(m_offer, m_pending.back().made);
    return Reply::later;
}

void X11Clipboard::TakeRendered()
{
    for (size_t i = 0; i < m_pending.size();) {
        if (!m_pending[i].made->IsAnswered()) {
            i++;
            continue;
        }
        const Pending done = m_pending[i];
        m_pending.erase(m_pending.begin() + ptrdiff_t(i));
        const ClipboardBytes data = done.made->Take();
        if (data)
            PutData(done.request, data);
        Notify(done.request, data != nullptr);
    }
}

// Pairs of a target and a property; of what can't be had the property becomes 0.
void X11Clipboard::PutSeveral(const XSelectionRequestEvent& request)
{
    std::vector<long> pairs = m_connection.GetNumbers(request.requestor, request.property);
    pairs.resize(std::min(pairs.size() / 2, kMostNames) * 2);
    for (size_t i = 0; i < pairs.size(); i += 2) {
        XSelectionRequestEvent one = request;
        one.target = Atom(pairs[i]);
        one.property = Atom(pairs[i + 1]);
        const bool isNested = one.target == m_atoms.MULTIPLE || !one.property;
        const Reply reply = isNested ? Reply::refused : Put(one);
        if (reply == Reply::later)
            m_pending.pop_back(); // only what is there can go along with others
        if (reply != Reply::done)
            pairs[i + 1] = 0;
    }
    m_connection.SetNumbers(request.requestor, request.property, m_atoms.ATOM_PAIR, pairs);
}

void X11Clipboard::PutData(const XSelectionRequestEvent& request, const ClipboardBytes& given)
{
    const ClipboardBytes data = request.target == XA_STRING ? ToLatin1(given) : given;
    if (data->size() <= kPiece) {
        m_connection.SetText(request.requestor, request.property, request.target, *data);
        return;
    }
    XSelectInput(m_connection.x, request.requestor, PropertyChangeMask | StructureNotifyMask);
    if (m_sending.size() == kMostSendings)
        m_sending.pop_front();
    m_sending.push_back({ request.requestor, request.property, request.target, data, 0 });
    m_connection.SetNumbers(request.requestor, request.property, m_atoms.INCR, { long(data->size()) });
}

void X11Clipboard::SendPiece(const XPropertyEvent& event)
{
    const auto found = std::ranges::find_if(
        m_sending, [&](const Sending& each) { return each.to == event.window && each.property == event.atom; });
    if (found == m_sending.end())
        return;
    const std::string_view piece = std::string_view(*found->data).substr(found->sent, kPiece);
    m_connection.SetText(found->to, found->property, found->type, piece);
    found->sent += piece.size();
    if (piece.empty()) // which tells the end
        m_sending.erase(found);
}

// ---- From other programs

// A program that didn't answer is left alone for a while: a menu alone asks several times.
void X11Clipboard::Ask(std::shared_ptr<ClipboardQuestion> question)
{
    constexpr std::chrono::seconds kLeftAlone { 10 };
    const Clock::time_point now = Clock::now();
    if (m_question) { // the asking thread has given up
        m_silentOwner = m_askedOwner;
        m_silentUntil = now + kLeftAlone;
    }
    Finish(false);
    m_question = std::move(question);
    m_asked = 0;
    m_askedOwner = XGetSelectionOwner(m_connection.x, m_atoms.CLIPBOARD);
    if (m_askedOwner && m_askedOwner == m_silentOwner && now < m_silentUntil)
        Finish(false);
    else
        Convert();
}

void X11Clipboard::Convert()
{
    m_piece = m_atoms.pieces[m_questions++ % std::size(m_atoms.pieces)];
    m_target = m_question->names.empty() ? m_atoms.TARGETS : AtomOf(m_question->names[m_asked]);
    XDeleteProperty(m_connection.x, m_window, m_piece);
    XConvertSelection(m_connection.x, m_atoms.CLIPBOARD, m_target, m_piece, m_window, CurrentTime);
}

void X11Clipboard::Finish(bool hasData)
{
    m_comesInPieces = false;
    if (m_question)
        m_question->Answer(hasData, std::move(m_received));
    m_question.reset();
    m_received.clear();
}

void X11Clipboard::TakeAnswer(const XSelectionEvent& event)
{
    m_silentOwner = None;
    if (!m_question || m_comesInPieces || event.target != m_target || (event.property && event.property != m_piece))
        return; // to a question that was given up
    if (event.target == m_atoms.TARGETS) {
        TakeNames();
        return;
    }
    if (!event.property) {
        if (++m_asked < m_question->names.size())
            Convert();
        else
            Finish(false);
        return;
    }
    Atom type = None;
    if (ReadPiece(m_received, type))
        Finish(true);
    else if (type == m_atoms.INCR)
        m_comesInPieces = true; // from now on, as it was deleted
    else
        Finish(false);
}

void X11Clipboard::TakeNames()
{
    std::vector<long> targets = m_connection.GetNumbers(m_window, m_piece);
    const size_t count = std::min(targets.size(), kMostNames);
    char* names[kMostNames] = {};
    if (count)
        XGetAtomNames(m_connection.x, reinterpret_cast<Atom*>(targets.data()), int(count), names);
    for (char* name : names) {
        if (!name)
            continue;
        m_received.append(name).append("\n");
        XFree(name);
    }
    Finish(count > 0);
}

bool X11Clipboard::ReadPiece(std::string& piece, Atom& type)
{
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    const bool isData = XGetWindowProperty(m_connection.x, m_window, m_piece, 0, long(kMostReceived / 4), True,
                            AnyPropertyType, &type, &format, &count, &left, &data)
            == Success
        && format == 8;
    if (isData)
        piece.append(reinterpret_cast<char*>(data), count);
    if (data)
        XFree(data);
    return isData;
}

void X11Clipboard::TakePiece()
{
    const size_t before = m_received.size();
    Atom type = None;
    const bool isData = ReadPiece(m_received, type);
    if (!isData || m_received.size() > kMostReceived) {
        m_received.clear();
        Finish(false);
    } else if (m_received.size() == before) {
        Finish(true); // an empty one tells the end
    } else if (m_question) {
        m_question->Progress();
    }
}
