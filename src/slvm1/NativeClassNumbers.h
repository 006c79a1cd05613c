#pragma once

// The built-in classes of SL1 and SL2 content, by the numbers that scripts/setup/setup.sl2 has for
// them. In ascending order: the table of natives is searched by halves.
#define NATIVE_CLASSES(V)                                                                                              \
    V(1, PropertyFlags)                                                                                                \
    V(2, SetupContext)                                                                                                 \
    V(3, Conversion)                                                                                                   \
    V(4, SetNative)                                                                                                    \
    V(5, Mouse)                                                                                                        \
    V(9, UpdateAfterEvent)                                                                                             \
    V(11, Capabilities)                                                                                                \
    V(12, Security)                                                                                                    \
    V(13, InputMethod)                                                                                                 \
    V(14, ExternalInterface)                                                                                           \
    V(15, PolicyFileResolver)                                                                                          \
    V(100, Global)                                                                                                     \
    V(101, Object)                                                                                                     \
    V(102, LetterCase)                                                                                                 \
    V(103, Date)                                                                                                       \
    V(104, TextField)                                                                                                  \
    V(105, Button)                                                                                                     \
    V(106, Number)                                                                                                     \
    V(107, Boolean)                                                                                                    \
    V(110, TextFormat)                                                                                                 \
    V(111, PrintJob)                                                                                                   \
    V(112, MovieClipLoader)                                                                                            \
    V(113, StyleSheet)                                                                                                 \
    V(200, Math)                                                                                                       \
    V(250, Timer)                                                                                                      \
    V(251, String)                                                                                                     \
    V(252, Array)                                                                                                      \
    V(253, Xml)                                                                                                        \
    V(300, XmlTokens)                                                                                                  \
    V(301, LoadVars)                                                                                                   \
    V(400, XmlSocket)                                                                                                  \
    V(500, Sound)                                                                                                      \
    V(600, Selection)                                                                                                  \
    V(666, Stage)                                                                                                      \
    V(667, Video)                                                                                                      \
    V(700, Color)                                                                                                      \
    V(800, Key)                                                                                                        \
    V(900, MovieClip)                                                                                                  \
    V(901, Drawing)                                                                                                    \
    V(1066, Clipboard)                                                                                                 \
    V(1067, TextSnapshot)                                                                                              \
    V(1100, BitmapData)                                                                                                \
    V(1101, DropShadowFilter)                                                                                          \
    V(1102, BlurFilter)                                                                                                \
    V(1103, GlowFilter)                                                                                                \
    V(1105, ColorTransform)                                                                                            \
    V(1106, Transform)                                                                                                 \
    V(1107, BevelFilter)                                                                                               \
    V(1108, GradientFilter)                                                                                            \
    V(1109, ConvolutionFilter)                                                                                         \
    V(1110, ColorMatrixFilter)                                                                                         \
    V(1111, DisplacementMapFilter)                                                                                     \
    V(1112, BitmapFilter)                                                                                              \
    V(1999, Accessibility)                                                                                             \
    V(2100, NetConnection)                                                                                             \
    V(2101, NetStream)                                                                                                 \
    V(2102, Camera)                                                                                                    \
    V(2104, Microphone)                                                                                                \
    V(2106, SharedObject)                                                                                              \
    V(2107, System)                                                                                                    \
    V(2108, NetGroup)                                                                                                  \
    V(2109, Empty)                                                                                                     \
    V(2150, TextRenderer)                                                                                              \
    V(2151, TextRendererSettings)                                                                                      \
    V(2198, PageSupport)                                                                                               \
    V(2200, LocalConnection)                                                                                           \
    V(2201, Product)                                                                                                   \
    V(2204, FileReference)                                                                                             \
    V(2205, FileReferenceList)                                                                                         \
    V(2341, ServiceChannel)                                                                                            \
    V(2401, AssetCache)                                                                                                \
    V(2700, StageCapture)                                                                                              \
    V(2800, ActionGenerator)                                                                                           \
    V(2900, TestConfiguration)

namespace SlvmOneClass {
enum Number : int {
#define NATIVE_CLASS_NUMBER(number, name) k##name = number,
    NATIVE_CLASSES(NATIVE_CLASS_NUMBER)
#undef NATIVE_CLASS_NUMBER
};
} // namespace SlvmOneClass
