#pragma once

#include "vm/abc/MethodInfo.h"

#include <iterator>

// What the interpreter runs: a method's bytecode as a list of words, made once the verifier
// has accepted it.
//
// Each instruction is the address of its code in the interpreter's loop and so many operand
// words. Operands name values of the running method by their place in its frame: registers,
// then scopes, then operand stack. So most instructions that only move values on the stack
// are gone. The word behind the address is where the result goes, if there is one.
//
//   V(name, operand words)

#define CODE_OPS(V)                                                                                                    \
    /* result, value */                                                                                                \
    V(move, 2)                                                                                                         \
    V(constant, 2)                                                                                                     \
    V(string, 2)                                                                                                       \
    V(not_, 2)                                                                                                         \
    V(negate, 2)                                                                                                       \
    V(negateInt, 2)                                                                                                    \
    V(bitnot, 2)                                                                                                       \
    V(typeof_, 2)                                                                                                      \
    V(toString, 2)                                                                                                     \
    V(toStringOrNull, 2)                                                                                               \
    V(escapeElement, 2)                                                                                                \
    V(escapeAttribute, 2)                                                                                              \
    V(toInt, 2)                                                                                                        \
    V(toUint, 2)                                                                                                       \
    V(toNumber, 2)                                                                                                     \
    V(toBoolean, 2)                                                                                                    \
    V(toObject, 2)                                                                                                     \
    V(signExtend1, 2)                                                                                                  \
    V(signExtend8, 2)                                                                                                  \
    V(signExtend16, 2)                                                                                                 \
    V(load8, 2)                                                                                                        \
    V(load16, 2)                                                                                                       \
    V(load32, 2)                                                                                                       \
    V(loadFloat, 2)                                                                                                    \
    V(loadDouble, 2)                                                                                                   \
    /* result, a, b */                                                                                                 \
    V(add, 3)                                                                                                          \
    V(subtract, 3)                                                                                                     \
    V(multiply, 3)                                                                                                     \
    V(divide, 3)                                                                                                       \
    V(modulo, 3)                                                                                                       \
    V(addInt, 3)                                                                                                       \
    V(subtractInt, 3)                                                                                                  \
    V(multiplyInt, 3)                                                                                                  \
    V(shiftLeft, 3)                                                                                                    \
    V(shiftRight, 3)                                                                                                   \
    V(shiftRightUnsigned, 3)                                                                                           \
    V(bitand_, 3)                                                                                                      \
    V(bitor_, 3)                                                                                                       \
    V(bitxor, 3)                                                                                                       \
    V(equals, 3)                                                                                                       \
    V(strictEquals, 3)                                                                                                 \
    V(less, 3)                                                                                                         \
    V(lessOrEqual, 3)                                                                                                  \
    V(instanceOf, 3)                                                                                                   \
    V(in, 3)                                                                                                           \
    V(isTypeLate, 3)                                                                                                   \
    V(asTypeLate, 3)                                                                                                   \
    V(nextName, 3)                                                                                                     \
    V(nextValue, 3)                                                                                                    \
    V(hasNext, 3)                                                                                                      \
    V(hasNext2, 3) /* both are registers that change */                                                                \
    /* result, a, the integer itself */                                                                                \
    V(addConstant, 3)                                                                                                  \
    V(offset, 3) /* makes a number of the value first */                                                               \
    V(offsetInt, 3)                                                                                                    \
    V(shiftLeftConstant, 3)                                                                                            \
    V(shiftRightConstant, 3)                                                                                           \
    V(shiftRightUnsignedConstant, 3)                                                                                   \
    V(bitand_Constant, 3)                                                                                              \
    V(bitor_Constant, 3)                                                                                               \
    V(bitxorConstant, 3)                                                                                               \
    /* result, value, index of the type's name */                                                                      \
    V(coerce, 3)                                                                                                       \
    V(isType, 3)                                                                                                       \
    V(asType, 3)                                                                                                       \
    /* value, address */                                                                                               \
    V(store8, 2)                                                                                                       \
    V(store16, 2)                                                                                                      \
    V(store32, 2)                                                                                                      \
    V(storeFloat, 2)                                                                                                   \
    V(storeDouble, 2)                                                                                                  \
    /* the values, then the target */                                                                                  \
    V(jump, 1)                                                                                                         \
    V(ifTrue, 2)                                                                                                       \
    V(ifFalse, 2)                                                                                                      \
    V(ifEqual, 3)                                                                                                      \
    V(ifNotEqual, 3)                                                                                                   \
    V(ifSame, 3)                                                                                                       \
    V(ifNotSame, 3)                                                                                                    \
    V(ifLess, 3)                                                                                                       \
    V(ifNotLess, 3)                                                                                                    \
    V(ifLessOrEqual, 3)                                                                                                \
    V(ifNotLessOrEqual, 3)                                                                                             \
    /* value, integer, target */                                                                                       \
    V(ifEqualConstant, 3)                                                                                              \
    V(ifNotEqualConstant, 3)                                                                                           \
    V(ifSameConstant, 3)                                                                                               \
    V(ifNotSameConstant, 3)                                                                                            \
    V(ifLessConstant, 3)                                                                                               \
    V(ifNotLessConstant, 3)                                                                                            \
    V(ifLessOrEqualConstant, 3)                                                                                        \
    V(ifNotLessOrEqualConstant, 3)                                                                                     \
    V(ifGreaterConstant, 3)                                                                                            \
    V(ifNotGreaterConstant, 3)                                                                                         \
    V(ifGreaterOrEqualConstant, 3)                                                                                     \
    V(ifNotGreaterOrEqualConstant, 3)                                                                                  \
    V(switch_, 3) /* value, number of the last case, target without one; then the targets */                           \
    V(throw_, 1)                                                                                                       \
    V(returnVoid, 0)                                                                                                   \
    V(returnValue, 1)                                                                                                  \
    V(position, 1) /* what handlers are chosen by: an offset in the bytecode */                                        \
    /* values that stay where they are */                                                                              \
    V(exchange, 2)                                                                                                     \
    V(nullCheck, 1)                                                                                                    \
    V(checkFilter, 1)                                                                                                  \
    /* scopes */                                                                                                       \
    V(pushScope, 2)   /* place, value */                                                                               \
    V(outerScope, 2)  /* result, index */                                                                              \
    V(globalScope, 2) /* result, depth of the scopes */                                                                \
    /* these end like the properties below, with one word to spare */                                                  \
    V(getSlot, 9) /* result, object, slot, site */                                                                     \
    V(setSlot, 9) /* object, value, slot, site */                                                                      \
    /* names */                                                                                                        \
    V(getProperty, 9) /* result, object, name, site, type of the object */                                             \
    V(setProperty, 9) /* object, value, name, site, type of the object */                                              \
    V(getElement, 4)  /* result, object, key, name */                                                                  \
    V(setElement, 4)  /* object, value, key, name */                                                                   \
    /* result, top, name, depth of the scopes, oldest with scope, whether it must exist, site */                       \
    V(findProperty, 12)                                                                                                \
    V(findDefinition, 6) /* result, name, site */                                                                      \
    /* result, top of the stack with the parts of the name, name */                                                    \
    V(getPropertyLate, 3)                                                                                              \
    V(deleteProperty, 3)                                                                                               \
    V(getDescendants, 3)                                                                                               \
    V(getSuper, 3)                                                                                                     \
    /* top of the stack, name */                                                                                       \
    V(setPropertyLate, 2)                                                                                              \
    V(initProperty, 2)                                                                                                 \
    V(setSuper, 2)                                                                                                     \
    V(setXmlNamespace, 1) /* string */                                                                                 \
    V(setXmlNamespaceLate, 1)                                                                                          \
    V(setLine, 1)                                                                                                      \
    /* calls: result, where the arguments and what stands before them begin, their number */                           \
    V(callProperty, 10) /* result, begin, number, receiver, name, site, type of the receiver */                        \
    V(call, 3)                                                                                                         \
    V(construct, 3)                                                                                                    \
    V(applyType, 3)                                                                                                    \
    V(callStatic, 4)     /* and the method */                                                                          \
    V(callOther, 5)      /* result, top, number, opcode, name */                                                       \
    V(constructSuper, 2) /* without result */                                                                          \
    /* new objects */                                                                                                  \
    V(newObject, 3)                                                                                                    \
    V(newArray, 3)                                                                                                     \
    V(newFunction, 2)                                                                                                  \
    V(newClass, 3) /* result, base, index */                                                                           \
    V(newActivation, 1)                                                                                                \
    V(newCatch, 2)

enum class CodeOp : uint32_t {
#define CODE_OP_ENUM(name, words) name,
    CODE_OPS(CODE_OP_ENUM)
#undef CODE_OP_ENUM
};

constexpr uint32_t kCodeOpWords[] = { // with the address
#define CODE_OP_WORDS(name, words) words + 1,
    CODE_OPS(CODE_OP_WORDS)
#undef CODE_OP_WORDS
};

// --- What sites in the code remember of the last time. They keep nothing alive, so they
// count only until the core's codeEpoch goes up, which it does before each sweep.

struct SlotSite {
    uint32_t vtable;
    uint32_t epoch;
    uint32_t type;
    uint32_t offset;
    uint32_t kind;
};
static_assert(sizeof(SlotSite) == 5 * sizeof(uint32_t));

struct CallSite {
    uint32_t vtable;
    uint32_t epoch;
    uint32_t method; // the environment
    uint32_t code;   // 0: called through its entry
};

// Several environments share the code, each with definitions of its own.
struct DefinitionSite {
    uint32_t definitionEpoch;
    uint32_t epoch;
    uint32_t environment; // of the block
    uint32_t global;
};

struct ScopeSite {
    uint32_t definitionEpoch;
    uint32_t epoch;
    uint32_t method;     // the environment
    uint32_t vtables[2]; // of the method's own scopes
    uint32_t global;     // that defines the name
};

constexpr size_t kMostBytesOnStack = 4000; // of a frame; larger ones lie in scratch memory

// One method's code, with what a call must know of the signature.
class InterpreterCode final : public CollectedObject {
public:
    static InterpreterCode* create(MethodInfo* method, MethodSignatureRecord* signature, const uint32_t* words,
        uint32_t count, uint32_t handlerCount);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMCore* const core;
    const uint32_t parameterCount;
    const uint32_t localCount;
    const uint32_t frameWords;   // locals, scopes, operand stack and a spare one; an even number
    const size_t frameBytes;     // of the values and their numbers
    bool needsCare;              // when it is entered: see Interpreter::enterWithCare
    const uint32_t defaultCount; // of slots of the receiver that get their first values
    const bool checksInterrupts;
    const uint8_t acceptedResults; // see acceptedKinds

    // After so many calls the method is compiled.
    void expectCompilation(uint32_t calls)
    {
        needsCare = true;
        callsLeft = calls;
    }
    uint32_t callsLeft = 0; // 0: it stays as it is
    bool isWaiting = false; // for company: see ExecutionManager::compileSoon

    MethodSignatureRecord* signature() const { return m_signature; }
    uint32_t* start() { return m_words; }
    uint32_t*& handlerStart(uint32_t index) { return m_handlerStarts[index]; }
    uint8_t accepted(uint32_t parameter) const { return m_accepted[parameter]; }
    void writeDefaults(VMObject* receiver) const;

    // Bit k: values of AtomKind k have the type as they are.
    static uint8_t acceptedKinds(const Traits* type);

private:
    InterpreterCode(MethodInfo* method, MethodSignatureRecord* signature, uint32_t defaultCount);

    TracedRef<MethodSignatureRecord> m_signature;
    uint32_t** m_handlerStarts;
    struct SlotDefault* m_defaults;
    uint8_t* m_accepted;
    uint32_t m_words[];
};
