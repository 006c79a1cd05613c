#include "player/script/VariableBindings.h"

#include "display/TextHooks.h"
#include "memory/CStrings.h"
#include "memory/Collector.h"
#include "player/CoreHooks.h"

#include <utility>

struct VariableBindings::Binding : FixedObject {
    Binding* next;
    const ScriptPlayer* home;
    CharString path;
    EditTextHooks* field;
    bool changed;
    bool due;
};

VariableBindings::~VariableBindings()
{
    while (Binding* binding = m_first) {
        m_first = binding->next;
        delete binding;
    }
}

void VariableBindings::Bind(const ScriptPlayer* home, const char* path, EditTextHooks* field)
{
    m_first = new Binding { {}, m_first, home, path, field, false, false };
}

void VariableBindings::Unbind(const char* path, EditTextHooks* field)
{
    for (Binding** link = &m_first; *link;) {
        Binding* binding = *link;
        if (binding->field == field && (!path || binding->path.Equals(path))) {
            *link = binding->next;
            delete binding;
        } else {
            link = &binding->next;
        }
    }
}

void VariableBindings::NoteChange(const ScriptPlayer* home, const char* path, bool caseCounts)
{
    for (Binding* binding = m_first; binding; binding = binding->next) {
        if (binding->home == home)
            binding->changed
                |= caseCounts ? binding->path.Equals(path) : CStringsEqualNoCase(binding->path.Text(), path);
    }
}

EditTextHooks* VariableBindings::Find(const ScriptPlayer* home, const char* path) const
{
    for (Binding* binding = m_first; binding; binding = binding->next) {
        if (binding->home == home && CStringsEqualNoCase(binding->path.Text(), path))
            return binding->field;
    }
    return nullptr;
}

void VariableBindings::SyncChanged()
{
    for (Binding* binding = m_first; binding; binding = binding->next)
        binding->due = std::exchange(binding->changed, false);
    // A field may bind and unbind others: each time the search begins anew.
    for (Binding* binding = m_first; binding;) {
        if (!std::exchange(binding->due, false)) {
            binding = binding->next;
            continue;
        }
        binding->field->SyncVariable();
        binding = m_first;
    }
}

void VariableBindings::DropDead(Collector* collector)
{
    for (Binding** link = &m_first; *link;) {
        Binding* binding = *link;
        if (collector->IsMarked(binding->field)) {
            link = &binding->next;
        } else {
            *link = binding->next;
            delete binding;
        }
    }
}
