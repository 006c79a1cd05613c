#pragma once

#include "platform/desktop/X11Composer.h"

#include <chrono>
#include <deque>
#include <thread>

class X11Window;

// The input method as the display thread knows it. It sees every key first: what it doesn't
// want comes back as an answer, and so does what it made of the others. One that answers
// nothing is left alone until it does, so the user can go on typing.
class X11InputMethod {
public:
    using Clock = std::chrono::steady_clock;

    explicit X11InputMethod(int wakeDisplay); // the event that an answer sets
    ~X11InputMethod();
    X11InputMethod(const X11InputMethod&) = delete;
    X11InputMethod& operator=(const X11InputMethod&) = delete;

    // False when there is no method, or not for this window: the key is the keyboard's.
    bool TakeKey(const XKeyEvent& event, const X11Window& window);
    std::vector<ComposerAnswer> TakeAnswers();
    Clock::time_point PatienceEnds() const; // max(): it owes nothing

    void SetFocus(const X11Window* window);
    void Finish();                                             // what is composed belongs where the caret still is
    void MoveSpot(const X11Window& window, const RECT& caret); // where candidates appear
    void Clear(const X11Window& window);                       // the program has taken what there was
    void Forget(const X11Window& window);                      // it goes, or wants no input method

private:
    void Order(ComposerOrder order);
    void Open();

    struct AskedKey {
        unsigned number;
        XKeyEvent key;
        Clock::time_point since;
    };

    const int m_wakeDisplay;
    std::shared_ptr<ComposerMail> m_mail; // null: no method
    std::thread m_thread;
    bool m_hasTried = false;
    Clock::time_point m_returns = Clock::time_point::max(); // one that has gone: from then on it is looked for
    bool m_mayCompose = false;
    XKeyEvent m_lastKey {};
    Window m_focused = 0;
    ComposerOrder m_spot { .kind = ComposerOrder::Spot };
    std::deque<AskedKey> m_asked;
    unsigned m_last = 0;       // key that it was asked about
    bool m_isSilent = false;   // up to that key nothing is expected any more
    std::u16string m_composed; // as last heard
};

// With the compose table of the user's language.
XIM OpenInputMethod(::Display* x, const char* modifiers);

// What a key types in a context, without control characters.
std::u16string LookUpText(XIC context, XKeyEvent& event);
