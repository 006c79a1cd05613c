#pragma once

#include "vm/ScriptError.h"

#include <cstdint>

struct OpcodeFacts;

// What a script error says beside its number.
struct ProgramErrorArguments {
    const char* program = nullptr; // "vertex" or "fragment"
    const char* operand = nullptr; // "source operand 1"
    const OpcodeFacts* opcode = nullptr;
    int value = 0;
    int token = 0; // counts from 1; 0: about the whole program
};

// Raises errors of 3D content in its script; implemented where script classes are.
class Context3DErrorHooks {
public:
    virtual ~Context3DErrorHooks() = default;

    // Does not return.
    virtual void ThrowError(ScriptError /*id*/, const ProgramErrorArguments& /*arguments*/) { }
    virtual void ThrowRangeError(ScriptError /*id*/) { }
};

// Keeps the first error of a validation. Raising it leaves the script's call by a jump, so that
// happens last, when nothing is held any more.
class ProgramErrorReport {
public:
    void SetProgram(const char* program) { m_current.program = program; }
    void SetOperand(const char* operand) { m_current.operand = operand; }
    void SetToken(int token) { m_current.token = token; }

    // Always false, which is what the validation answers.
    bool Fail(ScriptError id, int value = 0, const OpcodeFacts* opcode = nullptr)
    {
        if (m_id == ScriptError::None) {
            m_id = id;
            m_arguments = m_current;
            m_arguments.value = value;
            m_arguments.opcode = opcode;
        }
        return false;
    }
    void Raise(Context3DErrorHooks* script) const
    {
        if (m_id != ScriptError::None && script)
            script->ThrowError(m_id, m_arguments);
    }
    ScriptError Id() const { return m_id; }

private:
    ScriptError m_id = ScriptError::None;
    ProgramErrorArguments m_current;
    ProgramErrorArguments m_arguments;
};
