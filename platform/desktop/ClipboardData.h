#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

// What lies on the clipboard, on its way between the program and the display. Each form has
// the name that other programs know it by, and the bytes that they want.

using ClipboardBytes = std::shared_ptr<const std::string>;

struct ClipboardForm {
    std::string name;
    ClipboardBytes data; // null: made when it is asked for
};

// Never changes once it is offered.
struct ClipboardOffer {
    std::vector<ClipboardForm> forms;

    const ClipboardForm* Find(const std::string& name) const
    {
        for (const ClipboardForm& form : forms) {
            if (form.name == name)
                return &form;
        }
        return nullptr;
    }
};
using OfferedClipboard = std::shared_ptr<const ClipboardOffer>;

// A question for a form of what another program, or this one, has to offer. The asking thread waits
// as long as something comes, and then leaves it behind.
class ClipboardQuestion {
public:
    // names: of which the first that is there will do; none at all asks for the list of names,
    // which comes with "\n" behind each.
    explicit ClipboardQuestion(std::vector<std::string> names)
        : names(std::move(names))
    {
    }

    bool Wait(std::string& data); // false when there is none, or it doesn't come
    bool IsAnswered();
    ClipboardBytes Take(); // null: there is none

    // ---- for the answering side
    void Progress(); // another part has come
    void Answer(bool hasData, std::string data = {});

    const std::vector<std::string> names;

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    int m_parts = 0;
    bool m_isAnswered = false;
    bool m_hasData = false;
    std::string m_data;
};

// ---- for the display

// Another program has the clipboard now, instead of that.
void ClipboardIsTaken(const OfferedClipboard& from);
// Asks the program for a form that has no data yet. The display is woken with the answer.
void RenderClipboardForm(const OfferedClipboard& offer, std::shared_ptr<ClipboardQuestion> question);
