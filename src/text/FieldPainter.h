#pragma once

#include "display/EditTextHooks.h"
#include "memory/OwnedPtr.h"
#include "raster/BitmapImage.h"
#include "raster/ShapeList.h"
#include "swf/Geometry.h"
#include "text/FieldLook.h"

#include <cstdint>

class DirtyRectList;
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
    // The same for a field whose text has changed, with no other lines than those that lie in that area of the device.
    // Null when the whole serves better.
    const FieldShapes* BuildPart(const DrawTransform& transform, const IntRect& area);
    // Where it looks different than the last time, which was under that matrix, too. False: anywhere.
    bool TakeChanges(const Matrix2D& toDevice, DirtyRectList& areas);
    void ForgetLook();

    ShapeList boxShapes;
    ShapeList clipShape;

private:
    struct Looks;

    // rows: of the lines that are wanted; null: all. The picture is for text in fonts of the platform.
    void Build(const DrawTransform& transform, bool isDrawing, const FieldLook::Rows* rows, BitmapImage& picture);
    void CutLetters(const Matrix2D& toDevice);
    IntRect SeenLetters(const IntRect& box) const;
    void AddChanges(const FieldLook& before, const FieldLook& now, DirtyRectList& areas) const;
    bool FindRows(const DrawTransform& transform, IntRect area, FieldLook::Rows& rows) const;
    IntPoint ShiftFrom(const DrawTransform& transform) const;
    IntRect PicturedArea() const;
    void AddPicture(const DrawTransform& transform, const FieldLook::Rows* rows, BitmapImage& picture);
    void PaintBox(const IntRect& box);
    void PaintLines(const IntRect& box, const FieldLook::Rows* rows);
    void PaintLine(const Looks& looks, int line, int32_t y);
    void PaintRun(const Looks& looks, int line, int from, int to, int32_t y);
    void PaintClauses(int line, int32_t y);
    void FillInArea(const IntRect& rect, uint32_t argb);
    void PaintCaret(int line, int32_t y);
    int32_t Pixel() const; // device units

    RichEdit& m_field;
    BitmapImage m_picture;      // a fill of the box's shapes shows it
    OwnedPtr<FieldLook> m_look; // null: not known
    OwnedPtr<FieldLook> m_newLook;
    FieldShapes m_part;
    BitmapImage m_partPicture;
    ShapeList m_uncut; // letters of a mask, while it is cut to the field
    int m_partLines = 0; // drawn for parts since the look changed
};
