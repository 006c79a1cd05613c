// Carries the precompiled headers of common_headers; see House.cmake.
