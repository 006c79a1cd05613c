#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class SoundServer;
struct _snd_pcm;

// A device that records.
class RecordingDevice {
public:
    struct Entry {
        std::string device; // by which it is opened
        std::string name;   // for people, UTF-8
    };
    static std::vector<Entry> List(); // the user's default one first

    RecordingDevice(const std::string& device, int rate, int channels);
    ~RecordingDevice();
    RecordingDevice(const RecordingDevice&) = delete;
    RecordingDevice& operator=(const RecordingDevice&) = delete;

    bool IsOpen() const { return m_device; }
    void Open(); // anew: one that stands still, or whose server has started anew, then goes on
    void Start();
    // Frames of 16-bit samples that have come, up to count; it never waits. -1: the device is gone.
    int Read(int16_t* samples, int count);

private:
    void Close();

    const std::string m_name;
    const int m_rate;
    const int m_channels;
    std::unique_ptr<SoundServer> m_server; // of the default device
    _snd_pcm* m_device = nullptr;
};
