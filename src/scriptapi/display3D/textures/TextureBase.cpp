#include "scriptapi/display3D/textures/TextureBase.h"

#include "raster/PlayerBitmapData.h"
#include "scriptapi/display/BitmapData.h"

#include <algorithm>

void TextureBaseObject::checkLevel(uint32_t side, uint32_t level) const
{
    const TextureBase3D& texture = *resource();
    if (side >= uint32_t(texture.Faces()))
        toplevel()->throwArgumentError(3673);
    if (level >= uint32_t(CountMipLevels(texture.Width(), texture.Height())))
        toplevel()->throwArgumentError(3674);
}

void TextureBaseObject::_uploadBitmap(BitmapDataObject* source, uint32_t side, uint32_t level)
{
    toplevel()->checkNullArgument(source, "source");
    if (!resource())
        return;
    requireContext();
    checkLevel(side, level);
    const BitmapImage& image = source->pixels().image;
    resource()->UploadLevel(int(side), int(level), image.pixels, image.rowBytes, kBgra, uint32_t(image.width),
        uint32_t(image.height), false);
}

void TextureBaseObject::_uploadBytes(ByteArrayObject* data, uint32_t offset, uint32_t side, uint32_t level)
{
    constexpr uint32_t kPixelBytes = 4;

    toplevel()->checkNullArgument(data, "data");
    if (!resource())
        return;
    requireContext();
    checkLevel(side, level);
    const uint32_t width = std::max(resource()->Width() >> level, 1u);
    const uint32_t height = std::max(resource()->Height() >> level, 1u);
    const uint8_t* const pixels = bytesAt(data, offset, int64_t(width) * height * kPixelBytes);
    resource()->UploadLevel(
        int(side), int(level), pixels, int(width * kPixelBytes), resource()->Format(), width, height, false);
}
