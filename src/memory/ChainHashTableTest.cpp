#include "memory/ChainHashTable.h"
#include "memory/PointerHashMap.h"
#include "tools/testkit/HeapTest.h"

#include <cstring>
#include <map>
#include <random>

class HashTableTest : public CollectorTest { };

static std::vector<uintptr_t> ValuesOf(ChainHashTable& table)
{
    std::vector<uintptr_t> values;
    table.ForEach(
        [](uintptr_t value, void* list) { static_cast<std::vector<uintptr_t>*>(list)->push_back(value); }, &values);
    return values;
}

TEST_F(HashTableTest, DoublesWhenHalfFullAndKeepsItsOrder)
{
    for (Collector* owner : { static_cast<Collector*>(nullptr), collector() }) {
        ChainHashTable table(127, owner);
        table.Insert(3, 30);
        table.Insert(1, 10);
        table.Insert(2, 20);
        table.Insert(2 + 254, 21); // one bucket with 2, before and after the table has doubled
        const std::vector<uintptr_t> order = { 10, 21, 20, 30 };
        EXPECT_EQ(ValuesOf(table), order);
        for (uintptr_t key = 100; table.Count() < 62; key++)
            table.Insert(key, 0);
        EXPECT_EQ(table.BucketCount(), 127u);
        table.Insert(99, 0);
        EXPECT_EQ(table.BucketCount(), 254u);
        const auto values = ValuesOf(table);
        EXPECT_EQ(std::vector(values.begin(), values.begin() + 4), order);
        uintptr_t value = 0;
        EXPECT_FALSE(table.Lookup(98, &value));
        EXPECT_TRUE(table.Insert(2, 22));
        EXPECT_TRUE(table.Lookup(2, &value));
        EXPECT_EQ(value, 22u);
        EXPECT_EQ(table.Count(), 63u);
        table.Clear();
        EXPECT_EQ(table.Count(), 0u);
        EXPECT_FALSE(table.Remove(2));
    }
}

// A collected table is all that keeps its values, while objects come and go and
// the collector marks in small steps.
TEST_F(HashTableTest, KeepsCollectedValuesAlive)
{
    collector()->budgetBasePages = 16;
    std::mt19937 random(1);
    ChainHashTable table(3, collector());
    std::map<uintptr_t, uint32_t> expected;
    bool wasMarking = false;
    for (uint32_t i = 0; i < 100000; i++) {
        const uintptr_t key = random() % 3000;
        if (random() % 3 == 0) {
            ASSERT_EQ(table.Remove(key), expected.erase(key) == 1);
            continue;
        }
        uint32_t* const object = static_cast<uint32_t*>(collector()->Alloc(64, 0));
        *object = i;
        ASSERT_TRUE(table.Insert(key, uintptr_t(object)));
        expected[key] = i;
        wasMarking = wasMarking || collector()->IsMarking();
    }
    EXPECT_TRUE(wasMarking);
    for (const auto& [key, number] : expected) {
        uintptr_t value = 0;
        ASSERT_TRUE(table.Lookup(key, &value));
        ASSERT_EQ(*reinterpret_cast<uint32_t*>(value), number);
    }
}

TEST_F(HashTableTest, KeysMayHaveTheirOwnRules)
{
    ChainHashTable table(
        3, [](uintptr_t key) { return uint32_t(*reinterpret_cast<const char*>(key)); },
        [](uintptr_t a, uintptr_t b) {
            return !strcmp(reinterpret_cast<const char*>(a), reinterpret_cast<const char*>(b));
        });
    const char one[] = "one", other[] = "other";
    table.Insert(uintptr_t(one), 1);
    table.Insert(uintptr_t(other), 2);
    EXPECT_TRUE(table.Lookup(uintptr_t(std::string("one").c_str())));
    EXPECT_TRUE(table.Remove(uintptr_t(std::string("one").c_str())));
    EXPECT_EQ(ValuesOf(table), std::vector<uintptr_t> { 2 });
}

TEST_F(HashTableTest, ForEachMayRemoveTheEntryItIsCalledFor)
{
    ChainHashTable table(15);
    for (uintptr_t key = 1; key <= 40; key++)
        table.Insert(key, key);
    table.ForEach([](uintptr_t value, void* t) { static_cast<ChainHashTable*>(t)->Remove(value); }, &table);
    EXPECT_EQ(table.Count(), 0u);
}

TEST_F(HashTableTest, PointerMapAgreesWithAnOrdinaryMap)
{
    std::mt19937 random(1);
    PointerHashMap map;
    map.init(0);
    std::map<uintptr_t, uint32_t> expected;
    for (int i = 0; i < 200000; i++) {
        // Grows, is emptied, grows again.
        const uintptr_t keys = i / 50000 % 2 ? 40 : 4000;
        const uintptr_t key = (random() % keys + 1) * 8;
        const auto pointer = reinterpret_cast<const void*>(key);
        if (random() % 3) {
            map.put(pointer, uint32_t(i));
            expected[key] = uint32_t(i);
        } else {
            ASSERT_EQ(map.remove(pointer), expected.erase(key) == 1);
        }
        ASSERT_LT(map.used, map.capacity + (expected.empty() ? 1 : 0));
        if (i % 50000 == 49999) {
            for (uintptr_t k = 8; k <= 4000 * 8; k += 8) {
                map.remove(reinterpret_cast<const void*>(k));
                if (k % 64 == 0)
                    map.rebuild(true);
            }
            expected.clear();
        }
        uint32_t value = 0;
        const uintptr_t probe = (random() % keys + 1) * 8;
        const auto found = expected.find(probe);
        ASSERT_EQ(map.get(reinterpret_cast<const void*>(probe), &value), found != expected.end());
        if (found != expected.end()) {
            ASSERT_EQ(value, found->second);
        }
    }
    EXPECT_LE(map.capacity, 32u);
    map.destroy();
    uint32_t value;
    EXPECT_FALSE(map.get(&map, &value));
}
