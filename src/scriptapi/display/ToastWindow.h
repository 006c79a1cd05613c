#pragma once

#include "scriptapi/display/ToastHooks.h"
#include "scriptapi/events/EventDispatcher.h"

class ToastWindowObject final : public EventDispatcherObject, private Toast {
public:
    using EventDispatcherObject::EventDispatcherObject;

    String* get_title() { return textOf(title); }
    void set_title(String* value) { setText(title, value); }
    String* get_message() { return textOf(message); }
    void set_message(String* value) { setText(message, value); }
    String* get_firstButtonLabel() { return textOf(firstButton); }
    void set_firstButtonLabel(String* value) { setText(firstButton, value); }
    String* get_secondButtonLabel() { return textOf(secondButton); }
    void set_secondButtonLabel(String* value) { setText(secondButton, value); }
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
    String* textOf(const CharString& text);
    void setText(CharString& text, String* value);
    void refresh(); // when it is open
    void OnClick(const char* target) override;
};
