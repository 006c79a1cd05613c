#include "H264DecoderKit.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

// Writes pictures of one brightness each, uncompressed, in any order of display.
class PlainFilm {
public:
    enum Type { kP = 5, kB = 6, kIdr = 7 };

    explicit PlainFilm(int macroblocks) // in each direction
        : m_side(macroblocks)
    {
    }

    Bytes Headers()
    {
        Put(0x4d001e, 24);                             // main profile, level 3
        for (const uint32_t value : { 0, 0, 0, 4, 2 }) // among them: orders have 8 bits, 2 pictures are referred to
            PutNumber(value);
        Put(0, 1);
        PutNumber(uint32_t(m_side - 1));
        PutNumber(uint32_t(m_side - 1));
        Put(0b1100, 4);
        const Bytes sequence = Finish(0x67);
        PutNumber(0);
        PutNumber(0);
        Put(0, 2);
        for (int i = 0; i < 3; i++)
            PutNumber(0);
        Put(0, 3);
        for (int i = 0; i < 3; i++)
            PutNumber(0);
        Put(0b100, 3);
        Bytes both = Finish(0x68);
        both.insert(both.begin(), sequence.begin(), sequence.end());
        return both;
    }

    // The order counts from the last IDR picture.
    Bytes Picture(Type type, int order, uint8_t brightness)
    {
        m_frame = type == kIdr ? 0 : m_frame + m_wasReferredTo;
        m_wasReferredTo = type != kB;
        PutNumber(0);
        PutNumber(type);
        PutNumber(0);
        Put(uint32_t(m_frame) & 15, 4);
        if (type == kIdr)
            PutNumber(m_idr++ & 1);
        Put(uint32_t(order) * 2, 8);
        Put(0, type == kIdr ? 2 : type == kP ? 3 : 4);
        PutNumber(0);
        PutNumber(1); // no deblocking
        for (int i = 0; i < m_side * m_side; i++) {
            if (type != kIdr)
                PutNumber(0);
            PutNumber(type == kIdr ? 25 : type == kP ? 30 : 48);
            Put(0, (8 - m_bits % 8) % 8);
            for (int sample = 0; sample < 384; sample++)
                Put(sample < 256 ? brightness : 128, 8);
        }
        return Finish(type == kIdr ? 0x65 : type == kP ? 0x41 : 0x01);
    }

private:
    void Put(uint32_t value, int bits)
    {
        while (bits-- > 0) {
            if (m_bits++ % 8 == 0)
                m_bytes.push_back(0);
            m_bytes.back() |= uint8_t((value >> bits & 1) << (7 - (m_bits - 1) % 8));
        }
    }
    void PutNumber(uint32_t value)
    {
        int length = 0;
        while ((value + 1) >> (length + 1))
            length++;
        Put(0, length);
        Put(value + 1, length + 1);
    }
    Bytes Finish(uint8_t header)
    {
        Put(1, 1);
        Bytes out = { 0, 0, 0, 1, header };
        for (const uint8_t byte : m_bytes) {
            if (byte <= 3 && out.size() > 6 && out.back() == 0 && out[out.size() - 2] == 0)
                out.push_back(3);
            out.push_back(byte);
        }
        m_bytes.clear();
        m_bits = 0;
        return out;
    }

    const int m_side;
    int m_frame = 0;
    int m_wasReferredTo = 0;
    uint32_t m_idr = 0;
    Bytes m_bytes;
    int m_bits = 0;
};

// Shows what comes, as "time brightness".
class Viewer {
public:
    ~Viewer() { H264DestroyDecoder(m_decoder); }

    void Put(int time, const Bytes& unit)
    {
        H264BeginUnit(m_decoder, time);
        H264PutBytes(m_decoder, unit.data(), unit.size());
        Take();
    }
    void Drain()
    {
        H264Drain(m_decoder);
        Take();
    }
    void Seek() { H264Flush(m_decoder); }

    std::vector<std::pair<int, int>> seen;

private:
    void Take()
    {
        H264Picture picture;
        while (H264NextPicture(m_decoder, picture))
            seen.emplace_back(picture.timeMs, picture.planes[0][0]);
    }

    H264Decoder* const m_decoder = H264CreateDecoder();
};

} // namespace

// Films are cut, sought through and sent on in other sizes: every picture is seen, once and in order.
TEST(H264DecoderKit, ShowsAllPicturesOfShortShots)
{
    constexpr int kPictures = 28;
    constexpr struct {
        PlainFilm::Type type;
        int order;
    } kShot[] = { { PlainFilm::kIdr, 0 }, { PlainFilm::kP, 3 }, { PlainFilm::kB, 1 }, { PlainFilm::kB, 2 },
        { PlainFilm::kP, 6 }, { PlainFilm::kB, 4 }, { PlainFilm::kB, 5 } };
    enum class Between { nothing, drain, seek, newSize };
    for (const Between between : { Between::nothing, Between::drain, Between::seek, Between::newSize }) {
        for (const int length : { 4, 7 }) {
            SCOPED_TRACE(std::to_string(int(between)) + " between shots of " + std::to_string(length));
            Viewer viewer;
            std::vector<std::pair<int, int>> expected;
            PlainFilm film(2), other(3);
            for (int time = 0; time < kPictures; time += length) {
                const bool isOther = between == Between::newSize && time / length % 2;
                Bytes headers;
                if (time == 0 || between == Between::newSize)
                    headers = (isOther ? other : film).Headers();
                if (between == Between::seek) {
                    viewer.Drain();
                    viewer.Seek();
                }
                for (int i = 0; i < length; i++) {
                    const int at = time + kShot[i].order;
                    Bytes unit = std::exchange(headers, {});
                    const Bytes picture
                        = (isOther ? other : film).Picture(kShot[i].type, kShot[i].order, uint8_t(50 + at));
                    unit.insert(unit.end(), picture.begin(), picture.end());
                    viewer.Put(at, unit);
                    expected.emplace_back(at, 50 + at);
                }
                if (between == Between::drain)
                    viewer.Drain();
            }
            viewer.Drain();
            std::ranges::sort(expected);
            EXPECT_EQ(viewer.seen, expected);
        }
    }
}

// With those of another size behind a picture, the codec wrote beyond its memory.
TEST(H264DecoderKit, EndsAUnitWhereOtherParametersFollow)
{
    PlainFilm film(2), other(3);
    Bytes unit = film.Headers();
    for (const Bytes& next :
        { film.Picture(PlainFilm::kIdr, 0, 50), other.Headers(), other.Picture(PlainFilm::kIdr, 0, 60) })
        unit.insert(unit.end(), next.begin(), next.end());
    Viewer viewer;
    viewer.Put(0, unit);
    viewer.Drain();
    EXPECT_EQ(viewer.seen, (std::vector<std::pair<int, int>> { { 0, 50 } }));
}

// Some encoders write them before each part of a picture.
TEST(H264DecoderKit, GoesOnWhereTheSameParametersFollow)
{
    PlainFilm film(2);
    const Bytes headers = film.Headers();
    Bytes unit = headers;
    for (const Bytes& next : { film.Picture(PlainFilm::kIdr, 0, 50), headers, film.Picture(PlainFilm::kIdr, 0, 60) })
        unit.insert(unit.end(), next.begin(), next.end());
    Viewer viewer;
    viewer.Put(0, unit);
    viewer.Drain();
    ASSERT_FALSE(viewer.seen.empty());
    EXPECT_EQ(viewer.seen.back().second, 60);
}

// What films in several layers add to each picture. With layers of a picture that isn't there the codec read from
// nowhere.
TEST(H264DecoderKit, LeavesOutUpperLayers)
{
    const std::initializer_list<uint8_t> units[]
        = { { 0x67, 0x64, 0x2c, 0x0c, 0xac, 0x19, 0x1a, 0xa4, 0x24, 0x80, 0x78, 0x44, 0x23, 0x50 },
              { 0x6f, 0x56, 0x00, 0x0c, 0xac, 0x19, 0x1a, 0xa2, 0x04, 0x44, 0x29 }, { 0x68, 0xee, 0x3c },
              { 0x68, 0x5b, 0x8f, 0x20 }, { 0x61, 0xe0, 0x01, 0x00, 0x04, 0x3e, 0x44, 0x33, 0xff },
              { 0x74, 0x80, 0x90, 0x07, 0x04, 0x34, 0x00, 0x04, 0x00, 0x13, 0xe4, 0x47, 0x7f },
              { 0x74, 0x80, 0x90, 0x07, 0xd0, 0x00, 0x40, 0x01, 0x0f, 0x91, 0x1d, 0xff } };
    Bytes layered;
    for (const auto& unit : units) {
        layered.insert(layered.end(), { 0, 0, 0, 1 });
        layered.insert(layered.end(), unit);
    }
    PlainFilm film(2);
    Bytes plain = film.Headers();
    const Bytes picture = film.Picture(PlainFilm::kIdr, 0, 50);
    plain.insert(plain.end(), picture.begin(), picture.end());
    Viewer viewer;
    viewer.Put(0, layered);
    viewer.Put(1, plain);
    viewer.Drain();
    EXPECT_EQ(viewer.seen, (std::vector<std::pair<int, int>> { { 1, 50 } }));
}
