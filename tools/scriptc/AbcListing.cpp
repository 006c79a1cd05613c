/*
 * Prints a block, or the code of a single body, as text. ListAbc runs Lister::All, which appends
 * scripts, classes and methods to m_text; ListCode runs Lister::Code, which builds and returns a
 * string of its own. CodeReader decodes the operands, and Operand turns them into text while it
 * collects branch targets for the marks. FormatMultiname serves the Lister and outside callers
 * alike. Operand and Value replace a constant index beyond its table, whereas the links between
 * records, such as from a trait to its method, must already be valid, as ReadAbc checks them.
 */
#include "tools/scriptc/AbcListing.h"

#include "tools/scriptc/Text.h"
#include "vm/AbcOpcodes.h"

#include <set>
#include <unordered_map>

namespace scriptc {
namespace {

// As the base of a branch, means the position behind the offset just read instead of a fixed one.
constexpr uint32_t kEnd = 0xffffffff;

// Reads operands; gives 0 behind the end of the code.
class CodeReader {
public:
    CodeReader(const std::vector<uint8_t>& code, uint32_t pos)
        : m_code(code)
        , m_pos(pos)
    {
    }

    // At the end the position stays where it is, so a cut instruction can't lead the reader past
    // the code.
    uint32_t U8() { return m_pos < m_code.size() ? m_code[m_pos++] : 0; }
    uint32_t U30()
    {
        uint32_t value = 0;
        // Seven bits a byte, lowest group first, at most five bytes; a byte below 0x80 is the
        // last. The bytes 0xac 0x02 give 44 + (2 << 7) = 300. Behind the end U8 gives 0, which
        // also ends the loop.
        for (int shift = 0; shift < 35; shift += 7) {
            const uint32_t byte = U8();
            value |= (byte & 0x7f) << shift;
            if (byte < 0x80)
                break;
        }
        return value;
    }
    int32_t S24()
    {
        uint32_t value = U8();
        value |= U8() << 8;
        value |= U8() << 16;
        // Shifting up by 8 brings the sign of the 24 bits to the top, and the signed shift back
        // spreads it: 0xfffffd becomes -3.
        return int32_t(value << 8) >> 8;
    }
    uint32_t Position() const { return m_pos; }
    bool AtEnd() const { return m_pos >= m_code.size(); }

private:
    // Only a reference, so the code must outlive the reader.
    const std::vector<uint8_t>& m_code;
    uint32_t m_pos;
};

std::string FormatNamespace(const AbcFile& file, uint32_t index)
{
    // Index 0 stands for any namespace; an index beyond the table reads the same.
    if (index == 0 || index >= file.namespaces.size())
        return "*";
    const AbcNamespace& ns = file.namespaces[index];
    std::string uri = file.strings[ns.name];
    // The mark behind a versioned name: its version instead of an unprintable letter.
    if (uri.size() >= 3 && uri[uri.size() - 3] == '\xee') {
        // A letter from U+E000 to U+EFFF takes three bytes in UTF-8, the first being 0xee; the
        // other two carry six bits each. The bytes ee 8a 94 give (10 << 6) + 20 = 660, so the name
        // ends in "#660".
        const int unit = 0xe000 | (uint8_t(uri[uri.size() - 2]) & 0x3f) << 6 | (uint8_t(uri.back()) & 0x3f);
        uri.resize(uri.size() - 3);
        uri += "#" + std::to_string(unit - 0xe000);
    }
    switch (ns.kind) {
    case NamespaceKind::Private:
        return "private " + uri;
    case NamespaceKind::Internal:
        return "internal " + uri;
    case NamespaceKind::Protected:
        return "protected " + uri;
    case NamespaceKind::StaticProtected:
        return "static protected " + uri;
    // Packages have no prefix. The public one with its empty uri therefore gives an empty string,
    // which FormatMultiname takes as the sign to leave out the "::".
    default:
        return uri;
    }
}

class Lister {
public:
    explicit Lister(const AbcFile& file)
        : m_file(file)
    {
        // Lets Method find the body of a method without a search. If two bodies name the same
        // method, the later one is shown.
        for (size_t i = 0; i < file.bodies.size(); i++)
            m_bodies[file.bodies[i].method] = i;
    }

    std::string Code(const AbcBody& body);
    std::string All();

private:
    std::string Operand(AbcOperand kind, CodeReader& reader, uint32_t start, std::set<uint32_t>& targets);
    std::string Value(const AbcValue& value) const;
    std::string Signature(const AbcMethod& method) const;
    void Method(const std::string& name, uint32_t index);
    void Traits(const std::vector<AbcTrait>& traits, const std::string& indent);
    std::string Metadata(const std::vector<uint32_t>& list) const;

    const AbcFile& m_file;
    std::unordered_map<uint32_t, size_t> m_bodies; // by method
    std::string m_text;
};

// Reads one operand and moves the reader behind it, so operands must be asked for in the order
// they are stored. A start of kEnd makes branches count from behind their offset, another value
// from that position.
std::string Lister::Operand(AbcOperand kind, CodeReader& reader, uint32_t start, std::set<uint32_t>& targets)
{
    // An index beyond its table falls back to entry 0, which keeps the listing going on broken
    // code; it needs a table with at least that entry.
    const auto entry = [](const auto& table, uint32_t index) { return index < table.size() ? index : 0; };
    const auto target = [&](uint32_t base) {
        const int32_t offset = reader.S24();
        // The offset is read first, as Position must already be behind it. A jump at 2 takes four
        // bytes, so its offset 7 leads to 6 + 7 = 13. Negative offsets work through unsigned
        // wrapping: an iftrue at 14 with -12 leads to 18 - 12 = 6.
        const uint32_t position = (base == kEnd ? reader.Position() : base) + offset;
        targets.insert(position);
        return std::to_string(position);
    };
    switch (kind) {
    case AbcOperand::Multiname:
        return FormatMultiname(m_file, reader.U30());
    case AbcOperand::String:
        return Quote(m_file.strings[entry(m_file.strings, reader.U30())]);
    case AbcOperand::Int:
        return std::to_string(m_file.ints[entry(m_file.ints, reader.U30())]);
    case AbcOperand::Uint:
        return std::to_string(m_file.uints[entry(m_file.uints, reader.U30())]);
    case AbcOperand::Double:
        return FormatNumber(m_file.doubles[entry(m_file.doubles, reader.U30())]);
    case AbcOperand::Namespace:
        return FormatNamespace(m_file, reader.U30());
    case AbcOperand::Short:
        // Only the low 16 bits count, so a stored 65535 is shown as -1.
        return std::to_string(int16_t(reader.U30()));
    case AbcOperand::SignedByte:
        return std::to_string(int8_t(reader.U8()));
    case AbcOperand::Byte:
        return std::to_string(reader.U8());
    case AbcOperand::Branch:
        return target(start);
    case AbcOperand::Cases: {
        std::string text = "[";
        // The stored count is one less than the number of targets: 2 means three offsets. AtEnd
        // stops a count that is larger than the code, and the largest count wraps to 0 and reads
        // none.
        for (uint32_t left = reader.U30() + 1; left && !reader.AtEnd(); left--)
            text += target(start) + (left > 1 ? " " : "");
        return text + "]";
    }
    default:
        return std::to_string(reader.U30());
    }
}

// Works in two passes. A branch may lead backwards to a line that is already decoded, so the lines
// are kept until all targets are known and the marks can be set.
std::string Lister::Code(const AbcBody& body)
{
    std::vector<std::pair<uint32_t, std::string>> lines;
    std::set<uint32_t> targets;
    // No branch leads to the start of a handler, but control arrives there too, so it is marked as
    // well.
    for (const AbcHandler& handler : body.handlers)
        targets.insert(handler.target);
    for (uint32_t pos = 0; pos < body.code.size();) {
        CodeReader reader(body.code, pos);
        // Reading the opcode moves the reader by at least one byte, so the loop ends even if the
        // bytes aren't valid code.
        const AbcOpcodeInfo& info = kAbcOpcodes[reader.U8()];
        // An opcode without a name is shown as "?" and its number and treated by its table entry
        // like the others.
        std::string line = info.name ? info.name : "?" + std::to_string(body.code[pos]);
        // The offsets of lookupswitch count from the start of the instruction itself, those of
        // other branches from behind the offset.
        const bool isSwitch = body.code[pos] == OP_lookupswitch;
        for (int i = 0; i < info.OperandCount(); i++)
            line += " " + Operand(info.operands[i], reader, isSwitch ? pos : kEnd, targets);
        lines.emplace_back(pos, line);
        pos = reader.Position();
    }
    std::string text;
    for (const auto& [pos, line] : lines) {
        std::string number = std::to_string(pos);
        // Pads to five columns, so 13 gets three spaces in front. Longer positions keep all their
        // digits; the test keeps the unsigned subtraction from wrapping.
        number.insert(0, number.size() < 5 ? 5 - number.size() : 0, ' ');
        text += number + (targets.count(pos) ? ": " : "  ") + line + "\n";
    }
    // Type 0 is shown as "*", a handler for any type. Variable 0 means that the exception gets no
    // name, and "as" is left out.
    for (const AbcHandler& handler : body.handlers) {
        text += "      catch " + std::to_string(handler.from) + "-" + std::to_string(handler.to) + " -> "
            + std::to_string(handler.target) + " " + FormatMultiname(m_file, handler.type)
            + (handler.variable ? " as " + FormatMultiname(m_file, handler.variable) : "") + "\n";
    }
    return text;
}

std::string Lister::Value(const AbcValue& value) const
{
    const auto get = [&](const auto& table) {
        using T = typename std::decay_t<decltype(table)>::value_type;
        // Beyond the table gives an empty or zero value instead of a read out of bounds.
        return value.index < table.size() ? table[value.index] : T {};
    };
    switch (value.kind) {
    case AbcValue::String:
        return Quote(get(m_file.strings));
    case AbcValue::Int:
        return std::to_string(get(m_file.ints));
    case AbcValue::Uint:
        return std::to_string(get(m_file.uints));
    case AbcValue::Double:
        return FormatNumber(get(m_file.doubles));
    case AbcValue::False:
        return "false";
    case AbcValue::True:
        return "true";
    case AbcValue::Null:
        return "null";
    // The other kinds are namespaces, and their index belongs to the namespace table.
    default:
        return FormatNamespace(m_file, value.index);
    }
}

std::string Lister::Signature(const AbcMethod& method) const
{
    std::string text = "(";
    // Defaults belong to the last parameters. With three parameters and one default, required is 2
    // and parameter 2 takes defaults[0]. There must not be more defaults than parameters, or the
    // unsigned difference wraps; ReadAbc refuses such blocks.
    const size_t required = method.parameters.size() - method.defaults.size();
    for (size_t i = 0; i < method.parameters.size(); i++) {
        text += (i ? ", " : "") + FormatMultiname(m_file, method.parameters[i]);
        if (i >= required) {
            const AbcValue& value = method.defaults[i - required];
            // Index 0 names no constant but the default of the parameter's type, so Value isn't
            // asked.
            text += value.index ? " = " + Value(value) : " = default";
        }
    }
    // The rest array isn't among the parameters; only the flag tells of it.
    if (method.flags & kNeedsRest)
        text += method.parameters.empty() ? "..." : ", ...";
    text += "):" + FormatMultiname(m_file, method.returnType);
    if (method.flags & kNative)
        text += " native";
    if (method.flags & kNeedsArguments)
        text += " arguments";
    return text;
}

void Lister::Method(const std::string& name, uint32_t index)
{
    const AbcMethod& method = m_file.methods[index];
    m_text += "\nmethod " + std::to_string(index) + " " + name + Signature(method);
    const auto found = m_bodies.find(index);
    // Methods without a body, such as native ones, end after their signature.
    if (found == m_bodies.end()) {
        m_text += "\n";
        return;
    }
    const AbcBody& body = m_file.bodies[found->second];
    m_text += "\n      stack " + std::to_string(body.maxStack) + ", locals " + std::to_string(body.localCount)
        + ", scopes " + std::to_string(body.initialScopeDepth) + " to " + std::to_string(body.maxScopeDepth) + "\n";
    // Activation traits are printed as variables, with index as their type.
    for (const AbcTrait& trait : body.activation)
        m_text += "      activation slot " + std::to_string(trait.id) + " " + FormatMultiname(m_file, trait.name) + ":"
            + FormatMultiname(m_file, trait.index) + "\n";
    m_text += Code(body);
}

std::string Lister::Metadata(const std::vector<uint32_t>& list) const
{
    std::string text;
    for (uint32_t index : list) {
        const AbcMetadata& metadata = m_file.metadata[index];
        text += " [" + m_file.strings[metadata.name];
        for (size_t i = 0; i < metadata.items.size(); i++) {
            const auto& [key, value] = metadata.items[i];
            // Key 0 marks a value without a key. An item without a key and one with the key k
            // print as ("a", k="b") behind the name.
            text += (i ? ", " : "(") + (key ? m_file.strings[key] + "=" : "") + Quote(m_file.strings[value]);
        }
        text += metadata.items.empty() ? "]" : ")]";
    }
    return text;
}

// Appends one line for each trait to m_text. What index means depends on the kind: a type for
// variables, otherwise an entry of the class or method table.
void Lister::Traits(const std::vector<AbcTrait>& traits, const std::string& indent)
{
    for (const AbcTrait& trait : traits) {
        m_text += indent;
        if (trait.attributes & kFinal)
            m_text += "final ";
        if (trait.attributes & kOverride)
            m_text += "override ";
        const std::string name = FormatMultiname(m_file, trait.name);
        switch (trait.kind) {
        case TraitKind::Slot:
        case TraitKind::Const:
            m_text += (trait.kind == TraitKind::Const ? "const " : "var ") + name + ":"
                + FormatMultiname(m_file, trait.index);
            if (trait.value.index)
                m_text += " = " + Value(trait.value);
            break;
        case TraitKind::Class:
            m_text += "class " + std::to_string(trait.index) + " " + name;
            break;
        // Methods, getters and setters share this branch; their index must lie in the method
        // table.
        default:
            m_text += trait.kind == TraitKind::Getter ? "get " : trait.kind == TraitKind::Setter ? "set " : "function ";
            m_text += name + Signature(m_file.methods[trait.index]) + " method " + std::to_string(trait.index);
        }
        m_text += Metadata(trait.metadata) + "\n";
    }
}

// Lists scripts and classes first, then all methods by index, so that a "method 12" behind a
// member can be looked up further down. Works once per Lister, since the text is moved out at the
// end.
std::string Lister::All()
{
    for (size_t i = 0; i < m_file.scripts.size(); i++) {
        m_text += "script " + std::to_string(i) + "\n";
        Traits(m_file.scripts[i].traits, "  ");
    }
    for (size_t i = 0; i < m_file.classes.size(); i++) {
        const AbcClass& c = m_file.classes[i];
        m_text += "\nclass " + std::to_string(i) + " " + FormatMultiname(m_file, c.name) + " extends "
            + FormatMultiname(m_file, c.base);
        for (size_t k = 0; k < c.interfaces.size(); k++)
            m_text += (k ? ", " : " implements ") + FormatMultiname(m_file, c.interfaces[k]);
        // The interface flag wins over the sealed one; a class with neither is dynamic.
        m_text += c.flags & kInterface ? " interface" : c.flags & kSealed ? " sealed" : " dynamic";
        m_text += c.flags & kFinalClass ? " final\n" : "\n";
        Traits(c.staticTraits, "  static ");
        Traits(c.instanceTraits, "  ");
    }
    // Names by method index, gathered from the owners before the methods are printed, because a
    // method record doesn't tell which class or script it belongs to. If several owners share a
    // method, the last one entered names it.
    std::unordered_map<uint32_t, std::string> names;
    const auto nameTraits = [&](const std::string& owner, const std::vector<AbcTrait>& traits) {
        for (const AbcTrait& trait : traits) {
            if (trait.kind == TraitKind::Method || trait.kind == TraitKind::Getter || trait.kind == TraitKind::Setter)
                names[trait.index] = owner + (trait.kind == TraitKind::Getter ? "get " : "")
                    + (trait.kind == TraitKind::Setter ? "set " : "") + FormatMultiname(m_file, trait.name);
        }
    };
    for (const AbcClass& c : m_file.classes) {
        const std::string name = FormatMultiname(m_file, c.name);
        names[c.constructor] = name;
        names[c.initializer] = name + " static initializer";
        nameTraits(name + "/", c.staticTraits);
        nameTraits(name + "/", c.instanceTraits);
    }
    for (size_t i = 0; i < m_file.scripts.size(); i++) {
        names[m_file.scripts[i].initializer] = "script " + std::to_string(i);
        nameTraits("", m_file.scripts[i].traits);
    }
    for (uint32_t i = 0; i < m_file.methods.size(); i++) {
        const auto found = names.find(i);
        // A method that no trait, class or script refers to, such as a function expression, is
        // shown by the name in its own record.
        Method(found != names.end() ? found->second : "function " + m_file.strings[m_file.methods[i].name], i);
    }
    // A member isn't moved by a plain return, so without std::move the whole text would be copied.
    return std::move(m_text);
}

} // namespace

std::string ListAbc(const AbcFile& file)
{
    return Lister(file).All();
}

// The body needn't be one of file.bodies; the file only supplies the tables its operands refer to.
std::string ListCode(const AbcFile& file, const AbcBody& body)
{
    return Lister(file).Code(body);
}

// Index 0, the name for any type, gives "*", and so does an index beyond the table. Parts known
// only at run time are shown as [], attributes with an "@" in front.
std::string FormatMultiname(const AbcFile& file, uint32_t index)
{
    if (index == 0 || index >= file.multinames.size())
        return "*";
    const AbcMultiname& name = file.multinames[index];
    // String 0 means any name, which differs from a name that is an empty string.
    const auto text = [&] { return name.name ? file.strings[name.name] : std::string("*"); };
    const auto withNamespace = [&](const std::string& local) {
        const std::string ns = FormatNamespace(file, name.ns);
        // A public name stands alone, without "::" in front.
        return ns.empty() ? local : ns + "::" + local;
    };
    // Lists the namespaces in their stored order. An empty uri is written out as "public" here,
    // because an empty item would be invisible between the commas: a set with just the public
    // namespace gives "{public}::name".
    const auto withSet = [&](const std::string& local) {
        std::string set;
        for (uint32_t ns : file.namespaceSets[name.ns])
            set += (set.empty() ? "" : ", ")
                + (file.strings[file.namespaces[ns].name].empty() ? "public" : FormatNamespace(file, ns));
        return "{" + set + "}::" + local;
    };
    switch (name.kind) {
    case MultinameKind::Qualified:
        return withNamespace(text());
    case MultinameKind::QualifiedAttribute:
        return "@" + withNamespace(text());
    case MultinameKind::Multiname:
        return withSet(text());
    case MultinameKind::MultinameAttribute:
        return "@" + withSet(text());
    case MultinameKind::RuntimeQualified:
        return "[]::" + text();
    case MultinameKind::RuntimeQualifiedAttribute:
        return "@[]::" + text();
    case MultinameKind::RuntimeQualifiedLate:
        return "[]::[]";
    case MultinameKind::RuntimeQualifiedLateAttribute:
        return "@[]::[]";
    case MultinameKind::Late:
        return withSet("[]");
    case MultinameKind::LateAttribute:
        return "@" + withSet("[]");
    // The parameter may be a type name again, which gives text such as "A.<B.<C>>". The recursion
    // ends only because no type name contains itself, which CheckTypeNames in AbcReader.cpp makes
    // sure of.
    case MultinameKind::TypeName:
        return FormatMultiname(file, name.ns) + ".<" + FormatMultiname(file, name.name) + ">";
    }
    return "?";
}

} // namespace scriptc
