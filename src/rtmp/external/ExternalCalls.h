#pragma once

#include "memory/Collector.h"
#include "player/PlayerEntry.h"

#include <string>
#include <vector>

class CorePlayer;
class ScriptThread;
class SecurityContext;
struct NativeCallRecord;

// The program or page around the player, when it runs scripts. Such a one would derive from this class. This
// player has none: it does nothing and answers nothing.
class ContainerHooks {
public:
    virtual ~ContainerHooks() = default;
    virtual bool Evaluate(const std::string& /*text*/, std::string& /*answer*/) { return false; } // false: no answer
};

// A function that content offers to the container, by name.
class ExternalCallback : public CollectorRoot {
public:
    ExternalCallback(CorePlayer& player, const std::string& name);
    // The request is XML. False: there is no answer.
    virtual bool Invoke(const std::string& request, std::string& answer) = 0;
    virtual bool IsSl3() const = 0;
    virtual bool IsRemoval() const { return false; } // made of no function
    virtual ScriptThread* Movie() const;             // with which it ends; null once that has gone

    const std::string name;
    CorePlayer& player;
    SecurityContext* const context; // that registered it

private:
    friend class ExternalCalls;
    int m_running = 0;
};

// What the player's content offers, and what it asks of the container.
class ExternalCalls : public FixedObject {
public:
    static void Attach(CorePlayer& player); // behind its script machine; adds the natives, too
    static void Detach(CorePlayer& player);
    static ExternalCalls* Of(const CorePlayer& player); // null before and after

    explicit ExternalCalls(CorePlayer& player);
    ~ExternalCalls();
    ExternalCalls(const ExternalCalls&) = delete;
    ExternalCalls& operator=(const ExternalCalls&) = delete;

    // Takes the callback, which takes the place of the name's last one. False, and it is
    // deleted: that one belongs to content that this may not access.
    bool Register(ExternalCallback* callback);
    bool Invoke(const std::string& name, const std::string& request, std::string& answer);

    bool IsAllowed(SecurityContext* context) const; // to reach out of the player
    // For content that is allowed to. False: no answer.
    bool Evaluate(const std::string& text, std::string& answer);

    static void SetContainer(ContainerHooks* container); // null: none again
    static ContainerHooks& Container();

    bool hasScript = false; // the container has the functions that calls into it need
    static const char* const kContainerScript;

private:
    static void OnUnload(CorePlayer& player, ScriptThread* movie);
    void Retire(size_t index);
    void DeleteRetired();

    CorePlayer& m_player;
    std::vector<ExternalCallback*> m_callbacks;
    std::vector<ExternalCallback*> m_retired; // may still be running
    PlayerEntry<ExternalCalls> m_entry;
};

// A text as script writes it between quotes, which it can't leave.
std::string QuoteForScript(const std::string& text);

// The natives of ExternalInterface:
//   0 _initJS(), 1 _objectID(), 2 _addCallback(name, function), 3 _evalJS(text),
//   4 _callOut(request), 5 _escapeXML(text), 6 _unescapeXML(text), 7 _jsQuoteString(text),
//   8 and 9 available
void DispatchExternalInterfaceNative(NativeCallRecord* call);
