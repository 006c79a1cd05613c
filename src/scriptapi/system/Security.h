#pragma once

#include "scriptapi/PlayerObjects.h"

class SecurityClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void allowDomain(const Atom* domains, int count) { allow(domains, count, false); }
    void allowInsecureDomain(const Atom* domains, int count) { allow(domains, count, true); }
    void loadPolicyFile(String* url);
    String* get_sandboxType();
    bool get_exactSettings();
    void set_exactSettings(bool exact);
    bool get_disableSLVM1Loading();
    void set_disableSLVM1Loading(bool disable);
    String* get_pageDomain() { return nullptr; } // no page is around this player
    void showSettings(String* panel);

private:
    void allow(const Atom* domains, int count, bool insecure);
};
