#include "memory/PageHeap.h"
#include "net/CrackedURL.h"
#include "tools/testkit/Fuzz.h"

#include <string>

// Whatever is accepted means the same when it is read again.
FUZZ_TARGET(CrackedURL)
{
    if (!PageHeap::Get() && !PageHeap::Create())
        return;
    const std::string text(reinterpret_cast<const char*>(data), size);
    CrackedURL base, url, again;
    CrackURL("http://host/folder/file?query", base);
    if (!url.SetUrlRelativeTo(text.c_str(), &base))
        return;
    if (!again.SetUrlRelativeTo(url.text.Text(), nullptr) || !again.host.Equals(url.host) || again.port != url.port)
        __builtin_trap();
}
