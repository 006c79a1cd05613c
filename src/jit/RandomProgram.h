#pragma once

#include <random>
#include <string>
#include <vector>

// Writes programs that do something different for each seed: typed and untyped arithmetic,
// branches, loops, slots, elements, calls and errors. They end soon, and tell all they do.
class RandomProgram {
public:
    explicit RandomProgram(uint32_t seed)
        : m_random(seed)
    {
    }

    std::string write();

private:
    enum Type { Int, Uint, Number, Boolean, String, Any, Shape, Array, Ints, Numbers, Objects, kTypes };

    uint32_t pick(uint32_t count) { return m_random() % count; }
    template <size_t count> std::string oneOf(const char* const (&texts)[count]) { return texts[pick(count)]; }
    Type anyType() { return Type(pick(m_isArithmetic ? String : kTypes)); }
    Type numberType() { return Type(pick(3)); }

    std::string variable(Type type); // empty when there is none
    std::string expression(Type type, int depth);
    std::string number(int depth);
    std::string whole(int depth);
    std::string condition(int depth);
    std::string text(int depth);
    std::string index(int depth, bool isBounded = false);
    std::string memoryAddress();
    std::string memoryLoad(int depth);
    std::string call(Type type, int depth);

    void line(const std::string& text);
    void statement(int depth);
    void block(int depth, int statements);
    void assignment(int depth);
    void listChange(int depth);
    void loop(int depth);
    void choice(int depth);
    void trial(int depth);
    void closure(int depth);
    void function(int number);
    void classes();

    struct Variable {
        std::string name;
        Type type;
    };
    struct Function {
        std::string name;
        std::vector<Type> parameters;
        size_t optional;
        Type result;
    };

    std::mt19937 m_random;
    std::string m_text;
    int m_indent = 0;
    int m_names = 0;
    int m_loopDepth = 0;
    bool m_isArithmetic = false; // a function of numbers only, whose variables lie in registers
    bool m_hasClosures = false;
    Type m_result = Any;
    std::vector<Variable> m_variables;
    std::vector<Function> m_functions;
};
