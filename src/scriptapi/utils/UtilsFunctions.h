#pragma once

#include "vm/VMObject.h"

// The functions of zyrel.utils. The first argument is the global object that they stand on.
class UtilsFunctions {
public:
    static int32_t getTimer(VMObject* global); // ms since the player started
    static Atom getDefinitionByName(VMObject* global, String* name);
    static String* getAliasName(VMObject* global, Atom value);
    static String* escapeMultiByte(VMObject* global, String* value);
    static String* unescapeMultiByte(VMObject* global, String* value);
};
