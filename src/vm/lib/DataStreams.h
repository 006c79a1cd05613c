#pragma once

#include "vm/Atom.h"

class ByteArrayObject;
class String;
class Toplevel;

// Typed reading and writing on streams of bytes, as scripts do it. A class that is
// such a stream gives it the plain operations. Errors of script leave by longjmp.

class DataStream {
public:
    enum ObjectEncoding : uint32_t { kAmf0 = 0, kAmf3 = 3 };

    virtual Toplevel* toplevel() const = 0; // whose errors are raised

    String* get_endian() const;      // "bigEndian" or "littleEndian"
    void set_endian(String* endian); // NullArgument, NotAnAcceptedValue
    uint32_t get_objectEncoding() const { return m_objectEncoding; }
    void set_objectEncoding(uint32_t encoding); // NotAnAcceptedValue
    void copySettings(const DataStream& other);

protected:
    ~DataStream() = default;

    void startObjectEncoding(uint32_t encoding) { m_objectEncoding = encoding; } // whatever it is
    template <class T> T swapped(T value) const; // between the machine's order and the stream's

private:
    bool m_isLittleEndian = false;
    uint32_t m_objectEncoding = kAmf3;
};

// Reading more than there is raises EndOfData and takes nothing.
class DataInput : public virtual DataStream {
public:
    virtual uint32_t available() = 0;
    virtual void read(void* destination, uint32_t count) = 0; // that many are available

    bool readBoolean() { return readNumber<uint8_t>() != 0; }
    int32_t readByte() { return readNumber<int8_t>(); }
    uint32_t readUnsignedByte() { return readNumber<uint8_t>(); }
    int32_t readShort() { return readNumber<int16_t>(); }
    uint32_t readUnsignedShort() { return readNumber<uint16_t>(); }
    int32_t readInt() { return readNumber<int32_t>(); }
    uint32_t readUnsignedInt() { return readNumber<uint32_t>(); }
    double readFloat() { return readNumber<float>(); }
    double readDouble() { return readNumber<double>(); }
    String* readUTF();                    // its length in 16 bits comes first
    String* readUTFBytes(uint32_t count); // without a byte order mark, up to the first zero
    String* readMultiByte(uint32_t count, String* charSet);
    // To the offset in the array, whose position stays. Length 0: all there is.
    void readBytes(ByteArrayObject* bytes, uint32_t offset, uint32_t length);
    virtual Atom readObject();

    void require(uint32_t count);

protected:
    ~DataInput() = default;

private:
    template <class T> T readNumber();
};

class DataOutput : public virtual DataStream {
public:
    virtual void write(const void* source, uint32_t count) = 0;

    void writeBoolean(bool value) { writeNumber(uint8_t(value)); }
    void writeByte(int32_t value) { writeNumber(uint8_t(value)); }
    void writeShort(int32_t value) { writeNumber(uint16_t(value)); }
    void writeInt(int32_t value) { writeNumber(value); }
    void writeUnsignedInt(uint32_t value) { writeNumber(value); }
    void writeFloat(double value) { writeNumber(float(value)); }
    void writeDouble(double value) { writeNumber(value); }
    void writeUTF(String* text); // OutOfRange beyond 65535 bytes
    void writeUTFBytes(String* text);
    void writeMultiByte(String* text, String* charSet);
    // From the offset in the array. Length 0: the rest; OutOfRange when it has less.
    void writeBytes(ByteArrayObject* bytes, uint32_t offset, uint32_t length);
    virtual void writeObject(Atom value);

protected:
    ~DataOutput() = default;

private:
    template <class T> void writeNumber(T value);
};
