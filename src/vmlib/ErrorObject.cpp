#include "vmlib/ErrorObject.h"

#include "vm/CompatibilitySwitches.h"
#include "vm/ScriptVTable.h"
#include "vm/String.h"
#include "vm/VMCore.h"
#include "vmlib/TextWriter.h"

ErrorClass::ErrorClass(ScriptVTable* classVTable)
    : ClassClosure(classVTable)
{
    set_prototype(instanceVTable()->creationProc(this));
}

String* ErrorClass::getErrorMessage(int32_t id)
{
    return core()->getErrorMessage(ScriptError(id));
}

ErrorObject::ErrorObject(ScriptVTable* vtable, VMObject* prototype)
    : VMObject(vtable, prototype)
    , m_stackTrace(core()->newStackTrace())
{
}

bool ErrorObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_stackTrace);
    return VMObject::gcTrace(collector, cursor);
}

static String* TextOfTrace(VMCore* core, StackTrace* trace)
{
    if (trace->text())
        return trace->text();
    StringOutputStream stream(core->collector);
    TextWriter writer(&stream);
    for (uint32_t i = 0; i < trace->entryCount(); i++) {
        if (!trace->method(i))
            continue;
        writer.writeText(stream.length() ? "\n\tat " : "\tat ");
        writer.writeMethodName(trace->method(i));
    }
    trace->setText(String::createUTF8(core, stream.text(), int(stream.length())));
    return trace->text();
}

String* ErrorObject::getStackTrace()
{
    VMCore* const core = this->core();
    if (!core->currentCompatibility()->has(CompatibilitySwitches::kErrorStacks))
        return nullptr;
    String* const text = core->concatStrings(core->toStringValue(toAtom()), core->newStaticStringLatin1("\n"));
    return m_stackTrace ? core->concatStrings(text, TextOfTrace(core, m_stackTrace)) : text;
}
