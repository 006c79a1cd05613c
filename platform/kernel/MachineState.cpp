#include "platform/kernel/MachineState.h"

#include <cstdlib>
#include <filesystem>

namespace {

constexpr const char* kVariables[] = { "HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME" };

} // namespace

UserHomeForTest::UserHomeForTest()
{
    std::string folder = std::filesystem::temp_directory_path() / "home.XXXXXX";
    m_folder = mkdtemp(folder.data());
    for (size_t i = 0; i < std::size(kVariables); i++) {
        const char* value = getenv(kVariables[i]);
        m_hadValue[i] = value != nullptr;
        m_oldValues[i] = value ? value : "";
        unsetenv(kVariables[i]);
    }
    setenv("HOME", m_folder.c_str(), 1);
}

UserHomeForTest::~UserHomeForTest()
{
    for (size_t i = 0; i < std::size(kVariables); i++) {
        if (m_hadValue[i])
            setenv(kVariables[i], m_oldValues[i].c_str(), 1);
        else
            unsetenv(kVariables[i]);
    }
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
}
