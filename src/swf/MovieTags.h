#pragma once

// The tags of a movie that mean something here. Each user expands the list with a macro of
// its own:
//
//   V(number, name, where)
//
// where: movie, or sprites for tags that count inside a sprite as well.

#define MOVIE_TAGS(V)                                                                                                  \
    V(0, End, sprites)                                                                                                 \
    V(1, ShowFrame, sprites)                                                                                           \
    V(2, DefineShape, movie)                                                                                           \
    V(4, PlaceObject, sprites)                                                                                         \
    V(5, RemoveObject, sprites)                                                                                        \
    V(6, DefineBits, movie)                                                                                            \
    V(7, DefineButton, movie)                                                                                          \
    V(8, JPEGTables, movie)                                                                                            \
    V(9, SetBackgroundColor, movie)                                                                                    \
    V(10, DefineFont, movie)                                                                                           \
    V(11, DefineText, movie)                                                                                           \
    V(12, DoAction, sprites)                                                                                           \
    V(13, DefineFontInfo, movie)                                                                                       \
    V(14, DefineSound, movie)                                                                                          \
    V(15, StartSound, sprites)                                                                                         \
    V(17, DefineButtonSound, movie)                                                                                    \
    V(18, SoundStreamHead, sprites)                                                                                    \
    V(19, SoundStreamBlock, sprites)                                                                                   \
    V(20, DefineBitsLossless, movie)                                                                                   \
    V(21, DefineBitsJPEG2, movie)                                                                                      \
    V(22, DefineShape2, movie)                                                                                         \
    V(23, DefineButtonCxform, movie)                                                                                   \
    V(26, PlaceObject2, sprites)                                                                                       \
    V(28, RemoveObject2, sprites)                                                                                      \
    V(32, DefineShape3, movie)                                                                                         \
    V(33, DefineText2, movie)                                                                                          \
    V(34, DefineButton2, movie)                                                                                        \
    V(35, DefineBitsJPEG3, movie)                                                                                      \
    V(36, DefineBitsLossless2, movie)                                                                                  \
    V(37, DefineEditText, movie)                                                                                       \
    V(39, DefineSprite, movie)                                                                                         \
    V(43, FrameLabel, sprites)                                                                                         \
    V(45, SoundStreamHead2, sprites)                                                                                   \
    V(46, DefineMorphShape, movie)                                                                                     \
    V(48, DefineFont2, movie)                                                                                          \
    V(56, ExportAssets, movie)                                                                                         \
    V(57, ImportAssets, movie)                                                                                         \
    V(59, DoInitAction, movie)                                                                                         \
    V(60, DefineVideoStream, movie)                                                                                    \
    V(61, VideoFrame, movie)                                                                                           \
    V(62, DefineFontInfo2, movie)                                                                                      \
    V(65, ScriptLimits, movie)                                                                                         \
    V(66, SetTabIndex, movie)                                                                                          \
    V(69, FileAttributes, movie)                                                                                       \
    V(70, PlaceObject3, sprites)                                                                                       \
    V(71, ImportAssets2, movie)                                                                                        \
    V(72, DoABC, movie)                                                                                                \
    V(73, DefineFontAlignZones, movie)                                                                                 \
    V(74, CSMTextSettings, movie)                                                                                      \
    V(75, DefineFont3, movie)                                                                                          \
    V(76, SymbolClass, movie)                                                                                          \
    V(78, DefineScalingGrid, movie)                                                                                    \
    V(82, DoABC2, movie)                                                                                               \
    V(83, DefineShape4, movie)                                                                                         \
    V(84, DefineMorphShape2, movie)                                                                                    \
    V(86, DefineSceneAndFrameLabelData, movie)                                                                         \
    V(87, DefineBinaryData, movie)                                                                                     \
    V(88, DefineFontName, movie)                                                                                       \
    V(89, StartSound2, sprites)                                                                                        \
    V(90, DefineBitsJPEG4, movie)                                                                                      \
    V(91, DefineFont4, movie)

enum MovieTag : int {
    kTagPlayerMade = 255, // a character that no tag defined
#define V(number, name, where) kTag##name = number,
    MOVIE_TAGS(V)
#undef V
};

constexpr bool CountsInSprites(int tag)
{
    constexpr bool movie = false, sprites = true;
    switch (tag) {
#define V(number, name, where)                                                                                         \
    case number:                                                                                                       \
        return where;
        MOVIE_TAGS(V)
#undef V
    }
    return false;
}
