"""The menu in the tray, which ends another one's work on a shared window, stays open when that person lets go of the mouse."""
import time

from control import Control
from desktop import expect


def case(desktop):
    player = Control(desktop, """
        press: function():void { act("mouseDown", 250, 250); },
        drop: function():void { act("mouseUp", 250, 250); }""").player
    time.sleep(4)  # until then the mouse is the user's
    player.do("press")
    x, y, width, height = desktop.place_of(desktop.titled("panel"))
    desktop.mouse(x + width // 2, y + height // 2)  # which lets go, too
    menu = desktop.tray_menu()
    player.do("drop")
    time.sleep(0.5)
    expect(menu in desktop.menus().values(), "it closes")
