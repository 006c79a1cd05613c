#include "platform/kernel/CommandLine.h"
#include "platform/kernel/FileAddresses.h"
#include "platform/kernel/KeyFile.h"
#include "platform/kernel/RegistryText.h"
#include "platform/kernel/Text.h"
#include "platform/kernel/TimeZone.h"
#include "platform/kernel/UserDirs.h"
#include "platform/kernel/VersionRecord.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>

namespace {

std::string_view AsText(const uint8_t* data, size_t size)
{
    return { reinterpret_cast<const char*>(data), size };
}

void Require(bool condition)
{
    if (!condition)
        abort();
}

} // namespace

// What was read once is written and read again without a change.
FUZZ_TARGET(Registry)
{
    const std::string written = WriteRegistryText(ReadRegistryText(AsText(data, size)));
    Require(WriteRegistryText(ReadRegistryText(written)) == written);
}

FUZZ_TARGET(DesktopEntry)
{
    DesktopEntry entry;
    if (ReadDesktopEntry(AsText(data, size), entry))
        Require(!entry.command.empty() && !entry.command[0].empty());
    SplitList(FindKey(AsText(data, size), "Default Applications", "x-scheme-handler/http"));
    const std::string folder = FindUserDirectory(AsText(data, size), "XDG_DOCUMENTS_DIR", "/home/user");
    Require(folder.empty() || (folder[0] == '/' && folder != "/home/user" && folder != "/home"));
}

// Whatever another program drags, each path leads to one place.
FUZZ_TARGET(FileAddresses)
{
    for (const std::u16string& path : PathsOfAddressList(AsText(data, size)))
        Require(path[0] == u'\\' && path.find(u'\0') == path.npos);
}

FUZZ_TARGET(TimeZone)
{
    for (const std::string_view rule : { FindZoneRule(AsText(data, size)), AsText(data, size) }) {
        TIME_ZONE_INFORMATION zone;
        if (!ReadZoneRule(rule, 2024, zone))
            continue;
        for (const SYSTEMTIME& date : { zone.StandardDate, zone.DaylightDate })
            Require(
                date.wMonth <= 12 && date.wDay <= 5 && date.wDayOfWeek <= 6 && date.wHour <= 23 && date.wMinute <= 59);
        IsDaylightTime(zone, 2024, 100);
    }
}

// However the file is cut into pieces, the same record comes out.
FUZZ_TARGET(VersionRecord)
{
    const std::string_view file = AsText(data, size);
    VersionSearch whole;
    whole.Add(file);
    const size_t piece = size > 0 ? data[0] % 64 + 1 : 1;
    VersionSearch pieces;
    for (size_t at = 0; at < size && !pieces.IsDone(); at += piece)
        pieces.Add(file.substr(at, piece));
    Require(whole.Found() == pieces.Found());
    Require(whole.Record().dwFileVersionMS == pieces.Record().dwFileVersionMS);
}

FUZZ_TARGET(CommandLine)
{
    std::vector<std::u16string> arguments { u"program" };
    std::u16string line = u"program";
    for (const std::u16string& argument : SplitCommandLine(ToUtf16(AsText(data, size)))) {
        arguments.push_back(argument);
        (line += u' ') += QuoteArgument(argument);
    }
    Require(SplitCommandLine(line) == arguments);
}
