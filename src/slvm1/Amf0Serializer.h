#pragma once

#include "memory/AmfMarkers.h"
#include "memory/Collector.h"
#include "memory/PointerHashMap.h"
#include "memory/SerialStream.h"
#include "player/script/ScriptValue.h"

// How many bytes the value takes that begins there, whether or not anybody can make one of it. 0: it has no end, or is
// in AMF 3.
size_t MeasureAmf0Value(const void* data, size_t size);

// Writes the values of SL1 and SL2 scripts as AMF0, and reads them back.
//
// Objects that come up again are references, so a graph keeps its shape for as long as the
// references aren't reset. Getters, constructors and toString run scripts on the way, which
// may use serializers of their own.
class Amf0Serializer {
public:
    using Marker = AmfMarker::Number;
    using enum AmfMarker::Number;

    // To write. Strict arrays: those with nothing but indexes lose the names.
    explicit Amf0Serializer(CorePlayer* player, bool strictArrays = false);
    // To read bytes that the caller keeps.
    Amf0Serializer(CorePlayer* player, const void* data, size_t size);
    virtual ~Amf0Serializer();
    Amf0Serializer(const Amf0Serializer&) = delete;
    Amf0Serializer& operator=(const Amf0Serializer&) = delete;

    // Each answers the marker. Whether it went well is what the stream says.
    int WriteValue(const ScriptValue& value, bool resets);
    int WriteNamedValue(const ScriptValue& name, const ScriptValue& value, bool resets);
    int ReadValue(ScriptValue& out, bool resets);
    int ReadNamedValue(ScriptValue& name, ScriptValue& out, bool resets); // kObjectEnd: there is none
    void ResetReferences();
    void AddReference(ScriptObject* object); // counts as written or read

    SerialStream stream;
    bool hasLostClasses = false; // some that were read have no constructor here

protected:
    // AMF3 data behind its marker, and objects that stand for values of the second machine.
    virtual void WriteAmf3Value(const ScriptValue& value);
    virtual void ReadAmf3Value(ScriptValue& out);

    CorePlayer* const m_player;

private:
    static constexpr int kMaxDepth = 256; // deeper ones could not be read again

    int MarkerOf(const ScriptValue& value);
    ScriptObject* ClassOf(ScriptObject* object);
    void WriteBody(int marker, const ScriptValue& value);
    void WriteMembers(ScriptObject* object);
    void WriteElements(ScriptObject* array);
    void WriteDate(const ScriptObject* date);
    void WriteText(const ScriptValue& text, int kind);
    bool HasOnlyIndexes(ScriptObject* array) const;

    void ReadBody(int marker, ScriptValue& out);
    void ReadObject(int marker, ScriptValue& out);
    void ReadElements(ScriptObject* array, uint32_t count);
    void ReadDate(ScriptValue& out);
    void ReadXml(ScriptValue& out);

    const bool m_strictArrays;
    int m_depth = 0;
    PointerHashMap m_written; // object -> index
    // Each holds its object: a getter's, or one whose place was taken, has no other holder.
    ScriptValue* m_references = nullptr;
    int m_referenceCount = 0;
    int m_referenceCapacity = 0;
    CollectorRoot m_root; // keeps their block alive, wherever this lies
};
