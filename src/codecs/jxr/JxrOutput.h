#pragma once

#include "codecs/jxr/JxrHeaders.h"

// Turns the samples of finished rows into the values of the output format.
class JxrOutput {
public:
    JxrOutput(const JxrImageHeader& header, const JxrPlane& plane, int first, int end)
        : m_header(header)
        , m_plane(plane)
        , m_first(first)
        , m_end(end)
    {
    }

    // Prepares a row of macroblocks. Fails when the format doesn't suit the plane.
    JxrStatus Format(int row);

    // Channels one after the other instead of pixel by pixel.
    static bool IsPlanar(const JxrImageHeader& header);

    int Channels() const { return m_header.colour == kJxrRgbe ? 4 : m_plane.channels; }
    // Puts a macroblock's values of a channel step apart; small ones in a plane's first values.
    void Write(int channel, int column, int32_t* target, int step) const;

private:
    int Width(int channel) const; // of a row, in samples
    int Height(int channel) const;
    int32_t* Line(int channel, int y) { return m_lines[channel].data() + size_t(y) * size_t(m_width[channel]); }
    void ReadLine(int channel, int y, int row, int32_t* line) const;

    void Gather(int channel, int row);
    void Upsample(int channel, int row);
    void ConvertColours();
    JxrStatus Scale();
    void PackSharedExponents(int shift, int round);

    const JxrImageHeader& m_header;
    const JxrPlane& m_plane;
    const int m_first;
    const int m_end;
    int m_width[kJxrMaxChannels + 1] = {};
    std::vector<int32_t> m_lines[kJxrMaxChannels + 1]; // the exponents of RGBE take one more
};

// A number with its own widths of mantissa and exponent as a float's bits.
int32_t JxrPackFloat(int32_t value, int mantissaBits, int exponentBias);
