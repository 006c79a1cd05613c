"""Title and artist of another site's sound are not for a movie, not even as they arrive; those of its own site are."""
from desktop import Player
import sites

PAGE = """
    function hear(address) {
        var sound = new Sound();
        sound.onID3 = function () { trace(address.substr(0, 4) + " " + this.id3.songname); };
        sound.loadSound(address, true);
    }
    hear("own.mp3");
    hear("ADDRESS");"""
TAG = b"TIT2" + (5).to_bytes(4, "big") + b"\0\0\0Song"
FRAME = b"\xff\xfb\x10\xc4" + bytes(100)


def case(desktop):
    tone = b"ID3\3\0\0\0\0\0" + bytes([len(TAG)]) + TAG + FRAME * 99
    address = f"http://127.0.0.1:{sites.Site({'tone.mp3': tone}).server_port}/tone.mp3"
    player = Player(desktop, desktop.tools.old_movie(PAGE.replace("ADDRESS", address), (200, 100)), files={"own.mp3": tone})
    player.wait("own. Song")
    player.wait("http undefined")
