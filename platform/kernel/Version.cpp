#include "platform/kernel/Text.h"
#include "platform/kernel/VersionRecord.h"
#include "winbase.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

bool FindVersion(LPCWSTR path, VS_FIXEDFILEINFO& record)
{
    const HANDLE file = CreateFileW(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return false;
    VersionSearch search;
    std::vector<char> piece(1 << 20);
    DWORD size = 0;
    while (!search.IsDone() && ReadFile(file, piece.data(), DWORD(piece.size()), &size, nullptr) && size > 0)
        search.Add({ piece.data(), size });
    CloseHandle(file);
    if (!search.Found())
        SetLastError(ERROR_RESOURCE_DATA_NOT_FOUND);
    record = search.Record();
    return search.Found();
}

bool Query(LPCVOID block, bool isRoot, LPVOID* value, PUINT size)
{
    const VS_FIXEDFILEINFO* record = static_cast<const VS_FIXEDFILEINFO*>(block);
    if (!isRoot || !block || record->dwSignature != VS_FFI_SIGNATURE) {
        SetLastError(ERROR_RESOURCE_TYPE_NOT_FOUND);
        return false;
    }
    *value = const_cast<VS_FIXEDFILEINFO*>(record);
    if (size)
        *size = sizeof *record;
    return true;
}

} // namespace

void VersionSearch::Add(std::string_view piece)
{
    // The end of the last piece with the beginning of this one.
    const size_t fromPiece = std::min(piece.size(), sizeof(VS_FIXEDFILEINFO) - 1);
    std::string border(m_tail, m_tailSize);
    border.append(piece.substr(0, fromPiece));
    Scan(border);
    Scan(piece);

    if (piece.size() < sizeof(VS_FIXEDFILEINFO) - 1)
        piece = border;
    const std::string_view tail = piece.substr(piece.size() - std::min(piece.size(), sizeof(VS_FIXEDFILEINFO) - 1));
    m_tailSize = tail.size();
    memcpy(m_tail, tail.data(), tail.size());
}

// The program holds the signature in its code as well, so the rest must fit.
void VersionSearch::Scan(std::string_view bytes)
{
    static constexpr DWORD kSignature = VS_FFI_SIGNATURE;
    const std::string_view signature(reinterpret_cast<const char*>(&kSignature), sizeof kSignature);
    for (size_t at = bytes.find(signature); at != bytes.npos && !IsDone(); at = bytes.find(signature, at + 1)) {
        VS_FIXEDFILEINFO record;
        if (bytes.size() - at < sizeof record)
            return;
        memcpy(&record, bytes.data() + at, sizeof record);
        const bool isRecord = record.dwStrucVersion == VS_FFI_STRUCVERSION
            && (record.dwFileType == VFT_APP || record.dwFileType == VFT_DLL);
        if (isRecord && (!Found() || record.dwFileType == VFT_APP))
            m_record = record;
    }
}

DWORD WINAPI GetFileVersionInfoSizeW(LPCWSTR path, LPDWORD unused)
{
    if (unused)
        *unused = 0;
    VS_FIXEDFILEINFO record;
    return FindVersion(path, record) ? sizeof record : 0;
}

DWORD WINAPI GetFileVersionInfoSizeA(LPCSTR path, LPDWORD unused)
{
    return GetFileVersionInfoSizeW(ToUtf16(path).c_str(), unused);
}

BOOL WINAPI GetFileVersionInfoW(LPCWSTR path, DWORD, DWORD size, LPVOID block)
{
    VS_FIXEDFILEINFO record;
    if (!FindVersion(path, record))
        return FALSE;
    if (size < sizeof record) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    memcpy(block, &record, sizeof record);
    return TRUE;
}

BOOL WINAPI GetFileVersionInfoA(LPCSTR path, DWORD unused, DWORD size, LPVOID block)
{
    return GetFileVersionInfoW(ToUtf16(path).c_str(), unused, size, block);
}

BOOL WINAPI VerQueryValueW(LPCVOID block, LPCWSTR path, LPVOID* value, PUINT size)
{
    return Query(block, View(path) == u"\\", value, size);
}

BOOL WINAPI VerQueryValueA(LPCVOID block, LPCSTR path, LPVOID* value, PUINT size)
{
    return Query(block, std::string_view(path) == "\\", value, size);
}
