#pragma once

#include "memory/BackgroundWork.h"
#include "memory/Collector.h"
#include "raster/BitmapDecodeJob.h"

#include <atomic>

class MovieOwnerHooks;
class ScriptPlayer;
class SharedImageRef;
class VMObject;

// Decodes the image that a loaded movie shows on the player's background thread.
class AsyncBitmapDecode : public BackgroundWorkItem {
public:
    ~AsyncBitmapDecode() override;

    void Run() override;
    void Complete() override;
    void Cancel() override { m_isCancelled = true; } // the loader hears nothing any more

private:
    friend AsyncBitmapDecode* StartAsyncBitmapDecode(MovieOwnerHooks* loader, VMObject* content, ScriptPlayer* movie);

    AsyncBitmapDecode(Collector* collector, MovieOwnerHooks* loader, VMObject* content, BitmapImage* image);

    struct Held {
        MovieOwnerHooks* loader; // may lie inside a collected object
        VMObject* content;
    };
    Held m_held;
    CollectorRoot m_root; // over them
    SharedImageRef* m_shared;
    BitmapImage* m_image;
    BitmapDecodeJob m_job;
    std::atomic<bool> m_isCancelled { false };
    std::atomic<bool> m_hasRun { false };
};

// The content is the Bitmap object that the movie, an image file, became. The loader gets
// OnImageDecoded when its pixels are there. Null when nothing was started: then they come
// when they are first needed. The player's background thread owns the job.
AsyncBitmapDecode* StartAsyncBitmapDecode(MovieOwnerHooks* loader, VMObject* content, ScriptPlayer* movie);
