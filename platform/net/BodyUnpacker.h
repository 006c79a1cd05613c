#pragma once

#include "platform/net/HttpAnswer.h"

#include <memory>

struct z_stream_s;

// Unpacks a body of the coding "gzip" or "deflate".
class BodyUnpacker {
public:
    static bool Knows(const std::string& coding);

    explicit BodyUnpacker(HttpAnswer& answer);
    ~BodyUnpacker();

    int Read(char* buffer, int length); // as HttpAnswer::ReadBody

private:
    bool Fill();
    bool Begin();
    void SkipToNextMember();

    HttpAnswer& m_answer;
    std::unique_ptr<z_stream_s> m_stream;
    char m_packed[16384];
    bool m_isReady = false; // the stream may go on
    bool m_hasEnded = false;
    bool m_failed = false;
};
