#pragma once

#include "platform/desktop/ClipboardText.h"

#include <deque>

#include "platform/desktop/X11Connection.h"

// The CLIPBOARD selection. Text travels in both directions, long ones in pieces. Other
// programs may be slow, lie or vanish: nothing here waits for them.
class X11Clipboard {
public:
    explicit X11Clipboard(X11Connection& connection);

    void Offer(const OfferedText& text); // empty: nothing
    void Ask(std::shared_ptr<ClipboardQuestion> question);
    void TakeEvent(const XEvent& event);

private:
    // A long text on its way to another program, which deletes each piece when it has read it.
    struct Sending {
        Window to;
        Atom property;
        Atom type;
        OfferedText text;
        size_t sent;
    };

    void Convert(Atom target);
    void TakeAnswer(const XSelectionEvent& event);
    void TakePiece();
    bool ReadPiece(std::string& piece, Atom& type); // and deletes it
    void Finish(bool hasText);
    void Answer(const XSelectionRequestEvent& request);
    bool Put(const XSelectionRequestEvent& request, Atom property);
    void SendPiece(const XPropertyEvent& event);

    X11Connection& m_connection;
    struct {
        Atom CLIPBOARD, TARGETS, INCR, plainText;
        Atom pieces[4];
    } m_atoms;
    const Window m_window;
    OfferedText m_text; // null: another program's
    std::deque<Sending> m_sending;

    std::shared_ptr<ClipboardQuestion> m_question; // null: nothing is asked
    // Where its answer comes: not where one that was given up may still be coming.
    Atom m_piece = 0;
    unsigned m_questions = 0;
    bool m_comesInPieces = false;
    std::string m_received;
};
