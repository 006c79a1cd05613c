#include "config/AdminConfig.h"
#include "config/CoreGlobals.h"
#include "config/Signatures.h"
#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/PlayerTrace.h"

// A file of the given folder as text; null when absent, unreadable or above 64 KB.
static uint8_t* ReadText(PlatformFileSystem& files, const ZyrelFileString& folder, const char* name, uint32_t& size)
{
    constexpr int64_t kLargest = 64 * 1024;
    ZyrelFileString path = folder;
    path.AppendPath(name);
    int64_t length;
    return files.FileSize(path, length) && length <= kLargest ? files.ReadFileContents(path, size) : nullptr;
}

// The text is only handed to scripts; nothing here acts on it.
void CoreGlobals::ReadSignedScreenShareConfig(PlatformFileSystem& files, const ZyrelFileString& folder)
{
    enum Status { kNoText = 1, kNoSignature = 2, kNoLibrary = 4, kBadSignature = 8 };

    uint32_t signedSize = 0, plainSize = 0, contentSize = 0;
    uint8_t* content = nullptr;
    uint8_t* const message = ReadText(files, folder, "ss.sgn", signedSize);
    const ZyrelFileString root(config.codeSignRootCert.Text());
    int status = 0;
    if (!message
        || !files.paths.VerifyMessage(message, signedSize, &content, &contentSize, root.GetUTF16(), false, true)) {
        PlayerTrace("**********Sig file validation failed*************\n");
        content = ReadText(files, folder, "ss.cfg", plainSize);
        contentSize = plainSize;
        status = (content ? 0 : kNoText) | (message ? 0 : kNoSignature);
        if (status == 0)
            status = kBadSignature | (IsSignatureCheckAvailable() ? 0 : kNoLibrary);
    }
    screenShareConfigText.Format("Status = %d\r\n", status);
    if (testAutomation)
        screenShareConfigText.Append("Is64Bit = 0\r\n");
    screenShareConfigText.AppendN(reinterpret_cast<const char*>(content), int(contentSize));
    FixedFree(content);
    FixedFree(message);
}
