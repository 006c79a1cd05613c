#pragma once

#include "rirur/DialogThread.h"

#include <cstdint>
#include <string>

// Whether a participant may work on what the user shares: nobody before the user has allowed it, in a question
// of the program itself. Main thread.
class ControlPermit {
public:
    ControlPermit();

    // Empty: nobody. The permit was for the one before alone.
    void SetName(const std::string& name);
    const std::string& Name() const { return m_name; }
    void Want(); // a participant works, with or without a name
    bool IsGiven() const { return m_state == State::given; }

    // In each frame of a share; site: that asks. True: it was refused just now.
    bool Tick(const char* site);

private:
    enum class State {
        none,
        wanted,
        due, // so it still is after content has heard of what the user did last
        asked,
        given,
    };

    void Ask(const char* site);

    State m_state = State::none;
    std::string m_name;
    uint64_t m_quietUntilMs = 0;
    bool m_isRefused = false;
    bool m_isAllowed = false; // the dialog's while it is open
    DialogThread m_thread;
};
