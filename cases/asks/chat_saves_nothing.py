"""Who writes a line and presses Return saves no file by it when the movie opens "Save As" under his hands: neither from the chat nor, where
the movie draws what he writes itself, as one that other programs trust."""
import time

from desktop import expect
from third_key import page


def case(desktop):
    for line, fields in ("I will be back at noon", 1), ("vi ~/.profile", 0):
        player = page(desktop, 'new (kind("zyrel.net.FileReference"))().save("abc", "text.txt");', fields)
        desktop.hand("type", "--delay", 150, "--args", 1, line, "key", "Return")
        time.sleep(1.5)
        expect(not [file for file in desktop.folder.rglob("*") if file.is_file() and file.stat().st_size == 3 and file.read_bytes() == b"abc"],
               f"{line!r} saves a file")
        player.close()
