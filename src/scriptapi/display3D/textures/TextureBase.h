#pragma once

#include "Player/slots/display3D.textures.h"
#include "scriptapi/display3D/Buffers3D.h"
#include "scriptapi/events/EventDispatcher.h"

class BitmapDataObject;

// Both kinds of textures.
class TextureBaseObject final : public ResourceOwner3D<EventDispatcherObject, TextureBase3D> {
public:
    using ResourceOwner3D::ResourceOwner3D;

    void _uploadBitmap(BitmapDataObject* source, uint32_t side, uint32_t level);
    void _uploadBytes(ByteArrayObject* data, uint32_t offset, uint32_t side, uint32_t level);

private:
    void checkLevel(uint32_t side, uint32_t level) const;
};
