#pragma once

#include "windef.h"

#include <cstddef>

// What is linked into a program besides its code, in one table.
//
// A program defines ProgramResources() in an object of its own, not in a library.
// One that does not, such as a test, has none.

enum class ResourceType : WORD {
    Cursor = 1,
    Bitmap = 2,
    Icon = 3,
    Menu = 4,
    Dialog = 5,
    String = 6,
    Accelerators = 9,
    Version = 16,
    TypeLibrary = 0x100,
    Library = 300, // the file of a library
};

// data leads to a record below, or to the bytes of a file.
struct ResourceEntry {
    ResourceType type;
    WORD number;
    LANGID language; // 0: for every language
    const void* data;
    DWORD size;
};

// Menu: an array that ends with an item without text and popup. A separator has
// an empty text.
struct MenuItemResource {
    const WCHAR* text;
    WORD id;
    WORD flags; // MF_GRAYED, MF_CHECKED
    const MenuItemResource* popup;
};

// Dialog, in dialog units. DialogBoxIndirectParamW() takes it, too.
struct DialogControlResource {
    const WCHAR* className;
    const WCHAR* text;
    WORD id;
    DWORD style;
    DWORD extendedStyle;
    SHORT x, y, width, height;
};

// Whether a dialog's answer allows, shares, overwrites or prints something: then it is taken only from a user who
// had time to read it. There is no default, so that a dialog which doesn't say it doesn't compile.
class IsQuestion {
public:
    explicit constexpr IsQuestion(bool isOne)
        : m_isOne(isOne)
    {
    }
    explicit constexpr operator bool() const { return m_isOne; }

private:
    bool m_isOne;
};

struct DialogResource {
    const WCHAR* title;
    DWORD style;
    DWORD extendedStyle;
    SHORT x, y, width, height;
    WORD pointSize;
    const WCHAR* fontName;
    const DialogControlResource* controls;
    WORD controlCount;
    IsQuestion isQuestion;
};

// Accelerators: an array; the entry's size tells how many.
struct AcceleratorResource {
    BYTE flags; // FVIRTKEY, FCONTROL, FALT, FSHIFT
    WORD key;
    WORD command;
};

struct TypeLibraryResource {
    GUID libraryId;
    GUID interfaceId;
    WORD majorVersion;
    WORD minorVersion;
};

// A library whose code is part of the program. LoadLibraryW() finds it by its
// name, without ".dll".
struct ProgramLibrary {
    struct Export {
        const char* name;
        void (*address)();
    };

    const char* name;
    const Export* exports;
    size_t exportCount;
};

struct ResourceTable {
    const ResourceEntry* entries = nullptr; // sorted by type, number and language
    size_t entryCount = 0;
    const ProgramLibrary* libraries = nullptr;
    size_t libraryCount = 0;
};

const ResourceTable& ProgramResources();

// The entry in the language, else in that of the user, in English, or in any.
// Null when there is none at all.
const ResourceEntry* FindResourceEntry(ResourceType type, WORD number, LANGID language = 0);
