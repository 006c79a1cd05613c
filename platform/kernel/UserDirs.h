#pragma once

#include <string>
#include <string_view>

// The folder that the text of the user's user-dirs.dirs names for the key, such
// as XDG_DOCUMENTS_DIR="$HOME/Papers". Empty when it names none, or one
// that holds all of the home folder: content may write to these folders.
std::string FindUserDirectory(std::string_view text, std::string_view key, const std::string& home);
