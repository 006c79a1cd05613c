"""In the small meeting somebody without a name isn't taken for a Guest who is there."""
import time

from desktop import expect
from meeting import Meeting


def case(desktop):
    window = Meeting(desktop, "Ann", ["Guest", ""])
    time.sleep(1)
    names = [text for *_, text in window.look() if text.startswith("Guest")]
    expect(len(names) == 2, f"{names}")
