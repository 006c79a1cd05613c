"""What somebody presses in the shared window isn't repeated or held for long, though the line tells late that it is let go."""
import struct
import time

from control import Control
from desktop import GREEN, expect, until


def case(desktop):
    def button():
        return desktop._ask(38, 0, struct.pack("<I", desktop.root))[25]
    other, _ = desktop.paint(GREEN, 500, 400)
    shared = Control(desktop, """
        press: function():void { control.keyDown(8); control.keyDown(17); },
        drag: function():void { act("mouseDown", 250, 250); }""")
    shared.player.do("press")
    until(5, lambda: shared.heard() == 2, "nobody may type at all")
    time.sleep(3)
    expect(shared.heard() == 2, f"Backspace deletes {shared.heard() - 1} letters")
    shared.player.do("drag")
    until(5, button, "nobody may drag at all")
    desktop.mouse(300, 200)
    until(2, lambda: not button(), "the user's mouse drags on")
    desktop.front(other)
    until(2, lambda: not any(desktop._ask(44, 0)[8:40]), "Control is down while the user types elsewhere")
