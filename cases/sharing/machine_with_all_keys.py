"""Who may work in a shared window that holds keyboard and mouse for itself, as virtual machines do, works there beside any dock."""
from control import Control
from desktop import GREEN, RED


def case(desktop):
    paint = desktop.paint
    desktop.paint = lambda colour: paint(colour, kind="machine")
    shared = Control(desktop, """
        work: function():void {
            setInterval(function():void {
                act("mouseDown", 200, 250);
                act("mouseUp", 200, 250);
                control.keyDown(65);
                control.keyUp(65);
            }, 100);
        }""")
    paint(GREEN, 900, 500, "dock")
    desktop.click_at(250, 300)
    shared.player.do("work")
    shared.player.until(lambda: shared.heard() > 3, "nobody may type there")
    heard = desktop.folder / ("heard-" + RED)
    shared.player.until(lambda: heard.read_text().count("click") > 5, "nobody may click there")
