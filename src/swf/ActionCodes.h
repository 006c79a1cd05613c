#pragma once

// The actions of SL1 and SL2 code, for all code that reads, writes or runs them. Each user
// expands the list with a macro of its own:
//
//   V(code, name, operands, pushes, immediates)
//
// operands: that are taken from the stack. -1: as many as the script gives; kWithCode: the
//   compiler alone writes it, since it goes with the code around it.
// pushes: whether it leaves a value.
// immediates: what a record holds: 'b' a byte, 'w' two bytes, 's' a text, 'g' the flags of
//   GotoFrame2 and its bias with bit 1. From 0x80 on a length stands before it.

#define ACTION_CODES(V)                                                                                                \
    V(0x04, NextFrame, 0, false, "")                                                                                   \
    V(0x05, PreviousFrame, 0, false, "")                                                                               \
    V(0x06, Play, 0, false, "")                                                                                        \
    V(0x07, Stop, 0, false, "")                                                                                        \
    V(0x08, ToggleQuality, 0, false, "")                                                                               \
    V(0x09, StopSounds, 0, false, "")                                                                                  \
    V(0x0a, Add, 2, true, "")                                                                                          \
    V(0x0b, Subtract, 2, true, "")                                                                                     \
    V(0x0c, Multiply, 2, true, "")                                                                                     \
    V(0x0d, Divide, 2, true, "")                                                                                       \
    V(0x0e, Equals, 2, true, "")                                                                                       \
    V(0x0f, Less, 2, true, "")                                                                                         \
    V(0x10, And, 2, true, "")                                                                                          \
    V(0x11, Or, 2, true, "")                                                                                           \
    V(0x12, Not, 1, true, "")                                                                                          \
    V(0x13, StringEquals, 2, true, "")                                                                                 \
    V(0x14, StringLength, 1, true, "")                                                                                 \
    V(0x15, StringExtract, 3, true, "")                                                                                \
    V(0x17, Pop, -1, false, "")                                                                                        \
    V(0x18, ToInteger, 1, true, "")                                                                                    \
    V(0x1c, GetVariable, 1, true, "")                                                                                  \
    V(0x1d, SetVariable, 2, false, "")                                                                                 \
    V(0x20, SetTarget2, 1, false, "")                                                                                  \
    V(0x21, StringAdd, 2, true, "")                                                                                    \
    V(0x22, GetProperty, 2, true, "")                                                                                  \
    V(0x23, SetProperty, 3, false, "")                                                                                 \
    V(0x24, CloneSprite, 3, false, "")                                                                                 \
    V(0x25, RemoveSprite, 1, false, "")                                                                                \
    V(0x26, Trace, 1, false, "")                                                                                       \
    V(0x27, StartDrag, -1, false, "")                                                                                  \
    V(0x28, EndDrag, 0, false, "")                                                                                     \
    V(0x29, StringLess, 2, true, "")                                                                                   \
    V(0x2a, Throw, 1, false, "")                                                                                       \
    V(0x2b, CastOp, 2, true, "")                                                                                       \
    V(0x2c, ImplementsOp, -1, false, "")                                                                               \
    V(0x30, RandomNumber, 1, true, "")                                                                                 \
    V(0x31, MBStringLength, 1, true, "")                                                                               \
    V(0x32, CharToAscii, 1, true, "")                                                                                  \
    V(0x33, AsciiToChar, 1, true, "")                                                                                  \
    V(0x34, GetTime, 0, true, "")                                                                                      \
    V(0x35, MBStringExtract, 3, true, "")                                                                              \
    V(0x36, MBCharToAscii, 1, true, "")                                                                                \
    V(0x37, MBAsciiToChar, 1, true, "")                                                                                \
    V(0x3a, Delete, 2, true, "")                                                                                       \
    V(0x3b, Delete2, 1, true, "")                                                                                      \
    V(0x3c, DefineLocal, 2, false, "")                                                                                 \
    V(0x3d, CallFunction, -1, true, "")                                                                                \
    V(0x3e, Return, kWithCode, false, "")                                                                              \
    V(0x3f, Modulo, 2, true, "")                                                                                       \
    V(0x40, NewObject, -1, true, "")                                                                                   \
    V(0x41, DefineLocal2, 1, false, "")                                                                                \
    V(0x42, InitArray, -1, true, "")                                                                                   \
    V(0x43, InitObject, -1, true, "")                                                                                  \
    V(0x44, TypeOf, 1, true, "")                                                                                       \
    V(0x45, TargetPath, 1, true, "")                                                                                   \
    V(0x46, Enumerate, 1, false, "")                                                                                   \
    V(0x47, Add2, 2, true, "")                                                                                         \
    V(0x48, Less2, 2, true, "")                                                                                        \
    V(0x49, Equals2, 2, true, "")                                                                                      \
    V(0x4a, ToNumber, 1, true, "")                                                                                     \
    V(0x4b, ToString, 1, true, "")                                                                                     \
    V(0x4c, PushDuplicate, -1, true, "")                                                                               \
    V(0x4d, StackSwap, -1, false, "")                                                                                  \
    V(0x4e, GetMember, 2, true, "")                                                                                    \
    V(0x4f, SetMember, 3, false, "")                                                                                   \
    V(0x50, Increment, 1, true, "")                                                                                    \
    V(0x51, Decrement, 1, true, "")                                                                                    \
    V(0x52, CallMethod, -1, true, "")                                                                                  \
    V(0x53, NewMethod, -1, true, "")                                                                                   \
    V(0x54, InstanceOf, 2, true, "")                                                                                   \
    V(0x55, Enumerate2, 1, false, "")                                                                                  \
    V(0x60, BitAnd, 2, true, "")                                                                                       \
    V(0x61, BitOr, 2, true, "")                                                                                        \
    V(0x62, BitXor, 2, true, "")                                                                                       \
    V(0x63, BitLShift, 2, true, "")                                                                                    \
    V(0x64, BitRShift, 2, true, "")                                                                                    \
    V(0x65, BitURShift, 2, true, "")                                                                                   \
    V(0x66, StrictEquals, 2, true, "")                                                                                 \
    V(0x67, Greater, 2, true, "")                                                                                      \
    V(0x68, StringGreater, 2, true, "")                                                                                \
    V(0x69, Extends, 2, false, "")                                                                                     \
    V(0x81, GotoFrame, 0, false, "w")                                                                                  \
    V(0x83, GetURL, 0, false, "ss")                                                                                    \
    V(0x87, StoreRegister, 1, true, "b")                                                                               \
    V(0x88, ConstantPool, kWithCode, false, "")                                                                        \
    V(0x89, StrictMode, 0, false, "b")                                                                                 \
    V(0x8a, WaitForFrame, 0, false, "wb")                                                                              \
    V(0x8b, SetTarget, 0, false, "s")                                                                                  \
    V(0x8c, GoToLabel, 0, false, "s")                                                                                  \
    V(0x8d, WaitForFrame2, 1, false, "b")                                                                              \
    V(0x8e, DefineFunction2, kWithCode, false, "")                                                                     \
    V(0x8f, Try, kWithCode, false, "")                                                                                 \
    V(0x94, With, kWithCode, false, "")                                                                                \
    V(0x96, Push, kWithCode, false, "")                                                                                \
    V(0x99, Jump, kWithCode, false, "")                                                                                \
    V(0x9a, GetURL2, 2, false, "b")                                                                                    \
    V(0x9b, DefineFunction, kWithCode, false, "")                                                                      \
    V(0x9d, If, kWithCode, false, "")                                                                                  \
    V(0x9e, Call, 1, false, "")                                                                                        \
    V(0x9f, GotoFrame2, 1, false, "g")

enum ActionCode : int {
#define V(code, name, operands, pushes, immediates) kAction##name = code,
    ACTION_CODES(V)
#undef V
};

// The properties of clips, by the numbers that GetProperty and SetProperty take.
constexpr const char* kClipProperties[] = { "_x", "_y", "_xscale", "_yscale", "_currentframe", "_totalframes", "_alpha",
    "_visible", "_width", "_height", "_rotation", "_target", "_framesloaded", "_name", "_droptarget", "_url",
    "_highquality", "_focusrect", "_soundbuftime", "_quality", "_xmouse", "_ymouse" };
