#include "platform/kernel/Resources.h"

// Linked only into programs that define none themselves.
const ResourceTable& ProgramResources()
{
    static constexpr ResourceTable kNone;
    return kNone;
}
