#include "scriptapi/geom/PerspectiveProjection.h"

#include "display/SObject.h"
#include "player/DisplayContext.h"
#include "scriptapi/display/Stage.h"
#include "scriptapi/geom/Matrix3D.h"
#include "scriptapi/geom/Point.h"

#include <cmath>
#include <numbers>

bool PerspectiveProjectionObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_node);
    return PlayerScriptObject::gcTrace(collector, cursor);
}

void PerspectiveProjectionObject::attachToNode(SObject* node)
{
    m_node = node;
    update();
}

PerspectiveProjectionData& PerspectiveProjectionObject::currentRecord()
{
    return m_node && m_node->props->perspective ? *m_node->props->perspective : m_own;
}

// A guest may look at the stage's, which shows everybody's 3D content.
void PerspectiveProjectionObject::checkOwner()
{
    if (m_node)
        StageObject::checkOwner(dynamic_cast<DisplayObject*>(m_node->GetScriptObject()));
}

void PerspectiveProjectionObject::update()
{
    constexpr int kSize = 10000; // twips
    constexpr float kScale = 4;
    PerspectiveProjectionData& record = currentRecord();
    record.computed = false;
    int width = kSize, height = kSize;
    float scale = kScale;
    Matrix2D matrix;
    MatrixSetScaleFloat(1, 1, matrix);
    if (m_node && &record != &m_own) {
        const DisplayContext* const display = DisplayContext::Of(m_node);
        const IntRect& stage = display->stageRect;
        if (!stage.IsEmpty()) {
            width = stage.Width();
            height = stage.Height();
        }
        scale = float(display->pixelScale);
        m_node->GetObjectToDeviceMatrix(matrix);
        m_node->InvalidatePerspectiveChain(nullptr);
        m_node->SetDirty(SObject::kChanged);
    }
    record.Compute(width, height, scale, matrix);
}

double PerspectiveProjectionObject::get_fieldOfView()
{
    return currentRecord().fieldOfView * 180 / std::numbers::pi;
}

void PerspectiveProjectionObject::set_fieldOfView(double degrees)
{
    if (!(degrees > 0 && degrees < 180))
        toplevel()->throwArgumentError(ScriptError::WrongFieldOfView);
    checkOwner();
    currentRecord().fieldOfView = degrees * std::numbers::pi / 180;
    update();
}

VMObject* PerspectiveProjectionObject::get_projectionCenter()
{
    const FloatPoint centre = currentRecord().centre;
    return toplevel()->makePoint(centre.x, centre.y);
}

void PerspectiveProjectionObject::set_projectionCenter(PointObject* point)
{
    toplevel()->checkNullArgument(point, "point");
    checkOwner();
    currentRecord().centre = { float(point->slots.x), float(point->slots.y) };
    update();
}

double PerspectiveProjectionObject::get_focalLength()
{
    return currentRecord().focalLength / currentRecord().scale;
}

void PerspectiveProjectionObject::set_focalLength(double length)
{
    if (!(length > 0) || !std::isfinite(length))
        toplevel()->throwArgumentError(ScriptError::WrongFocalLength);
    const PerspectiveProjectionData& record = currentRecord();
    const float half = float(record.halfWidth) / record.scale;
    set_fieldOfView(2 * std::atan2(double(half), double(float(length))) * 180 / std::numbers::pi);
}

VMObject* PerspectiveProjectionObject::toMatrix3D()
{
    const PerspectiveProjectionData& record = currentRecord();
    Matrix3DData matrix = record.projection;
    matrix.MakeScale(1 / record.scale, 1 / record.scale, 1, false);
    return Matrix3DObject::create(toplevel(), matrix);
}
