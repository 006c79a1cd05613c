#include "host/Gestures.h"

#include "player/TouchRecords.h"
#include "runtime/PlayerTrace.h"

#include <iterator>
#include <numbers>

template <class Function> static bool Find(HMODULE library, const char* name, Function& function)
{
    function = reinterpret_cast<Function>(GetProcAddress(library, name));
    return function != nullptr;
}

const GestureFunctions* GestureFunctions::Get()
{
    static GestureFunctions s_functions = {};
    static const bool s_exist = [] {
        const HMODULE library = LoadLibraryW(u"user32.dll"); // stays
        return library && Find(library, "GetGestureInfo", s_functions.getInfo)
            && Find(library, "CloseGestureInfoHandle", s_functions.closeInfo)
            && Find(library, "SetGestureConfig", s_functions.setConfig);
    }();
    return s_exist ? &s_functions : nullptr;
}

bool GestureFunctions::Enable(HWND window, bool enable) const
{
    constexpr DWORD kGutterAndInertia = 0x8 | 0x10, kOneFingerPan = 0x2 | 0x4;
    GESTURECONFIG configs[] = { { GID_ZOOM, 1, 0 }, { GID_ROTATE, 1, 0 },
        { GID_PAN, 1, kGutterAndInertia | kOneFingerPan }, { GID_TWOFINGERTAP, 1, 0 }, { GID_PRESSANDTAP, 1, 0 } };
    if (!enable) {
        for (GESTURECONFIG& config : configs)
            config = { config.dwID, 0, 1 };
    }
    return setConfig(window, 0, UINT(std::size(configs)), configs, sizeof configs[0]);
}

// A whole turn either way fills the sixteen bits.
static double AngleOf(uint64_t arguments)
{
    return double(arguments & 0xffff) / 65535 * 4 * std::numbers::pi - 2 * std::numbers::pi;
}

static uint8_t PhaseOf(const GESTUREINFO& info)
{
    enum { kUpdate = 1, kBegin = 2, kEnd = 4, kAll = 8 };
    const bool begins = info.dwFlags & GF_BEGIN, ends = info.dwFlags & GF_END;
    const bool isTap = info.dwID == GID_TWOFINGERTAP || info.dwID == GID_PRESSANDTAP;
    if (begins && ends && !isTap)
        TraceAssert();
    return begins && ends ? kAll : begins ? kBegin : ends ? kEnd : kUpdate;
}

bool GestureReader::Read(const GESTUREINFO& info, IntPoint place, GestureRecord& out)
{
    constexpr double kDegrees = 57.29578;
    const uint64_t arguments = info.ullArguments;
    const bool begins = info.dwFlags & GF_BEGIN;
    if (begins) {
        m_arguments = arguments;
        m_place = place;
    }
    out = {};
    out.scaleX = out.scaleY = 1;
    switch (info.dwID) {
    case GID_BEGIN:
        m_arguments = 0;
        m_place = {};
        return false;
    case GID_ZOOM:
        out.type = "gestureZoom";
        if (m_arguments)
            out.scaleX = out.scaleY = float(double(arguments) / double(m_arguments));
        break;
    case GID_PAN:
        out.type = "gesturePan";
        out.offsetX = float(place.x - m_place.x);
        out.offsetY = float(place.y - m_place.y);
        break;
    case GID_ROTATE:
        out.type = "gestureRotate";
        out.rotation = float((AngleOf(m_arguments) - AngleOf(arguments)) * kDegrees);
        break;
    case GID_TWOFINGERTAP:
        out.type = "gestureTwoFingerTap";
        break;
    case GID_PRESSANDTAP:
        out.type = "gesturePressAndTap";
        out.offsetX = float(uint16_t(arguments >> 16));
        out.offsetY = float(int16_t(arguments));
        break;
    default:
        return false;
    }
    out.phases = PhaseOf(info);
    out.isTransform = !begins;
    out.stageX = place.x;
    out.stageY = place.y;
    // The first angle is that of the fingers, the others count from there.
    m_arguments = info.dwID == GID_ROTATE && begins ? 0 : arguments;
    m_place = place;
    return true;
}
