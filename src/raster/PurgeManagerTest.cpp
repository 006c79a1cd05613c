#include "raster/PurgeManager.h"

#include "tools/testkit/HeapTest.h"

#include <optional>

namespace {

class Item : public PurgeableItem {
public:
    Item(PurgeManager* manager, size_t size)
        : PurgeableItem(manager, kCharacterPixels)
        , size(size)
    {
        Register();
    }
    size_t GetByteSize() const override { return size; }
    bool CanPurge() const override { return !isInUse; }
    void Purge() override
    {
        Unregister();
        if (alongWith)
            alongWith->Unregister();
    }

    size_t size;
    bool isInUse = false;
    Item* alongWith = nullptr;
};

class PurgeManagerTest : public CollectorTest {
protected:
    void Frames(int count)
    {
        for (int i = 0; i < count; i++)
            manager->NextFrame();
    }

    std::optional<PurgeManager> manager { std::in_place, collector() };
};

TEST_F(PurgeManagerTest, TheCollectorHearsOfTheImagesOfMovies)
{
    {
        const Item image(&*manager, size_t(collector()->budgetBasePages) * 4096);
        EXPECT_EQ(collector()->Imminence(), 1);
    }
    EXPECT_LT(collector()->Imminence(), 1);
}

TEST_F(PurgeManagerTest, PurgesWhatNobodyUsedForThreeHundredFrames)
{
    Frames(10);
    Item old(&*manager, 100), used(&*manager, 20), busy(&*manager, 3);
    busy.isInUse = true;
    EXPECT_EQ(manager->GetBytes(), 123u);
    EXPECT_EQ(manager->GetCount(PurgeableItem::kCharacterPixels), 3);
    Frames(100);
    used.Touch();
    Frames(200); // the clock is at 310
    EXPECT_TRUE(old.IsRegistered());
    Frames(1);
    EXPECT_FALSE(old.IsRegistered());
    EXPECT_TRUE(used.IsRegistered());
    Frames(100);
    EXPECT_FALSE(used.IsRegistered());
    EXPECT_TRUE(busy.IsRegistered());
    EXPECT_EQ(manager->GetBytes(), 3u);
}

TEST_F(PurgeManagerTest, FreesTheOldestFirstUntilThereIsEnough)
{
    Item a(&*manager, 10), b(&*manager, 10), c(&*manager, 10), d(&*manager, 10);
    a.Touch();
    b.alongWith = &c; // the walk must not step on it
    EXPECT_EQ(manager->PurgeBytes(11), 20u);
    EXPECT_TRUE(a.IsRegistered());
    EXPECT_FALSE(b.IsRegistered() || c.IsRegistered() || d.IsRegistered());
    d.Register();
    EXPECT_EQ(manager->PurgeOlderThan(PurgeManager::kEverything), 20u);
    EXPECT_EQ(manager->GetBytes(), 0u);
}

TEST_F(PurgeManagerTest, ItemsOutliveTheirManager)
{
    Item item(&*manager, 10);
    manager.reset();
    EXPECT_FALSE(item.IsRegistered());
    item.Register();
    item.Touch();
}

} // namespace
