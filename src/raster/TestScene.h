#pragma once

#include "raster/RRasterizer.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

// Outlines for tests and benchmarks: points in pixels, turned into the edges of objects.

struct TestPoint {
    double x;
    double y;
};

// A line, or a quadratic curve when it has a control point.
struct TestSegment {
    TestPoint from;
    TestPoint control;
    TestPoint to;
    bool straight;
};

class TestPath {
public:
    void MoveTo(double x, double y)
    {
        Close();
        m_start = m_pen = { x, y };
    }
    void Begin(double x, double y) { m_start = m_pen = { x, y }; } // a line, which stays open
    void LineTo(double x, double y)
    {
        segments.push_back({ m_pen, {}, { x, y }, true });
        m_pen = { x, y };
    }
    void CurveTo(double cx, double cy, double x, double y)
    {
        segments.push_back({ m_pen, { cx, cy }, { x, y }, false });
        m_pen = { x, y };
    }
    void Close()
    {
        if (m_pen.x != m_start.x || m_pen.y != m_start.y)
            LineTo(m_start.x, m_start.y);
    }

    void AddRect(double x0, double y0, double x1, double y1)
    {
        MoveTo(x0, y0);
        LineTo(x1, y0);
        LineTo(x1, y1);
        LineTo(x0, y1);
        Close();
    }
    void AddStar(double x, double y, double radius, double turn, int points = 5)
    {
        for (int i = 0; i < 2 * points; i++) {
            const double r = i % 2 ? radius * 0.4 : radius;
            const double angle = turn + i * std::numbers::pi / points;
            const double px = x + r * std::cos(angle);
            const double py = y + r * std::sin(angle);
            i ? LineTo(px, py) : MoveTo(px, py);
        }
        Close();
    }
    // Eight curves; backwards for holes.
    void AddCircle(double x, double y, double radius, bool backwards = false)
    {
        const double step = (backwards ? -1 : 1) * std::numbers::pi / 4;
        const double outer = radius / std::cos(step / 2);
        MoveTo(x + radius, y);
        for (int i = 1; i <= 8; i++) {
            const double middle = (i - 0.5) * step;
            CurveTo(x + outer * std::cos(middle), y + outer * std::sin(middle), x + radius * std::cos(i * step),
                y + radius * std::sin(i * step));
        }
        Close();
    }

    std::vector<TestSegment> segments;

private:
    TestPoint m_start = { 0, 0 };
    TestPoint m_pen = { 0, 0 };
};

// Objects that can be painted again and again.
class TestScene {
public:
    explicit TestScene(RRasterizer& rasterizer)
        : m_rasterizer(rasterizer)
    {
    }

    // The fill of a new object on top of all others; set its content before painting.
    RFillStyle& Add(TestPath path, REdgeKind kind = REdgeKind::kWinding, RFillStyle* clip = nullptr,
        const LayerList* layers = nullptr)
    {
        path.Close();
        auto object = std::make_unique<Object>(&m_rasterizer);
        object->clip = clip;
        object->grouped = layers != nullptr;
        if (layers)
            object->layers = *layers;
        for (const TestSegment& segment : path.segments)
            AddSegment(*object, segment, kind);
        for (size_t i = 0; i < object->edges.size(); i++) {
            object->edges[i].fillA = &object->fill;
            object->edges[i].next = i + 1 < object->edges.size() ? &object->edges[i + 1] : nullptr;
        }
        m_objects.push_back(std::move(object));
        return m_objects.back()->fill;
    }
    RFillStyle& AddSolid(
        const TestPath& path, uint32_t argb, REdgeKind kind = REdgeKind::kWinding, RFillStyle* clip = nullptr)
    {
        RFillStyle& fill = Add(path, kind, clip);
        fill.SetSolidColor(nullptr, int(argb >> 16 & 0xff), int(argb >> 8 & 0xff), int(argb & 0xff), int(argb >> 24));
        return fill;
    }

    void AddObjects()
    {
        for (auto& object : m_objects) {
            m_rasterizer.AddObject(
                object->edges.data(), &object->fill, object->clip, object->grouped ? &object->layers : nullptr);
        }
    }
    void Paint(uint32_t background = 0xffffff)
    {
        m_rasterizer.ResetPaint();
        m_rasterizer.AddBackground(background, false);
        AddObjects();
        m_rasterizer.PaintBits();
    }

    struct Object {
        explicit Object(RRasterizer* owner)
            : fill(owner)
        {
        }
        RFillStyle fill;
        RFillStyle* clip = nullptr;
        LayerList layers;
        bool grouped = false;
        std::vector<REdge> edges;
    };
    const std::vector<std::unique_ptr<Object>>& GetObjects() const { return m_objects; }

private:
    int ToSubPixel(double v) const { return int(std::lround(v * m_rasterizer.GetScale())); }

    void AddEdge(Object& object, TestPoint from, TestPoint control, TestPoint to, bool straight, REdgeKind kind)
    {
        REdge edge;
        edge.SetLine(ToSubPixel(from.x), ToSubPixel(from.y), ToSubPixel(to.x), ToSubPixel(to.y));
        if (edge.y0 == edge.y1)
            return;
        if (!straight) {
            edge.straight = false;
            edge.cx = ToSubPixel(control.x);
            edge.cy = std::clamp(ToSubPixel(control.y), edge.y0, edge.y1);
        }
        edge.kind = kind;
        object.edges.push_back(edge);
    }

    // Curves are cut where they turn in y.
    void AddSegment(Object& object, const TestSegment& s, REdgeKind kind)
    {
        const double bend = s.from.y - 2 * s.control.y + s.to.y;
        const double t = bend != 0 ? (s.from.y - s.control.y) / bend : 0;
        if (s.straight || t <= 0 || t >= 1)
            return AddEdge(object, s.from, s.control, s.to, s.straight, kind);
        const auto mix = [t](TestPoint a, TestPoint b) {
            return TestPoint { a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t };
        };
        const TestPoint first = mix(s.from, s.control);
        const TestPoint second = mix(s.control, s.to);
        const TestPoint middle = mix(first, second);
        AddEdge(object, s.from, first, middle, false, kind);
        AddEdge(object, middle, second, s.to, false, kind);
    }

    RRasterizer& m_rasterizer;
    std::vector<std::unique_ptr<Object>> m_objects;
};
