#pragma once

#include <cstdint>

// A stream on its way into a file of this machine. Main thread.
class Recording {
public:
    virtual ~Recording() = default; // waits until all is written; Retire and HasRetired spare that

    virtual void Service() { }                 // in each tick
    virtual void SetPaused(bool isPaused) = 0; // the file has no hole there
    // There is no such file, or no more room for it. What was written stays.
    virtual bool HasFailed() const = 0;
    virtual int64_t BytesWritten() const = 0;
    virtual void Retire() = 0; // what waits is still written
    virtual bool HasRetired() const = 0;
};
