"""Hints that a guest's font gets after its first text don't move the letters of a page with the same font."""
from desktop import Player
from letters_of_page import PAGE, write
import sites
import swf


def case(desktop):
    guest = swf.Movie(200, 200, 8)
    font = swf.bars(guest)
    write(guest, font, " ")
    guest.show()
    hint = b"\2" + 2 * (swf.u16(0x7fff) + swf.u16(0x3d55)) + b"\3"  # far away, and a little larger
    guest.raw(73, swf.u16(font) + b"\0" + 95 * hint)
    write(guest, font, "m")
    guest.show()
    file = sites.Slow(guest.data())
    file.piece, file.gap = file.index(guest.tags[-5]), 1
    site = sites.Site({"guest.swf": file})
    page = PAGE.replace("GUEST", f"http://127.0.0.1:{site.server_port}/guest.swf").replace("1500", "4000")
    player = Player(desktop, desktop.tools.old_movie(page, (200, 200)))
    player.show((200, 200))
    player.look([(40, 120, "000000"), (88, 120, "000000"), (110, 120, "ffffff")])
