#include "scriptapi/automation/ActionGenerator.h"

#include "player/input/TestActions.h"
#include "vm/String.h"

void ActionGeneratorClass::doKey(String* type, int32_t keyCode)
{
    DoTestKey(*player(), Utf8StringCopy(type).c_str(), keyCode);
}

void ActionGeneratorClass::doMouse(String* type, double x, double y, int32_t lines)
{
    DoTestMouse(*player(), Utf8StringCopy(type).c_str(), x, y, lines);
}
