#pragma once

#include "raster/filters/ShaderFilter.h"
#include "scriptapi/filters/BitmapFilter.h"

class RectangleObject;
class ShaderObject;

class ShaderFilterObject final : public BitmapFilterObject {
public:
    ShaderFilterObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    const BitmapFilter& record() const override { return m_record; }
    void assign(const BitmapFilter& filter) override;
    void prepare() override; // gives the record a program with the values that are set now

    ShaderObject* get_shader() { return m_shader; }
    void set_shader(ShaderObject* shader);
    VMObject* get__extendBy();
    void set__extendBy(RectangleObject* area);

private:
    CountedRef<ShaderObject> m_shader;
    ShaderFilter m_record;
};
