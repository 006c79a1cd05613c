#include "winbase.h"

#include <cstring>
#include <sys/mman.h>

namespace {

constexpr size_t kPage = 4096;

uintptr_t Number(const void* address)
{
    return reinterpret_cast<uintptr_t>(address);
}

MEMORY_BASIC_INFORMATION Query(const void* address)
{
    MEMORY_BASIC_INFORMATION information;
    EXPECT_EQ(VirtualQuery(address, &information, sizeof information), sizeof information);
    return information;
}

TEST(VirtualMemory, ReservesCommitsAndGivesBack)
{
    char* region = static_cast<char*>(VirtualAlloc(nullptr, 16 * kPage, MEM_RESERVE, PAGE_NOACCESS));
    ASSERT_TRUE(region);
    EXPECT_LT(Number(region + 16 * kPage), uint64_t(1) << 32);
    EXPECT_EQ(Query(region).State, MEM_RESERVE);

    ASSERT_EQ(VirtualAlloc(region + 4 * kPage, 2 * kPage, MEM_COMMIT, PAGE_READWRITE), region + 4 * kPage);
    memset(region + 4 * kPage, 1, 2 * kPage);
    const MEMORY_BASIC_INFORMATION committed = Query(region + 4 * kPage + 100);
    EXPECT_EQ(committed.BaseAddress, region + 4 * kPage);
    EXPECT_EQ(committed.AllocationBase, region);
    EXPECT_EQ(committed.RegionSize, 2 * kPage);
    EXPECT_EQ(committed.Protect, PAGE_READWRITE);

    // Committed again, the pages have forgotten what was in them.
    ASSERT_TRUE(VirtualFree(region + 4 * kPage, kPage, MEM_DECOMMIT));
    ASSERT_TRUE(VirtualAlloc(region + 4 * kPage, 2 * kPage, MEM_COMMIT, PAGE_READWRITE));
    EXPECT_EQ(region[4 * kPage], 0);
    EXPECT_EQ(region[5 * kPage], 1);

    EXPECT_FALSE(VirtualAlloc(region, kPage, MEM_RESERVE, PAGE_NOACCESS));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_ADDRESS);
    ASSERT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
    EXPECT_EQ(Query(region).State, MEM_FREE);
    ASSERT_EQ(VirtualAlloc(region, kPage, MEM_RESERVE, PAGE_NOACCESS), region);
    ASSERT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
}

TEST(VirtualMemory, PagesAreWritableOrExecutable)
{
    char* page = static_cast<char*>(VirtualAlloc(nullptr, kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
    ASSERT_TRUE(page);
    memcpy(page, "\xb8\x2a\x00\x00\x00\xc3", 6); // mov eax, 42; ret
    DWORD old = 0;
    EXPECT_FALSE(VirtualProtect(page, kPage, PAGE_EXECUTE_READWRITE, &old));
    ASSERT_TRUE(VirtualProtect(page, kPage, PAGE_EXECUTE_READ, &old));
    EXPECT_EQ(old, PAGE_READWRITE);
    EXPECT_EQ(reinterpret_cast<int (*)()>(page)(), 42);
    EXPECT_TRUE(VirtualFree(page, 0, MEM_RELEASE));
}

TEST(VirtualMemory, KnowsStacksAndForeignMemory)
{
    const int local = 0;
    const MEMORY_BASIC_INFORMATION stack = Query(&local);
    EXPECT_LT(Number(&local), uint64_t(1) << 32);
    EXPECT_EQ(stack.Protect, PAGE_READWRITE);
    // The lowest address can be used, the one below is the guard.
    *const_cast<volatile char*>(static_cast<char*>(stack.AllocationBase)) = 0;
    EXPECT_EQ(Query(static_cast<char*>(stack.AllocationBase) - 1).Protect, PAGE_NOACCESS);

    static const char constant[] = "constant";
    EXPECT_EQ(Query(constant).Protect, PAGE_READONLY);
    EXPECT_EQ(Query(constant).Type, MEM_IMAGE);

    void* const setAside = mmap(nullptr, kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    EXPECT_EQ(Query(setAside).State, MEM_RESERVE);
    munmap(setAside, kPage);
}

TEST(VirtualMemory, FillsTheLowAddressesBeforeItFails)
{
    constexpr size_t kSize = 64 << 20;
    std::vector<void*> regions;
    while (void* region = VirtualAlloc(nullptr, kSize, MEM_RESERVE, PAGE_NOACCESS))
        regions.push_back(region);
    EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_MEMORY);
    EXPECT_GT(regions.size() * kSize, size_t(1) << 30);
    for (void* region : regions)
        EXPECT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
}

} // namespace
