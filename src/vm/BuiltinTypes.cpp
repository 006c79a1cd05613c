#include "vm/BuiltinTypes.h"

#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/abc/Traits.h"

void BuiltinTypes::setObject(Traits* object)
{
    object->builtinType = BuiltinType::Object;
    m_types[uint32_t(BuiltinType::Object)] = object;
}

// null and void have no class in any block.
static Traits* NewSyntheticType(AbcPool* pool, const char* name, BuiltinType type)
{
    VMCore* const core = pool->core();
    Traits* const traits = Traits::newTraits(pool, nullptr, 0, 0, nullptr, TraitsKind::Synthetic);
    traits->name = core->internStringLatin1(name);
    traits->ns = core->publicNamespace;
    traits->flags |= Traits::kFinal;
    traits->builtinType = type;
    traits->checkBindings(nullptr);
    traits->resolve(nullptr);
    return traits;
}

void BuiltinTypes::initInstanceTypes(AbcPool* pool)
{
    static constexpr struct {
        const char* name;
        BuiltinType type;
    } kTypes[] = {
        { "Array", BuiltinType::Array },
        { "Boolean", BuiltinType::Boolean },
        { "Class", BuiltinType::Class },
        { "Date", BuiltinType::Date },
        { "Error", BuiltinType::Error },
        { "Function", BuiltinType::Function },
        { "int", BuiltinType::Int },
        { "Math", BuiltinType::Math },
        { "MethodClosure", BuiltinType::MethodClosure },
        { "Namespace", BuiltinType::Namespace },
        { "Number", BuiltinType::Number },
        { "QName", BuiltinType::QName },
        { "RegExp", BuiltinType::RegExp },
        { "String", BuiltinType::String },
        { "uint", BuiltinType::Uint },
        { "Vector", BuiltinType::Vector },
        { "Vector$double", BuiltinType::VectorDouble },
        { "Vector$int", BuiltinType::VectorInt },
        { "Vector$object", BuiltinType::VectorObject },
        { "Vector$uint", BuiltinType::VectorUint },
        { "XMLList", BuiltinType::XMLList },
        { "XML", BuiltinType::XML },
    };
    VMCore* const core = pool->core();
    m_types[uint32_t(BuiltinType::Null)] = NewSyntheticType(pool, "null", BuiltinType::Null);
    m_types[uint32_t(BuiltinType::Void)] = NewSyntheticType(pool, "void", BuiltinType::Void);
    for (const auto& entry : kTypes) {
        Traits* const traits = pool->findClassByName(core->internStringLatin1(entry.name));
        if (traits)
            traits->builtinType = entry.type;
        m_types[uint32_t(entry.type)] = traits;
    }

    // Their properties are the nodes, never a table.
    for (const BuiltinType type : { BuiltinType::XML, BuiltinType::XMLList }) {
        if (Traits* const traits = (*this)[type])
            traits->flags &= ~uint32_t(Traits::kDynamic);
    }
    const struct {
        BuiltinType type;
        String* name;
    } vectors[] = {
        { BuiltinType::VectorDouble, core->strings.vectorOfNumber },
        { BuiltinType::VectorInt, core->strings.vectorOfInt },
        { BuiltinType::VectorUint, core->strings.vectorOfUint },
        { BuiltinType::VectorObject, core->strings.vectorOfAny },
    };
    for (const auto& vector : vectors) {
        if (Traits* const traits = (*this)[vector.type])
            traits->name = vector.name;
    }
}

void BuiltinTypes::initClassTypes(AbcPool* pool)
{
    static constexpr const char* kNames[kClassTypes]
        = { "Object$", "Class$", "Math$", "int$", "uint$", "Number$", "String$", "Boolean$", "Vector$" };
    for (int type = 0; type < kClassTypes; type++) {
        const String* const name = pool->core()->internStringLatin1(kNames[type]);
        for (uint32_t i = 0; i < pool->classCount(); i++) {
            if (pool->classTraits(i)->name == name)
                m_classTypes[type] = pool->classTraits(i);
        }
    }
}
