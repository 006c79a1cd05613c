#include "scriptapi/crypto/CryptoFunctions.h"

#include "net/Digests.h"
#include "vm/Toplevel.h"
#include "vm/lib/ByteArray.h"

ByteArrayObject* CryptoFunctions::generateRandomBytes(VMObject* global, uint32_t count)
{
    constexpr uint32_t kMost = 1024;
    if (count == 0)
        return nullptr;
    if (count > kMost)
        global->toplevel()->throwError(ScriptError::InvalidParameter);
    auto* const bytes
        = static_cast<ByteArrayObject*>(global->toplevel()->builtinClasses()->getClass("ByteArray")->newObject());
    bytes->set_length(count);
    const int result = PlatformRandomSource().Fill(bytes->makeWritable(), count);
    if (result != PlatformRandomSource::kOk)
        global->toplevel()->throwError(ScriptError::NoRandomBytes);
    return bytes;
}
