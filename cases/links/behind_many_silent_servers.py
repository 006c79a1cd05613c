"""Pages whose reports no server ever takes leave room for those to which they lead."""
import socket

from desktop import Player


def case(desktop):
    silent = [socket.create_server(("127.0.0.1", 0), backlog=4000) for _ in range(6)]
    player = Player(desktop, f"""
        const page:int = int(loaderInfo.parameters.page);
        for each (var port:int in {[each.getsockname()[1] for each in silent]}) {{
            for (var i:int = 0; i < 6; i++) {{
                const report:URLRequest = new URLRequest("https://127.0.0.1:" + port + "/?" + i);
                report.method = "POST";
                report.data = "points=100";
                sendToURL(report);
                new Loader().load(new URLRequest(report.url));
            }}
        }}
        trace("page", page);
        if (page < 26)
            setTimeout(navigateToURL, 100, new URLRequest("main.swf?page=" + (page + 1)), "_level0");""")
    player.wait("page 26", 40)
