#pragma once

#include "player/script/TextSnapshot.h"
#include "scriptapi/PlayerObjects.h"

class TextSnapshotObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void setTexts(TextSnapshot* texts) { m_texts = texts; }

    // --- Natives

    int32_t get_charCount() { return m_texts->GetCharCount(); }
    int32_t findText(int32_t beginIndex, String* textToFind, bool caseSensitive);
    bool getSelected(int32_t beginIndex, int32_t endIndex);
    void setSelected(int32_t beginIndex, int32_t endIndex, bool select);
    String* getSelectedText(bool includeLineEndings);
    String* getText(int32_t beginIndex, int32_t endIndex, bool includeLineEndings);
    double hitTestTextNearPos(double x, double y, double maxDistance);
    void setSelectColor(uint32_t hexColor);
    VMObject* getTextRunInfo(int32_t beginIndex, int32_t endIndex);

private:
    TracedPointer<TextSnapshot> m_texts;
};
