#include "host/WinImeController.h"

#include "display/SObject.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "player/DisplayContext.h"
#include "text/PlainArray.h"
#include "text/RichEdit.h"

#include "imm.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int kFirstVersion = 6; // whose fields show compositions
constexpr int kTwips = 20;       // of a pixel

using Clauses = PlainArray<CompositionClause>;

template <class T> PlainArray<T> ReadItems(HIMC context, DWORD what)
{
    PlainArray<T> items;
    const LONG bytes = ImmGetCompositionStringW(context, what, nullptr, 0);
    const int count = int(bytes / LONG(sizeof(T)));
    ImmGetCompositionStringW(context, what, items.Insert(0, count), DWORD(bytes));
    return items;
}

Clauses ReadClauses(HIMC context, int length)
{
    Clauses clauses;
    const PlainArray<DWORD> offsets = ReadItems<DWORD>(context, GCS_COMPCLAUSE);
    const PlainArray<BYTE> attributes = ReadItems<BYTE>(context, GCS_COMPATTR);
    for (int i = 0; i + 1 < offsets.Count() && int(offsets[i]) < attributes.Count(); i++) {
        const BYTE look = attributes[int(offsets[i])];
        clauses.Add(
            { int(offsets[i]), int(offsets[i + 1]), look == ATTR_TARGET_CONVERTED || look == ATTR_TARGET_NOTCONVERTED,
                look == ATTR_TARGET_CONVERTED || look == ATTR_CONVERTED });
    }
    if (clauses.Count() == 0 && length > 0)
        clauses.Add({ 0, length, true, true });
    return clauses;
}

std::u16string ToString(const PlainArray<char16_t>& units)
{
    return std::u16string(units.begin(), size_t(units.Count()));
}

} // namespace

struct WinImeController::Text {
    PlainArray<char16_t> units;
    Clauses clauses;
    int cursor = 0;
};

bool WinImeController::Read(DWORD what, Text& text) const
{
    const HIMC context = ImmGetContext(m_window);
    if (!context)
        return false;
    text.units = ReadItems<char16_t>(context, what);
    text.cursor = text.units.Count();
    if (what == GCS_COMPSTR) {
        text.cursor = int(ImmGetCompositionStringW(context, GCS_CURSORPOS, nullptr, 0));
        text.clauses = ReadClauses(context, text.units.Count());
    }
    ImmReleaseContext(m_window, context);
    return true;
}

WinImeController::WinImeController(StageHost& host, HWND window)
    : m_host(host)
    , m_window(window)
    , m_client(host.Player())
{
}

WinImeController::~WinImeController()
{
    HideCaret();
}

RichEdit* WinImeController::Target() const
{
    SObject* const node = m_host.Display().focusNode;
    auto* const field = node ? static_cast<RichEdit*>(node->GetEditText()) : nullptr;
    const StageWindow& window = m_host.Window();
    const bool isShut = window.IsFullScreen() && !window.IsFullScreenInteractive();
    return field && !isShut && field->IsEditable() && field->GetSwfVersion() >= kFirstVersion ? field : nullptr;
}

bool WinImeController::HandleMessage(UINT message, LPARAM what)
{
    RichEdit* const field = Target();
    SObject* const node = m_host.Display().focusNode;
    if (!field && (!node || node->GetEditText() || !ImeClient::IsWanted(node)))
        return false;
    if (message != WM_IME_COMPOSITION)
        return true;
    const bool isResult = what & GCS_RESULTSTR;
    Text text;
    if (!Read(isResult ? GCS_RESULTSTR : GCS_COMPSTR, text))
        return false;
    m_composing = isResult || text.units.Count() == 0 ? nullptr : node;
    if (!field)
        return ComposeForScript(node, text, isResult);
    if (text.units.Count() > 0 || !field->GetComposition().IsEmpty())
        field->SetComposition(text.units, text.cursor, { text.clauses.begin(), size_t(text.clauses.Count()) });
    if (isResult) {
        TellReading(node);
        if (node == m_host.Display().focusNode)
            field->CommitComposition(text.units.begin(), text.units.Count());
    }
    if (node == m_host.Display().focusNode) // the scripts that heard of it may have removed it
        node->SetDirty(SObject::kChanged);
    return true;
}

bool WinImeController::ComposeForScript(SObject* node, const Text& text, bool isResult)
{
    const std::vector<CompositionClause> clauses(text.clauses.begin(), text.clauses.end());
    if (!isResult)
        return m_client.Update(node, ToString(text.units), clauses, text.cursor, text.cursor);
    TellReading(node);
    if (node == m_host.Display().focusNode)
        m_client.Confirm(node, ToString(text.units), m_isAbandoned);
    return true;
}

// What was typed for the result, before it was converted.
void WinImeController::TellReading(SObject* node)
{
    Text reading;
    if (Read(GCS_RESULTREADSTR, reading) && reading.units.Count() > 0)
        m_host.OnImeComposition(ToString(reading.units), node);
}

bool WinImeController::Complete(bool isAbandoned)
{
    const HIMC context = ImmGetContext(m_window);
    m_isAbandoned = isAbandoned;
    const bool isDone = context && ImmNotifyIME(context, NI_COMPOSITIONSTR, CPS_COMPLETE, 0);
    m_isAbandoned = false;
    ImmReleaseContext(m_window, context);
    return isDone;
}

// Whoever loses the focus keeps what was composed there.
void WinImeController::LeaveBehind()
{
    if (!m_composing || m_composing == m_host.Display().focusNode)
        return;
    m_composing = nullptr;
    m_client.Forget();
    const HIMC context = ImmGetContext(m_window);
    ImmNotifyIME(context, NI_COMPOSITIONSTR, CPS_CANCEL, 0);
    ImmReleaseContext(m_window, context);
}

void WinImeController::Associate(bool on)
{
    if (on != m_isAssociated && ImmAssociateContextEx(m_window, nullptr, on ? IACE_DEFAULT : 0))
        m_isAssociated = on;
}

bool WinImeController::Switch(bool on)
{
    m_isWanted = on;
    UpdateCaret();
    return true;
}

// In twips of the stage.
bool WinImeController::FindCaret(RichEdit* field, IntPoint& corner)
{
    IntRect place;
    if (field) {
        const int at = field->GetSelection().end;
        if (!field->GetCharBounds(at, place, at > 0))
            return false;
        corner = { place.xmin, place.ymax };
        m_host.Player().LocalToGlobal(field->GetNode(), corner);
        return true;
    }
    int start, end;
    if (!m_composing || !m_client.HasClient() || !m_client.GetSelection(m_host.Display().focusNode, start, end)
        || !m_client.GetTextBounds(std::max(start - 1, 0), end, place))
        return false;
    corner = { place.xmin * kTwips, place.ymax * kTwips };
    return true;
}

void WinImeController::UpdateCaret()
{
    LeaveBehind();
    RichEdit* const field = Target();
    Associate(m_isWanted && !(field && field->GetFlags() & RichEdit::kPassword));
    IntPoint corner;
    if (GetActiveWindow() != m_window || !FindCaret(field, corner)) {
        HideCaret();
        return;
    }
    if (!m_caret) {
        m_caret = CreateBitmap(1, 1, 1, 1, nullptr);
        CreateCaret(m_window, m_caret, 0, 0);
        ShowCaret(m_window);
    }
    const Matrix2D& view = m_host.Display().viewMatrix; // twips of the stage to pixels
    SetCaretPos(view.tx + int(corner.x * MatrixGetA(view)), view.ty + int(corner.y * MatrixGetD(view)));
}

void WinImeController::HideCaret()
{
    if (!m_caret)
        return;
    DestroyCaret();
    DeleteObject(std::exchange(m_caret, nullptr));
}
