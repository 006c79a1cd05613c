#include "rtmfp/group/GroupValues.h"

#include "memory/AmfMarkers.h"
#include "memory/SerialStream.h"
#include "rtmfp/RtmfpWire.h"

void AppendNumber(std::string& out, double number)
{
    SerialStream bytes;
    bytes.WriteByte(AmfMarker::kNumber);
    bytes.WriteDouble(number);
    out.append(reinterpret_cast<const char*>(bytes.Data()), bytes.Size());
}

void AppendText(std::string& out, std::string_view text)
{
    out += char(AmfMarker::kString);
    AppendBigEndian(out, text.size(), 2);
    out += text;
}

double ReadNumber(SerialStream& in)
{
    if (in.ReadByte() != AmfMarker::kNumber)
        in.SetFailed();
    const double number = in.ReadDouble();
    if (!(number >= 0 && number <= double(kMostGroupNumber)))
        in.SetFailed();
    return in.Failed() ? 0 : number;
}

std::string_view ReadText(SerialStream& in)
{
    if (in.ReadByte() != AmfMarker::kString)
        in.SetFailed();
    const uint16_t size = in.ReadU16();
    return ReadView(in, size);
}
