"""In the small meeting no server learns by what another one knows a person who returns."""
import filmserver
import meeting
from desktop import expect


def case(desktop):
    secrets, hear = [], filmserver.Line.hear

    def listen(line, stream, name, number, facts, *values):
        if name == "connect":
            secrets.append(values[1])
        hear(line, stream, name, number, facts, *values)
    filmserver.Line.hear = listen
    servers = [filmserver.FilmServer(0) for _ in range(2)]
    saved = ""
    for server in servers[0], servers[0], servers[1]:
        meeting.meeting_server = lambda desktop: (None, server.address)
        meeting.Meeting(desktop, "Ann", home=saved).close()
        saved = "mkdir -p .local/share && cp -r ../home0/.local/share/Orvex .local/share"
    expect(secrets[0] == secrets[1], "a server doesn't know who returns")
    expect(secrets[0] != secrets[2], "another server learns it")
