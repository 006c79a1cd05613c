#pragma once

#include "scriptapi/PlayerObjects.h"

class ConfigurationClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    String* get_testAutomationConfiguration(); // of a local file: only for content that may access the root movie
};
