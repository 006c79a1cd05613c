/*
 * Builds small ABC blocks in memory, parses them and checks either the number of the error raised
 * or the pool, types and bindings that result. TestBlock gathers methods, classes and traits in
 * the inherited `file`; bytes() closes the block with a script and writes it out, so it comes last
 * and once per block. The fixture's parse() copies those bytes into a buffer and hands them to the
 * core. Tests that look at slot layout, interfaces or instances then call resolve() on a type
 * first, since parsing alone does not report faults such as an interface method left unmatched.
 */
#include "vm/abc/AbcParser.h"

#include "tools/scriptc/AbcAssembler.h"
#include "tools/scriptc/AbcWriter.h"
#include "vm/AbcEnvironment.h"
#include "vm/MachineTest.h"
#include "vm/abc/MethodInfo.h"
#include "vm/abc/TraitsBindings.h"

#include <functional>

using scriptc::TraitKind;

namespace {

// A block of classes, made in a few lines.
class TestBlock : public scriptc::AbcWriter {
public:
    // Appends a method and returns its number, which traits and classes store as their index.
    // Types are multiname numbers, with 0 for any type. Without hasBody no body is added, as
    // interface members and native methods need.
    uint32_t method(std::vector<uint32_t> parameters = {}, uint32_t returnType = 0, bool hasBody = true)
    {
        file.methods.push_back({ .returnType = returnType, .parameters = std::move(parameters) });
        const uint32_t index = uint32_t(file.methods.size() - 1);
        if (hasBody) {
            scriptc::AbcAssembler code(file);
            code.Op(OP_returnvoid);
            // The count is read back from the stored record because `parameters` was moved from
            // above. One is added for the receiver, so a method with two parameters asks for 3.
            file.bodies.push_back(code.Finish(index, 1 + uint32_t(file.methods[index].parameters.size()), 3));
        }
        return index;
    }

    // Appends a class with a constructor and an initializer of its own. The result refers to the
    // record inside `file.classes`, so change it before the next call to cls(), which may move the
    // records.
    scriptc::AbcClass& cls(const char* name, const char* base = "Object", uint8_t flags = scriptc::kSealed)
    {
        // An interface gets base 0, whatever `base` says, and a constructor without a body;
        // otherwise the parser would refuse the block for the base (1110) before a case reaches
        // the fault it means to show.
        const bool isInterface = flags & scriptc::kInterface;
        scriptc::AbcClass record;
        record.name = PublicName(name);
        record.base = isInterface ? 0 : PublicName(base);
        record.flags = flags;
        record.constructor = method({}, 0, !isInterface);
        // A second method even though both do nothing: a class whose constructor and initializer
        // share one number is refused with 1071.
        record.initializer = method();
        file.classes.push_back(record);
        return file.classes.back();
    }

    // A null type leaves the slot untyped. Id 0 leaves the numbering to the parser, which goes by
    // order; explicit ids count from 1.
    scriptc::AbcTrait slot(const char* name, const char* type, uint32_t id = 0)
    {
        return { .name = PublicName(name), .kind = TraitKind::Slot, .id = id, .index = type ? PublicName(type) : 0 };
    }
    // Makes a trait for a method, getter or setter together with a fresh method behind it. Each
    // call uses up a method number, so two classes need two calls, not two copies of one trait.
    scriptc::AbcTrait member(const char* name, TraitKind kind, std::vector<uint32_t> parameters = {},
        uint8_t attributes = 0, bool hasBody = true)
    {
        return {
            .name = PublicName(name), .kind = kind, .attributes = attributes, .index = method(parameters, 0, hasBody)
        };
    }

    // Adds the one script that declares each class under its own name, which is how a domain can
    // find it afterwards. The script's initializer is appended here, so until then
    // `file.methods.back()` is still the last method a test made.
    std::vector<uint8_t> bytes()
    {
        scriptc::AbcScript script { .initializer = method() };
        for (uint32_t i = 0; i < file.classes.size(); i++)
            script.traits.push_back({ .name = file.classes[i].name, .kind = TraitKind::Class, .index = i });
        file.scripts.push_back(script);
        return WriteAbc(file);
    }
};

} // namespace

class AbcParserTest : public TypesTest {
protected:
    // Passes null for the natives, so the block counts as an ordinary one, and 18 as its API
    // version. A new domain by default keeps repeated parses of the same bytes from meeting each
    // other's names.
    AbcPool* parse(const std::vector<uint8_t>& bytes, ScriptDomain* domain = nullptr)
    {
        AbcBuffer* const buffer = AbcBuffer::createCopy(collector(), bytes.data(), uint32_t(bytes.size()));
        return core()->parseActionBlock(buffer, toplevel(), domain ? domain : newDomain(), nullptr, 18);
    }
    Traits* typeIn(AbcPool* pool, const char* name) { return pool->findClassByName(intern(name)); }
    // Looks only among public names, at the same version 18 that parse() uses. The result is 0
    // when the type has no such member.
    uint32_t bindingOf(Traits* type, const char* name)
    {
        return type->bindings()->findBinding(intern(name), core()->publicNamespaces->at(18));
    }
};

TEST_F(AbcParserTest, RefusesEachFaultByItsNumber)
{
    // Each entry changes an otherwise valid block in one respect. Error 0 means the block must be
    // accepted; the first entry shows that the helpers alone cause no error.
    const struct {
        const char* fault;
        int error;
        std::function<void(TestBlock&)> make;
    } cases[] = {
        { "none", 0, [](TestBlock& b) { b.cls("A").instanceTraits = { b.slot("x", "int") }; } },
        { "version", 1042, [](TestBlock& b) { b.file.minorVersion = 15; } },
        { "unknown base", 1014, [](TestBlock& b) { b.cls("A", "Missing"); } },
        { "final base", 1103, [](TestBlock& b) { b.cls("A", "String"); } },
        { "Class as base", 1103, [](TestBlock& b) { b.cls("A", "Class"); } },
        { "Function as base", 1103, [](TestBlock& b) { b.cls("A", "Function"); } },
        { "a vector as base", 1103,
            [](TestBlock& b) {
                // The base is a type name, Vector applied to String, rather than a plain name. It
                // is refused with the same number as a final class.
                const uint32_t vector
                    = b.QualifiedName(b.Namespace(scriptc::NamespaceKind::Package, "__SL3__.vec"), "Vector");
                b.cls("A").base = b.Multiname({ scriptc::MultinameKind::TypeName, vector, b.PublicName("String") });
            } },
        { "interface as base", 1110,
            [](TestBlock& b) {
                b.cls("I", "", scriptc::kSealed | scriptc::kInterface);
                b.cls("A", "I");
            } },
        { "interface with base", 1110,
            [](TestBlock& b) {
                // cls() gives an interface base 0, so the base has to be put in afterwards.
                auto& type = b.cls("I", "", scriptc::kSealed | scriptc::kInterface);
                type.base = b.PublicName("Object");
            } },
        { "class as interface", 1111, [](TestBlock& b) { b.cls("A").interfaces = { b.PublicName("Object") }; } },
        { "shared initializer", 1071,
            [](TestBlock& b) {
                auto& type = b.cls("A");
                type.initializer = type.constructor;
            } },
        { "method number", 1027, [](TestBlock& b) { b.cls("A").constructor = 99; } },
        { "trait kind", 1045,
            [](TestBlock& b) { b.cls("A").instanceTraits = { { .name = b.PublicName("x"), .kind = TraitKind(5) } }; } },
        { "class trait in an instance", 1059,
            [](TestBlock& b) {
                // The index stays 0, which is a class that exists, so what is refused is the kind
                // of trait in this place.
                b.cls("A").instanceTraits = { { .name = b.PublicName("x"), .kind = TraitKind::Class } };
            } },
        { "class number", 1060,
            [](TestBlock& b) {
                // Number 7 lies beyond the single class. The trait is also misplaced as in the
                // case before, yet 1060 is expected, so the number is checked before the place.
                b.cls("A").instanceTraits = { { .name = b.PublicName("x"), .kind = TraitKind::Class, .index = 7 } };
            } },
        { "name without namespace", 1080, [](TestBlock& b) { b.cls("A").name = b.QualifiedName(0, "A"); } },
        { "attribute as name", 1033,
            [](TestBlock& b) {
                const uint32_t ns = b.Namespace(scriptc::NamespaceKind::Package, "");
                b.cls("A").name = b.Multiname({ scriptc::MultinameKind::QualifiedAttribute, ns, b.String("A") });
            } },
        { "namespace 0 in a set", 1080, [](TestBlock& b) { b.file.namespaceSets.push_back({ 0 }); } },
        { "namespace beyond the table", 1032, [](TestBlock& b) { b.file.namespaceSets.push_back({ 99 }); } },
        { "empty set", 0, [](TestBlock& b) { b.file.namespaceSets.push_back({}); } },
        { "native method", 1079,
            [](TestBlock& b) {
                // Made without a body so that the native flag is the only fault; parse() supplies
                // no natives.
                b.method({}, 0, false);
                b.file.methods.back().flags = scriptc::kNative;
            } },
        { "no options", 1107,
            [](TestBlock& b) {
                // The flag promises default values but the list stays empty. The next case has two
                // values for one parameter, so a flagged method needs at least one and no more
                // than it has parameters.
                b.method({ 0 });
                b.file.methods.back().flags = scriptc::kHasOptional;
            } },
        { "more options than parameters", 1107,
            [](TestBlock& b) {
                b.method({ 0 });
                b.file.methods.back().flags = scriptc::kHasOptional;
                b.file.methods.back().defaults = { {}, {} };
            } },
        { "empty body", 1043, [](TestBlock& b) { b.method(), b.file.bodies.back().code.clear(); } },
        { "second body", 1121, [](TestBlock& b) { b.method(), b.file.bodies.push_back(b.file.bodies.back()); } },
        { "body in an interface", 1122,
            [](TestBlock& b) {
                // member() adds a body unless told otherwise, and that body is the fault here.
                b.cls("I", "", scriptc::kSealed | scriptc::kInterface).instanceTraits
                    = { b.member("f", TraitKind::Method) };
            } },
        { "type of a type", 1107,
            [](TestBlock& b) {
                // A type name may stand as the element of another, as in a vector of vectors, but
                // not as the generic type being applied, which is where it is used here.
                const uint32_t vector = b.Multiname({ scriptc::MultinameKind::TypeName, b.PublicName("V"), 0 });
                b.Multiname({ scriptc::MultinameKind::TypeName, vector, 0 });
            } },
        { "type that contains itself", 1107,
            [](TestBlock& b) {
                // Works out the number the type name is about to get: the public name "V" takes
                // the next entry and the type name the one after, hence the size plus one.
                const uint32_t self = uint32_t(b.file.multinames.size()) + 1;
                b.Multiname({ scriptc::MultinameKind::TypeName, b.PublicName("V"), self });
            } },
        { "method of two classes", 1107,
            [](TestBlock& b) {
                // One trait means one method number, which both classes then claim.
                const auto shared = b.member("f", TraitKind::Method);
                b.cls("A").instanceTraits = { shared };
                b.cls("B").instanceTraits = { shared };
            } },
        { "slot id beyond the traits", 1107,
            [](TestBlock& b) {
                // Two traits allow ids 1 and 2, so 3 is out of range.
                b.cls("A").instanceTraits = { b.slot("x", "int", 1), b.slot("y", "int", 3) };
            } },
        { "name twice", 1107,
            [](TestBlock& b) {
                b.cls("A").instanceTraits = { b.slot("x", "int"), b.slot("x", "int") };
            } },
        { "method over a setter", 1107,
            [](TestBlock& b) {
                // A getter and a setter may share a name, but a method may not join either of
                // them.
                b.cls("A").instanceTraits
                    = { b.member("x", TraitKind::Setter, { 0 }), b.member("x", TraitKind::Method) };
            } },
        { "slot in an interface", 1057,
            [](TestBlock& b) {
                b.cls("I", "", scriptc::kSealed | scriptc::kInterface).instanceTraits = { b.slot("x", "int") };
            } },
        { "override of nothing", 1053,
            [](TestBlock& b) {
                b.cls("A").instanceTraits = { b.member("f", TraitKind::Method, {}, scriptc::kOverride) };
            } },
        { "override unmarked", 1053,
            [](TestBlock& b) {
                b.cls("A", "Object", 0).instanceTraits = { b.member("f", TraitKind::Method) };
                // The same redefinition passes once the trait carries kOverride, as in
                // MembersAreNumberedAndLaidOut.
                b.cls("B", "A").instanceTraits = { b.member("f", TraitKind::Method) };
            } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.fault);
        TestBlock block;
        c.make(block);
        // Written outside errorOf, so that only parsing can supply the number compared.
        const std::vector<uint8_t> bytes = block.bytes();
        EXPECT_EQ(errorOf([&] { parse(bytes); }), c.error);
    }
}

TEST_F(AbcParserTest, NoBeginningOfABlockIsABlock)
{
    TestBlock block;
    block.cls("A").instanceTraits = { block.slot("x", "int"), block.member("f", TraitKind::Method) };
    // Gives the constant pool a double as well, so that some of the cuts fall in or before that
    // table.
    block.Double(1.5);
    std::vector<uint8_t> bytes = block.bytes();
    EXPECT_EQ(errorOf([&] { parse(bytes); }), 0);
    // Drops one byte at a time from the end, down to an empty block. The assertion stops at the
    // first length that is accepted and prints it.
    while (!bytes.empty()) {
        bytes.pop_back();
        ASSERT_NE(errorOf([&] { parse(bytes); }), 0) << bytes.size();
    }
}

TEST_F(AbcParserTest, ARefusedBlockLeavesNoNames)
{
    ScriptDomain* const domain = newDomain();
    TestBlock bad;
    bad.cls("A");
    // Bodies stand last in an ABC block, so the fault is met only after class A and its script
    // have been read. That is what makes leftover names possible and the lookup below worthwhile.
    bad.method(), bad.file.bodies.back().code.clear();
    const std::vector<uint8_t> bytes = bad.bytes();
    EXPECT_NE(errorOf([&] { parse(bytes, domain); }), 0);
    EXPECT_EQ(domain->findClass(intern("A"), core()->publicNamespaces->at(18), false), nullptr);

    // The same domain takes a class of the same name afterwards, and both lookups must lead to the
    // new pool, not to anything from the refused block.
    TestBlock good;
    good.cls("A");
    AbcPool* const pool = parse(good.bytes(), domain);
    EXPECT_EQ(domain->findClass(intern("A"), core()->publicNamespaces->at(18), false), typeIn(pool, "A"));
    EXPECT_EQ(domain->findScript(intern("A"), core()->publicNamespaces->at(18), false), pool->scriptTraits(0)->init);
}

TEST_F(AbcParserTest, VersionsOfNamespaces)
{
    using enum scriptc::NamespaceKind;
    TestBlock block;
    const std::string marked = "demo\xee\x8a\x9e"; // U+E29E: version 10
    const uint32_t package = block.Namespace(Package, marked);
    const uint32_t internal = block.Namespace(Internal, marked);
    // Same kind and same text, but two entries: private namespaces differ by entry, not by name,
    // as the last two checks show.
    const uint32_t first = block.Namespace(Private, "p");
    const uint32_t second = block.Namespace(Private, "p");
    AbcPool* const pool = parse(block.bytes());
    // The mark is cut from the text. A package namespace then takes the block's version, 18,
    // despite its mark, while an internal one keeps the 10 that its mark gives.
    EXPECT_EQ(TextOf(pool->getNamespace(package)->uri()), "demo");
    EXPECT_EQ(pool->getNamespace(package)->apiVersion(), 18u);
    EXPECT_EQ(pool->getNamespace(internal)->apiVersion(), 10u);
    EXPECT_NE(pool->getNamespace(first), pool->getNamespace(second));
    EXPECT_FALSE(pool->getNamespace(first)->equals(pool->getNamespace(second)));
}

TEST_F(AbcParserTest, MembersAreNumberedAndLaidOut)
{
    TestBlock block;
    // Flags 0 leave A unsealed, so its instances need room for a table of dynamic properties
    // behind their slots.
    block.cls("A", "Object", 0).instanceTraits = { block.slot("i", "int"), block.slot("s", "String"),
        block.slot("n", "Number"), block.member("f", TraitKind::Method), block.member("x", TraitKind::Getter),
        block.member("x", TraitKind::Setter, { 0 }) };
    block.cls("B", "A").instanceTraits = { block.slot("o", nullptr),
        block.member("f", TraitKind::Method, {}, scriptc::kOverride), block.member("g", TraitKind::Method) };
    AbcPool* const pool = parse(block.bytes());
    Traits* const a = typeIn(pool, "A");
    Traits* const b = typeIn(pool, "B");
    b->resolve(toplevel());

    TraitsBindings* const members = b->bindings();
    // A's three slots and B's `o` make 4. The methods are f, the getter and setter of x, and g;
    // B's f takes over the place of A's and adds nothing.
    EXPECT_EQ(members->slotCount(), 4u);
    EXPECT_EQ(members->methodCount(), 4u);
    EXPECT_EQ(KindOfBinding(bindingOf(b, "x")), BindingKind::Accessor);
    // An override keeps the binding, so calls made through A's number reach B's method, while the
    // method stored at that place differs.
    EXPECT_EQ(bindingOf(a, "f"), bindingOf(b, "f"));
    EXPECT_NE(
        a->bindings()->method(IndexOfBinding(bindingOf(a, "f"))), members->method(IndexOfBinding(bindingOf(b, "f"))));
    EXPECT_EQ(KindOfBinding(bindingOf(b, "o")), BindingKind::Var);
    EXPECT_EQ(bindingOf(b, "missing"), 0u);

    // The word first, then the pointer, then the double at a multiple of 8; B's slot takes
    // the place of A's table.
    const uint32_t start = sizeof(VMObject);
    EXPECT_EQ(members->slot(0).offset, start);
    EXPECT_EQ(members->slot(1).offset, start + 4);
    EXPECT_EQ(members->slot(2).offset % 8, 0u);
    EXPECT_EQ(a->dynamicTableOffset, members->slot(2).offset + 8);
    EXPECT_EQ(members->slot(3).offset, a->dynamicTableOffset);
    EXPECT_TRUE(b->dynamicTableOffset) << "under a dynamic class even sealed ones have a table";
    EXPECT_TRUE(b->isSubtypeOf(a));
    EXPECT_FALSE(a->isSubtypeOf(b));
}

TEST_F(AbcParserTest, SlotsHoldTheirTypes)
{
    TestBlock block;
    block.cls("A").instanceTraits
        = { block.slot("i", "int"), block.slot("u", "uint"), block.slot("b", "Boolean"), block.slot("n", "Number"),
              block.slot("s", "String"), block.slot("a", nullptr), block.slot("o", "Object"), block.slot("self", "A") };
    AbcPool* const pool = parse(block.bytes());
    Traits* const type = typeIn(pool, "A");
    type->resolve(toplevel());
    ScriptVTable* const vtable = ScriptVTable::create(type, nullptr, toplevel());
    // Makes an instance by hand, with extraSize() bytes behind the object for its slots. The type
    // is resolved beforehand because that size depends on the layout.
    VMObject* const object = new (collector(), kGCTracedObject, type->extraSize()) VMObject(vtable, nullptr);

    const Atom text = Atom::Of(str("1.5"));
    // Returns what is read back after storing, so each check shows the conversion to the slot's
    // type. Slots 0 to 7 follow the order of the declarations above, from `i` to `self`.
    const auto store = [&](uint32_t slot, Atom value) {
        object->setSlotAtom(slot, value);
        return object->getSlotAtom(slot);
    };
    EXPECT_EQ(object->getSlotAtom(5), kUndefinedAtom);
    EXPECT_EQ(store(0, text), Atom::OfInt(1));
    // -1 wraps to 2^32 - 1 in a uint slot, hence 4294967295.
    EXPECT_EQ(store(1, Atom::OfInt(-1)).toNumber(), 4294967295.0);
    EXPECT_EQ(store(2, text), kTrueAtom);
    EXPECT_EQ(store(3, text).toNumber(), 1.5);
    EXPECT_EQ(store(4, text), text);
    // Undefined survives only in the untyped slot 5; String and Object slots turn it into null.
    EXPECT_EQ(store(4, kUndefinedAtom), kNullStringAtom);
    EXPECT_EQ(store(5, kUndefinedAtom), kUndefinedAtom);
    EXPECT_EQ(store(6, kUndefinedAtom), kNullAtom);
    EXPECT_EQ(store(7, Atom::Of(object)), Atom::Of(object));
    // A slot typed with a class converts nothing: a string is refused with 1034, while null,
    // stored next, is taken.
    EXPECT_EQ(errorOf([&] { store(7, text); }), 1034);
    object->setSlotAtom(7, kNullAtom);
}

TEST_F(AbcParserTest, InterfacesAreChecked)
{
    const auto make = [this](std::vector<uint32_t> parameters, TraitKind kind) {
        TestBlock block;
        block.cls("I", "", scriptc::kSealed | scriptc::kInterface).instanceTraits
            = { block.member("f", TraitKind::Method, {}, 0, false) };
        auto& type = block.cls("A");
        type.interfaces = { block.PublicName("I") };
        type.instanceTraits = { block.member("f", kind, parameters) };
        AbcPool* const pool = parse(block.bytes());
        // Only resolve() is measured. The block itself parses in every case, so a mismatch with an
        // interface comes to light when the class is resolved.
        return errorOf([&] { typeIn(pool, "A")->resolve(toplevel()); });
    };
    EXPECT_EQ(make({}, TraitKind::Method), 0);
    EXPECT_EQ(make({ 0 }, TraitKind::Method), 1053);
    EXPECT_EQ(make({}, TraitKind::Getter), 1053);
}

TEST_F(AbcParserTest, DeepClassesKnowAllTheirBases)
{
    TestBlock block;
    for (int i = 0; i < 500; i++) {
        // Makes a chain in which C0 extends Object and each later class extends the one before it.
        // Every class adds one int slot, so the last one ends up with 500.
        const std::string name = "C" + std::to_string(i), base = i ? "C" + std::to_string(i - 1) : "Object";
        block.cls(name.c_str(), base.c_str()).instanceTraits = { block.slot(("s" + std::to_string(i)).c_str(), "int") };
    }
    AbcPool* const pool = parse(block.bytes());
    Traits* const last = typeIn(pool, "C499");
    last->resolve(toplevel());
    EXPECT_EQ(last->bindings()->slotCount(), 500u);
    // Covers both ends of the chain and points between. C250 is asked twice, so that a repeated
    // question must get the same answer as the first.
    for (const char* name : { "C0", "C6", "C7", "C8", "C250", "C498", "C250" })
        EXPECT_TRUE(last->isSubtypeOf(typeIn(pool, name))) << name;
    EXPECT_FALSE(typeIn(pool, "C250")->isSubtypeOf(last));
    EXPECT_FALSE(typeIn(pool, "C250")->isSubtypeOf(typeIn(pool, "C251")));
}

TEST_F(AbcParserTest, BlocksCannotTakeAllMemoryOrTime)
{
    TestBlock deep;
    // The temporary strings live until the end of the whole call, so the pointers stay valid while
    // cls() copies the names. 600 levels are too many, though the 500 of the test before are
    // accepted.
    for (int i = 0; i < 600; i++)
        deep.cls(("C" + std::to_string(i)).c_str(), i ? ("C" + std::to_string(i - 1)).c_str() : "Object");
    const std::vector<uint8_t> bytes = deep.bytes();
    EXPECT_EQ(errorOf([&] { parse(bytes); }), 1107);
    const auto parseInterrupted = [&] {
        // Requested before parsing begins. The same bytes now fail with 1502 instead of 1107, so
        // the parser notices the request before it reaches the limit on depth.
        core()->requestInterrupt();
        parse(bytes);
    };
    EXPECT_EQ(errorOf(parseInterrupted), 1502);

    TestBlock nested;
    const uint32_t vector
        = nested.QualifiedName(nested.Namespace(scriptc::NamespaceKind::Package, "__SL3__.vec"), "Vector");
    // Wraps int in 5000 layers of Vector, each type name taking the one before it as its element.
    uint32_t type = nested.PublicName("int");
    for (int i = 0; i < 5000; i++)
        type = nested.Multiname({ scriptc::MultinameKind::TypeName, vector, type });
    // Parsing accepts the nesting, since a type name is only looked up later; resolving it is what
    // meets the limit.
    AbcPool* const pool = parse(nested.bytes());
    EXPECT_EQ(errorOf([&] { pool->resolveTypeName(type, toplevel()); }), 1107);
}

TEST_F(AbcParserTest, VectorTypesFollowTheirElements)
{
    TestBlock block;
    const uint32_t vector
        = block.QualifiedName(block.Namespace(scriptc::NamespaceKind::Package, "__SL3__.vec"), "Vector");
    const auto of = [&](uint32_t element) {
        return block.Multiname({ scriptc::MultinameKind::TypeName, vector, element });
    };
    block.cls("A");
    // The declarations run in order, so `nested` can use `a` and becomes Vector.<Vector.<A>>.
    // Element 0 stands for any type.
    const uint32_t a = of(block.PublicName("A")), nested = of(a), any = of(0), ints = of(block.PublicName("int"));
    AbcPool* const pool = parse(block.bytes());
    Traits* const ofA = pool->resolveTypeName(a, toplevel());
    EXPECT_EQ(TextOf(ofA->name), "Vector.<A>");
    EXPECT_EQ(ofA->typeParameter, typeIn(pool, "A"));
    // Compares pointers: resolving the nested type must reach the very Traits made for Vector.<A>,
    // not a second copy. applyVectorType below must give that one too.
    EXPECT_EQ(pool->resolveTypeName(nested, toplevel())->typeParameter, ofA);
    EXPECT_EQ(pool->resolveTypeName(any, toplevel()), core()->types[BuiltinType::VectorObject]);
    EXPECT_EQ(pool->resolveTypeName(ints, toplevel()), core()->types[BuiltinType::VectorInt]);
    EXPECT_EQ(pool->applyVectorType(toplevel(), core()->types[BuiltinType::Vector], typeIn(pool, "A")), ofA);

    // The class for a new element runs the methods of Vector.<*>.
    AbcPool* const builtin = core()->builtinPool;
    // Finds the class whose instances are Vector.<*>. The search ends only on a match, so it
    // relies on the built-in pool holding that class.
    uint32_t index = 0;
    while (builtin->classTraits(index)->instanceTraits != core()->types[BuiltinType::VectorObject])
        index++;
    // Creates a table for a type and links it to a scope of its own, without running any script.
    const auto linked = [&](Traits* type) {
        ScriptVTable* const table = ScriptVTable::create(type, nullptr, toplevel());
        ScopeTypeChain* const chain = ScopeTypeChain::create(collector(), type, nullptr);
        table->link(CapturedScope::create(table, toplevel()->abcEnvironment(), chain, nullptr, nullptr));
        return table;
    };
    ScriptVTable* const pattern = linked(builtin->classTraits(index));
    // The instance table is attached by hand and linked too, because the new class takes its
    // methods from both tables of the pattern.
    pattern->instance = linked(pattern->traits->instanceTraits);
    ScriptVTable* const cls = ScriptVTable::createVectorClass(pattern, typeIn(pool, "A"));
    EXPECT_EQ(TextOf(cls->traits->name), "Vector.<A>$");
    EXPECT_EQ(cls->traits->instanceTraits, ofA);
    EXPECT_EQ(cls->instance->traits, ofA);
    // The very same constructor method, not a copy, serves the new element type.
    EXPECT_EQ(cls->instance->init, pattern->instance->init);
    EXPECT_TRUE(cls->isLinked() && cls->instance->isLinked());
}

TEST_F(AbcParserTest, FunctionsWithoutTypesTakeAnything)
{
    TestBlock block;
    // Two parameters without types; being the first method of the block, it gets number 0, and the
    // typed one after it gets 1.
    const uint32_t function = block.method({ 0, 0 });
    block.method({ block.PublicName("int") });
    block.file.methods.back().flags = scriptc::kHasOptional;
    block.file.methods.back().defaults = { { block.Int(5), scriptc::AbcValue::Int } };
    AbcPool* const pool = parse(block.bytes());
    MethodInfo* const method = pool->method(function);
    // Turns the method into a function before its signature is first asked for. With nothing
    // typed, it then accepts no arguments or 9, despite its two parameters, and a missing one
    // reads as undefined.
    method->makeFunction(toplevel(), ScopeTypeChain::create(collector(), core()->types[BuiltinType::Object], nullptr));
    const MethodSignatureRecord* const signature = method->getSignature();
    EXPECT_TRUE(signature->acceptsCount(0) && signature->acceptsCount(9));
    EXPECT_EQ(signature->defaultValue(2), kUndefinedAtom);

    const MethodSignatureRecord* const typed = pool->method(function + 1)->getSignature();
    // One parameter with a default allows 0 or 1 arguments but not 2. Default values are asked for
    // by position counted from 1, so 1 is the int parameter and gives 5.
    EXPECT_TRUE(typed->acceptsCount(0) && typed->acceptsCount(1) && !typed->acceptsCount(2));
    EXPECT_EQ(typed->defaultValue(1), Atom::OfInt(5));
    // A method without a name of its own is called after its number, here "MethodInfo-1".
    EXPECT_EQ(TextOf(pool->method(function + 1)->getName()), "MethodInfo-" + std::to_string(function + 1));
}
