#pragma once

class ChainHashTable;
class CorePlayer;
class SecurityContext;

// What a player's content may do outside of it: on the network, and with the program around it.
class ContentRules {
public:
    explicit ContentRules(CorePlayer& player)
        : m_player(player)
    {
    }

    bool LookupURLSecurityContext(SecurityContext*& context);
    bool OutboundScriptingPermitted(SecurityContext* context);
    bool IsTrustedVendorHost();

    // A page that shows the player would set these; around this program there is none.
    enum class Networking { all, internal, none }; // internal: content opens no pages
    Networking networking = Networking::all;
    ChainHashTable* socketHostList = nullptr; // that sockets may reach
    bool socketHostListInForce = false;

private:
    CorePlayer& m_player;
};
