#pragma once

#include <cstdint>

// The first byte of a value, in files and in messages to servers.

// In AMF 0.
namespace AmfMarker {
enum Number : int {
    kNumber = 0,
    kBoolean = 1,
    kString = 2,
    kObject = 3,
    kMovieClip = 4, // read only; a string
    kNull = 5,
    kUndefined = 6,
    kReference = 7,
    kEcmaArray = 8,
    kObjectEnd = 9,
    kStrictArray = 10,
    kDate = 11,
    kLongString = 12,
    kUnsupported = 13,
    kXml = 15,
    kTypedObject = 16,
    kAmf3 = 17, // a value of AMF 3 follows
};
}

enum class Amf3Marker : uint8_t {
    Undefined,
    Null,
    False,
    True,
    Integer,
    Double,
    String,
    XMLDocument, // of the first machine
    Date,
    Array,
    Object,
    XML,
    ByteArray,
    VectorInt,
    VectorUint,
    VectorDouble,
    VectorObject,
    Dictionary,
};
