#pragma once

#include "platform/desktop/DisplayLink.h"

// The picture in a file of icons or cursors that is nearest to a size. Null when it
// holds none that is stored as plain pixels.
std::shared_ptr<const IconPicture> ReadIconFile(const BYTE* data, size_t size, int wantedSize);

// A picture of the system: IDI_ERROR, ...; null for another number.
std::shared_ptr<const IconPicture> SystemIcon(WORD number);
