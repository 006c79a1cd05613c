#pragma once

#include "memory/CharString.h"

class Collector;
class EditTextHooks;

// Text fields that show variables, by the variables' full dotted paths. The fields are not
// kept alive.
class VariableBindings {
public:
    ~VariableBindings();

    bool IsEmpty() const { return !m_first; }
    void Bind(const char* path, EditTextHooks* field);
    void Unbind(const char* path, EditTextHooks* field); // a null path: all of the field's
    void NoteChange(const char* path, bool caseCounts);
    EditTextHooks* Find(const char* path) const; // the newest; null: none
    void SyncChanged();                          // tells the fields
    void DropDead(Collector* collector);         // that it is about to destroy

private:
    struct Binding;

    Binding* m_first = nullptr;
};
