#pragma once

#include <cstddef>
#include <cstdint>

// The simple name of a class, as an argument of a template:
//
//   template <ClassName name> uint32_t PlayerClassId();
//
// Each embedded block defines such a function for its classes, PlayerClassId<"Point">()
// and so on. A name that it doesn't have is an error of the linker, and a new class
// compiles nothing again that uses others.
template <size_t length> struct ClassName {
    constexpr ClassName(const char (&name)[length])
    {
        for (size_t i = 0; i < length; i++)
            text[i] = name[i];
    }
    char text[length];
};
