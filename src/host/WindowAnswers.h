#pragma once

class WinPlayer;
struct PopupMenuItem;

// What the user gets while a script runs: player/WindowAnswer.h.

void LetWindowAnswer();                                         // from now on
void ChooseLater(WinPlayer& player, const PopupMenuItem& item); // once the script has ended
