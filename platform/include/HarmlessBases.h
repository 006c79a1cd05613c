#pragma once

// Between these two stand classes whose functions do nothing until a derived class overrides them. They name
// their parameters for the author of that class, so the compiler doesn't warn that they ignore them.
#define HARMLESS_BASES_BEGIN _Pragma("GCC diagnostic push") _Pragma("GCC diagnostic ignored \"-Wunused-parameter\"")
#define HARMLESS_BASES_END _Pragma("GCC diagnostic pop")
