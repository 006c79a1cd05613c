#pragma once

#include "player/script/ActionFrame.h"
#include "player/script/ScriptMachine.h"
#include "player/script/TryBlock.h"

class ChainHashTable;
class ScriptValues;
struct PlayerURLRequest;

// Runs one block of actions, from its start or from where a call left it, up to its end or
// to the next call of a script function.
//
// The code comes from outside: every position, length and register is checked where it is
// used, and a jump may lead anywhere in the block's buffer up to the block's end. Nothing
// here holds what only a destructor would give back while scripts run.
class ActionRun {
public:
    enum class Outcome {
        finished,
        returned,  // with the value on the operand stack
        thrown,    // the exception goes on to the caller
        suspended, // a frame was pushed: the block goes on when that has ended
        broken,    // the code is corrupt
    };

    ActionRun(CorePlayer& player, ActionFrame* frame, ActionEntry* entry);
    Outcome Run();

private:
    // ---- ActionRun.cpp: the loop and the plain actions
    void Execute(int action);
    void Push();
    void PushTruth(bool truth);
    void Branch(int offset);
    void ConstantPool();
    void StoreRegister();
    void With();
    void DropExpiredScopes();
    ScriptValue* Register(int index);
    void ReportCorrupt();

    // Reading the operands of the current record; past its end everything is 0.
    int PeekByte(int position) const { return position >= 0 && position < m_limit ? m_data[position] : 0; }
    int GetByte();
    int GetWord();
    uint32_t GetDWord();
    const char* GetText(); // as the movie has it
    CharString GetMovieText();

    // ---- ActionTries.cpp
    void Try();
    void Throw();
    void Return();
    bool SettleTries(); // false: the block ends
    void EnterCatch(TryBlock& block);
    void EnterFinally(TryBlock& block);

    // ---- ActionOperators.cpp
    void Add2();
    void Divide();
    void Less2(const ScriptValue& a, const ScriptValue& b);
    void Equals2();
    void Increment(int by);
    void RandomNumber();
    void CompareTexts(int action);
    void StringAdd();
    void StringLength();
    void StringExtract();
    void CharToAscii();
    void AsciiToChar(int action);
    void Bitwise(int action);

    // ---- ActionObjects.cpp: variables, members, functions, classes
    void GetVariable();
    void SetVariable();
    void DefineLocal();
    void DefineLocal2();
    void GetMember();
    void SetMember();
    void Delete(bool hasObject);
    bool DeleteMember(ScriptObject* object, const ScriptValue& name);
    void Enumerate(const ScriptValue& value);
    void EnumerateProperties(ScriptObject* object, ChainHashTable& seen);
    bool IsNewName(ChainHashTable& seen, const ScriptValue& name) const;
    void DefineFunction(bool hasRegisters);
    ScopeNode* CaptureScopes();
    void Call(bool construct);
    void CallMethod(bool construct);
    void InitArray();
    void InitObject();
    void CastOp();
    void ImplementsOp();
    void Extends();

    // ---- ActionTimeline.cpp: targets, clips, frames, URLs
    ScriptThread* Target() const;
    ScriptThread* PopTarget();
    void SetTarget(const char* path);
    void SetTarget2();
    void TargetPath();
    void GetProperty();
    void SetProperty();
    void CloneSprite();
    void RemoveSprite();
    void StartDrag();
    void GotoLabel();
    void GotoFrame2();
    void WaitForFrame();
    void WaitForFrame2();
    void CallFrame();
    void Trace();
    void ToggleQuality();
    void GetURL();
    void GetURL2();
    bool ReadRequest(PlayerURLRequest& request, int flags);
    bool FindLoadTarget(const ScriptValue& given, PlayerURLRequest& request);
    bool ResolvesLikeOldContent(bool& hasMovie) const;
    void SendVariables(PlayerURLRequest& request, int method);
    void QueueRequest(PlayerURLRequest* request);

    // What a variable held that lies on the operand stack, for members of the field that shows
    // the variable.
    struct ReadVariable {
        int place = -1;
        ScriptValue value;
        ScriptThread* clip = nullptr;
        ScriptValue name;
    };
    void RememberVariable(ScriptThread* clip, const ScriptValue& name, const ScriptValue& value);
    const ReadVariable* VariableOf(const ScriptValue& value) const; // that has just been popped; null: none

    // What lies below is its caller's, who may be of another site.
    bool HasOperands() const { return m_machine.operands.Count() > m_frame->stackStart; }
    ScriptValue Pop() { return HasOperands() ? m_machine.operands.Pop() : ScrivelStack::Underflow(); }
    void PushValue(const ScriptValue& value) { m_machine.operands.Push(value); }
    int CutCount(double count) const; // to what the frame has on the operand stack; -1 for a negative count
    bool KeepsLocals() const { return m_frame->isFunctionFrame && !m_frame->activation.IsUndefined(); }

    CorePlayer& m_player;
    ScriptMachine& m_machine;
    ScriptValues& m_values;
    ActionFrame* const m_frame;
    ActionEntry* const m_entry;
    const uint8_t* m_data = nullptr; // of the whole buffer
    int m_limit = 0;                 // of the block
    int m_position = 0;              // of the current record
    int m_operand = 0;               // what is read next in it
    int m_next = 0;                  // of the next record
    bool m_overrun = false;          // the record ended within an operand
    bool m_ended = false;            // by a Return without a try block
    bool m_corrupt = false;
    ReadVariable m_readVariables[4]; // the newest replaces the oldest
    int m_nextRead = 0;
};

// Appends a script object's variables, URL-encoded: "?" in front of the first unless the
// text holds a query already or asQuery is false.
void AppendVariables(CharString& out, ScriptObject* object, int swfVersion, bool asQuery);
