#pragma once

#include "platform/desktop/X11Composer.h"

#include <chrono>
#include <deque>
#include <thread>

class X11Window;

// The input method as the display thread knows it. It sees every key first: what it doesn't
// want comes back as an answer, and so does what it made of the others. One that answers
// nothing is left alone until it does, so the user can go on typing; after a while it is looked
// for anew, since it may have died in the middle of an answer and come again.
class X11InputMethod {
public:
    using Clock = std::chrono::steady_clock;

    explicit X11InputMethod(int wakeDisplay); // the event that an answer sets
    ~X11InputMethod();
    X11InputMethod(const X11InputMethod&) = delete;
    X11InputMethod& operator=(const X11InputMethod&) = delete;

    static bool IsNamed(); // by the user's session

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
    static constexpr std::chrono::seconds kShortSilence { 2 };

    void Order(ComposerOrder order);
    void Open();
    void BeginAnew();

    struct AskedKey {
        unsigned number;
        XKeyEvent key;
        Clock::time_point since;
    };

    const int m_wakeDisplay;
    std::shared_ptr<ComposerMail> m_mail; // null: no method
    std::thread m_thread;
    Clock::time_point m_returns; // without one: from then on it is looked for
    bool m_mayCompose = false;
    XKeyEvent m_lastKey {};
    Window m_focused = 0;
    ComposerOrder m_spot { .kind = ComposerOrder::Spot };
    std::deque<AskedKey> m_asked;
    unsigned m_last = 0;            // key that it was asked about
    bool m_isLeft = false;          // the user has turned to another window before it was through
    bool m_isSilent = false;        // up to that key nothing is expected any more
    Clock::time_point m_beginsAnew; // when it is silent even then
    std::chrono::seconds m_silence = kShortSilence;
    std::u16string m_composed; // as last heard
};

// With the compose table of the user's language.
XIM OpenInputMethod(::Display* x, const char* modifiers);

// What a key types in a context, without control characters.
std::u16string LookUpText(XIC context, XKeyEvent& event);
