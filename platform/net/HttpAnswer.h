#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Where the bytes of an answer come from.
class ByteSource {
public:
    virtual ~ByteSource() = default;
    // At most length bytes. 0: the server has ended the stream properly, -1: failure.
    virtual int Read(char* buffer, int length) = 0;
};

// Reads one HTTP answer: its head first, then the body without its wrapping.
class HttpAnswer {
public:
    explicit HttpAnswer(ByteSource& source)
        : m_source(source)
    {
    }

    bool ReadHead(bool expectBody); // skips interim answers (100 to 199)
    // 0 at the end, -1 when the body breaks off or its wrapping is wrong.
    int ReadBody(char* buffer, int length);

    int Status() const { return m_status; }
    const std::string& Head() const { return m_head; }
    const std::string* Find(const char* name) const; // null when absent
    const std::vector<std::pair<std::string, std::string>>& Headers() const { return m_headers; }
    bool HasMore() const { return m_start < m_end; } // bytes behind what was read
    bool IsChunked() const { return m_body == Body::chunked; }
    bool HasBegun() const { return m_hasBegun; } // the server has said something
    bool HasEnded() const { return m_body == Body::none || (m_body == Body::sized && m_left == 0); }
    // Whether the connection is good for another request, once the answer has ended.
    bool KeepsConnection() const;

private:
    enum class Body { none, sized, chunked, untilClose };

    bool Fill();
    int Take(char* buffer, int length);
    bool ReadLine(std::string& line, size_t limit);
    bool ReadHeaders();
    bool ChooseBody(bool expectBody);
    bool NextChunk();

    ByteSource& m_source;
    char m_buffer[16384];
    int m_start = 0; // of the bytes not yet used
    int m_end = 0;
    bool m_hasBegun = false;
    bool m_sourceEnded = false;
    int m_status = 0;
    std::string m_head;
    std::vector<std::pair<std::string, std::string>> m_headers;
    Body m_body = Body::none;
    uint64_t m_left = 0; // of the body or the chunk
    bool m_inChunks = false;
    bool m_failed = false;
};
