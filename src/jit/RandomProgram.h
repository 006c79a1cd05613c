#pragma once

#include <random>
#include <string>
#include <vector>

// Writes programs that do something different for each seed, with every statement and every kind of
// value that compiled code has a way of its own for. They end soon, and tell all they do.
class RandomProgram {
public:
    explicit RandomProgram(uint32_t seed)
        : m_random(seed)
    {
    }

    std::string write();

private:
    enum Type { Int, Uint, Number, Boolean, String, Any, Shape, Array, Ints, Numbers, Objects, Bag, kTypes };

    struct Function;

    uint32_t pick(uint32_t count) { return m_random() % count; }
    template <size_t count> std::string oneOf(const char* const (&texts)[count]) { return texts[pick(count)]; }
    Type anyType() { return Type(pick(m_isArithmetic ? String : kTypes)); }
    Type numberType() { return Type(pick(3)); }

    std::string variable(Type type, bool isWritten = false); // empty when there is none
    std::string expression(Type type, int depth);
    std::string addend(int depth);
    std::string number(int depth);
    std::string whole(int depth);
    std::string condition(int depth);
    std::string text(int depth);
    std::string index(int depth, bool isBounded = false);
    std::string fieldOf(const std::string& shape, Type type);
    std::string memoryAddress();
    std::string memoryLoad();
    std::string call(Type type, int depth);
    std::string arguments(const Function& function, int depth);

    void line(const std::string& text);
    void statement(int depth);
    void block(int depth, int statements);
    void assignment(int depth);
    void operation(const std::string& place, Type type, int depth);
    void listChange(int depth);
    void loop(int depth);
    void walk(int depth, const std::string& number, const std::string& start);
    void leaveLoop();
    void choice(int depth);
    void switchOver(int depth);
    void trial(int depth);
    void closure(int depth);
    void scope(int depth);
    void markup();
    void function(int number);
    void classes();

    struct Variable {
        std::string name;
        Type type;
        bool isFixed = false; // a loop ends by it
    };
    struct Function {
        std::string name;
        std::vector<Type> parameters;
        size_t optional;
        Type result;
        std::string others; // by which it knows further arguments: "rest", "arguments" or nothing
    };

    std::mt19937 m_random;
    std::string m_text;
    int m_indent = 0;
    int m_names = 0;
    int m_loopDepth = 0;
    bool m_isArithmetic = false; // a function of numbers only, whose variables lie in registers
    bool m_hasClosures = false;
    Type m_result = Any;
    std::string m_others;             // of the function being written
    std::vector<std::string> m_loops; // around the statement; empty: without a label
    std::vector<Variable> m_variables;
    std::vector<Function> m_functions;
};
