#pragma once

#include "vm/Atom.h"

#include <cstdint>
#include <string>
#include <vector>

class DisplayObject;
class SObject;
class ScriptVmHost;

// What scripts say of a node to programs that read the screen. Reading it may run script,
// which may do anything with the node.
struct AccessProperties {
    explicit AccessProperties(SObject& node);

    bool HasText() const { return !name.empty() || !description.empty() || !shortcut.empty(); }

    std::string name, description, shortcut;
    bool isSilent = false;
    bool isSimple = false; // what lies below doesn't count
    bool noAutoLabeling = false;
};

// The AccessibilityImplementation of an SL3 object, which answers for itself and for elements
// that are no nodes: child 0 is the object.
class AccessImplementation {
public:
    explicit AccessImplementation(SObject& node);

    explicit operator bool() const { return m_object; }
    bool IsStub() const;
    std::string Text(const char* method, uint32_t child) const; // empty: none
    int Number(const char* method, uint32_t child) const;
    bool Place(uint32_t child, int (&rect)[4]) const; // x, y, width, height from the object's corner
    std::vector<uint32_t> Children() const;
    bool Call(const char* method, uint32_t child) const;

private:
    Atom Ask(const char* method, const uint32_t* child) const; // null after an error

    ScriptVmHost* m_host = nullptr;
    VMObject* m_object = nullptr;
};
