// What the program carries besides its code.

#include "platform/kernel/Resources.h"

#include <iterator>

namespace {

constexpr char16_t kSlowScript[] = u"A script in this movie makes the player run slowly. If it goes on, your computer "
                                   u"may stop responding. Do you want to abort the script?";
constexpr char16_t kPlayerName[] = u"Orvex Zyrel Player";
constexpr char16_t kOtherRuns[] = u"The add-in is still running. Close it and try again.";
constexpr char16_t kUninstall[] = u"Orvex Parlavo Add-in";

template <size_t size> constexpr ResourceEntry String(WORD number, const char16_t (&text)[size])
{
    return { ResourceType::String, number, 0, text, DWORD(sizeof text) };
}

// Sorted by type, number and language.
constexpr ResourceEntry kEntries[] = {
    String(104, kSlowScript),
    String(105, kPlayerName),
    String(274, kOtherRuns),
    String(275, kUninstall),
};

} // namespace

const ResourceTable& ProgramResources()
{
    static constexpr ResourceTable kTable = { kEntries, std::size(kEntries) };
    return kTable;
}
