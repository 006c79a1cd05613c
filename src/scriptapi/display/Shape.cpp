#include "scriptapi/display/Shape.h"

#include "display/SObject.h"
#include "player/movie/ScriptPlayer.h"
#include "scriptapi/display/Graphics.h"

ShapeObject::ShapeObject(ScriptVTable* vtable, VMObject* prototype)
    : DisplayObject(vtable, prototype)
{
    if (node() && node()->kind != kKindShape)
        refuseSymbol();
    if (node())
        return;
    ScriptThread* const movie = toplevel()->getCurrentScriptThread()->rootMovie;
    setSObject(host()->createOwnedNode(new CharacterDef(movie, kIdEmptyShape, kKindShape, kTagPlayerMade)));
}

bool ShapeObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_graphics);
    return DisplayObject::gcTrace(collector, cursor);
}

VMObject* ShapeObject::get_graphics()
{
    if (!m_graphics)
        m_graphics = DrawingObject::create(this);
    return m_graphics;
}
