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

    bool LookupURLSecurityContext(const char* url, SecurityContext*& context);
    bool OutboundScriptingPermitted(SecurityContext* context, bool navigation);
    bool IsTrustedVendorHost();

    int networkingMode = 0; // 0 all, 1 internal, 2 none
    ChainHashTable* socketHostList = nullptr;
    bool socketHostListInForce = false;

private:
    CorePlayer& m_player;
};
