#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

// The clipboard's text on its way between the program and the display.

// UTF-8, with "\n" between lines. Never changes once it is offered.
using OfferedText = std::shared_ptr<const std::string>;

// A question to the program that owns the clipboard. Whoever asks waits as long as something
// comes, and then leaves it behind.
class ClipboardQuestion {
public:
    explicit ClipboardQuestion(bool onlyWhether)
        : onlyWhether(onlyWhether)
    {
    }

    // False when there is no text, or it doesn't come.
    bool Wait(std::string& text);

    // ---- for the display
    void Progress(); // another part has come
    void Answer(bool hasText, std::string text = {});

    const bool onlyWhether; // there is text; the text itself isn't wanted

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    int m_parts = 0;
    bool m_isAnswered = false;
    bool m_hasText = false;
    std::string m_text;
};

// Another program has the clipboard now, instead of that text.
void ClipboardIsTaken(const OfferedText& from);
