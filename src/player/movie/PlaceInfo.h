#pragma once

#include "slvm1/ScriptValue.h"
#include "swf/Geometry.h"

#include <cstdint>

class CharacterDef;
class CorePlayer;
class SObject;
class ScriptPlayer;

// One placement of a character on the display list: what a tag, a button record or
// a script asks for.
struct PlaceInfo {
    enum Flag : uint32_t {
        // As in the placement tags.
        kMove = 0x1, // change what stands at the depth
        kHasCharacter = 0x2,
        kHasMatrix = 0x4,
        kHasColorTransform = 0x8,
        kHasRatio = 0x10,
        kHasName = 0x20,
        kHasClipDepth = 0x40,
        kHasClipActions = 0x80,
        kHasFilters = 0x100,
        kHasBlendMode = 0x200,
        kHasCache = 0x400,
        kHasClassName = 0x800,
        kHasImage = 0x1000,
        kHasVisible = 0x2000,
        kHasBackground = 0x4000,
        // The player's own.
        kByScript = 0x10000,
        kLoaderRoot = 0x20000, // a root that a Loader places
        kLockRoot = 0x40000,   // "_root" of what is inside means this node
        kNoNameProperty = 0x80000,
        kNotLinked = 0x100000, // the node is made but joins no child list
        kOwnsDefinition = 0x200000,
    };

    PlaceInfo() = default;

    uint32_t flags = 0;
    uint16_t characterId = 0;
    int depth = 0;
    Matrix2D matrix;
    ColorTransformData colorTransform;
    uint16_t ratio = 0;
    uint16_t clipDepth = 0;
    ScriptValue name;               // undefined: nameText, or none
    const char* nameText = nullptr; // in the movie's data
    const char* className = nullptr;
    const uint8_t* clipActions = nullptr;
    int clipActionsLength = 0;
    ScriptPlayer* clipActionsMovie = nullptr; // whose data holds them; null: the parent's
    const uint8_t* filters = nullptr;         // a filter list as in the tag
    int filtersLength = 0;
    uint8_t blendMode = 1;
    uint8_t cacheAsBitmap = 0;
    uint8_t visible = 0;
    uint32_t background = 0;             // 0xAARRGGBB
    IntRect bounds = { 0, 0, 0, 0 };     // of a definition that the caller makes
    ScriptValue initObject;              // its members are copied to the new clip's object
    CharacterDef* definition = nullptr;  // in place of the id
    SObject* drawingOf = nullptr;        // whose scripted drawing is copied
    const SObject* scaledLike = nullptr; // whose scales and rotation it has, which the matrix can't tell
    int placeFrame = -1;                 // of the timeline that places; -1: its current one
};

class SParser;

// Reads a placement tag (PlaceObject, 2 or 3) or a removal tag's fields.
void ReadPlacement(SParser& reader, int tagCode, PlaceInfo& out);

// What the character, if it exists, may be shown as: false for fonts, sounds and the like.
bool IsPlaceable(const CharacterDef* character);

// Executes a placement in a parent: makes, changes or replaces a child. Answers the
// new child, or null when none was made.
SObject* CreateDisplayObject(CorePlayer& player, SObject* parent, const PlaceInfo& place);
