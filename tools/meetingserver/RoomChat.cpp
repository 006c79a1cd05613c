#include "tools/meetingserver/RoomChat.h"

#include "tools/meetingserver/Amf.h"
#include "tools/meetingserver/RoomObjects.h"

#include <algorithm>
#include <charconv>
#include <chrono>

static constexpr char kObject[] = "chat";
static constexpr size_t kLongestText = 2000, kLongestName = 240; // bytes

static int64_t Now()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

RoomChat::RoomChat(RoomObjects& objects)
    : m_openedMs(Now())
    , m_objects(objects)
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
    if (std::from_chars(time.data(), end, when).ptr != end || when <= 0 || when > m_openedMs || text.empty()
        || text.size() > kLongestText || name.size() > kLongestName)
        return false;
    const auto known = m_lines.find(when);
    const bool isConfirmed = known != m_lines.end() && known->second.teller != name && teller == name
        && known->second.name == name && known->second.text == text;
    if (isConfirmed || known == m_lines.end())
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
    m_lines[time] = { name, text, teller };
    if (m_lines.size() > kMostLines)
        DropOne();
}

void RoomChat::DropOne()
{
    std::map<std::string, int> counts;
    for (const auto& [time, line] : m_lines)
        counts[line.teller]++;
    const std::string most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; })->first;
    const auto oldest = std::ranges::find_if(m_lines, [&](const auto& each) { return each.second.teller == most; });
    m_objects.Set(kObject, std::to_string(oldest->first), "");
    m_lines.erase(oldest);
}
