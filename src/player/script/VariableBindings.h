#pragma once

#include "memory/CharString.h"

class Collector;
class EditTextHooks;
class ScriptPlayer;

// Text fields that show variables, by the variables' full dotted paths from a level 0
// (MovieLevels::HomeOf). Neither is kept alive.
class VariableBindings {
public:
    ~VariableBindings();

    bool IsEmpty() const { return !m_first; }
    void Bind(const ScriptPlayer* home, const char* path, EditTextHooks* field);
    void Unbind(const char* path, EditTextHooks* field); // a null path: all of the field's
    void NoteChange(const ScriptPlayer* home, const char* path, bool caseCounts);
    EditTextHooks* Find(const ScriptPlayer* home, const char* path) const; // the newest; null: none
    void SyncChanged();                                                    // tells the fields
    void DropDead(Collector* collector);                                   // that it is about to destroy

private:
    struct Binding;

    Binding* m_first = nullptr;
};
