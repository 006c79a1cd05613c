#pragma once

#include "AccessKit.h"

#include <atk/atk.h>

// What is new among a window's texts is read aloud though the user is elsewhere in it: the next
// line of a chat, or a message that appears. Texts that merely change, such as a clock, are not.
std::string FindNews(const std::vector<AccessibleFacts>& before, const std::vector<AccessibleFacts>& now);

// Of a message that appears: its title and what it says.
std::string WordsOf(const std::vector<AccessibleFacts>& message);

void Announce(AtkObject* window, const std::string& text);
