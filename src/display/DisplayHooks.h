#pragma once

#include "memory/Locks.h"
#include "memory/PlayerEntryGuard.h"
#include "raster/RasterPlayer.h"

class DeviceTextHooks;
class PlayerTelemetry;
class SObject;
class SObjectProps;
class StageCanvas;
class TextHooks;
class VMObject;
class VideoHooks;
struct SoundRecord;

// The player as nodes see it; CorePlayer is one. What scripts have to do with nodes, only
// the player knows.
class DisplayHooks : public GuardedPlayer, public RasterPlayer {
public:
    static DisplayHooks* Of(const void* collected); // of the collector that holds the object

    Collector* GetCollector() override = 0;
    virtual StageCanvas* GetMainCanvas() = 0;
    virtual SObjectProps* GetDefaultProps() = 0; // shared by all nodes
    virtual void PrintMessage(const char* format, ...) = 0;
    bool IsShuttingDown() const { return shuttingDown || abortStatus; }

    // ---- Nodes and scripts

    // What the mouse may do with a node.
    enum InteractiveFlag : uint32_t {
        kMouseEnabled = 0x1,
        kMouseChildren = 0x2,
        kButtonMode = 0x4,
        kSimpleButton = 0x100,
    };
    virtual uint32_t GetInteractiveFlags(SObject& node) = 0;
    // The node that a clip answers clicks with; null: itself.
    virtual SObject* FindHitArea(SObject& clip) = 0;
    virtual bool InheritsHitAreas() = 0; // any clip may have one without having been told
    // A button's node of SL3: 0 the shown state, 1 up, 2 over, 3 down, 4 hit test.
    virtual SObject* GetStateNode(SObject& button, int state) = 0;
    virtual void ForgetNode(SObject& node) = 0; // it goes, and stays a while as an empty shell
    virtual void DetachFromNode(VMObject* transformOrMatrix3D) = 0;

    // ---- Pictures and sounds of definitions

    virtual VideoHooks* CreateVideoDisplay(SObject& node) = 0; // null: nothing decodes it
    virtual void StopSound(SoundRecord& sound) = 0;            // wherever it plays: it goes

    // ---- Never null

    TextHooks* text;
    DeviceTextHooks* deviceText;

    PlayerTelemetry* telemetry = nullptr;
    CriticalSectionLock frameLock; // held while drawing
    bool shuttingDown = false;
    bool abortStatus = false; // the root movie is corrupt, or memory ran out
};
