#pragma once

#include "player/PagePrinter.h"

#include "PrintKit.h"

class SObject;
class WinPlayer;

// One job of a player: frames of clips, each on a page, with the text beneath for searching and
// copying. Main thread.
class PrintPages final : public PagePrinter {
public:
    // Asks the user; null when the user gives up, or when nothing can be written. Content that was
    // refused once can't ask again until the user does something: a loop of dialogs would lock the
    // user out.
    static PrintPages* Ask(WinPlayer& player, int pages);
    ~PrintPages() override; // sends what was printed
    PrintPages(const PrintPages&) = delete;
    PrintPages& operator=(const PrintPages&) = delete;

    bool PrintPage(ScriptThread* clip, const IntRect& area, bool asBitmap) override;

    const PrintTarget& Target() const { return m_target; }
    double Width() const { return m_target.isPortrait ? m_target.width : m_target.height; } // points
    double Height() const { return m_target.isPortrait ? m_target.height : m_target.width; }

    // The area is in twips of the clip. fits: it is made as large as the paper allows, else a
    // pixel is a point.
    bool Add(SObject* clip, const IntRect& area, bool fits, bool asPixels);

    static inline uint64_t longestMs = 60000; // that a page may take; with half a page the job fails. Tests shorten it

private:
    PrintPages(WinPlayer& player, const PrintTarget& target, PrintedPages* pages);
    void AddHiddenText(SObject* clip, const IntRect& area, double scale, const std::vector<const SObject*>& pictures);

    WinPlayer& m_player;
    const PrintTarget m_target;
    PrintedPages* const m_pages;
    bool m_isGivenUp = false; // a page took too long
};
