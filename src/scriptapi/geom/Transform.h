#pragma once

#include "scriptapi/PlayerObjects.h"

class ColorTransformObject;
class DisplayObject;
class Matrix3DObject;
class MatrixObject;
class PerspectiveProjectionObject;
class SObject;

// The place and colours of a display object; each reading makes new values.
class TransformObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    SObject* getDisplayNode() const; // null without one

    void ctor(DisplayObject* displayObject);
    VMObject* get_matrix();
    void set_matrix(MatrixObject* matrix);
    VMObject* get_colorTransform();
    void set_colorTransform(ColorTransformObject* colors);
    VMObject* get_concatenatedMatrix();
    VMObject* get_concatenatedColorTransform();
    VMObject* get_pixelBounds();
    VMObject* get_matrix3D();
    void set_matrix3D(Matrix3DObject* matrix);
    VMObject* getRelativeMatrix3D(DisplayObject* relativeTo);
    VMObject* get_perspectiveProjection();
    void set_perspectiveProjection(PerspectiveProjectionObject* projection);

private:
    void markChanged(SObject* node);

    CountedRef<DisplayObject> m_displayObject;
};
