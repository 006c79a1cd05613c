#pragma once

#include "vm/lib/XMLObject.h"

// One change that a script makes to a tree: what it inserts and removes, and what is told
// to the functions that listen there. These are scripts and may change the tree again, so
// they hear of it only when everything is in place.
//
//   XMLEdit edit(toplevel());
//   edit.take(element, value);                 // may run script, and throw
//   edit.putTaken(element, element->numChildren());
//   edit.finish();
class XMLEdit {
public:
    explicit XMLEdit(Toplevel* toplevel)
        : m_toplevel(toplevel)
    {
    }

    // The nodes that the value stands for: those of XML, or a text. What already has a place
    // is copied. Raises XmlWithinItself when the element lies within one of them.
    void take(XMLTreeElement* element, Atom value);
    const GCList<XMLTreeNode>& taken() const { return m_taken; }
    // Puts them in place of so many children: none or one.
    void putTaken(XMLTreeElement* element, uint32_t index, uint32_t replaced = 0);

    void removeChildren(XMLTreeElement* element, uint32_t index, uint32_t count = 1);
    // From the index on; a pattern as of XMLTreeNode::matches.
    void removeMatchingChildren(XMLTreeElement* element, const Multiname& name, uint32_t index = 0);
    void removeAttribute(XMLTreeElement* element, uint32_t index);
    void normalize(XMLTreeElement* element);

    void notify(XMLTreeNode* changed, String* type, Atom value, Atom detail = kUndefinedAtom);
    void finish();

private:
    void notifyOfRemoval(XMLTreeElement* element, XMLTreeNode* node, uint32_t kindsToTell);
    Atom handleOn(XMLTreeNode* node) { return Atom::Of(XMLObject::create(m_toplevel, node)); }

    Toplevel* m_toplevel;
    GCList<XMLTreeNode> m_taken;
    Atom m_value = kUndefinedAtom; // what was taken
    AtomList m_notifications;      // changed node, type, value, detail
};
