#include "rirur/ProcessApi.h"

#include "memory/ZyrelFileString.h"

#include "windows.h"

std::string ToUtf8Text(std::u16string_view text)
{
    ZyrelFileString converted;
    converted.SetUTF16(std::u16string(text).c_str());
    return converted.GetUTF8();
}

std::u16string ToUtf16Text(std::string_view text)
{
    return ZyrelFileString(std::string(text).c_str()).GetUTF16();
}

std::u16string ToLabelText(std::u16string_view text)
{
    std::u16string label;
    for (const char16_t unit : text)
        label.append(unit == u'&' ? 2 : 1, unit);
    return label;
}

std::string ToLowerText(std::string_view text)
{
    std::u16string wide = ToUtf16Text(text);
    CharLowerBuffW(wide.data(), DWORD(wide.size()));
    return ToUtf8Text(wide);
}

ProcessImage GetProcessImageInfo(uint32_t processId)
{
    constexpr DWORD kRoom = 4096;
    ProcessImage image;
    const HANDLE process
        = processId ? OpenProcess(PROCESS_QUERY_INFORMATION | PROCESS_VM_READ, FALSE, processId) : nullptr;
    if (!process)
        return image;
    std::u16string path(kRoom, u'\0');
    DWORD length = kRoom;
    if (QueryFullProcessImageNameW(process, 0, path.data(), &length)) {
        path.resize(length);
        image.name = ToLowerText(ToUtf8Text(path.substr(path.rfind(u'\\') + 1)));
        image.path = std::move(path);
    }
    BOOL is32Bit = TRUE;
    IsWow64Process(process, &is32Bit);
    image.is32Bit = is32Bit;
    CloseHandle(process);
    return image;
}
