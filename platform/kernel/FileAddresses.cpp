#include "platform/kernel/FileAddresses.h"

#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <unistd.h>

namespace {

constexpr size_t kMostPaths = 10000;

int HexValue(char digit)
{
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    const char letter = char(digit | 32);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

std::string WithoutPercents(std::string_view text)
{
    std::string out;
    for (size_t i = 0; i < text.size(); i++) {
        const int high = text[i] == '%' && i + 2 < text.size() ? HexValue(text[i + 1]) : -1;
        const int low = high >= 0 ? HexValue(text[i + 2]) : -1;
        out += low >= 0 ? char(high << 4 | low) : text[i];
        i += low >= 0 ? 2 : 0;
    }
    return out;
}

} // namespace

bool IsThisMachine(std::string_view host)
{
    char name[256] = {};
    return host.empty() || EqualIgnoringCase(host, "localhost")
        || (gethostname(name, sizeof name - 1) == 0 && EqualIgnoringCase(host, name));
}

std::u16string PathOfFileAddress(std::string_view address)
{
    constexpr std::string_view kScheme = "file:";
    if (!EqualIgnoringCase(address.substr(0, kScheme.size()), kScheme))
        return {};
    address.remove_prefix(kScheme.size());
    if (address.starts_with("//")) {
        address.remove_prefix(2);
        const size_t length = address.find('/');
        if (length == address.npos || !IsThisMachine(address.substr(0, length)))
            return {};
        address.remove_prefix(length);
    }
    const std::string path = WithoutPercents(address);
    // A backslash separates in the program's form: such a name would lead to another file.
    const bool isNamed = path.starts_with('/') && path.find('\\') == path.npos && path.find('\0') == path.npos;
    return isNamed ? FromNativePath(path) : std::u16string();
}

std::vector<std::u16string> PathsOfAddressList(std::string_view list)
{
    std::vector<std::u16string> paths;
    while (!list.empty() && paths.size() < kMostPaths) {
        const size_t length = std::min(list.find_first_of("\r\n"), list.size());
        std::u16string path = PathOfFileAddress(list.substr(0, length));
        if (!path.empty())
            paths.push_back(std::move(path));
        list.remove_prefix(std::min(length + 1, list.size()));
    }
    return paths;
}
