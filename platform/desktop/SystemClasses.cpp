#include "platform/desktop/SystemClasses.h"

const WNDCLASSEXW* FindSystemClass(std::u16string_view)
{
    return nullptr;
}
