#pragma once

#include "rirur/ToastView.h"
#include "scriptapi/display/ToastHooks.h"

#include "windef.h"

#include <bitset>
#include <memory>
#include <vector>

class CorePlayer;

// The toasts of all players, at a lower corner of the screen: the oldest at the bottom. They
// grow when they come and shrink when they go; what finds no room waits behind the newest.
//
// Main thread only.
class ToastStack final : public ToastHooks {
public:
    ToastStack();
    ~ToastStack() override;
    static bool ServiceAll(CorePlayer& player); // in each frame: its scripts hear of clicks

    void Show(Toast& toast, const void* object, CorePlayer& player, ScriptThread* movie) override;
    void Hide(Toast& toast) override;
    void Refresh(Toast& toast) override;
    bool TakeInput(const MSG& message) override;

    // Until the program ends; null: each has its own colours.
    void SetThemeOverride(const ToastTheme* theme);

private:
    struct Entry;
    enum class State { opening, open, closing, closed };

    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void DispatchEvents(const CorePlayer& player);
    bool TakeKey(const MSG& message);
    bool TurnToNext(const Entry* last);
    Entry* Find(const Toast& toast) const;
    void Remove(const Entry* entry);
    void Tick();
    void Age(uint32_t now);
    void Layout();

    HWND m_window = nullptr;                       // has the timer, which runs while there is a toast
    std::vector<std::unique_ptr<Entry>> m_entries; // the newest first
    std::bitset<256> m_takenKeys;                  // that went to a toast when they were pressed
    bool m_hasTheme = false;                       // else each has its own colours
    ToastTheme m_theme;
};
