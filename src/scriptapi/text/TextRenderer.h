#pragma once

#include "scriptapi/PlayerObjects.h"

struct CsmFontEntry;

class TextRendererClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    int32_t get_maxLevel();
    void set_maxLevel(int32_t value);
    String* get_displayMode();
    void set_displayMode(String* value);
    String* get_antiAliasType();
    void set_antiAliasType(String* value);

    void beginTable(String* fontName, int32_t style);
    void addRow(bool isLight, double fontSize, double insideCutoff, double outsideCutoff);
    void redraw();

private:
    CsmFontEntry* m_table = nullptr; // between beginTable and redraw
};
