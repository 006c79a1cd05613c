#pragma once

// A system library whose entry points are looked up by name, so that the program
// starts on systems that lack some of them.
//
// A missing library or entry point that is required is traced and makes IsComplete
// false; the caller then takes its other road.
class DynamicLibrary {
public:
    DynamicLibrary(const char* fileName, bool required);
    ~DynamicLibrary();
    DynamicLibrary(const DynamicLibrary&) = delete;
    DynamicLibrary& operator=(const DynamicLibrary&) = delete;

    bool IsComplete() const { return m_isComplete; }

    // Null when missing.
    template <class Function> void Bind(Function*& entry, const char* name, bool required = true)
    {
        entry = reinterpret_cast<Function*>(Find(name, required));
    }

private:
    void (*Find(const char* name, bool required))();

    void* m_handle;
    bool m_isComplete = true;
};
