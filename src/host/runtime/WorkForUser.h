#pragma once

#include <atomic>

// As long as one of these lives, a thread does what the user would miss, such as saving a file: the program's end
// leaves it time.
class WorkForUser {
public:
    WorkForUser() { s_count++; }
    ~WorkForUser() { s_count--; }
    WorkForUser(const WorkForUser&) = delete;
    WorkForUser& operator=(const WorkForUser&) = delete;

    static bool IsGoingOn() { return s_count > 0; }

private:
    static inline std::atomic<int> s_count = 0;
};
