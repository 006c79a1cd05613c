#pragma once

#include <string>

// A file that stands for a named object of all processes of the user. Locks of the system tell
// whether a process has it open; they go with the process, however it ends. The last one to close
// it deletes it.
class SharedFile {
public:
    enum class Open {
        Any,
        Existing, // only while it is open elsewhere
    };

    // kind keeps mutexes and mappings of one name apart.
    SharedFile(const char* kind, const std::string& name, Open open = Open::Any);
    ~SharedFile();
    SharedFile(const SharedFile&) = delete;
    SharedFile& operator=(const SharedFile&) = delete;

    bool IsOpen() const { return m_descriptor >= 0; }
    // No other opener was there; what the file held is gone. Publish() lets the
    // others in, once it holds what they shall find.
    bool IsNew() const { return m_isNew; }
    void Publish();

    int Descriptor() const { return m_descriptor; }

    // One opener at a time may own it.
    bool TryOwn();
    void Disown();

private:
    bool TryOpen(Open wanted);
    bool HasItsName() const; // others may have deleted it

    const std::string m_path;
    int m_descriptor = -1;
    bool m_isNew = false;
};
