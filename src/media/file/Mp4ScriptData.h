#pragma once

#include "media/file/Mp4Samples.h"
#include "memory/TCMessage.h"

#include <memory>
#include <string>

// What scripts hear of an MP4 file, in the form in which FLV files carry it. With amf3 the
// message is one for SL3 content, which can take bytes, too.
struct Mp4ScriptData {
    const Mp4Movie& movie;
    const std::vector<Mp4SampleRecord>& samples;
    bool amf3;

    std::unique_ptr<TCMessage> MetaData() const;
    std::unique_ptr<TCMessage> XmpData(const std::string& packet) const;
    std::unique_ptr<TCMessage> Text(int track, const uint8_t* sample, uint32_t size) const;
    std::unique_ptr<TCMessage> Image(int track, const uint8_t* sample, uint32_t size) const;
};
