"""A section from another host reaches the chat at once whose policy the page has named, though the chat itself knows none."""
import socket
import threading

from desktop import Player
from names_silent_ports import serve


def case(desktop):
    server, chat = (socket.create_server(("127.0.0.1", 0), backlog=50) for _ in range(2))
    threading.Thread(target=serve, args=(server,), daemon=True).start()
    section = desktop.tools.page("Section", f"""
        const line:Socket = new Socket("127.0.0.1", {chat.getsockname()[1]});
        line.addEventListener("connect", function(event:*):void {{ trace("connected"); }});
        trace("there");""")
    player = Player(desktop, f"""
        Security.loadPolicyFile("xmlsocket://127.0.0.1:{server.getsockname()[1]}");
        new Loader().load(new URLRequest(loaderInfo.url.replace("127.0.0.1", "localhost").replace(/main.*/, "section.swf")));""",
                    files={"section.swf": section})
    player.wait("there")
    player.wait("connected", 5)
