#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

class RoomObjects;

// What people write to each other in a room. Its shared object "chat" holds each line by the time when
// it was said: { name, text }. Only the server writes there, so nobody speaks in another's name.
//
// Once there are too many lines, those go first of whoever has said most: nobody drives out what others said.
//
// Who was there gives a server that has come back what it has lost. It can't know whether that was really
// said, so everybody reads who says so, too: { name, text, teller }.
class RoomChat {
public:
    static constexpr size_t kMostLines = 500;

    explicit RoomChat(RoomObjects& objects);

    // False: that can't be a line.
    bool Say(const std::string& name, const std::string& text);
    bool Recall(const std::string& teller, const std::string& time, const std::string& name, const std::string& text);

private:
    void Keep(int64_t time, const std::string& name, const std::string& text, const std::string& teller);

    void DropOne();

    struct Line {
        std::string name, text;
        std::string teller; // the name, when the server or he himself vouches for it
    };
    std::map<int64_t, Line> m_lines; // by time, in ms
    const int64_t m_openedMs;        // what was said since then is known
    RoomObjects& m_objects;
};
