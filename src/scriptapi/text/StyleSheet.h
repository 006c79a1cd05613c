#pragma once

#include "Player/slots/text.h"
#include "scriptapi/events/EventDispatcher.h"
#include "text/CssReader.h"
#include "text/FieldHooks.h"

// The styles of a StyleSheet, as the fields that use it find them.
class StyleSheetObject final : public EventDispatcherObject, public FieldStyles {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    const TextFormatData* FindStyle(const char* name) override;

    // --- Natives

    void useFormats(Atom formats) { m_formats = formats.object(); } // made by the class itself
    void refreshFields();
    int32_t readCSS(String* text);
    String* nameAt(int32_t index);
    String* valueAt(int32_t index);
    String* mapFonts(String* list);
    uint32_t readColor(String* text);

    StyleSheetObjectSlots slots;

private:
    bool isListed(int32_t index) const { return index >= 0 && index < m_css.Count(); }

    CountedRef<VMObject> m_formats;
    CssReader m_css;
};
