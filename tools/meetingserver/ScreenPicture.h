#pragma once

#include <string>
#include <string_view>
#include <vector>

// What a shared screen shows now. Its video sends each piece of the picture only when that has
// changed, and hardly ever all of them: a client that comes later, or had no room for some, needs
// the last of each.
class ScreenPicture {
public:
    bool Take(std::string_view video); // false: it is of another kind, and not taken
    std::string Whole() const;         // as a video message that needs no others; empty: none yet

private:
    std::string m_sizes;               // of the picture and its pieces
    size_t m_count = 0;                // of its pieces
    std::vector<std::string> m_pieces; // those that have come, with their lengths in front
    size_t m_bytes = 0;                // of them
};
