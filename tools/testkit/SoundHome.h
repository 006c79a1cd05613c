#pragma once

#include <algorithm>
#include <alsa/asoundlib.h>
#include <cstdint>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

// A home whose default sound device hears one file and plays into another: samples of 16
// bits at whatever rate they are asked for.
class SoundHome {
public:
    explicit SoundHome(const std::vector<int16_t>& heard)
    {
        char name[] = "/tmp/soundhome-XXXXXX";
        m_folder = mkdtemp(name);
        std::ofstream(m_folder + "/in.raw", std::ios::binary)
            .write(reinterpret_cast<const char*>(heard.data()), std::streamsize(heard.size() * 2));
        std::ofstream(m_folder + "/.asoundrc")
            << "pcm.nowhere { type null }\n"
            << "pcm.recorder { type file slave.pcm nowhere file /dev/null format raw infile \"" << m_folder
            << "/in.raw\" }\n"
            << "pcm.player { type file slave.pcm nowhere format raw file \"" << m_folder << "/out.raw\" }\n"
            << "pcm.!default { type asym capture.pcm recorder playback.pcm player }\n";
        if (const char* home = getenv("HOME"))
            m_before = home;
        setenv("HOME", m_folder.c_str(), 1);
        ForgetDevices();
    }
    ~SoundHome()
    {
        setenv("HOME", m_before.c_str(), 1);
        ForgetDevices();
        std::filesystem::remove_all(m_folder);
    }
    SoundHome(const SoundHome&) = delete;
    SoundHome& operator=(const SoundHome&) = delete;

    std::vector<int16_t> Played() const
    {
        std::ifstream in(m_folder + "/out.raw", std::ios::binary);
        const std::string bytes((std::istreambuf_iterator<char>(in)), {});
        std::vector<int16_t> samples(bytes.size() / 2);
        std::copy_n(bytes.data(), samples.size() * 2, reinterpret_cast<char*>(samples.data()));
        return samples;
    }

    bool IsRecorded() const // this process has the recording device open
    {
        for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
            std::error_code hasGone;
            if (std::filesystem::read_symlink(open, hasGone) == m_folder + "/in.raw")
                return true;
        }
        return false;
    }

private:
    static void ForgetDevices()
    {
        // Once a desktop's sound library is unloaded, nobody knows what it still holds, and that would be a leak.
        dlopen("libpipewire-0.3.so.0", RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
        snd_config_update_free_global(); // it can't tell files of the same second apart
    }

    std::string m_folder;
    std::string m_before;
};
