#include "host/PrintPages.h"

#include "display/GlyphTables.h"
#include "display/SObject.h"
#include "display/StaticText.h"
#include "display/node/SubtreeWalk.h"
#include "host/GdiBitmapSurface.h"
#include "host/PrintShapes.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/OwnedPtr.h"
#include "memory/Unicode.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/DrawTransform.h"
#include "text/RichEdit.h"

#include <algorithm>
#include <cstring>
#include <string>

static constexpr double kPictureDpi = 200; // more can't be seen, and takes long
static constexpr double kPointsAnInch = 72;
static constexpr uint32_t kWhite = 0xffffff;

PrintPages::PrintPages(WinPlayer& player, const PrintTarget& target, PrintedPages* pages)
    : m_player(player)
    , m_target(target)
    , m_pages(pages)
{
    pageWidth = paperWidth = int(Width() + 0.5); // points
    pageHeight = paperHeight = int(Height() + 0.5);
    isPortrait = target.isPortrait;
}

PrintPages* PrintPages::Ask(WinPlayer& player, int pages)
{
    static bool s_wasRefused = false;
    if (s_wasRefused && !player.inUserEvent)
        return nullptr;
    PrintTarget target;
    player.SuspendPlayback();
    const bool isChosen = ::ChoosePrinter(static_cast<HWND>(player.GetDialogParentWindow()), pages, target);
    player.ResumePlayback();
    s_wasRefused = !isChosen;
    PrintedPages* const printed = isChosen ? BeginPrinting(target, "Zyrel") : nullptr;
    return printed ? new PrintPages(player, target, printed) : nullptr;
}

PrintPages::~PrintPages()
{
    if (!EndPrinting(m_pages))
        PlayerTrace("The pages could not be printed.\n");
}

bool PrintPages::Add(SObject* clip, const IntRect& area, bool fits, bool asBitmap)
{
    if (area.IsEmpty() || area.Width() <= 0 || area.Height() <= 0)
        return false;
    const double scale = fits ? std::min(Width() * 20 / area.Width(), Height() * 20 / area.Height()) : 1;
    // What doesn't fit on the paper isn't seen.
    const double width = std::min(area.Width() / 20.0 * scale, Width());
    const double height = std::min(area.Height() / 20.0 * scale, Height());
    const uint32_t ground = clip->kind == kKindRootMovie ? clip->GetDisplay()->backgroundColor : kWhite;
    DrawTransform transform;
    MatrixSetScaleFloat(float(scale), float(scale), transform.matrix);
    transform.matrix.tx = -RoundToInt(area.xmin * scale);
    transform.matrix.ty = -RoundToInt(area.ymin * scale);
    PaperPicture picture;
    if (!DrawForPaper(*clip, transform, width, height, ground | 0xff000000, picture)) // which also lays out the text
        return false;
    BeginPrintedPage(m_pages);
    AddText(clip, area, scale);
    if (asBitmap) {
        PrintPicture(m_pages, picture.pixels.begin(), picture.columns, picture.rows, 0, 0, width, height);
    } else {
        PrintArea(m_pages, { { width, 0, 0, 0, width, height, true, false } }, ground | 0xff000000, false);
        ShapePrinter(m_pages, *clip, area, scale).Print();
    }
    EndPrintedPage(m_pages);
    return true;
}

bool PrintPages::PrintPage(ScriptThread* clip, const IntRect& area, bool asBitmap)
{
    return clip->node && Add(clip->node, area, false, asBitmap);
}

PagePrinter* WinPlayer::ChoosePrinter()
{
    return PrintPages::Ask(*this, 1);
}

// ---- The picture

bool DrawForPaper(
    SObject& node, const DrawTransform& transform, double width, double height, uint32_t ground, PaperPicture& picture)
{
    const double dots = kPictureDpi / kPointsAnInch;
    const int columns = std::max(int(width * dots), 1), rows = std::max(int(height * dots), 1);
    auto& host = static_cast<StageHost&>(*node.GetDisplay()->stageHost);
    const OwnedPtr<BitmapSurface> surface(
        host.CreateSurface(columns, rows, ground >> 24 ? kSurfaceRgb32 : kSurfaceArgb32, GdiBitmapSurface::kForGdi));
    if (!surface || !surface->Lock())
        return false;
    for (int y = 0; y < rows; y++) {
        auto* const row = reinterpret_cast<uint32_t*>(surface->GetLockedBits() + ptrdiff_t(y) * surface->GetRowBytes());
        std::fill_n(row, columns, ground);
    }
    surface->Unlock();

    int nodes = 0;
    for (SObject* each = &node; each; each = NextInSubtree(each, &node))
        nodes++;
    DrawTransform enlarged;
    Matrix2D matrix = transform.matrix, toDots;
    MatrixSetScaleFloat(float(dots), float(dots), toDots);
    MatrixConcat(matrix, toDots, enlarged.matrix);
    enlarged.colorTransform = transform.colorTransform;
    node.DrawIntoSurface(surface.Get(), enlarged, { 0, columns, 0, rows }, nodes);

    if (!surface->Lock())
        return false;
    const auto* row = surface->GetLockedBits();
    for (int y = 0; y < rows; y++, row += surface->GetRowBytes())
        memcpy(picture.pixels.Insert(picture.pixels.Count(), columns), row, size_t(columns) * 4);
    surface->Unlock();
    if (ground >> 24) {
        for (uint32_t& pixel : picture.pixels)
            pixel |= 0xff000000;
    }
    picture.columns = columns;
    picture.rows = rows;
    return true;
}

// ---- The text

namespace {

// Gathers characters to words, each of which is printed where it stands.
class WordPrinter {
public:
    WordPrinter(PrintedPages* pages, const IntRect& area, double scale)
        : m_pages(pages)
        , m_area(area)
        , m_scale(scale)
    {
    }
    ~WordPrinter() { Flush(); }

    void Add(char16_t unit, const IntRect& place) // twips of the clip
    {
        const bool isNext = !m_word.empty() && std::abs(place.ymin - m_place.ymin) < m_place.Height() / 4 + 1
            && std::abs(place.xmin - m_place.xmax) < m_place.Height() / 4 + 1;
        if (unit <= u' ' || !isNext)
            Flush();
        if (unit <= u' ')
            return;
        if (m_word.empty())
            m_place = place;
        m_place.xmax = place.xmax;
        m_word += unit;
    }
    void Flush()
    {
        if (m_word.empty())
            return;
        char* const text = UTF16ToUTF8Dup(m_word.c_str());
        const double unit = m_scale / 20;
        const double height = m_place.Height() * unit;
        constexpr double kBaseline = 0.8; // of a line, from its top
        PrintHiddenText(m_pages, (m_place.xmin - m_area.xmin) * unit,
            (m_place.ymin - m_area.ymin) * unit + height * kBaseline, m_place.Width() * unit, height * kBaseline, text);
        FixedFree(text);
        m_word.clear();
    }

private:
    PrintedPages* const m_pages;
    const IntRect m_area;
    const double m_scale;
    std::u16string m_word;
    IntRect m_place;
};

struct GlyphReader {
    WordPrinter& words;
    Matrix2D toClip;
};

void ReadField(SObject& node, const Matrix2D& toClip, WordPrinter& words)
{
    auto* const field = static_cast<RichEdit*>(node.GetEditText());
    if (!field || field->GetFlags() & RichEdit::kPassword)
        return;
    for (int i = 0; i < field->GetTextLength(); i++) {
        IntRect place;
        if (field->GetCharBounds(i, place))
            words.Add(field->GetCharAt(i), MatrixTransformRect(toClip, place));
        else
            words.Flush();
    }
}

void ReadStaticText(SObject& node, const Matrix2D& toClip, WordPrinter& words)
{
    GlyphReader reader { words, toClip };
    const auto read = [](StaticGlyphInfo& glyph, void* user) {
        GlyphReader& self = *static_cast<GlyphReader*>(user);
        const int code = GlyphTables(glyph.font).Character(glyph.glyph);
        const IntRect place
            = { glyph.matrix.tx, glyph.matrix.tx + glyph.advance, glyph.matrix.ty - glyph.height, glyph.matrix.ty };
        self.words.Add(char16_t(std::max(code, 0)), MatrixTransformRect(self.toClip, place));
        return true;
    };
    Matrix2D identity;
    MatrixIdentity(identity, node.GetPlayer());
    node.ForEachStaticGlyph(&identity, read, &reader);
}

// From the node to the clip that it lies in.
Matrix2D MatrixTo(SObject* clip, SObject* node)
{
    Matrix2D whole;
    MatrixIdentity(whole, clip->GetPlayer());
    for (SObject* each = node; each && each != clip; each = each->parent) {
        Matrix2D inner = whole, outer = each->matrix;
        MatrixConcat(inner, outer, whole);
    }
    return whole;
}

} // namespace

void PrintPages::AddText(SObject* clip, const IntRect& area, double scale)
{
    WordPrinter words(m_pages, area, scale);
    for (SObject* node = clip; node;) {
        if (!(node->flags & SObject::kVisible) || node->flags & SObject::kIsMask) {
            node = NextBeside(node, clip);
            continue;
        }
        if (node->kind == kKindEditText)
            ReadField(*node, MatrixTo(clip, node), words);
        else if (node->kind == kKindStaticText)
            ReadStaticText(*node, MatrixTo(clip, node), words);
        words.Flush();
        node = NextInSubtree(node, clip);
    }
}

// ---- Movies that print themselves

namespace {

constexpr int kAsBitmap = 1;
constexpr int kWholeFrames = 8; // one size for all pages
constexpr int kEachFrame = 0x10;

// The frames that a movie wants printed; all of them when it names none.
PlainArray<int> FramesOf(ScriptThread& clip)
{
    PlainArray<int> frames;
    for (int at = 0; (at = clip.FindFrameLabel("#p", at, false)) >= 0; at++)
        frames.Add(at);
    for (int i = 0; frames.Count() < clip.totalFrames && (frames.Count() == i); i++)
        frames.Add(i);
    if (frames.Count() == 0)
        frames.Add(clip.currentFrame);
    return frames;
}

IntRect BoundsOf(SObject* node)
{
    Matrix2D identity;
    MatrixIdentity(identity, node->GetPlayer());
    return node->GetBoundsInSpace(identity, true, false);
}

} // namespace

void WinPlayer::Print(ScriptThread* given, int flags)
{
    ScriptThread* const clip = given ? given : RootMovie();
    ScriptPlayer* const root = RootMovie();
    if (!clip || !clip->node || !root || !root->isComplete || m_isPrinting)
        return;
    m_isPrinting = true;
    const PlainArray<int> frames = FramesOf(*clip);
    const OwnedPtr<PrintPages> pages(PrintPages::Ask(*this, frames.Count()));
    if (pages && clip->node) {
        const int shown = clip->currentFrame;
        const bool wasPlaying = clip->HasFlag(ScriptThread::kPlaying);
        const bool isMovie = clip->AsMovie();
        IntRect area = isMovie ? root->frameSize : BoundsOf(clip->node);
        if (const int frame = clip->FindFrameLabel("#b", 0, false);
            frame >= 0 && !(flags & (kWholeFrames | kEachFrame))) {
            clip->GotoFrame(frame);
            area = BoundsOf(clip->node);
        }
        if (flags & kWholeFrames) {
            area = IntRect();
            for (const int frame : frames) {
                clip->GotoFrame(frame);
                area.UnionWith(BoundsOf(clip->node));
            }
        }
        const int last = std::min(pages->Target().lastPage, frames.Count());
        for (int page = pages->Target().firstPage; page <= last && clip->node; page++) {
            clip->GotoFrame(frames[page - 1]);
            if (clip->node)
                pages->Add(clip->node, flags & kEachFrame ? BoundsOf(clip->node) : area, true, flags & kAsBitmap);
        }
        if (clip->node) {
            clip->GotoFrame(shown);
            if (wasPlaying)
                clip->Play(clip->HasFlag(ScriptThread::kLoops));
        }
    }
    m_isPrinting = false;
}
