#pragma once

#include "codecs/mp3/Mp3Header.h"

// Finds the frames of sound in MP3 data, among tags and noise: all code that measures, cuts or plays a file
// asks here, so that its length is what is heard.
class Mp3FrameFinder {
public:
    struct Part {
        int64_t length = 0; // 0: more data must come before one can tell. It may end behind the data
        bool isFrame = false;
        Mp3FrameInfo frame = {};
    };

    // What the data begin with. The next call is for what lies behind that part. isAll: no more data will come.
    Part Next(const uint8_t* data, int64_t length, bool isAll);

private:
    bool IsFrame(const uint8_t* data, int64_t length, bool isAll, Part& part);

    uint32_t m_stream = 0; // what the headers of a stream have in common; 0: none is known
    bool m_isInNoise = false;
};
