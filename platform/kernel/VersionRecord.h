#pragma once

#include "winver.h"

#include <string_view>

// Looks through a program file piece by piece. The record of a program comes
// before those of the libraries that it carries in itself.
class VersionSearch {
public:
    // Records that cross the border of two pieces are found too.
    void Add(std::string_view piece);

    bool Found() const { return m_record.dwSignature != 0; }
    // Nothing better can come.
    bool IsDone() const { return Found() && m_record.dwFileType == VFT_APP; }
    const VS_FIXEDFILEINFO& Record() const { return m_record; }

private:
    void Scan(std::string_view bytes);

    VS_FIXEDFILEINFO m_record {};
    char m_tail[sizeof(VS_FIXEDFILEINFO)];
    size_t m_tailSize = 0;
};
