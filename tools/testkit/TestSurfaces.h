#pragma once

#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/BitmapSurface.h"
#include "tools/testkit/TestWindow.h"

#include <vector>

// Makes surfaces in plain memory for a player without a window:
//
//   TestSurfaces surfaces(player);
class TestSurfaces : public StageHostHooks {
public:
    explicit TestSurfaces(CorePlayer* player)
        : m_player(player)
        , m_previous(player->mainDisplay->stageHost)
    {
        player->mainDisplay->stageHost = this;
    }
    ~TestSurfaces() override { m_player->mainDisplay->stageHost = m_previous; }

    BitmapSurface* CreateSurface(int width, int height, int format, int flags) override
    {
        return refuses ? nullptr : new Surface(m_player, this, width, height, format, uint32_t(flags));
    }

    void GetViewRect(IntRect& out) override { out = window.Around(out); }

    bool refuses = false;
    TestWindow window = TestWindow::Current();

private:
    class Surface : public BitmapSurface {
    public:
        Surface(CorePlayer* player, StageHostHooks* host, int width, int height, int format, uint32_t flags)
            : BitmapSurface(player, host, width, height, format, flags)
            , m_bytes(size_t(width) * size_t(height) * 4, 0xcd)
        {
            m_bits = m_bytes.data();
            m_rowBytes = width * (format == kSurfaceBgr24 ? 3 : 4);
        }
        bool IsValid() const override { return true; }

    private:
        std::vector<uint8_t> m_bytes;
    };

    CorePlayer* m_player;
    StageHostHooks* m_previous;
};
