#pragma once

#include "platform/desktop/ClipboardData.h"

#include <chrono>
#include <deque>

#include "platform/desktop/X11Connection.h"

// The CLIPBOARD selection. Data travels in both directions, much of it in pieces. Other
// programs may be slow, lie or vanish: nothing here waits for them.
class X11Clipboard {
public:
    explicit X11Clipboard(X11Connection& connection);

    void Offer(const OfferedClipboard& offer);
    void Ask(std::shared_ptr<ClipboardQuestion> question);
    // Lets the clipboard's manager take what is offered; answered when it has.
    void Save(std::shared_ptr<ClipboardQuestion> saved);
    void TakeRendered(); // what the program has made since others asked for it
    void TakeEvent(const XEvent& event);

private:
    using Clock = std::chrono::steady_clock;

    // Much data on its way to another program, which deletes each piece when it has read it.
    struct Sending {
        Window to;
        Atom property;
        Atom type;
        ClipboardBytes data;
        size_t sent;
    };
    // Another program waits for what isn't made yet.
    struct Pending {
        XSelectionRequestEvent request;
        std::shared_ptr<ClipboardQuestion> made;
    };
    enum class Reply { done, refused, later };

    void Convert();
    void TakeAnswer(const XSelectionEvent& event);
    void TakeNames();
    void TakePiece();
    bool ReadPiece(std::string& piece, Atom& type); // and deletes it
    void Finish(bool hasData);

    void Answer(const XSelectionRequestEvent& request);
    void Notify(const XSelectionRequestEvent& request, bool isDone);
    Reply Put(const XSelectionRequestEvent& request);
    void PutSeveral(const XSelectionRequestEvent& request);
    void PutData(const XSelectionRequestEvent& request, const ClipboardBytes& data);
    void SendPiece(const XPropertyEvent& event);
    std::vector<long> Targets() const;
    std::string NameOf(Atom atom) const;
    Atom AtomOf(const std::string& name) const;

    X11Connection& m_connection;
    struct {
        Atom CLIPBOARD, TARGETS, MULTIPLE, TIMESTAMP, INCR, CLIPBOARD_MANAGER, SAVE_TARGETS, ATOM_PAIR, plainText;
        Atom pieces[4];
    } m_atoms;
    const Window m_window;
    OfferedClipboard m_offer; // null: another program's
    Time m_offeredAt = 0;
    std::deque<Sending> m_sending;
    std::deque<Pending> m_pending;
    std::shared_ptr<ClipboardQuestion> m_saved;

    std::shared_ptr<ClipboardQuestion> m_question; // null: nothing is asked
    size_t m_asked = 0;                            // which of its names
    Window m_askedOwner = 0;
    Window m_silentOwner = 0; // that let the last question pass
    Clock::time_point m_silentUntil {};
    Atom m_target = 0;
    // Where its answer comes: not where one that was given up may still be coming.
    Atom m_piece = 0;
    unsigned m_questions = 0;
    bool m_comesInPieces = false;
    std::string m_received;
};
