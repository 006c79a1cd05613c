#pragma once

#include "platform/desktop/InputMethods.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/desktop/X11Connection.h"

// The input method of the user's session is a program of its own, and X waits for each of its
// answers. So a thread of its own, with a connection of its own, speaks to it. It shares
// nothing with the display thread but this mail, which lives as long as either of them.

struct ComposerOrder {
    enum Kind { Key, Focus, Spot, Clear, Finish, Forget } kind;
    Window window = 0;
    bool isShownByProgram = false; // what is composed there
    XKeyEvent key {};
    unsigned number = 0; // of a key, or of a wish to finish
    POINT spot {};       // where candidates appear
};

struct ComposerAnswer {
    // A key that the method doesn't want; without a type something was composed.
    XKeyEvent key {};
    std::optional<std::u16string> text; // that it types; null: as the keyboard says
    ComposedText composition;
};

struct ComposerMail {
    explicit ComposerMail(int wakeDisplay);
    ~ComposerMail();
    ComposerMail(const ComposerMail&) = delete;
    ComposerMail& operator=(const ComposerMail&) = delete;

    // Of a method that answers no more: the connection ends, and nobody waits for the thread.
    void Abandon();

    const int wakeComposer;
    const int wakeDisplay;

    std::mutex lock; // guards the rest
    std::vector<ComposerOrder> orders;
    std::vector<ComposerAnswer> answers;
    unsigned told = 0; // answers since it began
    unsigned done = 0; // the last number that the method is through with
    bool isStopping = false;
    bool isAbandoned = false;
    int connection = -1;          // of the composer to the server, once it has one
    bool hasEnded = false;        // there is no method, or none any more
    std::condition_variable news; // it has ended or finished
};

void RunComposer(const std::shared_ptr<ComposerMail>& mail);
