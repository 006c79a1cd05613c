#include "vmlib/ObjectStreams.h"

#include "vm/Toplevel.h"

// --- Input

void ObjectInputObject::attach(DataInput* input)
{
    m_input = input;
    if (input)
        copySettings(*input);
}

void ObjectInputObject::read(void* destination, uint32_t count)
{
    if (m_input)
        m_input->read(destination, count);
}

void ObjectInputObject::set_endian(String* endian)
{
    DataInput::set_endian(endian);
    if (m_input)
        m_input->copySettings(*this);
}

void ObjectInputObject::set_objectEncoding(uint32_t encoding)
{
    DataInput::set_objectEncoding(encoding);
    if (m_input)
        m_input->copySettings(*this);
}

Atom ObjectInputObject::readObject()
{
    if (!m_input)
        toplevel()->throwEOFError(2030);
    return m_input->readObject();
}

// --- Output

void ObjectOutputObject::attach(DataOutput* output)
{
    m_output = output;
    if (output)
        copySettings(*output);
}

void ObjectOutputObject::write(const void* source, uint32_t count)
{
    if (m_output)
        m_output->write(source, count);
}

void ObjectOutputObject::set_endian(String* endian)
{
    DataOutput::set_endian(endian);
    if (m_output)
        m_output->copySettings(*this);
}

void ObjectOutputObject::set_objectEncoding(uint32_t encoding)
{
    DataOutput::set_objectEncoding(encoding);
    if (m_output)
        m_output->copySettings(*this);
}

void ObjectOutputObject::writeObject(Atom value)
{
    if (m_output)
        m_output->writeObject(value);
}
