#pragma once

#include "raster/BitmapImage.h"
#include "raster/ShapeList.h"
#include "swf/Geometry.h"

#include <cstdint>

class RichEdit;
class TextRenderTarget;
struct DrawTransform;

// Draws a field: its box, text, selection and caret.
class FieldPainter {
public:
    explicit FieldPainter(RichEdit& field)
        : m_field(field)
    {
    }

    // Fields with fonts of the platform, upright and not mirrored; all that is seen is the clip's.
    bool DrawDirect(TextRenderTarget* target, const IntRect* clip);
    void BuildShapes(const DrawTransform& transform, bool isDrawing);
    void Release();

    ShapeList boxShapes;
    ShapeList clipShape;

private:
    struct Looks;

    void CutLetters(const Matrix2D& toDevice);
    IntRect SeenLetters() const;
    IntRect PicturedArea() const;
    void AddPicture(const DrawTransform& transform);
    void PaintBox(const IntRect& box);
    void PaintLines();
    void PaintLine(const Looks& looks, int line, int32_t y);
    void PaintRun(const Looks& looks, int line, int from, int to, int32_t y);
    void PaintClauses(int line, int32_t y);
    void FillInArea(const IntRect& rect, uint32_t argb);
    void PaintCaret(int line, int32_t y);
    int32_t Pixel() const; // device units

    RichEdit& m_field;
    BitmapImage m_picture; // of text in fonts of the platform; a fill of the box's shapes shows it
    ShapeList m_uncut;     // letters of a mask, while it is cut to the field
};
