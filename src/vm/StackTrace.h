#pragma once

#include "vm/Ref.h"

class MethodInfo;
class VMCore;

// The methods that were running when an error was made, innermost first.
class StackTrace final : public CollectedObject {
public:
    static constexpr uint32_t kMaxEntries = 64; // that are kept, and shown

    static StackTrace* create(VMCore* core);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    uint32_t count() const { return m_count; } // of all that ran
    uint32_t entryCount() const { return m_count < kMaxEntries ? m_count : kMaxEntries; }
    MethodInfo* method(uint32_t index) const { return m_methods[index]; }
    uint32_t line(uint32_t index) const { return m_lines[index]; } // 0: unknown

    // What it looks like, once its error has written it down.
    String* text() const { return m_text; }
    void setText(String* text) { m_text = text; }

private:
    TracedRef<MethodInfo> m_methods[kMaxEntries];
    uint32_t m_lines[kMaxEntries] = {};
    CountedRef<String> m_text;
    uint32_t m_count = 0;
};
