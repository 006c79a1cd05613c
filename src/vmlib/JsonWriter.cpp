#include "vm/FunctionObject.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/Traits.h"
#include "vmlib/ArrayObject.h"
#include "vmlib/DescribeType.h"
#include "vmlib/Json.h"
#include "vmlib/TextWriter.h"

#include <cmath>
#include <cstring>

namespace {

// Errors of script leave by a jump; all memory belongs to the collector.
class JsonWriter {
public:
    JsonWriter(Toplevel* toplevel, ArrayObject* names, FunctionObject* replacer, String* gap)
        : m_toplevel(toplevel)
        , m_core(toplevel->core())
        , m_names(names)
        , m_replacer(replacer)
        , m_gap(gap)
        , m_toJson(m_core->internCString("toJSON"))
        , m_builtinNamespace(m_core->newNamespaceForCurrentApi(m_core->internCString("sl3/builtin")))
        , m_indent(m_core->internCString(""))
        , m_output(m_core->collector)
    {
    }

    String* write(Atom value);

private:
    // An object that is being written, and those around it.
    struct Path {
        const VMObject* object;
        const Path* outer;
    };

    // What comes between the members of one object or array.
    struct Members {
        String* outerIndent;
        bool hasAny = false;
    };

    void put(const char* text) { m_output.write(text, uint32_t(strlen(text))); }
    void put(String* text);
    void quote(String* text);
    void startMember(Members& members, String* key); // without a key in arrays
    Members open(const char* bracket);
    void close(const Members& members, const char* bracket);

    Atom replaced(VMObject* holder, Atom key, Atom value);
    String* textOf(Atom key) { return key.isInt() ? m_core->internInt(key.intValue()) : key.string(); }
    bool isWritable(Atom value);
    void writeValue(Atom value, const Path* path);
    void writeArray(VMObject* array, const Path* path);
    void writeObject(VMObject* object, const Path* path);
    void writeDeclared(VMObject* object, const char* list, VMObject* traits, Members& members, const Path* path);
    void writeMember(VMObject* object, Atom name, Members& members, const Path* path);
    Atom read(VMObject* object, const char* name)
    {
        return m_toplevel->getPublicProperty(object, m_core->internCString(name));
    }
    bool isTransient(Atom metadata);

    Toplevel* m_toplevel;
    VMCore* m_core;
    ArrayObject* m_names;
    FunctionObject* m_replacer;
    String* m_gap;
    String* m_toJson;
    Namespace* m_builtinNamespace; // where built-in classes have theirs
    String* m_indent;
    StringOutputStream m_output;
};

String* JsonWriter::write(Atom value)
{
    VMObject* const holder = m_toplevel->newPlainObject();
    String* const key = m_core->internCString("");
    holder->setPropertyByName(Atom::Of(key), value);
    value = replaced(holder, Atom::Of(key), value);
    if (!isWritable(value))
        return nullptr;
    writeValue(value, nullptr);
    return m_core->newStringUTF8(m_output.text(), int(m_output.length()));
}

// --- Text

void JsonWriter::put(String* text)
{
    const Utf8StringCopy bytes(text);
    m_output.write(bytes.c_str(), uint32_t(bytes.length()));
}

void JsonWriter::quote(String* text)
{
    static constexpr char kEscaped[] = "\b\t\n\f\r\"\\";
    static constexpr char kLetters[] = "btnfr\"\\";
    const Utf8StringCopy bytes(text);
    const char* run = bytes.c_str();
    const char* const end = run + bytes.length();
    put("\"");
    for (const char* p = run; p < end; p++) {
        if (uint8_t(*p) >= 0x20 && *p != '"' && *p != '\\')
            continue;
        m_output.write(run, uint32_t(p - run));
        run = p + 1;
        if (const void* const found = memchr(kEscaped, *p, sizeof(kEscaped) - 1)) {
            const char escape[] = { '\\', kLetters[static_cast<const char*>(found) - kEscaped] };
            m_output.write(escape, 2);
        } else {
            const char escape[] = { '\\', 'u', '0', '0', *p & 0x10 ? '1' : '0', "0123456789abcdef"[*p & 0x0f] };
            m_output.write(escape, sizeof(escape));
        }
    }
    m_output.write(run, uint32_t(end - run));
    put("\"");
}

JsonWriter::Members JsonWriter::open(const char* bracket)
{
    put(bracket);
    const Members members { m_indent };
    m_indent = String::concat(m_indent, m_gap);
    return members;
}

void JsonWriter::startMember(Members& members, String* key)
{
    if (members.hasAny)
        put(",");
    members.hasAny = true;
    if (!m_gap->isEmpty()) {
        put("\n");
        put(m_indent);
    }
    if (key) {
        quote(key);
        put(m_gap->isEmpty() ? ":" : ": ");
    }
}

void JsonWriter::close(const Members& members, const char* bracket)
{
    m_indent = members.outerIndent;
    if (members.hasAny && !m_gap->isEmpty()) {
        put("\n");
        put(m_indent);
    }
    put(bracket);
}

// --- Values

// What the value's toJSON and the replacer make of it.
Atom JsonWriter::replaced(VMObject* holder, Atom key, Atom value)
{
    if (!value.isNullOrUndefined()) {
        ScriptVTable* const vtable = m_toplevel->toVTable(value);
        for (Namespace* const ns : { m_builtinNamespace, m_core->currentPublicNamespace() }) {
            const Multiname name(m_toJson, ns);
            if (!m_toplevel->hasProperty(value, name, m_toplevel->toTraits(value)))
                continue;
            const Atom found = m_toplevel->getProperty(value, name, vtable);
            FunctionObject* const function = found.isObject() ? found.object()->asFunctionObject() : nullptr;
            if (!function)
                continue;
            const Atom argument = Atom::Of(textOf(key));
            value = function->call(value, &argument, 1);
            break;
        }
    }
    if (m_replacer) {
        const Atom arguments[] = { Atom::Of(textOf(key)), value };
        value = m_replacer->call(Atom::Of(holder), arguments, 2);
    }
    return value;
}

bool JsonWriter::isWritable(Atom value)
{
    if (value.isObject())
        return !value.object()->asFunctionObject();
    return value.isNull() || value.isString() || value.isBoolean() || value.isInt() || value.isDouble();
}

void JsonWriter::writeValue(Atom value, const Path* path)
{
    m_toplevel->checkStack();
    if (value.isNull())
        return put("null");
    if (value.isString())
        return quote(value.string());
    if (value.isBoolean())
        return put(value == kTrueAtom ? "true" : "false");
    if (!value.isObject())
        return std::isfinite(value.toNumber()) ? put(m_core->doubleToString(value.toNumber())) : put("null");

    VMObject* const object = value.object();
    for (const Path* outer = path; outer; outer = outer->outer) {
        if (outer->object == object)
            m_toplevel->throwTypeError(1129);
    }
    const Path here { object, path };
    if (object->asArrayObject() || object->traits()->kind == TraitsKind::Vector)
        writeArray(object, &here);
    else
        writeObject(object, &here);
}

void JsonWriter::writeArray(VMObject* array, const Path* path)
{
    Members members = open("[");
    const uint32_t length = array->getLength();
    for (uint32_t i = 0; i < length; i++) {
        const Atom value = replaced(array, Atom::Of(m_core->internUint(i)), array->getPropertyByIndex(i));
        startMember(members, nullptr);
        writeValue(isWritable(value) ? value : kNullAtom, path);
    }
    close(members, "]");
}

void JsonWriter::writeMember(VMObject* object, Atom name, Members& members, const Path* path)
{
    if (!name.isString() && !(name.isInt() && name.intValue() >= 0))
        return;
    String* const key = textOf(name);
    const Atom value = replaced(object, name, m_toplevel->getPublicProperty(object, key));
    if (!isWritable(value))
        return;
    startMember(members, key);
    writeValue(value, path);
}

// --- Members: those of the list, else the declared ones and then the added ones.

void JsonWriter::writeObject(VMObject* object, const Path* path)
{
    Members members = open("{");
    if (m_names) {
        for (uint32_t i = 0; i < m_names->get_length(); i++)
            writeMember(object, m_names->getPropertyByIndex(i), members, path);
        return close(members, "}");
    }

    // Getters and replacers may add properties meanwhile.
    ArrayObject* const added = m_toplevel->newArray(nullptr, 0)->asArrayObject();
    for (int i = object->nextIndex(0); i > 0; i = object->nextIndex(i)) {
        const Atom name = object->nameAtIndex(i);
        added->push(&name, 1);
    }
    if (object->traits()->base) {
        using Describe = DescribeTypeClass;
        const Atom type = Describe::describeTypeJSON(object, Atom::Of(object),
            Describe::kIncludeVariables | Describe::kIncludeAccessors | Describe::kIncludeMetadata
                | Describe::kIncludeTraits | Describe::kHideObject);
        VMObject* const traits = read(type.object(), "traits").object();
        writeDeclared(object, "variables", traits, members, path);
        writeDeclared(object, "accessors", traits, members, path);
    }
    for (uint32_t i = 0; i < added->get_length(); i++) {
        const Atom name = added->getPropertyByIndex(i);
        if (!name.isString() || object->isNameEnumerable(name))
            writeMember(object, name, members, path);
    }
    close(members, "}");
}

void JsonWriter::writeDeclared(VMObject* object, const char* list, VMObject* traits, Members& members, const Path* path)
{
    const Atom descriptions = read(traits, list);
    if (descriptions.isNull())
        return;
    const uint32_t count = descriptions.object()->getLength();
    for (uint32_t i = 0; i < count; i++) {
        VMObject* const member = descriptions.object()->getPropertyByIndex(i).object();
        if (read(member, "access").string()->codeUnitAt(0) == 'r' && !isTransient(read(member, "metadata")))
            writeMember(object, read(member, "name"), members, path);
    }
}

bool JsonWriter::isTransient(Atom metadata)
{
    const uint32_t count = metadata.isNull() ? 0 : metadata.object()->getLength();
    for (uint32_t i = 0; i < count; i++) {
        if (read(metadata.object()->getPropertyByIndex(i).object(), "name").string()->equalsLatin1("Transient"))
            return true;
    }
    return false;
}

} // namespace

String* JSONClass::stringifySpecializedToString(Atom value, ArrayObject* names, FunctionObject* replacer, String* gap)
{
    return JsonWriter(toplevel(), names, replacer, gap).write(value);
}
