#pragma once

#include "scriptapi/display/ToastHooks.h"
#include "scriptapi/events/EventDispatcher.h"

class ToastWindowObject final : public EventDispatcherObject, private Toast {
public:
    using EventDispatcherObject::EventDispatcherObject;

    String* get_title() { return textOf(title, m_hasTitle); }
    void set_title(String* value) { setText(title, m_hasTitle, value); }
    String* get_message() { return textOf(message, m_hasMessage); }
    void set_message(String* value) { setText(message, m_hasMessage, value); }
    String* get_firstButtonLabel() { return textOf(firstButton, m_hasFirstButton); }
    void set_firstButtonLabel(String* value) { setText(firstButton, m_hasFirstButton, value); }
    String* get_secondButtonLabel() { return textOf(secondButton, m_hasSecondButton); }
    void set_secondButtonLabel(String* value) { setText(secondButton, m_hasSecondButton, value); }
    bool get_messageClickable() { return isMessageClickable; }
    void set_messageClickable(bool isClickable) { isMessageClickable = isClickable; }
    uint32_t get_titleBarColor() { return titleBarColour; }
    void set_titleBarColor(uint32_t colour);
    String* get_type();
    void set_type(String* type);
    double get_period() { return periodMs; }
    void set_period(double ms);
    void show();
    void hide();

private:
    String* textOf(const CharString& text, bool isGiven); // an empty one may be given, too
    void setText(CharString& text, bool& isGiven, String* value);

    void refresh(); // when it is open
    void OnClick(const char* target) override;

    bool m_hasTitle = true;
    bool m_hasMessage = false;
    bool m_hasFirstButton = false;
    bool m_hasSecondButton = false;
};
