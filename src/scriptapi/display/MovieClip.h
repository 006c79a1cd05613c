#pragma once

#include "scriptapi/display/Sprite.h"
#include "vm/HeapHashtable.h"

// A sprite whose timeline plays. Frames count from 0 here, from 1 in scripts.
class MovieClipObject : public SpriteObject {
public:
    using SpriteObject::SpriteObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;
    bool isMovieClip() const override { return true; }

    void runFrameScript(int frame); // if there is one

    // --- Natives

    void play();
    void stop();
    void nextFrame() { goTo(currentFrame() + 1, false); }
    void prevFrame() { goTo(currentFrame() - 1, false); }
    int32_t get_currentFrame(); // in its scene
    int32_t get_totalFrames();
    int32_t get_framesLoaded();
    bool get_isPlaying();
    bool get_enabled() { return sharedFlag("enabled", true); }
    void set_enabled(bool on) { setSharedFlag("enabled", on); }
    bool get_trackAsMenu();
    void set_trackAsMenu(bool on) { setSharedFlag("trackAsMenu", on); }
    void addFrameScript(const Atom* rest, int count); // pairs of a frame and a function
    int32_t get_currentSceneIndex();
    bool get_raisesForLabels();
    VMObject* readSceneData(int32_t index);
    void goTo(int32_t frame, bool play);

private:
    ScriptThread* timeline() const; // null without a node
    int currentFrame() const;
    const ScriptPlayer* movieWithScenes() const; // null for timelines without any

    TracedRef<HeapHashtable> m_frameScripts; // by frame; null without any
    int m_pendingFrame = -1;                 // of a goto while a frame script runs
    bool m_pendingPlay = false;
    bool m_isInFrameScript = false;
};
