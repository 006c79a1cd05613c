#include "tools/meetingserver/RoomChat.h"

#include "tools/meetingserver/Amf.h"
#include "tools/meetingserver/RoomObjects.h"

#include <algorithm>
#include <charconv>
#include <chrono>

static constexpr char kObject[] = "chat";
static constexpr size_t kLongestText = 2000, kLongestName = 200; // bytes

static int64_t Now()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

RoomChat::RoomChat(RoomObjects& objects)
    : m_objects(objects)
{
    objects.Own(kObject);
}

bool RoomChat::Say(const std::string& name, const std::string& text)
{
    if (text.empty() || text.size() > kLongestText)
        return false;
    Keep(std::max(Now(), m_lines.empty() ? 0 : m_lines.rbegin()->first + 1), name, text, name);
    return true;
}

bool RoomChat::Recall(
    const std::string& teller, const std::string& time, const std::string& name, const std::string& text)
{
    int64_t when = 0;
    const char* const end = time.data() + time.size();
    if (std::from_chars(time.data(), end, when).ptr != end || when <= 0 || when > Now() || text.empty()
        || text.size() > kLongestText || name.size() > kLongestName)
        return false;
    const auto known = m_lines.find(when);
    const bool isConfirmed = known != m_lines.end() && !known->second.isVouchedFor && teller == name
        && known->second.name == name && known->second.text == text;
    const bool hasRoom = m_lines.size() < kMostLines || when > m_lines.begin()->first;
    if (isConfirmed || (known == m_lines.end() && hasRoom))
        Keep(when, name, text, teller);
    return true;
}

void RoomChat::Keep(int64_t time, const std::string& name, const std::string& text, const std::string& teller)
{
    AmfWriter line;
    line.BeginObject().Name("name").Text(name).Name("text").Text(text);
    if (teller != name)
        line.Name("teller").Text(teller);
    m_objects.Set(kObject, std::to_string(time), line.EndObject().bytes);
    m_lines[time] = { name, text, teller == name };
    if (m_lines.size() > kMostLines) {
        m_objects.Set(kObject, std::to_string(m_lines.begin()->first), "");
        m_lines.erase(m_lines.begin());
    }
}
