#pragma once

#include "memory/CharString.h"
#include "player/CoreHooks.h"
#include "player/TracedPointer.h"
#include "swf/Geometry.h"
#include "vm/Lists.h"

#include <cstdint>

class BitmapSurface;
class CorePlayer;
class DisplayContext;
class DisplaySurface;
class HostWindowInterface;
class RRasterizer;
class SObject;
class SecurityContext;
class ShapeList;
class StageOutput;
class VMObject;

// The parts of a picture that must be drawn again: at most four rectangles.
class DirtyRectList {
public:
    static constexpr int kMaxRects = 4;

    void Add(const IntRect& rect);
    void Clear() { *this = DirtyRectList(); }
    int Count() const { return m_count; }
    const IntRect& Get(int index) const; // an index beyond the count only asserts
    const IntRect& Bounds() const { return m_bounds; }

private:
    void RemoveAt(int index);

    IntRect m_rects[kMaxRects];
    IntRect m_bounds;
    int m_count = 0;
};

// Something that nodes are drawn into: a stage, or the cached picture of a node.
// Counted.
class RenderContext : public FixedObject {
public:
    RenderContext(CorePlayer* player, DisplayContext* display);
    virtual ~RenderContext();
    RenderContext(const RenderContext&) = delete;
    RenderContext& operator=(const RenderContext&) = delete;

    void AddRef() { m_references++; }
    void Release()
    {
        if (--m_references == 0)
            delete this;
    }

    RRasterizer* rasterizer; // its own
    DisplayContext* display; // that it belongs to
    CorePlayer* player;
    BitmapSurface* surface = nullptr; // that it draws into
    int surfaceFormat = 3;            // 3: none yet
    DirtyRectList dirtyRects;
    int pixelScale = 4; // sub-pixels a pixel
    bool layoutChanged = false;
    bool drawingIntoBitmap = false;
    bool isCached = false; // a usable picture is there

private:
    int m_references = 1;
};

// The focused text field as it was, so that the focus can come back.
struct SavedFocus {
    SObject* node = nullptr;
    int depth = 0;
    CharString variablePath;
    int selectionStart = 0;
    int selectionEnd = 0;
    bool selecting = false;
    int hscroll = 0;
    int scroll = 0;
};

// The last hit test, for as long as nothing changes.
struct HitCache {
    IntPoint point;
    int kind = -1; // -1: none
    SObject* node = nullptr;
};

// A node with its place in the order of the Tab key.
struct TabOrderRecord {
    SObject* node;
    int tabIndex;   // -1: none
    IntRect bounds; // on the stage
};

// For FindNeighbours: the node, its bounds and the others to choose from.
struct NeighbourSearch {
    SObject* node;
    IntRect bounds;
    SObject** candidates;
    int candidateCount;
    SObject* neighbours[4]; // out: above, below, right, left
};

enum ScaleMode : int { kShowAll = 0, kNoBorder = 1, kExactFit = 2, kNoScale = 3 };

// One stage: its root node, how it is laid out in a window, its keyboard focus, and
// what must be redrawn.
class DisplayContext : public RenderContext {
public:
    enum Layout : int {
        kScaleModeMask = 0xf,
        kAlignLeft = 0x10,
        kAlignRight = 0x20,
        kAlignTop = 0x40,
        kAlignBottom = 0x80,
    };

    explicit DisplayContext(CorePlayer* player);
    ~DisplayContext() override;

    // Asks the player for one, unless there is one. The main display is made before the
    // player's derived class: that class's constructor calls this.
    void MakeStageHost();
    void DropStageHost(); // nothing shows the stage any more

    // ---- Picture

    void MarkRenderNeeded();
    // With inflate, two device pixels are added on every side.
    void AddDirtyRect(const IntRect& rect, bool inflate);
    void InvalidateStage();
    // Brings the nodes up to date and answers what must be drawn, at most 4.
    int CollectDirtyRects(IntRect out[4]);
    void DrawRegion(BitmapSurface* target, int x, int y, int width, int height);
    void DrawPendingInvalid();
    void ClearDirtyList() { dirtyRects.Clear(); }
    void SetPresenter(StageOutput* presenter, BitmapSurface* surface);
    RRasterizer* GetRasterizer() const;
    Matrix2D GetScaledMatrix() const;         // twips to sub-pixels
    IntPoint ToStage(IntPoint pixel) const;   // of the window; in twips
    bool IsInView(const IntRect& rect) const; // in sub-pixels; all is before there is a layout
    void SetBackgroundColor(uint32_t argb);
    void SetTransparent(bool transparent); // the desktop shows through its window

    // ---- Layout

    enum LayoutReason : int { kLayoutOther = 0, kLayoutSize = 1, kLayoutMode = 2 };
    void RecalcStageLayout(int reason);
    void OnResize();
    void GetStageSize(int& width, int& height) const; // in pixels, as scripts see it

    // ---- Under the mouse

    SObject* HitTestAtPoint(IntPoint point, int kind);
    // The topmost node whose drawing covers a pixel, whatever it does with the mouse.
    SObject* FindContentAt(IntPoint point);
    void ResetMouseHitCache() { hitCache.kind = -1; }
    void ForgetNode(SObject* node); // it leaves the tree

    // ---- Focus

    void SetFocus(SObject* node, int reason, int flags);
    SObject* GetFocusNode() const { return focusNode; }
    // Asks the object that has it, when that is one of SL3; false when a listener forbids the change.
    bool MayMoveFocus(SObject* to, bool byKey);
    SObject* FindFocusable(SObject* node) const; // what a click on the node gives the focus to; may be null
    bool PressFocusedButton();
    void FindNeighbours(NeighbourSearch& search);
    void ClearTabIndexes(SObject* node);
    TabOrderRecord* SortInTabOrder(SObject** nodes, int count); // for the caller to FixedFree
    void GetTabCandidates(TracedList<SObject>& out);
    void FocusNext(bool back);
    void FocusInDirection(int direction); // 0 up, 1 down, 2 right, 3 left
    void SaveFocus();
    void ActivateFocus();
    void HideFocusRect(); // until a key moves the focus again
    void NotifyChanges(); // what changed since the last tick

    // ---- Render listeners: pairs, each kept once. A dispatcher that was collected answers null.

    bool RegisterRenderListener(VMObject* dispatcher, SecurityContext* context);
    bool UnregisterRenderListener(VMObject* dispatcher, SecurityContext* context);
    bool GetRenderListener(int index, VMObject*& dispatcher, SecurityContext*& context) const; // false past the end

    SObject* stage = nullptr;
    DisplaySurface* mainSurface = nullptr; // draws into the presenter's surface
    VMObject* stageObject = nullptr;       // counted
    StageHostHooks* stageHost;             // never null
    HostWindowInterface* hostWindow = nullptr;
    StageOutput* presenter = nullptr;

    Matrix2D viewMatrix; // twips to device pixels
    double zoomFactor = 1;
    IntRect panRect;
    IntRect stageRect;  // twips
    int stageWidth = 0; // set by the host, in pixels
    int stageHeight = 0;
    int layout = kShowAll;
    uint32_t backgroundColor = 0xffffffff;
    bool backgroundSet = false; // by script: the movie's tag no longer counts
    bool isTransparent = false;
    bool showMenu = true;
    bool stageFocusRect = true;

    SObject* focusNode = nullptr;
    IntRect focusRect; // that shows it; sub-pixels. Only for what got it by a key
    SavedFocus savedFocus;
    SObject* trackedNode = nullptr;
    SObject* rememberedNodes[2] = {};
    int selectedButtonKey = -1; // a key press that waits for its button
    int textCursor = 0;         // 1 over a link, 2 over selectable text

    bool renderNeeded = true;
    bool changedUnderMouse = true; // since the buttons looked at a resting mouse
    bool active = true;
    bool printing = false;
    bool isDrawing = false; // pictures must stay where they are
    bool vectorPrint = false;
    bool coords16 = false;
    int deviceTextOption = 0;
    bool hasDeviceText = false;
    bool collectOutlines = false;
    bool noPictures[2] = {};
    SObject* restrictingRoot = nullptr; // only this subtree draws
    HitCache hitCache;

    // Dispatchers of SL3 with listeners of a frame event.
    WeakList<VMObject> enterFrameListeners;
    WeakList<VMObject> frameConstructedListeners;
    WeakList<VMObject> exitFrameListeners;
    int touchListeners = 0; // below 0 is a fault
    int gestureListeners = 0;
    bool accessibilityFocusChanged = false;
    bool accessibilityTreeChanged = false;
    bool accessibilityPropertiesChanged = false;
    bool transparencyChanged = false;

private:
    struct RenderListener;

    void UpdateNodes();
    void MoveFocusByKey(SObject* node);
    void PlaceFocusRect();
    void AddFocusFrame(ShapeList& frame);

    bool m_focusByKey = false;
    IntRect m_viewRect; // pixels of the window that show the stage
    TracedList<RenderListener> m_renderListeners;
    CollectorRoot m_root;
};

// The length of the gap between two rectangles, 0 when they overlap.
int RectGapDistance(const IntRect& a, const IntRect& b);

// The sub-pixels a pixel that a display draws with: the player's main display when
// it is null; 4 without either.
int GetAntialiasScale(const DisplayContext* display, const CorePlayer* player);
