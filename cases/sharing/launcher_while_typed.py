"""Who opens a launcher while somebody types into the shared window finds no letter of that there: it would start programs."""
import time

from control import Control
from desktop import GREEN, expect


def case(desktop):
    shared = Control(desktop, """
        type: function():void {
            setInterval(function():void {
                control.keyDown(65);
                control.keyUp(65);
            }, 50);
        }""")
    shared.player.do("type")
    shared.player.until(shared.heard, "nobody may type at all")
    _, heard = desktop.paint(GREEN, 500, 400, "launcher")
    time.sleep(1)
    expect(not heard(), f"the launcher hears {heard()} keys")
    desktop.processes[-1].terminate()
    before = shared.heard()
    shared.player.until(lambda: shared.heard() > before, "nobody may type any more")
