#pragma once

#include "HarmlessBases.h"
#include "swf/Geometry.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

// What shows a rendered stage in its window, and the list in which such an output
// keeps what has to be made again when its device is lost.

class BitmapSurface;
class CharString;
class CorePlayer;
class CriticalSectionLock;
class OwnedList;
class StageHostHooks;

// A member of one OwnedList at most; leaves it when destroyed. An output that keeps its pictures on a graphics
// card would derive its resources from it, and call what follows when the card is lost.
class OwnedListNode {
public:
    explicit OwnedListNode(OwnedList* list = nullptr);
    virtual ~OwnedListNode();
    OwnedListNode(const OwnedListNode&) = delete;
    OwnedListNode& operator=(const OwnedListNode&) = delete;

    void Detach();
    OwnedList* GetOwner() const { return m_owner; }

    virtual void Release() { }                // lets go of its device objects
    virtual bool Check() { return true; }     // has them, or could make them again
    virtual int GetSize() const { return 0; } // in bytes

private:
    friend class OwnedList;

    OwnedListNode* m_prev = nullptr;
    OwnedListNode* m_next = nullptr;
    OwnedList* m_owner = nullptr;
};

// An output on a graphics card would call the last three.
class OwnedList {
public:
    OwnedList() = default;
    virtual ~OwnedList();
    OwnedList(const OwnedList&) = delete;
    OwnedList& operator=(const OwnedList&) = delete;

    void Add(OwnedListNode* node);
    void Remove(OwnedListNode* node); // only when it is in this list
    void Clear();
    OwnedListNode* GetFirst() const { return m_first; }

    // A node may leave the list in its Release.
    virtual void ReleaseAll();
    virtual bool CheckAll(); // stops at the first that fails
    virtual int SumSizes() const;

private:
    OwnedListNode* m_first = nullptr;
    OwnedListNode* m_last = nullptr;
};

using DeviceResourceLink = OwnedListNode;

// The base of the outputs. Sizes are pixels. The view is the part of the window or
// screen that shows the stage and is as large as the stage surface; the target is
// what is presented into: in full screen the screen, else the view.
class StageOutput {
public:
    StageOutput(CorePlayer* player, StageHostHooks* host);
    virtual ~StageOutput();
    StageOutput(const StageOutput&) = delete;
    StageOutput& operator=(const StageOutput&) = delete;

    CorePlayer* GetPlayer() const { return m_player; }
    StageHostHooks* GetHost() const { return m_host; }
    CriticalSectionLock& GetLock() const { return *m_lock; }
    OwnedList& GetResources() { return m_resources; }

    virtual BitmapSurface* GetStageSurface() { return nullptr; }
    virtual int GetKind() const { return 0; } // 0 software, 1 Direct3D

    // The base asks for a resize when it was marked for one or when the stage surface
    // has another size than the view.
    virtual bool NeedsResize(int viewWidth, int viewHeight, int targetWidth, int targetHeight);
    virtual bool Resize(int viewWidth, int viewHeight, int targetWidth, int targetHeight) { return false; }
    bool FitsSurface(int width, int height);
    void SetNeedsResize(bool needsResize) { m_needsResize = needsResize; }

    // Showing what the stage surface holds: each changed rectangle, then the frame.
    virtual void PresentRect(int x, int y, int width, int height) { }
    virtual void PresentFrame(bool flag) { }
    virtual bool CheckDevice() { return true; } // a host that shares its device with others would call it
    virtual bool GetRendererInfo(CharString& info) { return false; } // a report of the system would call it

    // Which part of the stage goes where, and how many bars (0 to 2, packed at the
    // front) stay around it.
    int ComputePresentRects(IntRect& source, IntRect& destination, IntRect bars[2], IntPoint* screenSize = nullptr);

    virtual BitmapSurface* CreateSurface(int width, int height, int format, uint32_t flags) { return nullptr; }
    virtual BitmapSurface* CaptureBackBuffer(const IntRect& rect, bool lockable) { return nullptr; }

    // Films and 3D content below the stage (player/StagePlaneHooks.h). An output that lays them itself
    // shows their new pictures without anything being painted.
    virtual bool LaysPictures() const { return false; }
    virtual void PictureChanged(const IntRect& place) { }
    virtual bool HasNewPictures() const { return false; } // for the next frame

protected:
    // The size that is presented into; the base answers that of the stage surface.
    virtual void GetBackBufferSize(int& width, int& height);

private:
    CorePlayer* m_player;
    StageHostHooks* m_host;
    CriticalSectionLock* m_lock; // owned
    OwnedList m_resources;
    bool m_needsResize = false;
};

HARMLESS_BASES_END
