#pragma once

#include "memory/CharString.h"
#include "player/script/ScriptValue.h"

class RichEdit;
class ScriptThread;
struct VariablePlace;

// The variable of a timeline that a field of SL1 and SL2 content shows: both follow each other.
class FieldVariable {
public:
    explicit FieldVariable(RichEdit& field)
        : m_field(field)
    {
    }

    const CharString& GetName() const { return m_name; }
    void SetName(const char* name); // empty: none
    void Sync();                    // the field shows what the variable holds
    void Update();                  // which gets what the field holds
    bool Shows(const VariablePlace& variable);
    ScriptThread* GetTimeline() const; // that the field lies on; null in SL3 content

private:
    VariablePlace Find() const;
    void Store(const VariablePlace& variable);

    RichEdit& m_field;
    CharString m_name;
    ScriptValue m_scriptName; // the same for scripts
    ScriptValue m_value;      // as the field shows it
    bool m_isFound = false;
    bool m_isSyncing = false;
};
