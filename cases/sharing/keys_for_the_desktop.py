"""Whoever works in a shared window neither logs the user out nor opens the desktop's prompt or menu."""
import time

from control import Control
from desktop import expect


def case(desktop):
    (desktop.folder / "openbox").mkdir()
    binds = "".join(f'<keybind key="{keys}"><action name="Execute"><command>touch {name}</command></action></keybind>'
                    for keys, name in (("C-A-Delete", "out"), ("A-F2", "prompt"), ("C-Escape", "menu")))
    (desktop.folder / "openbox" / "rc.xml").write_text(
        f'<openbox_config xmlns="http://openbox.org/3.4/rc"><keyboard>{binds}</keyboard></openbox_config>')
    desktop.start("openbox --reconfigure").wait()
    shared = Control(desktop, """
        start: function():void { for each (var key:int in [17, 27]) control.keyDown(key); control.keyUp(17); },
        leave: function():void { for each (var key:int in [17, 18, 46]) control.keyDown(key); },
        release: function():void { for each (var key:int in [17, 18, 46, 113]) control.keyUp(key); },
        prompt: function():void { control.keyDown(113); setTimeout(control.keyDown, 1000, 18); }""")
    for deed in "start", "leave", "release", "prompt":
        shared.player.do(deed)
        time.sleep(2)
    expect(shared.heard(), "nobody may type at all")
    expect(not (desktop.folder / "out").exists(), "the user is logged out")
    expect(not (desktop.folder / "prompt").exists(), "the prompt opens")
    expect(not (desktop.folder / "menu").exists(), "the menu opens")
