"""Who opens a launcher while somebody clicks in the shared window finds nothing started by that."""
import time

from control import Control
from desktop import GREEN, RED, expect


def case(desktop):
    def clicks(colour):
        return (desktop.folder / ("heard-" + colour)).read_text().count("click")

    shared = Control(desktop, """
        click: function():void {
            setInterval(function():void {
                act("mouseDown", 200, 250);
                act("mouseUp", 200, 250);
            }, 50);
        }""")
    shared.player.do("click")
    shared.player.until(lambda: clicks(RED), "nobody may click at all")
    desktop.paint(GREEN, 500, 400, "launcher")
    time.sleep(1)
    expect(not clicks(GREEN), f"the launcher gets {clicks(GREEN)} clicks")
    desktop.processes[-1].terminate()
    before = clicks(RED)
    shared.player.until(lambda: clicks(RED) > before, "nobody may click any more")
