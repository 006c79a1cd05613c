#pragma once

// What the calls on JPEG XR data answer.
enum JxrStatus : int {
    kJxrOk = 0,
    kJxrOutOfRange = -1, // an index, or a start code that is missing
    kJxrNoSignature = -2,
    kJxrDataEnded = -4, // of a container
    kJxrMalformed = -5, // or unsupported
    kJxrNoMemory = -6,
};
