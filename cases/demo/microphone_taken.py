"""In the small meeting, who isn't heard since another program has the microphone for itself reads that, until it lets go."""
import pathlib
import subprocess

import microphone
from meeting import Meeting

TOLD = "another program uses the microphone"


def case(desktop):
    library, taken, own = desktop.folder / "taken.so", desktop.folder / "taken", desktop.folder / "program"
    source = pathlib.Path(__file__).with_name("taken_microphone.c")
    subprocess.run(["cc", "-shared", "-fPIC", "-o", library, source], check=True)
    taken.touch()
    own.write_text(f'#!/bin/sh\nexport TAKEN={taken} LD_PRELOAD={library}\nexec {desktop.tools.program} "$@"\n')
    own.chmod(0o755)
    desktop.tools.program = own
    window = Meeting(desktop, "Ann", home=microphone.HOME)
    window.until(lambda: window.sees(TOLD), "nothing tells that nobody hears her", 12)
    taken.unlink()
    window.until(lambda: not window.sees(TOLD), "she is never heard again", 12)
