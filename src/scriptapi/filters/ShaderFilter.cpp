#include "scriptapi/filters/ShaderFilter.h"

#include "scriptapi/display/Shader.h"
#include "scriptapi/geom/Rectangle.h"

ShaderFilterObject::ShaderFilterObject(ScriptVTable* vtable, VMObject* prototype)
    : BitmapFilterObject(vtable, prototype)
    , m_record(*core()->collector)
{
}

bool ShaderFilterObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_shader);
    return BitmapFilterObject::gcTrace(collector, cursor);
}

void ShaderFilterObject::assign(const BitmapFilter& filter)
{
    const auto& other = static_cast<const ShaderFilter&>(filter);
    m_record.left = other.left;
    m_record.right = other.right;
    m_record.top = other.top;
    m_record.bottom = other.bottom;
    if (auto* const shader = static_cast<ShaderObject*>(other.GetScriptShader()))
        m_shader = shader;
}

void ShaderFilterObject::prepare()
{
    if (!m_shader)
        toplevel()->throwArgumentError(ScriptError::ShaderHasNoProgram);
    ShaderInstance* const instance = m_shader->createInstance(ShaderDataObject::Use::filter);
    m_record.SetShader(m_shader, instance);
    instance->Release();
}

void ShaderFilterObject::set_shader(ShaderObject* shader)
{
    toplevel()->checkNullArgument(shader, "shader");
    if (!shader->slots.data)
        toplevel()->throwArgumentError(ScriptError::ShaderHasNoProgram);
    m_shader = shader;
}

VMObject* ShaderFilterObject::get__extendBy()
{
    return toplevel()->makeRectangle(
        m_record.left, m_record.top, m_record.right - m_record.left, m_record.bottom - m_record.top);
}

void ShaderFilterObject::set__extendBy(RectangleObject* area)
{
    const IntRect sides = area ? area->toIntRect() : IntRect { 0, 0, 0, 0 };
    if (sides.xmin < 0 || sides.ymin < 0 || sides.xmax < 0 || sides.ymax < 0)
        toplevel()->throwRangeError(ScriptError::OutOfRange);
    m_record.left = sides.xmin;
    m_record.right = sides.xmax;
    m_record.top = sides.ymin;
    m_record.bottom = sides.ymax;
}
