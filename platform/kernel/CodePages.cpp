#include "SurrogatePairs.h"
#include "platform/kernel/Text.h"
#include "winbase.h"
#include "winnls.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>

namespace {

constexpr UINT kCodePageUser = 3;

bool IsOwnCodePage(UINT codePage)
{
    return codePage == CP_ACP || codePage == kCodePageUser || codePage == CP_UTF8;
}

class Converter {
public:
    explicit Converter(UINT codePage)
    {
        for (const char* pattern : Names(codePage)) {
            char name[32];
            snprintf(name, sizeof name, pattern, codePage);
            UErrorCode error = U_ZERO_ERROR;
            m_converter = ucnv_open(name, &error);
            if (U_SUCCESS(error))
                return;
        }
    }
    ~Converter() { ucnv_close(m_converter); }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    UConverter* Get() const { return m_converter; }

private:
    struct NameList {
        const char* names[3];
        const char* const* begin() const { return names; }
        const char* const* end() const { return std::find(names, names + 3, nullptr); }
    };

    // What the library calls a code page of that number.
    static NameList Names(UINT codePage)
    {
        static constexpr struct {
            UINT codePage;
            const char* name;
        } kOthers[] = {
            { CP_WINANSI, "windows-1252" },
            { 10000, "macintosh" },
            { 20127, "us-ascii" },
            { 20866, "KOI8-R" },
            { 20932, "EUC-JP" },
            { 21866, "KOI8-U" },
            { 50220, "ISO-2022-JP" },
            { 51932, "EUC-JP" },
            { 51949, "EUC-KR" },
            { 54936, "gb18030" },
            { 65000, "UTF-7" },
        };
        for (const auto& other : kOthers) {
            if (other.codePage == codePage)
                return { { other.name } };
        }
        static constexpr const char* kLatin[]
            = { "ISO-8859-1", "ISO-8859-2", "ISO-8859-3", "ISO-8859-4", "ISO-8859-5", "ISO-8859-6", "ISO-8859-7",
                  "ISO-8859-8", "ISO-8859-9", nullptr, nullptr, nullptr, "ISO-8859-13", nullptr, "ISO-8859-15" };
        if (codePage >= 28591 && codePage < 28591 + std::size(kLatin))
            return { { kLatin[codePage - 28591] } };
        return { { "windows-%u", "ibm-%u" } };
    }

    UConverter* m_converter = nullptr;
};

int Fail(DWORD error)
{
    SetLastError(error);
    return 0;
}

// Hands the result out as both calls do.
template <class Char> int HandOut(std::basic_string_view<Char> text, Char* buffer, int size)
{
    if (text.size() > INT32_MAX)
        return Fail(ERROR_INVALID_PARAMETER);
    if (size == 0)
        return int(text.size());
    if (text.size() > size_t(size))
        return Fail(ERROR_INSUFFICIENT_BUFFER);
    std::copy(text.begin(), text.end(), buffer);
    return int(text.size());
}

// What the library says of a conversion into the caller's own buffer. It counts on when that is full.
int Answer(int count, int size, UErrorCode error)
{
    if (count < 0)
        return Fail(ERROR_INVALID_PARAMETER);
    if (error == U_BUFFER_OVERFLOW_ERROR)
        return size == 0 ? count : Fail(ERROR_INSUFFICIENT_BUFFER);
    return U_FAILURE(error) ? Fail(ERROR_NO_UNICODE_TRANSLATION) : count;
}

bool HasLoneSurrogate(std::u16string_view text)
{
    for (size_t i = 0; i < text.size(); i++) {
        if (IsFirstHalf(text[i]) && i + 1 < text.size() && IsSecondHalf(text[i + 1]))
            i++;
        else if (IsFirstHalf(text[i]) || IsSecondHalf(text[i]))
            return true;
    }
    return false;
}

} // namespace

int WINAPI MultiByteToWideChar(UINT codePage, DWORD flags, LPCSTR text, int length, LPWSTR buffer, int size)
{
    if (!text || length == 0 || length < -1 || size < 0 || (size > 0 && !buffer))
        return Fail(ERROR_INVALID_PARAMETER);
    const std::string_view bytes(text, length == -1 ? strlen(text) + 1 : size_t(length));
    const bool strict = flags & MB_ERR_INVALID_CHARS;
    if (IsOwnCodePage(codePage)) {
        if (strict && !IsUtf8(bytes))
            return Fail(ERROR_NO_UNICODE_TRANSLATION);
        return HandOut<WCHAR>(ToUtf16(bytes), buffer, size);
    }
    const Converter converter(codePage);
    if (!converter.Get())
        return Fail(ERROR_INVALID_PARAMETER);
    UErrorCode error = U_ZERO_ERROR;
    if (strict)
        ucnv_setToUCallBack(converter.Get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    const int count = ucnv_toUChars(converter.Get(), buffer, size, bytes.data(), int(bytes.size()), &error);
    return Answer(count, size, error);
}

int WINAPI WideCharToMultiByte(UINT codePage, DWORD flags, LPCWSTR text, int length, LPSTR buffer, int size,
    LPCSTR defaultCharacter, LPBOOL usedDefault)
{
    if (!text || length == 0 || length < -1 || size < 0 || (size > 0 && !buffer))
        return Fail(ERROR_INVALID_PARAMETER);
    const std::u16string_view units(text, length == -1 ? std::u16string_view(text).size() + 1 : size_t(length));
    if (usedDefault)
        *usedDefault = FALSE;
    if (IsOwnCodePage(codePage)) {
        if (flags & WC_ERR_INVALID_CHARS && HasLoneSurrogate(units))
            return Fail(ERROR_NO_UNICODE_TRANSLATION);
        return HandOut<char>(ToUtf8(units), buffer, size);
    }
    const Converter converter(codePage);
    if (!converter.Get())
        return Fail(ERROR_INVALID_PARAMETER);

    // What has no byte becomes the default character, which is how one sees that it was used.
    UErrorCode error = U_ZERO_ERROR;
    const char* substitute = defaultCharacter ? defaultCharacter : "?";
    ucnv_setSubstChars(converter.Get(), substitute, int8_t(std::min<size_t>(strlen(substitute), 2)), &error);
    error = U_ZERO_ERROR;
    if (usedDefault) {
        ucnv_setFromUCallBack(converter.Get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
        ucnv_fromUChars(converter.Get(), nullptr, 0, units.data(), int(units.size()), &error);
        *usedDefault = U_FAILURE(error) && error != U_BUFFER_OVERFLOW_ERROR;
        error = U_ZERO_ERROR;
        ucnv_setFromUCallBack(converter.Get(), UCNV_FROM_U_CALLBACK_SUBSTITUTE, nullptr, nullptr, nullptr, &error);
    }
    const int count = ucnv_fromUChars(converter.Get(), buffer, size, units.data(), int(units.size()), &error);
    return Answer(count, size, error);
}

UINT WINAPI GetACP()
{
    return CP_UTF8;
}

// Asked only to find code pages in which two bytes make a character.
BOOL WINAPI GetCPInfo(UINT, LPCPINFO information)
{
    *information = { 1, { '?', 0 }, {} };
    return TRUE;
}

BOOL WINAPI IsDBCSLeadByte(BYTE)
{
    return FALSE; // UTF-8 has none
}

DWORD WINAPI CharUpperBuffW(LPWSTR text, DWORD length)
{
    std::transform(text, text + length, text, [](WCHAR unit) { return WCHAR(u_toupper(unit)); });
    return length;
}

DWORD WINAPI CharLowerBuffW(LPWSTR text, DWORD length)
{
    std::transform(text, text + length, text, [](WCHAR unit) { return WCHAR(u_tolower(unit)); });
    return length;
}
