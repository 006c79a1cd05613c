#include "platform/access/AccessibleNodes.h"
#include "platform/access/WindowContent.h"

#include <atk-bridge.h>
#include <atk/atk.h>
#include <cstdlib>
#include <gio/gio.h>
#include <system_error>
#include <thread>

// The thread that speaks to the accessibility bus. It sleeps until the session says that
// a screen reader needs it.

namespace {

constexpr char kService[] = "org.a11y.Bus";
constexpr char kPath[] = "/org/a11y/bus";
constexpr char kStatus[] = "org.a11y.Status";
constexpr char kSwitch[] = "IsEnabled";
constexpr unsigned kLookMs = 250; // for windows that come, go or are turned to

gboolean Look(gpointer)
{
    UpdateAccessibleWindows();
    return G_SOURCE_CONTINUE;
}

gboolean TakeChange(gpointer window)
{
    ForgetFacts(static_cast<HWND>(window));
    UpdateAccessibleWindows();
    return G_SOURCE_REMOVE;
}

void NoteChange(HWND window)
{
    g_idle_add(TakeChange, window);
}

void JoinBus()
{
    static bool s_hasJoined = false;
    if (std::exchange(s_hasJoined, true))
        return;
    auto* const utilities = static_cast<AtkUtilClass*>(g_type_class_ref(ATK_TYPE_UTIL));
    utilities->get_root = AccessibleApplication;
    utilities->get_toolkit_name = [] { return "Zyrel"; };
    utilities->get_toolkit_version = [] { return "1"; };
    if (atk_bridge_adaptor_init(nullptr, nullptr) < 0)
        return;
    SetChangeListener(NoteChange);
    g_timeout_add(kLookMs, Look, nullptr);
}

void NoteStatus(GDBusProxy* status, GVariant*, char**, gpointer)
{
    GVariant* const isOn = g_dbus_proxy_get_cached_property(status, kSwitch);
    if (!isOn)
        return;
    if (g_variant_is_of_type(isOn, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(isOn))
        JoinBus();
    g_variant_unref(isOn);
}

void Run()
{
    GDBusProxy* const status = g_dbus_proxy_new_for_bus_sync(
        G_BUS_TYPE_SESSION, G_DBUS_PROXY_FLAGS_NONE, nullptr, kService, kPath, kStatus, nullptr, nullptr);
    if (!status)
        return;
    // Else the program ends with the session's bus.
    g_dbus_connection_set_exit_on_close(g_dbus_proxy_get_connection(status), FALSE);
    g_signal_connect(status, "g-properties-changed", G_CALLBACK(NoteStatus), nullptr);
    NoteStatus(status, nullptr, nullptr, nullptr);
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}

} // namespace

void ListenForReaders()
{
    static bool s_listens = false;
    if (std::exchange(s_listens, true) || !getenv("DBUS_SESSION_BUS_ADDRESS"))
        return;
    try {
        std::thread(Run).detach();
    } catch (const std::system_error&) {
        s_listens = false; // perhaps there is a thread for the next window
    }
}
