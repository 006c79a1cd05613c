#pragma once

// The socket library of the process: started with the first socket, released when the
// globals end.
class WinsockSession {
public:
    static bool Start(); // false when it can't be used. Any thread
    static void Release();
};
