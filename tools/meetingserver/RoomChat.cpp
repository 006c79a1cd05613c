#include "tools/meetingserver/RoomChat.h"

#include "tools/meetingserver/Amf.h"
#include "tools/meetingserver/RoomObjects.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <utility>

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

bool RoomChat::Say(int client, const std::string& name, const std::string& text)
{
    if (text.empty() || text.size() > kLongestText)
        return false;
    Keep(std::max(Now(), m_lines.empty() ? 0 : m_lines.rbegin()->first + 1), { client, name, text, name });
    return true;
}

bool RoomChat::Recall(
    int client, const std::string& teller, const std::string& time, const std::string& name, const std::string& text)
{
    // What was said since this server began is known. Its clock may have been put right before that: then lines come
    // back from what is still to come, and all that follows is said after them.
    constexpr int64_t kMostAheadMs = 24 * 60 * 60 * 1000;
    int64_t when = 0;
    const char* const end = time.data() + time.size();
    const bool isTime = std::from_chars(time.data(), end, when).ptr == end && when > 0;
    const int64_t aheadMs = when - Now();
    if (!isTime || (when > m_openedMs && aheadMs <= 0) || aheadMs > kMostAheadMs || text.empty()
        || text.size() > kLongestText || name.size() > kLongestName)
        return false;
    const auto known = m_lines.find(when);
    const bool isConfirmed = known != m_lines.end() && known->second.IsHearsay() && teller == name
        && known->second.name == name && known->second.text == text;
    if (isConfirmed || (known == m_lines.end() && m_lines.size() < kMostLines))
        Keep(when, { client, name, text, teller });
    return true;
}

void RoomChat::Keep(int64_t time, Line line)
{
    AmfWriter told;
    told.BeginObject().Name("name").Text(line.name).Name("text").Text(line.text);
    if (line.IsHearsay())
        told.Name("teller").Text(line.teller);
    m_objects.Set(kObject, std::to_string(time), told.EndObject().bytes);
    m_lines[time] = std::move(line);
    if (m_lines.size() > kMostLines)
        DropOne();
}

void RoomChat::DropOne()
{
    std::map<int, int> counts;
    for (const auto& [time, line] : m_lines)
        counts[line.client]++;
    // Of several, the one that came last.
    const auto rank = [](const auto& count) { return std::pair(count.second, count.first); };
    const int most = std::ranges::max_element(counts, {}, rank)->first;
    auto least = std::ranges::find_if(m_lines, [](const auto& each) { return each.second.IsHearsay(); });
    if (least == m_lines.end())
        least = std::ranges::find_if(m_lines, [&](const auto& each) { return each.second.client == most; });
    m_objects.Set(kObject, std::to_string(least->first), "");
    m_lines.erase(least);
}

void RoomChat::OnVisitorGone(int client)
{
    for (auto& [time, line] : m_lines) {
        if (line.client == client)
            line.client = kVisitors;
    }
}
