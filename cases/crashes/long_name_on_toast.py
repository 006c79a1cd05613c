"""Somebody with an endless name who writes to others doesn't keep their programs busy with the message that tells of it."""
from desktop import Player


def case(desktop):
    player = Player(desktop, """
        obey({
            tell: function():void {
                const Toast:* = kind("zyrel.display.ToastWindow"), name:String = new Array(10000).join("Ben ");
                new Toast(name, 0x2f6fde, "Are you there?", false, "Yes", null, "input", 0).show();
            },
            go_on: function():void { }
        });""")
    player.do("tell")
    player.do("go_on")
