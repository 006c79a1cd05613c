#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Newer movies say what they mean in AMF 3, which older ones can't read.

constexpr size_t kMostOfMessage = 15 << 20; // bytes

// Values one after another, as in a command: those of AMF 3, which have a marker in front, are written in AMF 0. What
// that has no form for, such as bytes, is undefined there, and so is what finds no room.
std::string ToAmf0(std::string_view values, size_t room = kMostOfMessage);

size_t SizeOfAmf3(std::string_view value); // of what comes first, without the marker; 0: nobody knows where it ends
