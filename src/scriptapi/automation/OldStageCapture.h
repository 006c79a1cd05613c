#pragma once

struct NativeCallRecord;
class CorePlayer;

// zyrel.automation.StageCapture of SL1 and SL2 content (SlvmOneClass::kStageCapture): pictures of the stage after a
// frame, for automated tests.
void StageCaptureDispatchProc(NativeCallRecord* call);
// A frame service, behind rendering.
bool CaptureStages(CorePlayer& player);
