#pragma once

class String;
class VMObject;

// Lists of locales by their names. The first argument is the global object.
class LocaleFunctions {
public:
    static VMObject* localeNames(VMObject* global, String* category);
    static VMObject* preferredLocales(VMObject* global, VMObject* want, VMObject* have, String* category);
};
