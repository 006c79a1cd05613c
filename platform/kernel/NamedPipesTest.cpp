#include "namedpipeapi.h"

#include <gtest/gtest.h>
#include <thread>

TEST(NamedPipes, CarryAQuestionAndItsAnswer)
{
    static constexpr char16_t kName[] = u"\\\\.\\pipe\\questions";
    const auto open
        = [] { return CreateFileW(kName, GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr); };
    EXPECT_EQ(open(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    const HANDLE pipe = CreateNamedPipeW(kName, PIPE_ACCESS_DUPLEX, 0, PIPE_UNLIMITED_INSTANCES, 0, 0, 0, nullptr);
    ASSERT_NE(pipe, INVALID_HANDLE_VALUE);
    EXPECT_EQ(open(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PIPE_BUSY);

    std::thread server([=] {
        DWORD done = 0;
        uint32_t number = 0;
        while (ConnectNamedPipe(pipe, nullptr)) {
            if (ReadFile(pipe, &number, sizeof number, &done, nullptr) && done == sizeof number)
                WriteFile(pipe, &++number, sizeof number, &done, nullptr);
            DisconnectNamedPipe(pipe);
        }
    });
    for (uint32_t question = 5; question < 8; question++) {
        HANDLE client;
        while ((client = open()) == INVALID_HANDLE_VALUE) // until it waits again
            std::this_thread::yield();
        uint32_t answer = 0;
        DWORD done = 0;
        WriteFile(client, &question, sizeof question, &done, nullptr);
        EXPECT_TRUE(ReadFile(client, &answer, sizeof answer, &done, nullptr));
        EXPECT_EQ(answer, question + 1);
        CloseHandle(client);
    }
    // It may be between two waits: the next one ends, too.
    DisconnectNamedPipe(pipe);
    server.join();
    CloseHandle(pipe);
    EXPECT_EQ(open(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}
