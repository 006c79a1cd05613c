/*
 * Drives the list and table containers through long runs of edits and compares them with standard
 * containers or with values worked out from the loop index. The generators have fixed seeds, so a
 * failing run repeats step by step. Atoms are compared through their raw words, which lets one
 * vector or map of uint32_t stand for several kinds of container. Some tests also guard cost:
 * their counts are so large that work in proportion to the length at each step would show as a
 * very long run.
 */
#include "vm/Lists.h"

#include "vm/DynamicPropertyTable.h"
#include "vm/HeapHashtable.h"
#include "vm/MachineTest.h"

#include <map>
#include <random>

class ListsTest : public MachineTest { };

TEST_F(ListsTest, EditsLikeAVector)
{
    std::mt19937 random(1);
    AtomList atoms;
    AtomQueue queue;
    HeapList words;
    std::vector<uint32_t> expected;
    atoms.init(collector(), 0);
    queue.init(collector(), 0);
    EXPECT_GE(atoms.capacity(), 4u);
    for (int i = 0; i < 20000; i++) {
        // The condition covers the whole "||" expression: about a third of the steps edit at the
        // front. The others draw from 0 up to and including the size, so appending occurs as well.
        const uint32_t index = expected.empty() || random() % 3 == 0 ? 0 : random() % (expected.size() + 1);
        // Capped at what lies behind index: with 10 elements and index 8, a draw of 3 becomes 2,
        // and erase() below stays within the vector.
        const uint32_t removed = std::min<uint32_t>(random() % 4, uint32_t(expected.size()) - index);
        uint32_t values[8];
        // Keeps the length near 100, so that comparing all elements after each step stays cheap.
        // Below 100, 2.5 come on average and at most 1.5 go; from 100 on, only 1 comes on average.
        const uint32_t inserted = random() % (expected.size() < 100 ? 6 : 3);
        for (uint32_t& value : values)
            value = Atom::OfInt(int(random() % 1000)).word;
        atoms.spliceWords(index, inserted, removed, values);
        // The cast needs Atom to be nothing but its 32-bit word.
        queue.spliceValues(index, inserted, removed, reinterpret_cast<const Atom*>(values));
        words.spliceValues(index, inserted, removed, values);
        expected.erase(expected.begin() + index, expected.begin() + index + removed);
        expected.insert(expected.begin() + index, values, values + inserted);
        if (!expected.empty() && random() % 3 == 0) {
            EXPECT_EQ(words.removeFirst(), expected[0]);
            EXPECT_EQ(queue.removeFirst().word, expected[0]);
            atoms.removeAt(0);
            expected.erase(expected.begin());
        }
        if (random() % 50 == 0) {
            atoms.reverse();
            queue.reverse();
            words.reverse();
            std::reverse(expected.begin(), expected.end());
        }
        ASSERT_EQ(atoms.length(), expected.size());
        ASSERT_EQ(queue.length(), expected.size());
        ASSERT_EQ(words.length(), expected.size());
        for (size_t k = 0; k < expected.size(); k++) {
            ASSERT_EQ(atoms.wordAt(uint32_t(k)), expected[k]);
            ASSERT_EQ(queue.at(uint32_t(k)).word, expected[k]);
            ASSERT_EQ(words.at(uint32_t(k)), expected[k]);
        }
    }
    atoms.insert(1000000, Atom::OfInt(1)); // behind the end: appended
    EXPECT_EQ(atoms.removeLast(), Atom::OfInt(1));
}

// Ends within seconds only when the others stay where they are.
TEST_F(ListsTest, LongQueuesGoOn)
{
    constexpr uint32_t kCount = 60000;
    AtomQueue atoms;
    DoubleList numbers;
    atoms.init(collector(), 0);
    for (uint32_t i = 0; i < kCount; i++) {
        atoms.add(Atom::OfInt(int32_t(i)));
        numbers.add(i);
    }
    // One leaves and one comes, so the length stays at kCount and round i finds the value i in
    // front. At the end 120000 to 179999 are left.
    for (uint32_t i = 0; i < 2 * kCount; i++) {
        ASSERT_EQ(atoms.removeFirst(), Atom::OfInt(int32_t(i)));
        ASSERT_EQ(numbers.removeFirst(), i);
        atoms.add(Atom::OfInt(int32_t(i + kCount)));
        numbers.add(i + kCount);
    }
    // Grows at the front, up to 180000 elements, with 119999 as the first.
    for (uint32_t i = 0; i < 2 * kCount; i++) {
        const Atom value = Atom::OfInt(int32_t(i));
        const double number = i;
        atoms.spliceValues(0, 1, 0, &value);
        numbers.spliceValues(0, 1, 0, &number);
    }
    // Last in, first out: round 0 sees 119999, the last round 0. What the rounds before left is
    // then in front again.
    for (uint32_t i = 0; i < 2 * kCount; i++) {
        ASSERT_EQ(atoms.at(0), Atom::OfInt(int32_t(2 * kCount - 1 - i)));
        ASSERT_EQ(numbers.at(0), 2 * kCount - 1 - i);
        atoms.spliceValues(0, 0, 1, nullptr);
        numbers.spliceValues(0, 0, 1, nullptr);
    }
    atoms.reverse();
    EXPECT_EQ(atoms.at(0), Atom::OfInt(3 * kCount - 1));
    // 300000 numbers went in, but at most 180000 were held at once. The limit of 240000 catches a
    // list that doesn't use again the room given up at its front.
    EXPECT_LT(numbers.capacity(), 4 * kCount);
}

TEST_F(ListsTest, CountsWhatItHolds)
{
    String* const text = String::createDynamic(core(), "held", 4, String::kNarrow, true);
    // The low byte less one, as it is 1 for a string that no list holds: the last check expects 0
    // after both lists let go.
    const auto references = [text] { return (text->countWord & 0xff) - 1; };
    AtomList atoms;
    RCList<String> strings;
    // Three places in one list and one in the other count separately, which makes 4.
    atoms.insert(0, Atom::Of(text), 3);
    strings.add(text);
    EXPECT_EQ(references(), 4u);
    // Removing one place and overwriting another must each give back a reference: one is left in
    // each list.
    atoms.removeAt(1);
    atoms.set(0, kNullAtom);
    EXPECT_EQ(references(), 2u);
    strings.clear();
    atoms.destroy();
    EXPECT_EQ(references(), 0u);
}

TEST_F(ListsTest, TableKeepsWhatWasPut)
{
    std::mt19937 random(1);
    DynamicPropertyTable table;
    table.setOptions(DynamicPropertyTable::kHidesKeys);
    std::map<uint32_t, uint32_t> expected;
    AtomList keys;
    // Mixes both kinds of key without a clash: 3 gives the integer 3, 4 the interned string for
    // -4.
    for (int i = 0; i < 200; i++)
        keys.add(i % 2 ? Atom::OfInt(i) : Atom::Of(core()->internInt(-i)));
    for (int i = 0; i < 50000; i++) {
        const Atom key = keys.at(random() % keys.length());
        const Atom value = Atom::OfInt(int(random() % 1000));
        // With only 200 keys, many additions overwrite a value and many removals meet a missing
        // key, which must answer undefined.
        if (random() % 3) {
            table.add(key, value);
            expected[key.word] = value.word;
        } else {
            const auto found = expected.find(key.word);
            ASSERT_EQ(table.remove(key).word, found == expected.end() ? kUndefinedAtom.word : found->second);
            expected.erase(key.word);
        }
        ASSERT_EQ(table.contains(key), expected.count(key.word) == 1);
    }
    std::map<uint32_t, uint32_t> seen;
    bool hadString = false;
    // 0 both starts and ends the enumeration, so no entry may have the index 0.
    for (int index = 0; (index = table.nextNameIndex(index)) != 0;) {
        const Atom key = table.keyAt(index);
        EXPECT_FALSE(hadString && key.isInt()) << "integers come first";
        hadString |= key.isString();
        seen[key.word] = table.valueAt(index).word;
    }
    EXPECT_EQ(seen, expected);
    table.destroy();
}

// Keys such as x << 12 | y for one y. Ends within seconds only when they don't all search the same places.
TEST_F(ListsTest, TableTakesNumbersThatLieFarApart)
{
    // The last key, 49999 << 12, is 204795904 and still fits an int32_t. The low 12 bits of all
    // keys are 0, so they can't tell the keys apart.
    constexpr int32_t kCount = 50000;
    DynamicPropertyTable table;
    for (int32_t i = 0; i < kCount; i++)
        table.add(Atom::OfInt(i << 12), Atom::OfInt(i));
    for (int32_t i = 0; i < kCount; i++)
        ASSERT_EQ(table.getByName(Atom::OfInt(i << 12)), Atom::OfInt(i));
    // No multiple of 4096, hence never put in: the search for a missing key must end, too.
    EXPECT_FALSE(table.contains(Atom::OfInt(1)));
    table.destroy();
}

TEST_F(ListsTest, EnumerationMayRemoveWhatItFinds)
{
    DynamicPropertyTable table;
    table.setOptions(DynamicPropertyTable::kHidesKeys);
    for (int i = 0; i < 40; i++)
        table.add(i % 2 ? Atom::OfInt(i) : Atom::Of(core()->internInt(-i)), kTrueAtom);
    // The entry stays in the table but the enumeration has to pass over it, hence 39 of 40 below.
    table.setEnumerable(Atom::OfInt(7), false);
    EXPECT_FALSE(table.propertyIsEnumerable(Atom::OfInt(7)));
    int count = 0;
    // The index is used again after its entry was removed, so remove() must not move entries that
    // are still to come to places already passed.
    for (int index = 0; (index = table.nextNameIndex(index)) != 0; count++)
        table.remove(table.keyAt(index));
    EXPECT_EQ(count, 39);
    EXPECT_TRUE(table.contains(Atom::OfInt(7)));
    table.destroy();
}
