"""Who may work in a shared window drops nothing on another one, such as a command on a terminal, and types nothing there."""
import struct
import time

from control import Control
from desktop import GREEN, expect


def case(desktop):
    other, heard_there = desktop.paint(GREEN, 700)
    shared = Control(desktop, """
        press: function():void { act("mouseDown", 250, 250); },
        drag: function():void { act("mouseMove", 800, 250); },
        drop: function():void { act("mouseUp", 800, 250); },
        type: function():void {
            for (var i:int = 0; i < 150; i++)
                control.imeInput(String.fromCharCode(0x4e00 + i));
            control.keyDown(65);
            control.keyUp(65); }""")
    player = shared.player

    def place_after(deed):
        player.do(deed)
        time.sleep(0.5)
        return struct.unpack_from("<h", desktop._ask(38, 0, struct.pack("<I", desktop.root)), 16)[0]  # of the mouse
    time.sleep(4)  # until then the mouse is the user's
    expect(place_after("press") == 250, "nobody may click in the shared window")
    expect(place_after("drag") < 400, "what is dragged there reaches another window")
    desktop.hand("windowmove", "--sync", shared.window, 100, 500)
    player.do("drop")
    player.until(shared.heard, "what is dragged falls on what lies where the shared window was")  # Escape would end that
    player.do("type")
    player.until(lambda: shared.heard() > 1, "the movie doesn't type")
    desktop.hand("windowfocus", other)
    time.sleep(5)
    expect(heard_there() <= 1, f"{heard_there()} letters come there")
