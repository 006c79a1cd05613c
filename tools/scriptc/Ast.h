#pragma once

#include "tools/scriptc/Lexer.h"

// The syntax tree. Its records live in the arena of the run; lists are spans of
// it. Positions are byte offsets in the file. Fields under "found by the checker"
// are empty until then.

namespace scriptc {

struct Type;
struct Definition;
struct Member;
struct Local;
struct ClassInfo;
struct Namespace;
struct NamespaceSet;
struct FunctionNode;
struct Statement;

template <class T> using List = std::span<T>;

// --- types as written

struct TypeNode {
    uint32_t pos = 0;
    bool isAny = false; // '*'
    bool isVoid = false;
    List<Name> path;             // zyrel.geom.Point
    TypeNode* element = nullptr; // of Vector.<element>; path is the word before it
};

// --- expressions

enum class ExprKind : uint8_t {
    Number,
    String,
    True,
    False,
    Null,
    This,
    Name,
    Member,
    Descendants,
    Filter,
    Call,
    New,
    VectorType,    // Vector.<T> as a value
    VectorLiteral, // new <T>[...]
    Array,
    Object,
    Function,
    RegExp,
    Xml,
    Unary,
    Update, // ++ and --
    Binary,
    Logical,
    Conditional,
    Assign,
    Comma,
};

struct Expr {
    ExprKind kind;
    uint32_t pos;
    const Type* type = nullptr; // found by the checker

    template <class T> T* As() { return static_cast<T*>(this); }
    template <class T> const T* As() const { return static_cast<const T*>(this); }
};

struct NumberExpr : Expr {
    double value;
    bool isErrorName = false; // written as ScriptError.NAME
};

struct StringExpr : Expr {
    std::string_view value;
};

// The part of a reference that names the property: x, *, [e], ns::x, ns::[e],
// each with '@' for an attribute.
struct PropertyName {
    uint32_t pos = 0;
    bool attribute = false;
    bool anyNamespace = false; // *::x
    Expr* qualifier = nullptr; // ns
    Name name = nullptr;       // null: any, or computed
    Expr* computed = nullptr;

    const Namespace* ns = nullptr; // found by the checker: the namespace that the qualifier names

    // Whether the name is known while compiling, so that it can mean a declared member.
    bool IsKnown() const { return name && !attribute && !anyNamespace && (!qualifier || ns); }
};

// What a plain name or a property turned out to be.
enum class RefKind : uint8_t {
    Unresolved, // an error was reported
    Local,
    InstanceMember, // of `this`
    StaticMember,   // of a class around the code
    Definition,
    Constant,    // undefined, NaN, Infinity
    TypedMember, // a member of a value whose type declares it
    Untyped,     // searched at run time in the value
    Dynamic,     // a plain name searched at run time in the scopes
};

struct Reference {
    RefKind kind = RefKind::Unresolved;
    Local* local = nullptr;
    Definition* definition = nullptr;
    Member* member = nullptr;
    const NamespaceSet* searched = nullptr; // of Untyped and Dynamic ones
};

struct NameExpr : Expr {
    PropertyName property;
    Reference ref;
};

// a.b, a[b], super.b; Descendants: a..b
struct MemberExpr : Expr {
    Expr* object; // null: super
    PropertyName property;
    Reference ref;
    bool isFullName = false; // a.b.C names a definition (ref), so object isn't evaluated
};

struct FilterExpr : Expr {
    Expr* object;
    Expr* condition;
};

struct CallExpr : Expr {
    Expr* callee; // null: super(...)
    List<Expr*> arguments;
    bool isMemoryOp = false; // op::li8(...)
};

struct VectorExpr : Expr {
    TypeNode* element;
    List<Expr*> items;
    const Type* vector = nullptr; // found by the checker
};

struct ListExpr : Expr { // Array, Comma
    List<Expr*> items;
};

struct ObjectExpr : Expr {
    struct Pair {
        std::string_view name;
        Expr* value;
    };
    List<Pair> pairs;
};

struct FunctionExpr : Expr {
    FunctionNode* function;
};

struct RegExpExpr : Expr {
    std::string_view pattern;
    std::string_view flags;
};

// An XML literal as its text, with expressions between: as the name of a tag or
// an attribute, as an attribute's value or as content.
struct XmlExpr : Expr {
    enum class PartKind : uint8_t { Text, Name, AttributeValue, Content };
    struct Part {
        PartKind kind;
        std::string_view text;
        Expr* value;
    };
    List<Part> parts;
    bool isList;
};

struct UnaryExpr : Expr {
    Tok op;
    Expr* operand;
    bool isHole = false; // what an array leaves out between commas; otherwise it is `void 0`
};
inline bool IsHole(const Expr* expr)
{
    return expr->kind == ExprKind::Unary && expr->As<UnaryExpr>()->isHole;
}

struct UpdateExpr : Expr {
    Expr* target;
    bool isIncrement;
    bool isPrefix;
    const Type* place = nullptr; // type that the target takes; found by the checker
};

// Whether the left side alone may decide.
constexpr bool IsLogical(Tok op)
{
    return op == Tok::LogicalAnd || op == Tok::LogicalOr;
}

struct BinaryExpr : Expr { // Binary, Logical
    Tok op;
    Expr* left;
    Expr* right;
    const Type* tested = nullptr; // of `as` and `is` with a class by name; found by the checker
};

struct ConditionalExpr : Expr {
    Expr* condition;
    Expr* yes;
    Expr* no;
};

struct AssignExpr : Expr {
    Tok op; // Assign, or the operator of a compound assignment: Plus for +=
    Expr* target;
    Expr* value;
    const Type* place = nullptr; // type that the target takes; found by the checker
};

// --- statements

enum class StatementKind : uint8_t {
    Empty,
    Expression,
    Block,
    Var,
    If,
    While,
    DoWhile,
    For,
    ForIn,
    Switch,
    Break,
    Continue,
    Return,
    Throw,
    Try,
    With,
    Labeled,
    UseNamespace,
    DefaultXmlNamespace,
};

struct Statement {
    StatementKind kind;
    uint32_t pos;

    template <class T> T* As() { return static_cast<T*>(this); }
    template <class T> const T* As() const { return static_cast<const T*>(this); }
};

// Whether a label before such a statement names it; others get a place of their own.
constexpr bool TakesLabels(StatementKind kind)
{
    return (kind >= StatementKind::While && kind <= StatementKind::Switch) || kind == StatementKind::Labeled;
}

struct Block : Statement {
    List<Statement*> statements;
    List<FunctionNode*> functions; // declared in it; they exist from its start
    uint32_t end = 0;              // position of the closing brace
};

struct ExpressionStatement : Statement { // Expression, Throw, DefaultXmlNamespace; Return: may be null
    Expr* value;
};

struct VarItem {
    uint32_t pos;
    Name name;
    TypeNode* type; // null: *
    Expr* value;    // null: none

    Local* local = nullptr; // found by the checker, or definition at the top of a script
    Definition* definition = nullptr;
    AssignExpr* assignment = nullptr; // of the value, where the name means something else
};

struct VarStatement : Statement {
    List<VarItem> items;
    bool isConst;
};

struct IfStatement : Statement {
    struct Clause {
        Expr* condition;
        Statement* body;
    };
    List<Clause> clauses; // if, else if, else if...
    Statement* otherwise;
};

struct WhileStatement : Statement { // While, DoWhile
    Expr* condition;
    Statement* body;
};

struct ForStatement : Statement {
    Statement* start; // VarStatement, ExpressionStatement or null
    Expr* condition;  // may be null
    Expr* step;       // may be null
    Statement* body;
};

struct ForInStatement : Statement {
    bool isEach;
    VarStatement* declaration; // of the one variable, or null
    Expr* target;              // without declaration
    Expr* object;
    Statement* body;
};

struct SwitchStatement : Statement {
    struct Case {
        uint32_t pos;
        Expr* value; // null: default
        Block* body;
    };
    Expr* value;
    List<Case> cases;
};

struct JumpStatement : Statement { // Break, Continue
    Name label;                    // may be null
};

struct TryStatement : Statement {
    struct Catch {
        uint32_t pos;
        Name name;
        TypeNode* type; // null: *
        Block* body;
        Local* local = nullptr; // found by the checker
        const Type* caught = nullptr;
    };
    Block* body;
    List<Catch> catches;
    Block* finally; // may be null
};

struct WithStatement : Statement {
    Expr* object;
    Statement* body;
};

struct LabeledStatement : Statement {
    Name label;
    Statement* body;
};

struct UseStatement : Statement {
    Expr* ns;
    const Namespace* found = nullptr;
};

// --- functions and definitions

struct MetadataNode {
    struct Item {
        Name key; // null: none
        std::string_view value;
    };
    uint32_t pos;
    Name name;
    List<Item> items;
};

enum class Access : uint8_t { None, Public, Internal, Protected, Private, Namespace };

struct Modifiers {
    uint32_t pos = 0;
    Access access = Access::None;
    Name ns = nullptr; // Access::Namespace
    bool isStatic = false;
    bool isFinal = false;
    bool isOverride = false;
    bool isNative = false;
    bool isDynamic = false;
    List<MetadataNode> metadata;
};

struct ParameterNode {
    uint32_t pos;
    Name name;
    TypeNode* type; // null: *
    Expr* value;    // default; null: required
    bool isRest;
};

enum class FunctionKind : uint8_t { Function, Getter, Setter };

struct FunctionNode {
    uint32_t pos = 0; // of the name, or of `function`
    Name name = nullptr;
    FunctionKind kind = FunctionKind::Function;
    List<ParameterNode> parameters;
    TypeNode* result = nullptr;
    Block* body = nullptr;               // null: native, or of an interface
    List<VarStatement*> vars;            // anywhere in its body
    bool mentionsArguments = false;      // the word, outside of inner functions
    Local* local = nullptr;              // that a declared function within a function is kept in; found by the checker
    struct FunctionInfo* info = nullptr; // found by the checker
};

struct ClassNode;

struct NamespaceNode {
    uint32_t pos;
    Name name;
    Expr* value; // a string or another namespace; null: made from the package
};

// One thing at the top of a package, a file or a class. A statement there runs when
// the script or the class is made.
struct Item {
    enum class Kind : uint8_t { Class, Function, Var, Namespace, Statement } kind;
    Modifiers modifiers;
    ClassNode* classNode = nullptr;
    FunctionNode* function = nullptr;
    VarStatement* var = nullptr;
    NamespaceNode* ns = nullptr;
    Statement* statement = nullptr;
};

struct ClassNode {
    uint32_t pos = 0;
    Name name = nullptr;
    bool isInterface = false;
    TypeNode* base = nullptr;
    List<TypeNode*> interfaces; // of an interface: those it extends
    List<Item> items;
    List<VarStatement*> innerVars; // within its statements
    ClassInfo* info = nullptr;     // found when definitions are collected
};

struct ImportNode {
    uint32_t pos;
    List<Name> path;
    bool isAll; // a.b.*
};

// A package block, or the part of a file outside of any.
struct PackageNode {
    bool isFile = false;
    std::string_view name;
    List<ImportNode> imports;
    List<Item> items;
    List<VarStatement*> innerVars; // within its statements
};

struct FileNode {
    const Source* source = nullptr;
    List<PackageNode> packages; // the last one is the part outside
};

} // namespace scriptc
