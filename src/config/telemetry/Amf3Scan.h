#pragma once

#include <cstddef>
#include <cstdint>

enum class ScanResult {
    whole,
    incomplete, // the bytes end inside the value
    broken,
};

// Finds the end of one AMF3 value, with tables of its own, without making it. Values of
// classes that read themselves have no end that could be seen: they count as broken.
ScanResult ScanAmf3Value(const uint8_t* bytes, size_t size, size_t& length);
