"""Somebody who measures the player, as TelemetryAddress allows. Made before it starts."""

import socket
import time

from desktop import expect, own_etc


class Measurer:
    def __init__(self, desktop):
        self.server, self.said = socket.create_server(("127.0.0.1", 0)), b""
        self.server.settimeout(20)
        own_etc(desktop).write_text(f"TelemetryAddress = 127.0.0.1:{self.server.getsockname()[1]}\nTelemetryMinSpan = 0\n")

    def meet(self):
        """The player has come."""
        self.line, _ = self.server.accept()
        self.line.settimeout(0.2)

    def hear(self, *names):
        """Waits until each has been told."""
        end = time.monotonic() + 5
        while missing := [name for name in names if name.encode() not in self.said]:
            expect(time.monotonic() < end, "nothing is told of " + ", ".join(missing))
            try:
                self.said += self.line.recv(1 << 16)
            except TimeoutError:
                pass
