// What people want to know of a film: its title, its picture, its chapters.

#include "media/file/Mp4Boxes.h"
#include "media/file/Mp4Movie.h"

#include <algorithm>

static constexpr size_t kMostTags = 256;

static void ReadItem(uint32_t name, const BoxSpan& content, Mp4Movie& movie)
{
    enum : uint32_t { kImplicit = 0, kText = 1, kJpeg = 13, kPng = 14, kInteger = 21 };
    constexpr size_t kMostText = 65535;
    constexpr size_t kMostPicture = 4194304;
    constexpr size_t kMostNumbers = 64;
    ForEachBox(content, [&](uint32_t type, const BoxSpan& atom) {
        SerialStream in(atom.data, atom.size);
        Mp4Tag tag;
        tag.name = name;
        tag.type = in.ReadU32();
        in.ReadU32();
        if (type != FourCC("data") || in.Failed() || movie.tags.size() == kMostTags)
            return true;
        if (name == FourCC("purl") || name == FourCC("egid"))
            tag.type = kText;
        const size_t left = size_t(in.Remaining());
        const bool isPair = name == FourCC("trkn") || name == FourCC("disk");
        switch (tag.type) {
        case kImplicit:
            if (isPair && left > 5) {
                in.ReadU16();
                tag.numbers = { in.ReadU16(), in.ReadU16() };
                break;
            }
            [[fallthrough]];
        case kInteger:
            while (in.Remaining() && tag.numbers.size() < kMostNumbers) {
                uint32_t number = 0;
                for (int i = 0; i < 4 && in.Remaining(); i++)
                    number = number << 8 | in.ReadByte();
                tag.numbers.push_back(number);
            }
            break;
        case kText:
        case kJpeg:
        case kPng: {
            const size_t size = std::min(left, tag.type == kText ? kMostText : kMostPicture);
            tag.bytes.assign(reinterpret_cast<const char*>(atom.data + 8), size);
            break;
        }
        default:
            return true;
        }
        movie.tags.push_back(std::move(tag));
        return true;
    });
}

void ReadItems(const BoxSpan& content, Mp4Movie& movie)
{
    ForEachBox(content, [&](uint32_t name, const BoxSpan& item) {
        ReadItem(name, item, movie);
        return movie.tags.size() < kMostTags;
    });
}

void ReadAsset(uint32_t name, const BoxSpan& content, Mp4Movie& movie)
{
    constexpr size_t kHeader = 6;
    constexpr size_t kMostText = 65535;
    if (content.size < kHeader || content.data[0] != 0 || movie.tags.size() == kMostTags)
        return;
    Mp4Tag tag;
    tag.name = name;
    tag.type = 1;
    tag.language = SerialStream(content.data + 4, 2).ReadU16();
    tag.bytes.assign(
        reinterpret_cast<const char*>(content.data + kHeader), std::min(content.size - kHeader, kMostText));
    movie.tags.push_back(std::move(tag));
}

void ReadChapters(const BoxSpan& content, Mp4Movie& movie)
{
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0 || !movie.chapters.empty())
        return;
    in.ReadBytes(3);
    for (int left = in.ReadByte(); left > 0; left--) {
        const uint64_t high = in.ReadU32();
        const uint64_t start = high << 32 | in.ReadU32();
        const uint8_t length = in.ReadByte();
        const uint8_t* const title = in.ReadBytes(length);
        if (in.Failed())
            return;
        movie.chapters.push_back({ start, std::string(reinterpret_cast<const char*>(title), length) });
    }
}
