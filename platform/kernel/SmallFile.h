#pragma once

#include <optional>
#include <string>

// Settings and lists that other programs may replace at any time.

constexpr size_t kLargestSmallFile = 16 << 20;

// The content of a regular file: an empty one when it is missing, none when it
// is there but cannot be read or is too large.
std::optional<std::string> ReadSmallFile(const std::string& nativePath);

// Replaces the file in one step, so that readers see the old or the new content.
bool ReplaceSmallFile(const std::string& nativePath, const std::string& content);
