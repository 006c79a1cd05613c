#include "host/WinImeController.h"

#include "display/SObject.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "player/DisplayContext.h"
#include "text/PlainArray.h"
#include "text/RichEdit.h"

#include "imm.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

constexpr int kFirstVersion = 6; // whose fields show compositions

struct Text {
    PlainArray<char16_t> units;
    int cursor = 0;
    std::vector<CompositionClause> clauses;
};

template <class Item> void ReadItems(HIMC context, DWORD what, PlainArray<Item>& items)
{
    const LONG bytes = std::max<LONG>(ImmGetCompositionStringW(context, what, nullptr, 0), 0);
    ImmGetCompositionStringW(context, what, items.Insert(0, int(bytes / LONG(sizeof(Item)))), DWORD(bytes));
}

void ReadClauses(HIMC context, Text& text)
{
    PlainArray<DWORD> edges;
    PlainArray<uint8_t> attributes;
    ReadItems(context, GCS_COMPCLAUSE, edges);
    ReadItems(context, GCS_COMPATTR, attributes);
    for (int i = 0; i + 1 < edges.Count() && int(edges[i]) < attributes.Count(); i++) {
        const bool isTarget = attributes[int(edges[i])] == ATTR_TARGET_CONVERTED;
        text.clauses.push_back({ int(edges[i]), int(edges[i + 1]), isTarget, isTarget });
    }
}

bool Read(HWND window, DWORD what, Text& text)
{
    const HIMC context = ImmGetContext(window);
    if (!context)
        return false;
    ReadItems(context, what, text.units);
    text.cursor = text.units.Count();
    if (what == GCS_COMPSTR) {
        text.cursor = int(ImmGetCompositionStringW(context, GCS_CURSORPOS, nullptr, 0));
        ReadClauses(context, text);
    }
    ImmReleaseContext(window, context);
    return true;
}

} // namespace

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
    Text text;
    if (!field)
        return ComposeForScript(message, what);
    if (message != WM_IME_COMPOSITION)
        return true;
    const bool isResult = what & GCS_RESULTSTR;
    if (!Read(m_window, isResult ? GCS_RESULTSTR : GCS_COMPSTR, text))
        return false;
    SObject* const node = field->GetNode();
    if (text.units.Count() > 0 || !field->GetComposition().IsEmpty())
        field->SetComposition(text.units, text.cursor, text.clauses);
    if (isResult)
        field->CommitComposition(text.units.begin(), text.units.Count());
    if (node == m_host.Display().focusNode) // the scripts that heard of it may have removed it
        node->SetDirty(SObject::kChanged);
    return true;
}

bool WinImeController::ComposeForScript(UINT message, LPARAM what)
{
    SObject* const node = m_host.Display().focusNode;
    if (!node || node->GetEditText() || !ImeClient::IsWanted(node))
        return false;
    if (message != WM_IME_COMPOSITION)
        return true;
    const bool isResult = what & GCS_RESULTSTR;
    Text text;
    if (!Read(m_window, isResult ? GCS_RESULTSTR : GCS_COMPSTR, text))
        return false;
    const std::u16string units(text.units.begin(), size_t(text.units.Count()));
    if (!isResult)
        return m_client.Update(node, units, text.clauses, text.cursor, text.cursor);
    m_client.Confirm(node, units, false);
    return true;
}

bool WinImeController::Complete()
{
    const HIMC context = ImmGetContext(m_window);
    const bool isDone = context && ImmNotifyIME(context, NI_COMPOSITIONSTR, CPS_COMPLETE, 0);
    ImmReleaseContext(m_window, context);
    return isDone;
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

void WinImeController::UpdateCaret()
{
    RichEdit* const field = Target();
    Associate(m_isWanted && !(field && field->GetFlags() & RichEdit::kPassword));
    IntRect place;
    if (!field || GetActiveWindow() != m_window
        || !field->GetCharBounds(field->GetSelection().end, place, field->GetSelection().end > 0)) {
        HideCaret();
        return;
    }
    const DisplayContext& display = m_host.Display();
    IntPoint corner = { place.xmin, place.ymax };
    m_host.Player().LocalToGlobal(field->GetNode(), corner);
    if (!m_caret) {
        m_caret = CreateBitmap(1, 1, 1, 1, nullptr);
        CreateCaret(m_window, m_caret, 0, 0);
        ShowCaret(m_window);
    }
    const Matrix2D& view = display.viewMatrix; // twips of the stage to pixels
    SetCaretPos(view.tx + int(corner.x * MatrixGetA(view)), view.ty + int(corner.y * MatrixGetD(view)));
}

void WinImeController::HideCaret()
{
    if (!m_caret)
        return;
    DestroyCaret();
    DeleteObject(std::exchange(m_caret, nullptr));
}
