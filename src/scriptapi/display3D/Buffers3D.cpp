#include "scriptapi/display3D/Buffers3D.h"

#include "scriptapi/VectorItems.h"
#include "vm/String.h"
#include "vm/lib/ByteArray.h"

const uint8_t* UploadedBytes(MovieToplevel* toplevel, ByteArrayObject* data, int64_t offset, int64_t size)
{
    const int64_t length = data->get_length();
    if (offset < 0 || size < 0 || offset >= length || size > length - offset)
        toplevel->throwRangeError(ScriptError::OutsideUploadData);
    return data->data() + offset;
}

static void CheckRange(MovieToplevel* toplevel, int64_t start, int64_t count, uint32_t size)
{
    if (start < 0 || count < 0 || start + count > size)
        toplevel->throwRangeError(ScriptError::OutsideUploadData);
}

// --- Indexes

void IndexBuffer3DObject::uploadFromVector(UIntVectorObject* data, int32_t start, int32_t count)
{
    toplevel()->checkNullArgument(data, "data");
    if (!resource())
        return;
    CheckRange(toplevel(), 0, count, data->getLength());
    requireContext();
    CheckRange(toplevel(), start, count, resource()->Count());
    const VectorItems indexes(data);
    resource()->UploadFromNumbers(indexes.items(), uint32_t(start), uint32_t(count));
}

void IndexBuffer3DObject::uploadFromByteArray(ByteArrayObject* data, int32_t offset, int32_t start, int32_t count)
{
    toplevel()->checkNullArgument(data, "data");
    if (!resource())
        return;
    requireContext();
    CheckRange(toplevel(), start, count, resource()->Count());
    resource()->UploadFromBytes(bytesAt(data, offset, int64_t(count) * 2), uint32_t(start), uint32_t(count));
}

// --- Vertices

void VertexBuffer3DObject::uploadFromVector(DoubleVectorObject* data, int32_t start, int32_t count)
{
    toplevel()->checkNullArgument(data, "data");
    if (!resource())
        return;
    requireContext();
    CheckRange(toplevel(), 0, int64_t(count) * resource()->WordsPerVertex(), data->getLength());
    CheckRange(toplevel(), start, count, resource()->Count());
    const VectorItems numbers(data);
    resource()->UploadFromNumbers(numbers.items(), uint32_t(start), uint32_t(count));
}

void VertexBuffer3DObject::uploadFromByteArray(ByteArrayObject* data, int32_t offset, int32_t start, int32_t count)
{
    toplevel()->checkNullArgument(data, "data");
    if (!resource())
        return;
    requireContext();
    CheckRange(toplevel(), start, count, resource()->Count());
    const uint32_t stride = resource()->WordsPerVertex() * 4;
    resource()->UploadFromBytes(
        bytesAt(data, offset, int64_t(count) * stride), stride, uint32_t(start), uint32_t(count));
}

// --- Programs

std::span<const uint8_t> Program3DObject::codeOf(ByteArrayObject* program) const
{
    if (program->get_length() == 0)
        toplevel()->throwArgumentError(ScriptError::ProgramTooShort);
    if (!program->get_endian()->equalsLatin1("littleEndian"))
        toplevel()->throwArgumentError(ScriptError::ProgramNotLittleEndian);
    return { program->data(), program->get_length() };
}

void Program3DObject::upload(ByteArrayObject* vertexProgram, ByteArrayObject* fragmentProgram)
{
    if (!resource())
        return;
    requireContext();
    toplevel()->checkNullArgument(vertexProgram, "source_vertex");
    toplevel()->checkNullArgument(fragmentProgram, "source_fragment");
    ScriptErrors3D errors(toplevel());
    resource()->UploadChecked(codeOf(vertexProgram), codeOf(fragmentProgram), &errors);
}
