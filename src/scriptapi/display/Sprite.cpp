#include "scriptapi/display/Sprite.h"

#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "scriptapi/display/Graphics.h"

SpriteObject::SpriteObject(ScriptVTable* vtable, VMObject* prototype)
    : ContainerObject(vtable, prototype)
{
    if (!node())
        setSObject(host()->createDisplayNode(this, toplevel()->findCharacterByName(traits(), kKindSprite)));
}

bool SpriteObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_graphics);
    return ContainerObject::gcTrace(collector, cursor);
}

VMObject* SpriteObject::get_graphics()
{
    if (!m_graphics)
        m_graphics = DrawingObject::create(this);
    return m_graphics;
}

void SpriteObject::constructChildren()
{
    // Constructors may change the child list.
    TracedList<SObject> children;
    for (SObject* child = node() ? static_cast<SObject*>(node()->firstChild) : nullptr; child;
         child = child->nextSibling)
        children.Add(core()->collector, child);
    for (int i = 0; i < children.Count(); i++) {
        SObject* const child = children.At(i);
        if (child->parent == node() && !child->GetScriptObject())
            host()->constructChild(child);
    }
    m_flags |= kChildrenBuilt;
}
