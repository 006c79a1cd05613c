#pragma once

#include "memory/Collector.h"
#include "memory/OwnedPtr.h"
#include "player/PagePrinter.h"

class CorePlayer;
class ScriptThread;

// What a player prints for a script: one job at a time, and first come, first served.
//
// A job of SL1 and SL2 content ends with the scripts that run when it was made. One of SL3
// content ends when it is sent, when nothing has happened for a while, or, as long as it
// hasn't started, with its object.
class PrintJob : public CollectorRoot {
public:
    // For a script object of either machine; false while another job is there.
    static bool Begin(CorePlayer& player, CollectedObject* owner, bool isSl3);
    static PrintJob* Of(const CorePlayer& player, CollectedObject* owner); // null: it has ended, or never began
    static void End(CorePlayer& player);                                   // sends what was printed
    static void EndOld(CorePlayer& player);                                // unless SL3 content has it
    static void EndIdle(CorePlayer& player); // of SL3 content, when nothing has happened for a while

    // Each ends the job when it fails.
    bool Start(); // asks the user
    struct Page {
        ScriptThread* clip = nullptr;
        const IntRect* area = nullptr; // twips of the clip; null: all of it
        bool asBitmap = false;
        int frame = -1; // -1: the one that is shown
    };
    bool AddPage(const Page& page);

    // In points; 0 before the start.
    int PageWidth() const;
    int PageHeight() const;
    int PaperWidth() const;
    int PaperHeight() const;
    const char* Orientation() const; // null before the start

private:
    PrintJob(CorePlayer& player, CollectedObject* owner, bool isSl3);
    bool Fail();
    void NoteActivity();

    CorePlayer& m_player;
    WeakHandle* m_owner;
    CollectedObject* m_started = nullptr; // the owner, which stays from then on
    OwnedPtr<PagePrinter> m_printer;
    const bool m_isSl3;
    double m_activeAt = 0; // when it last did something; 0: it hasn't started
};
