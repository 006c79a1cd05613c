#include "platform/desktop/DisplayLink.h"
std::unique_ptr<DisplayLink> OpenX11Display()
{
    return nullptr;
}
