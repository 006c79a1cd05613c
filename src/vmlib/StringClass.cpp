#include "vmlib/StringClass.h"

#include "vm/VMCore.h"

StringClass::StringClass(ScriptVTable* classVTable)
    : ClassClosure(classVTable)
{
    createPrototype();
}

Atom StringClass::construct(int argc, Atom* argv)
{
    return Atom::Of(argc > 0 ? core()->toStringValue(argv[1]) : core()->strings.empty);
}

String* StringClass::fromCharCode(const Atom* codes, int count)
{
    String* text = core()->strings.empty;
    for (int i = 0; i < count; i++) {
        const char16_t unit = char16_t(codes[i].toInt32());
        text = text->appendString(core()->newStringUTF16(&unit, 1));
    }
    return text;
}
