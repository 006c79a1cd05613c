#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <vector>

// What MP3 files hold beside frames: before them, among them and behind them.
struct Mp3Surrounding {
    const char* name;
    std::string before, between, behind;

    // The place is the end of one of the song's frames.
    std::vector<uint8_t> Around(const std::vector<uint8_t>& song, size_t place) const
    {
        std::vector<uint8_t> file(before.begin(), before.end());
        file.insert(file.end(), song.begin(), song.begin() + long(place));
        file.insert(file.end(), between.begin(), between.end());
        file.insert(file.end(), song.begin() + long(place), song.end());
        file.insert(file.end(), behind.begin(), behind.end());
        return file;
    }
};

inline std::vector<Mp3Surrounding> Mp3Surroundings()
{
    using namespace std::string_literals;
    std::string text; // with byte order marks, which look like headers of frames
    for (int i = 0; i < 300; i++)
        text += "\xff\xfe"
                "A\0b\0\xff\xfb\x90\x44"s;
    const auto id3 = [&](const std::string& version) {
        return "ID3" + version + "\0\0\0"s + char(text.size() >> 7) + char(text.size() & 127) + text;
    };
    const auto ape = [&](char flags) {
        return "APETAGEX\xd0\x07\0\0"s + char((text.size() + 32) & 255) + char((text.size() + 32) >> 8)
            + "\0\0\1\0\0\0\0\0\0"s + flags + std::string(8, '\0');
    };
    const std::string wholeApe = ape('\xa0') + text + ape('\x80');
    const std::string id3v1 = "TAG" + std::string(125, '\xff');
    std::string noise;
    std::mt19937 random(2);
    for (int i = 0; i < 5000; i++)
        noise += char(random());
    return {
        { "a tag", id3("\3\0"s), "", id3v1 },
        { "two tags in a row", id3("\3\0"s) + id3("\4\0"s), "", id3v1 },
        { "APE tags", wholeApe, "", wholeApe + id3v1 },
        { "an APE tag without a head", "", "", ape('\0') + id3v1 },
        { "two songs in one file", id3("\3\0"s), id3v1 + id3("\3\0"s), id3v1 },
        { "zeros", std::string(3000, '\0'), "", std::string(3000, '\0') },
        { "noise", noise, noise, noise },
    };
}
