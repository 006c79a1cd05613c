/*
 * Answers the Windows resource calls from the table linked into the program. An HRSRC is simply a
 * pointer to a table entry and the loaded resource is that entry's data pointer, so nothing is
 * copied and nothing needs to be freed. The module handle is ignored, and each search ends in
 * FindResourceEntry().
 */
#include "platform/kernel/Resources.h"

#include "winbase.h"
#include "winnls.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace {

constexpr LANGID kEnglish = 0x0409;

// All languages of one resource.
std::span<const ResourceEntry> FindEntries(ResourceType type, WORD number)
{
    const ResourceTable& table = ProgramResources();
    const std::span entries(table.entries, table.entryCount);
    // Type and number form one key in the order of the table: type 6 with number 5 is 0x00060005.
    const auto key = [](const ResourceEntry& entry) { return DWORD(entry.type) << 16 | entry.number; };
    // A binary search, which finds entries only while the table is sorted.
    const auto found = std::ranges::equal_range(entries, DWORD(type) << 16 | number, {}, key);
    return { found.begin(), found.end() };
}

} // namespace

const ResourceEntry* FindResourceEntry(ResourceType type, WORD number, LANGID language)
{
    const std::span<const ResourceEntry> entries = FindEntries(type, number);
    const auto find = [entries](auto matches) -> const ResourceEntry* {
        const auto found = std::ranges::find_if(entries, matches, &ResourceEntry::language);
        return found == entries.end() ? nullptr : &*found;
    };
    // Each language is tried exactly and then by its primary part before the next one gets its
    // turn. So 0x0807 accepts an entry for 0x0407, as both have the primary language 7.
    for (const LANGID wanted : { language, GetUserDefaultUILanguage(), kEnglish }) {
        // 0 means no wish; searching for it would put the entry for every language before the
        // user's own.
        if (wanted == 0)
            continue;
        if (const ResourceEntry* exact = find([=](LANGID l) { return l == wanted; }))
            return exact;
        if (const ResourceEntry* similar = find([=](LANGID l) { return PRIMARYLANGID(l) == PRIMARYLANGID(wanted); }))
            return similar;
    }
    return entries.empty() ? nullptr : &entries.front(); // that for every language comes first
}

HRSRC WINAPI FindResourceW(HMODULE module, LPCWSTR name, LPCWSTR type)
{
    return FindResourceExW(module, type, name, 0);
}

HRSRC WINAPI FindResourceExW(HMODULE, LPCWSTR type, LPCWSTR name, WORD language)
{
    const ResourceEntry* entry = nullptr;
    // Entries have only numbers, so a name given as text is never found.
    if (IS_INTRESOURCE(type) && IS_INTRESOURCE(name))
        entry = FindResourceEntry(ResourceType(WORD(ULONG_PTR(type))), WORD(ULONG_PTR(name)), language);
    if (!entry)
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return reinterpret_cast<HRSRC>(const_cast<ResourceEntry*>(entry));
}

HGLOBAL WINAPI LoadResource(HMODULE, HRSRC resource)
{
    return resource ? const_cast<void*>(reinterpret_cast<const ResourceEntry*>(resource)->data) : nullptr;
}

LPVOID WINAPI LockResource(HGLOBAL resource)
{
    return resource;
}

DWORD WINAPI SizeofResource(HMODULE, HRSRC resource)
{
    return resource ? reinterpret_cast<const ResourceEntry*>(resource)->size : 0;
}

int WINAPI LoadStringW(HINSTANCE, UINT id, LPWSTR buffer, int size)
{
    // A larger id would be cut to 16 bits and find another string: 0x10001 would become 1.
    const ResourceEntry* entry = id <= 0xffff ? FindResourceEntry(ResourceType::String, WORD(id)) : nullptr;
    if (!entry) {
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
        if (size > 0)
            *buffer = 0;
        return 0;
    }
    const std::u16string_view text = static_cast<const WCHAR*>(entry->data);
    if (size <= 0)
        return 0;
    // Leaves room for the final 0: a size of 5 gives 4 characters of a longer text.
    const size_t length = std::min(text.size(), size_t(size) - 1);
    std::copy_n(text.data(), length, buffer);
    buffer[length] = 0;
    return int(length);
}
