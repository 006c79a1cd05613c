#include "platform/access/Announcements.h"

#include <algorithm>
#include <map>

namespace {

// The lines behind those that were there; the first ones may have gone.
std::string LinesAdded(std::string_view before, std::string_view now)
{
    while (!before.empty()) {
        if (now.size() > before.size() + 1 && now.starts_with(before) && now[before.size()] == '\n')
            return std::string(now.substr(before.size() + 1));
        const size_t end = before.find('\n');
        before.remove_prefix(end == before.npos ? before.size() : end + 1);
    }
    return {};
}

} // namespace

std::string FindNews(const std::vector<AccessibleFacts>& before, const std::vector<AccessibleFacts>& now)
{
    std::map<int64_t, const AccessibleFacts*> known;
    for (const AccessibleFacts& each : before)
        known[each.id] = &each;
    std::string news;
    const AccessibleFacts* appeared = nullptr;
    int count = 0;
    for (const AccessibleFacts& each : now) {
        const auto old = known.find(each.id);
        if (old == known.end()) {
            appeared = &each;
            count++;
        } else if (each.role == ROLE_SYSTEM_STATICTEXT && each.name != old->second->name) {
            news += (news.empty() ? "" : "\n") + LinesAdded(old->second->name, each.name);
        }
    }
    // One of many is a part of something else, and what names a field is read there.
    const bool isMessage = count == 1 && appeared->role == ROLE_SYSTEM_STATICTEXT
        && std::ranges::count(now, appeared->name, &AccessibleFacts::name) == 1;
    return news.empty() && isMessage ? appeared->name : news;
}

std::string WordsOf(const std::vector<AccessibleFacts>& message)
{
    std::string words;
    for (const AccessibleFacts& each : message) {
        if ((each.id == 0 || each.role == ROLE_SYSTEM_STATICTEXT) && !each.name.empty())
            words += (words.empty() ? "" : "\n") + each.name;
    }
    return words;
}

void Announce(AtkObject* window, const std::string& text)
{
    static AtkObject* s_last = nullptr; // readers come for its name later
    if (s_last)
        g_object_unref(s_last);
    GObject* const nothing = static_cast<GObject*>(g_object_new(G_TYPE_OBJECT, nullptr));
    s_last = atk_no_op_object_new(nothing);
    g_object_unref(nothing);
    atk_object_set_role(s_last, ATK_ROLE_NOTIFICATION);
    atk_object_set_name(s_last, text.c_str());
    atk_object_set_parent(s_last, window);
    atk_object_notify_state_change(s_last, ATK_STATE_SHOWING, TRUE);
}
