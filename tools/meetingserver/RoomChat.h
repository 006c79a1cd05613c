#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

class RoomObjects;

// What people write to each other in a room. Its shared object "chat" holds each line by the time when
// it was said: { name, text }. Only the server writes there, so nobody speaks in another's name.
//
// Once there are too many lines, those of the client that has said most go first, so that nobody drives out what others
// said. Clients that only came by count as one, or else one could come again and again.
//
// Clients that were there give a server that has come back what it has lost. It can't know whether that was
// really said, so everybody reads whose word it is, too: { name, text, teller }. Such a line makes room for
// all others.
class RoomChat {
public:
    static constexpr size_t kMostLines = 500;

    explicit RoomChat(RoomObjects& objects);

    // False: that can't be a line.
    bool Say(int client, const std::string& name, const std::string& text);
    bool Recall(int client, const std::string& teller, const std::string& time, const std::string& name,
        const std::string& text);

    void OnVisitorGone(int client); // one that wasn't here for long

private:
    static constexpr int kVisitors = 0; // in place of a client

    struct Line {
        int client; // the one that said it here
        std::string name, text;
        std::string teller; // the name, when the server or the author vouches for it
        bool IsHearsay() const { return teller != name; }
    };

    void Keep(int64_t time, Line line);
    void DropOne();

    std::map<int64_t, Line> m_lines; // by time, in ms
    const int64_t m_openedMs;        // what was said since then is known
    RoomObjects& m_objects;
};
