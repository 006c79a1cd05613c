#pragma once

#include <string>

// What tests may change about the machine and the user.

// The folder that GetSystemDirectoryW() answers; an empty text restores the real one.
void SetSystemDirectoryForTest(const std::string& folder);

// How many handles of this process are open.
int CountHandles();

// While it lives, the user has a home of their own: an empty folder that goes with
// the object. Settings, registry, documents, temporary files and named objects
// of the test lie there. Nothing else may run in the process when it comes or goes.
class UserHomeForTest {
public:
    UserHomeForTest();
    ~UserHomeForTest();
    UserHomeForTest(const UserHomeForTest&) = delete;
    UserHomeForTest& operator=(const UserHomeForTest&) = delete;

    const std::string& Folder() const { return m_folder; }

private:
    std::string m_folder;
    std::string m_oldValues[4];
    bool m_hadValue[4];
};
