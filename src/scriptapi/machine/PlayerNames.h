#pragma once

#include <string_view>

// Texts that native code compares and hands out all the time: types of events, names of
// states. ScriptVmHost::name answers them interned, so that equal ones are the same
// object. Sorted.
constexpr std::string_view kPlayerNames[] = {
    // clang-format off
    "!=", "*", "<", "<=", "==", ">", ">=", "BT.601", "BT.709", "GET", "LocalPublisher", "NaN", "POST", "RGB",
    "SMP240M", "Transient", "USFCC", "accDoDefaultAction", "accLocation", "accSelect", "accelerated", "acceleration",
    "activate", "activity", "add", "added", "addedToStage", "advanced", "all", "allButLast", "allButMandatoryBreak",
    "allComplete", "allIncludingLast", "alpha", "alternate", "always", "any", "applications", "applyNonLinearScaling",
    "args", "arrow", "ascent", "asyncError", "auto", "automatic", "available", "axisAngle", "back", "begin", "bevel",
    "bgra", "block", "bold", "boldItalic", "bool", "bool2", "bool3", "bool4", "bufferOverflowError", "bufferTime",
    "button", "bytes4", "cameradiag", "cancel", "caps", "capsAndSmallCaps", "capture", "center", "cff", "change",
    "checkPolicyFile", "clamp", "clear", "click", "close", "closing", "code", "color", "common", "complete",
    "compressed", "connect", "contentTriggered", "context3DCreate", "contextMenu", "copy", "cpu", "critical", "cross",
    "crt", "custom", "cut", "darken", "data", "deactivate", "decimal", "decrementSaturate", "decrementWrap",
    "default", "deflate", "depth", "descent", "description", "desktop", "destination operand", "destinationAlpha",
    "destinationColor", "details", "device", "deviceAdded", "deviceChange", "deviceRemoved", "difference", "direct",
    "direction", "disabled", "diskError", "displayStateChange", "displayStateChanging", "dockedLeft", "dockedRight",
    "doubleClick", "dragFileDrop", "dragFileOut", "dragFileOver", "dynamic", "embedded", "embeddedCFF", "emergency",
    "end", "endSequence", "enterFrame", "equal", "erase", "eraser", "errno", "error", "errorCodeUnknown",
    "eulerAngles", "evenOdd", "exitFrame", "exiting", "exotic", "fast", "filter", "float", "float1", "float2",
    "float3", "float4", "focusIn", "focusOut", "format", "forwardAndBack", "fragment", "frameConstructed", "front",
    "frontAndBack", "full", "fullScreen", "generic", "gesturePan", "gesturePressAndTap", "gestureRotate",
    "gestureSwipe", "gestureTwoFingerTap", "gestureZoom", "get", "getChildIDArray", "get_accDefaultAction",
    "get_accFocus", "get_accName", "get_accRole", "get_accSelection", "get_accState", "get_accValue", "glow", "gpu",
    "greater", "greaterEqual", "h264", "hand", "handler", "hardlight", "horizontal", "horizontalStem", "html",
    "httpResponseStatus", "httpStatus", "ibeam", "id3", "ideographicBottom", "ideographicCenter", "ideographicTop",
    "ignore", "illegalArgumentError", "imeComposition", "imeStartComposition", "incrementSaturate", "incrementWrap",
    "indeterminate", "index", "indexOutOfBoundsError", "info", "informational", "init", "inline", "inner", "input",
    "insufficientWidth", "int", "int2", "int3", "int4", "invalid", "invalidAttrValue", "invalidCharFound", "invert",
    "invoke", "ioError", "isLabeledBy", "isMouseTargetInaccessible", "isRelatedObjectInaccessible", "italic",
    "japanese", "justify", "keep", "keyDown", "keyFocusChange", "keyUp", "layer", "lcd", "left", "less", "lessEqual",
    "level", "light", "lighten", "lightweight", "linear", "linearRGB", "lining", "link", "long", "longAbbreviation",
    "loop", "lowercase", "matching", "matrix2x2", "matrix3x3", "matrix4x4", "maximized", "mediaTypeData", "medium",
    "memoryAllocationError", "menuItemSelect", "menuSelect", "middle", "middleClick", "middleMouseDown",
    "middleMouseUp", "minimized", "minimum", "miter", "modal", "mouse", "mouseDown", "mouseFocusChange", "mouseLeave",
    "mouseMove", "mouseOut", "mouseOver", "mouseUp", "mouseWheel", "move", "movement", "moving", "multiply", "name",
    "negative", "netStatus", "netStreamCreate", "networkError", "never", "noError", "nonZero", "none", "normal",
    "notEqual", "numberOverflowError", "off", "oldStyle", "on", "onDemand", "onLoad", "one",
    "oneMinusDestinationAlpha", "oneMinusDestinationColor", "oneMinusSourceAlpha", "oneMinusSourceColor", "opaque",
    "open", "outer", "outputProgress", "overlay", "pad", "parseError", "paste", "patternSyntaxError", "pause",
    "paused", "pen", "pixel", "platformAPIFailed", "play", "positive", "possiblyInvalid", "post", "postscript",
    "print", "prioritizeLeastAdjustment", "processorload", "progress", "proportional", "proximityBegin",
    "proximityEnd", "proximityMove", "proximityOut", "proximityOver", "proximityRollOut", "proximityRollOver",
    "pushInKinsoku", "pushOutOnly", "quality", "quaternion", "radial", "readExternal", "reflect", "regular",
    "removed", "removedFromStage", "render", "renderAsEmbedded", "renderState", "repeat", "resetBegin", "resetSeek",
    "resize", "resizing", "resume", "rewind", "rgb", "rgba", "rgbaFloat", "right", "rightClick", "rightMouseDown",
    "rightMouseUp", "rollOut", "rollOver", "roman", "rotate0", "rotate180", "rotate270", "rotate90", "rotation",
    "round", "sampleData", "save", "screen", "screen2", "screencueevent", "scroll", "searchText", "securityError",
    "select", "selectAll", "selection", "set", "shader", "short", "shortAbbreviation", "single", "singleFloat",
    "size", "sizeAll", "sizeHorizontal", "sizeTLBR", "sizeTRBL", "sizeVertical", "smallCaps", "socketData",
    "softKeyboardActivate", "softKeyboardActivating", "softKeyboardDeactivate", "software", "sorting",
    "soundComplete", "source operand 1", "source operand 2", "sourceAlpha", "sourceColor", "space", "spanMarker",
    "square", "stageVideoAvailability", "standalone", "standard", "start", "static", "status", "stopControl",
    "stream", "stub", "subpixel", "subtract", "success", "sync", "tabChildrenChange", "tabEnabledChange",
    "tabIndexChange", "tabular", "text", "textInput", "textInteractionModeChange", "textureReady", "throttle",
    "thumb", "timer", "title", "touchBegin", "touchEnd", "touchMove", "touchOut", "touchOver", "touchRollOut",
    "touchRollOver", "touchTap", "trigger", "truncatedCharFound", "unavailable", "uncaughtError", "uncommon",
    "unexpectedToken", "unjustified", "unknown", "unload", "unsupportedError", "update", "uploadCompleteData",
    "uppercase", "useDominantBaseline", "userTriggered", "usingDefaultWarning", "usingFallbackWarning", "utility",
    "valid", "verifyError", "vertex", "vertical", "video", "vp6", "wait", "windowDocked", "windowUndocked", "windows",
    "wrap", "writeExternal", "zero", "zlib", "zoom", "zyrel",
    // clang-format on
};

// One of them. A text that isn't there doesn't compile: add it.
struct PlayerName {
    consteval PlayerName(const char* text)
        : index(Find(text))
    {
    }

    int index;

private:
    static consteval int Find(std::string_view text)
    {
        int first = 0, last = int(std::size(kPlayerNames)) - 1;
        while (first < last) {
            const int middle = (first + last) / 2;
            if (kPlayerNames[middle] < text)
                first = middle + 1;
            else
                last = middle;
        }
        return kPlayerNames[first] == text ? first : throw "this name isn't in kPlayerNames";
    }
};
