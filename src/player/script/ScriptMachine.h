#pragma once

#include "player/script/ActionFrame.h"
#include "player/script/NameTable.h"
#include "slvm1/ScriptValue.h"

#include <cstdint>

class Collector;
class ScriptThread;
class ScriptTimerTable;

// What running SL1 and SL2 code needs of its player.
struct ScriptMachine {
    explicit ScriptMachine(Collector* collector)
        : operands(collector)
        , exceptions(collector)
        , registers(collector)
        , arguments(collector)
        , names(collector)
        , known(names)
    {
    }

    ActionFrame* actionFrame = nullptr; // the innermost
    ActionList* initList = nullptr;
    ActionList* constructList = nullptr;
    ActionList* frameList = nullptr;
    ActionList* nextFrameList = nullptr;
    uint64_t actionSerial = 0; // of the last entry that was queued
    ScriptTimerTable* timers = nullptr;

    ScrivelStack operands;
    ScrivelStack exceptions;
    ScrivelStack registers;
    ScrivelStack arguments;

    int throwState = 0; // 1 an exception is pending, 2 a Return waits for finally blocks
    int drainDepth = 0;
    double drainStartTime = 0;
    int frameCount = 0;
    uint16_t maxRecursionDepth = 256;
    uint16_t nativeCallDepth = 0;
    uint16_t actionCounter = 0;
    int actionPosition = -1;
    bool scriptsAborted = false;

    ScriptThread* runningMovie = nullptr; // whose rules apply
    ScriptThread* codeMovie = nullptr;    // whose data holds the running code
    bool swf7Rules = false;               // of the running movie: names differ by case
    bool legacyPaths = false;
    bool settingUpGlobals = false; // InitGlobalObject runs
    bool inTimers = false;

    NameTable names;
    KnownNames known;
    bool inheritsHitAreas = false; // an object that is no clip has a "hitArea"
    ScriptValue scratch[8];        // results of getters, until the eighth read from here
    uint8_t scratchIndex = 0;
};
