#pragma once

#include <string_view>

namespace scriptc {

// Looks for the name that is most like one that isn't there, or isn't understood: a letter or two may be wrong,
// missing, too many or in the wrong order, and big and small ones are alike.
class NearestName {
public:
    // Shorter names than `shortest` are too often like others: only the size of their letters may differ.
    explicit NearestName(std::string_view name, size_t shortest = 5);
    void Consider(std::string_view other);
    std::string_view Found() const { return m_found; } // empty: nothing is like it

private:
    const std::string_view m_name;
    size_t m_most; // letters that may differ
    std::string_view m_found;
    size_t m_distance;
};

} // namespace scriptc
