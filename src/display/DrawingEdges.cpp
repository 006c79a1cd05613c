/*
 * Walks a recorded list of drawing commands and turns it into edges, fills and lines of a display
 * node, or into measured bounds. Replay hands each command to a method that places its points
 * through At, moves the pen and passes curves to the writer. Between commands the state is the
 * pen, the start of the sub-path, the open fill, the line style and the next record index. Mark
 * saves that state as buffer positions, and GoTo or Resume brings it back, so a drawing can be cut
 * into parts, replayed near an area or continued after it has grown. m_at has to stand on the
 * command being replayed, because marks and sub-paths are identified by it.
 */
#include "display/DrawingEdges.h"

#include "display/Cubic.h"
#include "display/DisplayHooks.h"
#include "display/SObject.h"
#include "display/Scale9Mapping.h"
#include "display/ShapeFills.h"
#include "display/StageCanvas.h"
#include "display/TriangleData.h"
#include "memory/Address.h"
#include "raster/BitmapDataLink.h"
#include "raster/BitmapImage.h"
#include "raster/FillMatrices.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "runtime/PaintBreak.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cmath>

DrawingEdges::DrawingEdges(
    const DrawCommandBuffer& buffer, SObject* node, DrawTransform& transform, const Scale9Mapping* scale9, Form form)
    : m_buffer(buffer)
    , m_node(node)
    , m_player(node->GetPlayer())
    , m_transform(transform)
    , m_scale9(scale9)
    , m_form(form)
    , m_matrix(FloatMatrix::FromMatrix2D(transform.matrix))
    , m_writer(m_player, node, transform.matrix, scale9 != nullptr)
    , m_measured(node->GetRasterContext())
{
    if (IsMeasuring())
        m_writer.MeasureOnly();
    // The pen starts at the drawing's own origin, which a translating matrix puts elsewhere on the
    // device.
    m_pen = m_start = At(IntPoint());
}

void DrawingEdges::Run()
{
    ReplayUpTo(m_buffer.GetLength());
    Finish();
}

void DrawingEdges::Finish()
{
    // The closing edge goes through the writer, so it has to come before the writer finishes.
    CloseFill();
    m_writer.Finish();
}

void DrawingEdges::ReplayUpTo(int end)
{
    // Painting may stop early and then leaves m_at on the first command not replayed. Measuring
    // runs to the end, as bounds from half a drawing would be too small. m_at counts words, not
    // commands.
    const bool isPainted = !IsMeasuring();
    for (; m_at < end && !(isPainted && PaintBreak::IsDue()); m_at += m_buffer.At(m_at)->words)
        Replay(*m_buffer.At(m_at));
}

void DrawingEdges::Replay(const DrawCommand& c)
{
    // Leaves m_at alone: the caller steps on afterwards, since the methods called here store m_at
    // as the origin of what they begin.
    switch (c.code) {
    case DrawCommand::kMove:
        // A marker keeps the pen where it is, but still closes the open area and ends the line.
        Move(c.As<MoveCommand>().marker ? m_pen : At(c.As<MoveCommand>().to));
        break;
    case DrawCommand::kLine:
        AddLine(At(c.As<LineCommand>().to), c.As<LineCommand>().stroked);
        break;
    case DrawCommand::kCurve:
        AddCurve(At(c.As<CurveCommand>().control), At(c.As<CurveCommand>().to));
        break;
    case DrawCommand::kCubic: {
        // Cubics stay in the drawing's coordinates, because AddCubic splits them before anything
        // is rounded to the device.
        const auto point = [](IntPoint p) { return FloatPoint { float(p.x), float(p.y) }; };
        const CubicCommand& cubic = c.As<CubicCommand>();
        AddCubic(point(cubic.control1), point(cubic.control2), point(cubic.to));
        break;
    }
    case DrawCommand::kLineStyle:
        SetLineStyle(&c.As<LineStyleCommand>());
        break;
    case DrawCommand::kEndFill:
        SetFill(nullptr);
        break;
    case DrawCommand::kSolidFill:
        SetFill(&c);
        break;
    case DrawCommand::kGradientFill:
        c.As<GradientFillCommand>().isLineStyle ? SetLineSource(&c) : SetFill(&c);
        break;
    case DrawCommand::kBitmapFill:
        c.As<BitmapFillCommand>().isLineStyle ? SetLineSource(&c) : SetFill(&c);
        break;
    case DrawCommand::kShaderFill:
        c.As<ShaderFillCommand>().isLineStyle ? SetLineSource(&c) : SetFill(&c);
        break;
    case DrawCommand::kPath:
        AddPath(c.As<PathCommandRecord>());
        break;
    case DrawCommand::kTriangles:
        AddTriangles(c.As<TrianglesCommand>());
        break;
    }
}

// ---- Parts

static bool HasOpenArea(const DrawingMark& mark)
{
    // With a fill set and the pen away from the start, the area still lacks its closing edge.
    return mark.fill != DrawingMark::kNone && mark.pen.at != mark.start.at;
}

DrawingMark DrawingEdges::Mark() const
{
    // Commands are kept as positions in the buffer, which GoTo and Resume look up again.
    const auto at = [&](const DrawCommand* command) { return command ? m_buffer.Find(*command) : DrawingMark::kNone; };
    const auto point = [](const Place& place) { return DrawingMark::Point { place.local, place.isWhole }; };
    DrawingMark mark;
    mark.next = m_at;
    mark.pen = point(m_pen);
    mark.start = point(m_start);
    mark.startedBy = m_startedBy;
    mark.fill = at(m_fillSource);
    mark.fillIndex = m_fillIndex;
    mark.pathFill = m_pathFillBy;
    mark.pathFillIndex = m_pathFillIndex;
    mark.lineStyle = at(m_lineStyle);
    mark.lineSource = at(m_lineSource);
    // m_lineBy keeps its old value after a line has ended, so the writer decides whether one is
    // under way.
    mark.line = m_writer.HasLine() ? m_lineBy : DrawingMark::kNone;
    mark.lineIndex = m_lineIndex;
    mark.lineStart = point(m_lineStart);
    mark.nextIndex = m_nextIndex;
    return mark;
}

// Passes over commands that add nothing where it matters. Straight lines stand in for them, so that whatever they began
// or went on with is closed.
void DrawingEdges::GoTo(const DrawingMark& mark)
{
    const auto command = [&](int at) { return at == DrawingMark::kNone ? nullptr : m_buffer.At(at); };
    // Another origin means another sub-path: the old area is closed from the old pen before pen
    // and start move to the new one.
    if (mark.startedBy != m_startedBy) {
        CloseFill();
        m_pen = m_start = At(mark.start);
        if (command(mark.fill) != m_fillSource) {
            // The fill gets the index it had when the mark was taken, so its record sorts as in a
            // full replay.
            m_nextIndex = mark.fillIndex;
            SetFill(command(mark.fill));
        }
        // Has to follow SetFill, which sets m_startedBy to m_at.
        m_startedBy = mark.startedBy;
    }
    const Place pen = At(mark.pen);
    AddToFill(m_pen, pen);

    // If the line of the mark is already under way in the writer, it just goes on. Otherwise style
    // and source are set anew.
    if (mark.line == DrawingMark::kNone || !m_writer.HasLine() || mark.line != m_lineBy) {
        SetLineStyle(static_cast<const LineStyleCommand*>(command(mark.lineStyle)));
        // SetLineStyle makes the style its own source, so a gradient, bitmap or shader source is
        // put back after it.
        m_lineSource = m_lineStyle ? command(mark.lineSource) : nullptr;
        if (m_lineSource && mark.line != DrawingMark::kNone) {
            // BeginLine takes the line's origin, index and starting point from m_at, m_nextIndex
            // and m_pen, so these are lent the old line's values here and get their final ones
            // below.
            m_at = mark.line;
            m_nextIndex = mark.lineIndex;
            m_pen = At(mark.lineStart);
            BeginLine();
            AddStub(m_pen, true);
        }
    }
    AddStub(pen, false);

    if (mark.pathFill != m_pathFillBy)
        m_pathFill = nullptr; // made when a path goes on
    m_pathFillBy = mark.pathFill;
    m_pathFillIndex = mark.pathFillIndex;
    m_pen = pen;
    // Comes after SetFill and BeginLine, which both count the index up.
    m_nextIndex = mark.nextIndex;
    m_at = mark.next;
}

void DrawingEdges::AddToFill(const Place& from, const Place& to)
{
    Curve curve;
    curve.SetLine(from.device, to.device);
    // The device curve also stands in for the mapped one, as drawings under a scale-9 grid are not
    // replayed in parts.
    m_writer.AddToFill(curve, curve);
}

// The shortest piece of a line that begins or ends there.
void DrawingEdges::AddStub(const Place& place, bool begins)
{
    // The stub is one sub-pixel long: at (100, 50) a beginning runs from x 100 to 101 and an
    // ending from 101 back to 100, so that it touches the exact end point.
    const IntPoint beside = { WrapAdd(place.device.x, 1), place.device.y };
    Curve curve;
    curve.SetLine(begins ? place.device : beside, begins ? beside : place.device);
    m_writer.AddToLine(curve, curve);
}

void DrawingEdges::ReadParts(DrawingParts& parts, int shownTo)
{
    // A part ends where nothing is under way, if there is such a place.
    constexpr int kShort = 32, kLong = 64;

    // Goes on where the last reading ended, so commands that were read before are not replayed
    // again.
    GoTo(parts.end);
    for (const int end = m_buffer.GetLength(); m_at < end;) {
        if (m_at == shownTo)
            parts.shown = Mark();
        // With no line under way and the pen at its start, a cut here leaves nothing to bridge.
        const bool isBetween = !m_writer.HasLine() && m_pen.local == m_start.local;
        // A part of 40 commands is cut at the next place in between, but inside a long line or
        // open area it grows to 64 first. If Begin declines, the last part simply grows on.
        if ((parts.Count() == 0 || parts.lengthOfLast >= (isBetween ? kShort : kLong)) && parts.Begin(Mark()))
            parts.lengthOfLast = 0;
        const DrawCommand& command = *m_buffer.At(m_at);
        // Add gathers the bounds of this one command in m_outline, which is then merged into the
        // last part.
        m_outline.SetEmpty();
        Replay(command);
        parts.AddToLast(m_outline);
        // A path counts with its own commands but can't be cut inside: one of 100 commands lets
        // the next record begin a new part anywhere.
        parts.lengthOfLast += command.code == DrawCommand::kPath ? command.As<PathCommandRecord>().commands.Count() : 1;
        m_at += command.words;
    }
    parts.end = Mark();
    // The loop stops before it can mark a position at the very end.
    if (m_at == shownTo)
        parts.shown = parts.end;
}

void DrawingEdges::Resume(const DrawingPause& pause)
{
    // Unlike GoTo, this takes over fills and a line that exist already. The fields are set
    // directly, as SetFill would make a new record and might add a closing edge.
    const DrawingMark& mark = pause.end;
    const auto command = [&](int at) { return at == DrawingMark::kNone ? nullptr : m_buffer.At(at); };
    // When measuring, a known fill only says that there was one; m_measured collects the bounds in
    // its place.
    const auto fill = [&](RFillStyle* known) { return known && IsMeasuring() ? &m_measured : known; };
    m_at = mark.next;
    m_pen = At(mark.pen);
    m_start = At(mark.start);
    m_startedBy = mark.startedBy;
    m_fill = fill(pause.fill);
    m_fillSource = command(mark.fill);
    m_fillIndex = mark.fillIndex;
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
    m_pathFill = fill(pause.pathFill);
    m_pathFillBy = mark.pathFill;
    m_pathFillIndex = mark.pathFillIndex;
    // Ends the line and resets the source, so it has to precede both the source and GoOnWithLine.
    SetLineStyle(static_cast<const LineStyleCommand*>(command(mark.lineStyle)));
    m_lineSource = command(mark.lineSource);
    m_lineBy = mark.line;
    m_lineStart = At(mark.lineStart);
    m_lineIndex = mark.lineIndex;
    if (mark.line != DrawingMark::kNone)
        m_writer.GoOnWithLine(pause.line, fill(pause.line.fill0));
    m_nextIndex = mark.nextIndex;
}

void DrawingEdges::RunOn(DrawingPause& pause)
{
    // Drops the edges in front of the settled ones, which the last Finish put there to close the
    // drawing as it then ended. The settled edge has to be in the list still.
    REdge*& edges = m_node->cachedEdges;
    while (!IsMeasuring() && edges != pause.settled)
        delete std::exchange(edges, edges->next);
    IntRect& measured = m_measured.GetExtra().rects[0];
    // Bounds grow from what was covered before, since only the new commands are replayed.
    measured = pause.covered;
    Resume(pause);
    ReplayUpTo(m_buffer.GetLength());

    // The state is saved before Finish, while area and line are still open, so that the next run
    // can go on with them. settled is the head of the edge list before the closing edges, edges
    // the head after them.
    pause.end = Mark();
    pause.line = m_writer.GetLine();
    pause.covered = measured;
    pause.fill = m_fill;
    pause.pathFill = m_pathFill;
    pause.settled = edges;
    Finish();
    pause.edges = edges;
}

// What reaches into the area on the device begins within this one of the drawing.
IntRect DrawingEdges::FindNear(const IntRect& area) const
{
    // One less than the largest int, which leaves room for the Inflate at the end.
    constexpr double kFarthest = INT32_MAX - 1;
    const StageCanvas* const display = m_node->GetDisplay();
    const int pixel = GetAntialiasScale(display, m_player);
    double width = GetLineUnit(display, m_player);
    // The parts don't say which line style they use, so the widest line is tried with different
    // scaling flags and the greatest width counts.
    for (const int flags : { 0, int(kLineNoVerticalScale), int(kLineNoHorizontalScale), int(kLineScaleMask) })
        width = std::max(
            width, double(LineWidthToDevice(m_buffer.GetWidestLine(), flags, m_transform.matrix, nullptr, display)));
    // Room for miters and for rounding: a width of 40 with a miter limit of 768 gives 40 * (3 + 1)
    // = 160, plus four pixels.
    const double reach = width * (m_buffer.GetMostMiterLimit() / 256 + 1) + 4 * pixel;

    const double a = m_matrix.a, b = m_matrix.b, c = m_matrix.c, d = m_matrix.d, size = a * d - b * c;
    // Without an inverse no part can be ruled out, so the whole range is returned. Written this
    // way, the test catches a NaN too.
    if (!(std::abs(size) > 0)) // it has no inverse
        return { INT32_MIN, INT32_MAX, INT32_MIN, INT32_MAX };
    IntRect near;
    // Bit 0 of corner picks the side in x and bit 1 that in y. All four corners are needed, as a
    // rotation can make any of them the outermost.
    for (int corner = 0; corner < 4; corner++) {
        const double x = (corner & 1 ? area.xmax + reach : area.xmin - reach) - m_matrix.tx;
        const double y = (corner & 2 ? area.ymax + reach : area.ymin - reach) - m_matrix.ty;
        // Clamped before rounding, because a nearly flat matrix yields values that no int can
        // hold.
        const auto whole = [&](double v) { return RoundToInt(std::clamp(v, -kFarthest, kFarthest)); };
        // The inverse of the matrix: with a = d = 2 and b = c = 0, a device x of 100 becomes 2 *
        // 100 / 4 = 50.
        near.AddPoint({ whole((d * x - c * y) / size), whole((a * y - b * x) / size) });
    }
    near.Inflate(1);
    return near;
}

int DrawingEdges::CountNear(const DrawingParts& parts, const IntRect& area) const
{
    // The same test as in RunNear, so this counts the parts that would be replayed there instead
    // of bridged.
    const IntRect near = FindNear(area);
    int count = 0;
    for (int i = 0; i < parts.Count(); i++)
        count += parts[i].outline.Overlaps(near);
    return count;
}

void DrawingEdges::RunNear(const DrawingParts& parts, const IntRect& area)
{
    m_writer.KeepOnlyLinesNear(area);
    const IntRect near = FindNear(area);
    // A far part that leaves no area open is only remembered. Several in a row then cost a single
    // GoTo, to the end of the last.
    const DrawingMark* passedOver = nullptr;
    for (int i = 0; i < parts.Count(); i++) {
        const DrawingMark &begin = parts[i].begin, &end = parts.EndOf(i);
        const bool isFar = !parts[i].outline.Overlaps(near);
        // The state is caught up before a near part is replayed, and before a far one that leaves
        // an area open.
        if (passedOver && (!isFar || HasOpenArea(end)))
            GoTo(*std::exchange(passedOver, nullptr));
        if (!isFar)
            ReplayUpTo(end.next);
        else if (HasOpenArea(begin) || HasOpenArea(end))
            GoTo(end);
        else
            passedOver = &end;
    }
    // Finish closes from the current pen, so the last parts passed over have to be caught up with
    // first.
    if (passedOver)
        GoTo(*passedOver);
    Finish();
}

// ---- What has grown

// What begins areas, or closes one, leaves lines alone.
bool DrawingEdges::GoesOnWithLine() const
{
    for (int at = m_at; at < m_buffer.GetLength(); at += m_buffer.At(at)->words) {
        switch (m_buffer.At(at)->code) {
        case DrawCommand::kLine:
        case DrawCommand::kCurve:
        case DrawCommand::kCubic:
            return true;
        case DrawCommand::kMove:
        case DrawCommand::kLineStyle:
        case DrawCommand::kPath:
        case DrawCommand::kTriangles:
            return false;
        }
    }
    // Only fills, or nothing at all, came after: the line ends where it did.
    return false;
}

void DrawingEdges::MeasureSince(const DrawingMark& shown, DirtyRectList& changed)
{
    IntRect& measured = m_measured.GetExtra().rects[0];
    const int pixel = GetAntialiasScale(m_node->GetDisplay(), m_player);
    // Hands over what was measured so far and starts afresh, so that distant sub-paths give
    // several small rectangles instead of one large one.
    const auto add = [&] {
        measured.Inflate(pixel / 2 + 1);
        changed.Add(std::exchange(measured, IntRect()));
    };
    DrawingMark mark = shown;
    mark.line = DrawingMark::kNone; // only what is new of a line is measured
    GoTo(mark);

    // Where a line ended there is a joint now, and where it begins, if it was or is closed.
    const bool goesOn = shown.line != DrawingMark::kNone && GoesOnWithLine();
    const double width = std::max(double(m_lineWidth), GetLineUnit(m_node->GetDisplay(), m_player));
    // Half the width times the miter limit, but at least 1.5 times: a width of 40 with a limit of
    // 768 reaches 20 * 3 = 60, with a limit of 256 it reaches 20 * 1.5 = 30, plus two pixels each.
    const double reach = width / 2 * std::max(1.5, m_lineStyle ? m_lineStyle->miterLimit / 256.0 : 0) + 2 * pixel;
    constexpr double kFarthest = 0x3fffff; // beyond all that is painted
    const auto jointAt = [&](const Place& place) {
        IntRect joint;
        joint.AddPoint(place.device);
        joint.Inflate(int32_t(std::min(reach, kFarthest)));
        return joint;
    };
    const Place lineStart = At(shown.lineStart);
    // Whether the line was back at its start already, or gets there with one of the new commands.
    bool closes = m_pen.device == lineStart.device;
    if (goesOn)
        measured.UnionWith(jointAt(m_pen));

    while (m_at < m_buffer.GetLength()) {
        const DrawCommand& command = *m_buffer.At(m_at);
        Replay(command);
        closes |= m_pen.device == lineStart.device;
        m_at += command.words;
        // By now Move has closed the area before it, so that sub-path is complete.
        if (command.code == DrawCommand::kMove)
            add();
    }
    Finish();
    add();
    if (goesOn && closes)
        changed.Add(jointAt(lineStart));
}

// ---- Points and segments

DrawingEdges::Place DrawingEdges::At(IntPoint p) const
{
    // Without a scale-9 grid the mapped point stays zero.
    return { { float(p.x), float(p.y) }, MatrixTransformPoint(m_transform.matrix, p),
        m_scale9 ? m_scale9->MapPoint(p) : IntPoint() };
}

DrawingEdges::Place DrawingEdges::At(FloatPoint p) const
{
    const auto round = [](FloatPoint v) { return IntPoint { RoundToInt(v.x), RoundToInt(v.y) }; };
    // The point is marked as not whole, so that a mark brings it back through this overload.
    return { p, round(m_matrix.TransformPoint(p)), m_scale9 ? round(m_scale9->MapPoint(p)) : IntPoint(), false };
}

DrawingEdges::Place DrawingEdges::At(const DrawingMark::Point& p) const
{
    // The two overloads transform by different routes. Taking the one the point came from gives
    // the same device point again, so edges meet exactly.
    return p.isWhole ? At(IntPoint { RoundToInt(p.at.x), RoundToInt(p.at.y) }) : At(p.at);
}

void DrawingEdges::Move(const Place& to)
{
    // Has to come first: the closing edge runs from the old pen to the old start.
    CloseFill();
    m_writer.EndLine();
    m_pen = m_start = to;
    // Sub-paths within one path command share this value, as m_at stays on that command.
    m_startedBy = m_at;
}

void DrawingEdges::Add(const Curve& curve, const Curve& mapped, bool stroked, bool isBend)
{
    // Nothing is written in this form; the bounds of the control points enclose the curve.
    // BeginLine is still called, because marks need to know which line is under way and the
    // indices have to count up as they do when drawing.
    if (m_form == Form::parts) {
        m_outline.UnionWith(curve.GetControlBounds());
        if (stroked && m_lineSource)
            BeginLine();
        return;
    }
    m_writer.AddToFill(curve, mapped);
    if (stroked && m_lineSource) {
        BeginLine();
        m_writer.AddToLine(curve, mapped, isBend);
    }
}

// A line that isn't stroked only closes an area: the pen stays.
void DrawingEdges::AddLine(const Place& to, bool stroked)
{
    Curve curve, mapped;
    curve.SetLine(m_pen.device, to.device);
    mapped.SetLine(m_pen.mapped, to.mapped);
    Add(curve, mapped, stroked, false);
    if (stroked)
        m_pen = to;
}

void DrawingEdges::AddCurve(const Place& control, const Place& to, bool isBend)
{
    Curve curve, mapped;
    curve.Set(m_pen.device, control.device, to.device);
    mapped.Set(m_pen.mapped, control.mapped, to.mapped);
    Add(curve, mapped, true, isBend);
    m_pen = to;
}

void DrawingEdges::AddCubic(FloatPoint c1, FloatPoint c2, FloatPoint to)
{
    // Copies the pen before the loop, since AddCurve moves it with every piece.
    const FloatCubic cubic = { m_pen.local, c1, c2, to };
    // The number of pieces depends on the matrix, so the same cubic may be split differently at
    // another scale.
    const int count = cubic.CountPieces(m_matrix, float(m_node->GetRasterContext()->GetScale()));
    for (int i = 0; i < count; i++) {
        FloatPoint control, end;
        cubic.GetPiece(i, count, control, end);
        // Pieces after the first bend on from the one before, rather than meeting it in a corner
        // that was drawn.
        AddCurve(At(control), At(end), i > 0);
    }
}

// ---- Lines

void DrawingEdges::SetLineStyle(const LineStyleCommand* style)
{
    // What was drawn so far ends with the old style, before that is replaced.
    m_writer.EndLine();
    m_lineStyle = !style || style->noLine || m_form == Form::areas ? nullptr : style;
    // Lines take the plain colour of the style until a gradient, bitmap or shader replaces it as
    // source.
    m_lineSource = m_lineStyle;
    if (!m_lineStyle)
        return;
    // In the node's own twips a line that never scales has the width that was asked for.
    m_lineWidth = m_form == Form::bounds
        ? style->thickness
        : LineWidthToDevice(style->thickness, style->flags, m_transform.matrix, m_scale9, m_node->GetDisplay());
}

// What is drawn from here on looks like that; what was drawn before keeps its look.
void DrawingEdges::SetLineSource(const DrawCommand* source)
{
    m_writer.EndLine();
    // A source without a line style has no effect.
    m_lineSource = m_lineStyle ? source : nullptr;
}

void DrawingEdges::BeginLine()
{
    // A line begins with its first stroked segment, so a style with which nothing is drawn uses up
    // neither a record nor an index.
    if (m_writer.HasLine())
        return;
    // The style is read without a check, so m_lineSource must not be set while m_lineStyle is
    // null.
    int flags = m_lineStyle->flags & ~kLineHasFill;
    if (m_form == Form::bounds) // which lie on no device
        flags &= ~kLinePixelHinting;
    m_lineBy = m_at;
    m_lineStart = m_pen;
    m_lineIndex = m_nextIndex++;
    m_writer.BeginLine({ MakeFill(*m_lineSource, m_lineIndex), m_lineWidth, flags, m_lineStyle->miterLimit });
}

// ---- Fills

void DrawingEdges::SetFill(const DrawCommand* source)
{
    // Closes the old area with the old fill, so it has to come before m_fill changes.
    CloseFill();
    // An index is used up even if no fill follows, which keeps the numbering the same in every
    // form.
    m_fillIndex = m_nextIndex++;
    m_fill = source ? MakeFill(*source, m_fillIndex) : nullptr;
    // A command that asks for no fill leaves no source either, and so counts as having none open.
    m_fillSource = m_fill ? source : nullptr;
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
    m_start = m_pen;
    m_startedBy = m_at;
}

void DrawingEdges::CloseFill()
{
    // The closing edge isn't stroked and leaves the pen in place, so a line under way can go on
    // from there.
    if (m_fill && m_pen.local != m_start.local)
        AddLine(m_start, false);
}

// Records keep their order, also when others are left out.
RFillStyle* DrawingEdges::MakeFill(const DrawCommand& source, uint32_t index)
{
    if (source.code == DrawCommand::kSolidFill && source.As<SolidFillCommand>().noFill)
        return nullptr;
    if (source.code == DrawCommand::kGradientFill && source.As<GradientFillCommand>().noFill)
        return nullptr;
    // One record serves for every fill here, as only the rectangle it gathers is wanted.
    if (IsMeasuring())
        return &m_measured;
    // Hit tests need the shape and its place in the order, but no colours.
    if (m_form != Form::drawing)
        return AddFillRecord(m_node, index);

    const ColorTransformData& colors = m_transform.colorTransform;
    const auto solid = [&](uint32_t rgb, int alpha) {
        // alpha is in hundredths of a byte step: 25500 becomes 255 and 12750 becomes 127 in the
        // top byte.
        return AddSolidFillRecord(m_node, uint32_t(alpha / 100) << 24 | rgb, &colors, index);
    };
    if (source.code == DrawCommand::kSolidFill)
        return solid(source.As<SolidFillCommand>().color, source.As<SolidFillCommand>().alpha);
    if (source.code == DrawCommand::kLineStyle)
        return solid(source.As<LineStyleCommand>().color, source.As<LineStyleCommand>().alpha);

    RFillStyle* fill = AddFillRecord(m_node, index);
    if (!fill)
        return nullptr;
    const int scale = fill->GetOwner()->GetScale();
    FillMatrix placed;
    switch (source.code) {
    case DrawCommand::kGradientFill: {
        const auto& gradient = source.As<GradientFillCommand>();
        // The low nine bits hold a signed number: shifting them up and back extends the sign, so
        // 0x0ff gives 255 and 0x1ff gives -1. The eight bits above them are passed on separately.
        const int focal = int32_t(gradient.flags << 23) >> 23;
        ComputeGradientFillMatrix(
            { *FromWord<Matrix2D>(gradient.matrix), m_transform.matrix, scale }, gradient.linear, placed);
        fill->SetGradientFill(colors, gradient.linear, uint8_t(gradient.flags >> 9), focal, placed,
            *FromWord<GradientRecord>(gradient.record));
        break;
    }
    case DrawCommand::kBitmapFill: {
        const auto& bitmap = source.As<BitmapFillCommand>();
        const bool visible
            = ComputeBitmapFillMatrix({ *FromWord<Matrix2D>(bitmap.matrix), m_transform.matrix, scale }, placed);
        // If the matrix can't be used, the record is still set up and returned, but without an
        // image.
        BitmapImage* image = visible ? FromWord<BitmapDataLink>(bitmap.link)->GetImage() : nullptr;
        fill->SetBitmapFill(colors, image, placed, bitmap.clamp, bitmap.smooth);
        break;
    }
    case DrawCommand::kShaderFill: {
        const auto& shader = source.As<ShaderFillCommand>();
        // Runners are made on first use and kept in the command, so later replays find them there.
        if (!shader.runners && shader.shader)
            shader.runners = ToWord(FromWord<ShaderFillHooks>(shader.shader)->CreateRunners());
        if (shader.runners
            && ComputeBitmapFillMatrix({ *FromWord<Matrix2D>(shader.matrix), m_transform.matrix, scale }, placed))
            fill->SetShaderFill(colors, placed, FromWord<ShaderProgram>(shader.runners));
        break;
    }
    }
    return fill;
}

// ---- Paths

void DrawingEdges::AddPath(const PathCommandRecord& path)
{
    const TriangleData& data = *m_buffer.GetPathData();
    const bool cubics = m_player->GetSwfVersion() >= 13;
    // A path that continues keeps the fill and index of the one before. Otherwise it takes a new
    // index, even if no fill is open.
    if (!path.continues) {
        m_writer.EndLine();
        m_pathFill = nullptr;
        m_pathFillBy = m_at;
        m_pathFillIndex = m_nextIndex++;
    }
    // Also reached when a path goes on after GoTo dropped the record: it is made again with the
    // index it had.
    if (!m_pathFill && m_fillSource)
        m_pathFill = MakeFill(*m_fillSource, m_pathFillIndex);
    // m_fill is the path's own while it is replayed, so that Move and CloseFill close its areas
    // with the right fill.
    RFillStyle* ownFill = std::exchange(m_fill, m_pathFill);
    m_writer.SetFills(m_fill, nullptr, path.winding == 2 ? REdgeKind::kWinding : REdgeKind::kEvenOdd);

    m_start = m_pen;
    int next = path.coordinates.begin;
    const auto point = [&](int pair) {
        return FloatPoint { data.vertices[next + 2 * pair], data.vertices[next + 2 * pair + 1] };
    };
    for (int i = path.commands.begin; i < path.commands.end; i++) {
        const int32_t command = data.indices[i];
        const int pairs = PathCommandPairs(command);
        // An unknown command, or one that lacks coordinates, ends the path; what came before it
        // stays. With 6 numbers, a second curve would need 4 + 4 = 8 and isn't drawn.
        if (pairs < 0 || next + 2 * pairs > path.coordinates.end)
            break;
        switch (command) {
        case kPathMoveTo:
            Move(At(point(0)));
            break;
        case kPathWideMoveTo:
            // The wide forms carry two pairs, of which the first is passed over.
            Move(At(point(1)));
            break;
        case kPathLineTo:
            AddLine(At(point(0)), true);
            break;
        case kPathWideLineTo:
            AddLine(At(point(1)), true);
            break;
        case kPathCurveTo:
            AddCurve(At(point(0)), At(point(1)));
            break;
        case kPathCubicCurveTo:
            // Older content skips the cubic, but its three pairs are still stepped over below, so
            // the commands after it read the right coordinates.
            if (cubics)
                AddCubic(point(0), point(1), point(2));
            break;
        }
        next += 2 * pairs;
    }
    // Also closes the last area, so it has to happen before the fill that was open outside the
    // path returns.
    Move(At(IntPoint())); // where the pen stands after every path

    m_fill = ownFill;
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
}

// ---- Triangles

void DrawingEdges::AddTriangles(const TrianglesCommand& triangles)
{
    const TriangleData& data = *m_buffer.GetPathData();
    const int vertexCount = triangles.vertices.Count() / 2;
    const int indexCount = triangles.indices.Count();
    // Without indices the vertices are taken in threes as they come: 12 indices make four
    // triangles, and so do 12 plain vertices.
    const int count = (indexCount ? indexCount : vertexCount) / 3;
    const int uvtCount = triangles.uvt.Count();
    // Four vertices go with 12 values (u, v, t) or 8 (u, v); any other number gives a stride of 0.
    const int uvtStride = vertexCount && uvtCount == 3 * vertexCount ? 3 : uvtCount == 2 * vertexCount ? 2 : 0;
    bool textured = uvtCount > 0 && m_fillSource;
    // Texture coordinates with a fill that isn't a bitmap draw nothing, and no index is used up.
    if (textured && m_fillSource->code != DrawCommand::kBitmapFill)
        return;
    if (textured && !uvtStride) {
        TraceAssert();
        textured = false;
    }
    // Other forms need just the outline, so an ordinary fill will do.
    textured &= m_form == Form::drawing;

    m_writer.EndLine();
    const Place pen = m_pen;
    const float pixel = 1.0f / float(m_node->GetRasterContext()->GetScale());
    const auto vertexOf
        = [&](int corner) { return indexCount ? data.indices[triangles.indices.begin + corner] : corner; };
    const auto isVertex = [&](int corner) { return vertexOf(corner) >= 0 && vertexOf(corner) < vertexCount; };
    const uint32_t firstIndex = m_nextIndex; // each triangle has one for its area and one for its line
    // The first triangle with an index out of range ends the loop, and those after it are left out
    // too.
    for (int i = 0; i < count && isVertex(3 * i) && isVertex(3 * i + 1) && isVertex(3 * i + 2); i++) {
        Place corners[3];
        FloatPoint pixels[3];
        float uvt[3][3] = {};
        for (int k = 0; k < 3; k++) {
            const int index = vertexOf(3 * i + k);
            const float* vertex = &data.vertices[triangles.vertices.begin + 2 * index];
            corners[k] = At(FloatPoint { vertex[0], vertex[1] });
            const FloatPoint device = m_matrix.TransformPoint({ vertex[0], vertex[1] });
            pixels[k] = { device.x * pixel, device.y * pixel };
            if (textured) {
                const float* texture = &data.uvt[triangles.uvt.begin + uvtStride * index];
                // u and v are multiplied by t because u * t, v * t and t grow evenly across the
                // screen, which u and v in perspective do not. With two values per vertex t is 1
                // and nothing changes.
                const float t = uvtStride == 3 ? texture[2] : 1;
                uvt[k][0] = texture[0] * t;
                uvt[k][1] = texture[1] * t;
                uvt[k][2] = t;
            }
        }
        // Twice the signed area: (0, 0), (10, 0), (0, 10) gives 100, and the opposite order -100.
        const float area = (pixels[2].y - pixels[1].y) * (pixels[1].x - pixels[0].x)
            - (pixels[1].y - pixels[0].y) * (pixels[2].x - pixels[1].x);
        // A positive culling leaves out the triangle with 100, a negative one that with -100; with
        // either, one without area goes too.
        const bool isTurnedAway = triangles.culling && area * float(triangles.culling) >= 0;
        // Parts are read with the identity, and a mirroring matrix may turn the triangle round
        // later, so none is left out there. A textured one without area would make
        // GetTriangleMapping divide by zero.
        if ((isTurnedAway && m_form != Form::parts) || (textured && area == 0))
            continue;

        RFillStyle* fill = nullptr;
        // Triangles that are skipped keep their numbers: the fourth has firstIndex + 6 for its
        // area and + 7 for its line, which BeginLine takes.
        m_nextIndex = firstIndex + 2 * uint32_t(i);
        const uint32_t index = m_nextIndex++;
        if (textured)
            fill = MakeTriangleFill(m_fillSource->As<BitmapFillCommand>(), index, pixels, uvt);
        else if (m_fillSource)
            fill = MakeFill(*m_fillSource, index);
        m_writer.SetFills(fill, nullptr, REdgeKind::kEvenOdd);
        // The pen is set directly, as Move would close the area that is open outside the
        // triangles.
        m_pen = corners[0];
        // Ends at the first corner again, so the triangle needs no closing edge.
        for (const int k : { 1, 2, 0 })
            AddLine(corners[k], true);
        m_writer.EndLine();
    }
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
    m_pen = m_start = pen;
    m_startedBy = m_at;
    // Counts all triangles, wherever the loop stopped, so that what follows has the same index in
    // every form.
    m_nextIndex = firstIndex + 2 * uint32_t(std::max(count, 0));
}

RFillStyle* DrawingEdges::MakeTriangleFill(
    const BitmapFillCommand& source, uint32_t index, const FloatPoint pixels[3], const float uvt[3][3])
{
    RFillStyle* fill = AddFillRecord(m_node, index);
    BitmapImage* image = FromWord<BitmapDataLink>(source.link)->GetImage();
    // Without an image the record is returned as it was made, and it keeps its place in the order.
    if (!fill || !image)
        return fill;
    // A plain bitmap fill first: it finds out whether something shows through.
    fill->SetBitmapFill(m_transform.colorTransform, image, FillMatrix(), source.clamp, source.smooth);
    if (const BitmapFillData* bitmap = fill->GetBitmap()) {
        // Read while the record is still a bitmap fill, before SetKind changes what it holds.
        const uint16_t style = bitmap->style;
        fill->SetKind(kFillTriangles);
        TriangleFillData& data = *fill->GetTriangles();
        data.style = style;
        data.image = image;
        data.transform = m_transform.colorTransform;
        GetTriangleMapping(pixels, uvt, image->width, image->height, !source.clamp, data.mapping);
    }
    return fill;
}

void GetTriangleMapping(
    const FloatPoint p[3], const float uvt[3][3], int width, int height, bool normalised, TextureMapping& out)
{
    // The largest coordinate per axis. For 256 texels it is 255 if normalised, otherwise 255 *
    // 65536 - 1 = 16711679 in 16.16 fixed point. Sizes out of range give 0.
    const auto limit = [&](int size) {
        if (normalised)
            return (size >= 2 && size <= 8191 ? size : 1) - 1;
        return (size >= 2 && size <= 32767 ? (size - 1) * 65536 : 1) - 1;
    };
    out = TextureMapping();
    out.uLimit = limit(width);
    out.vLimit = limit(height);
    // Normalised, u = 1 becomes 65536 for any size; otherwise it becomes limit + 1, for 256 texels
    // 255 * 65536.
    const float uScale = normalised ? 65536 : float(out.uLimit) + 1;
    const float vScale = normalised ? 65536 : float(out.vLimit) + 1;

    // q grows evenly over the triangle: q = qA x + qB y + qC.
    const float x1 = p[1].x - p[0].x, y1 = p[1].y - p[0].y;
    const float x2 = p[2].x - p[0].x, y2 = p[2].y - p[0].y;
    // Twice the signed area again, which must not be zero; AddTriangles leaves such triangles out.
    const float determinant = y2 * x1 - y1 * x2;
    const auto plane = [&](int value, float scale, float& qA, float& qB, float& qC) {
        // With corners (0, 0), (10, 0), (0, 10), values 0, 1, 0 and a scale of 65536, the
        // determinant is 100 and q1 is 0.01, so qA = 6553.6 and qB = qC = 0: at x = 10 the plane
        // gives 65536.
        const float q0 = uvt[0][value];
        const float q1 = (uvt[1][value] - q0) / determinant;
        const float q2 = (uvt[2][value] - q0) / determinant;
        qA = scale * (q1 * y2 - q2 * y1);
        qB = scale * (q2 * x1 - q1 * x2);
        // Chosen so that the plane has exactly the first corner's value at that corner.
        qC = scale * q0 - qA * p[0].x - qB * p[0].y;
    };
    plane(0, uScale, out.uA, out.uB, out.uC);
    plane(1, vScale, out.vA, out.vB, out.vC);
    // t isn't scaled: dividing the other two planes by it at a pixel gives u and v there.
    plane(2, 1, out.tA, out.tB, out.tC);
}
