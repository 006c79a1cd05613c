#include "player/CorePlayer.h"

#include "config/CoreGlobals.h"
#include "config/LogWrite.h"
#include "config/PlayerTelemetry.h"
#include "config/ProductManager.h"
#include "config/SettingsManager.h"
#include "config/TelemetrySocket.h"
#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/PlatformThread.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/BackgroundWork.h"
#include "memory/PageHeap.h"
#include "net/PlatformSocket.h"
#include "net/PolicyFileManager.h"
#include "net/SecurityContext.h"
#include "net/URLWorkers.h"
#include "player/DisplayContext.h"
#include "player/FrameLoop.h"
#include "player/PlayerURLRequest.h"
#include "player/RequestQueue.h"
#include "player/SoundActivity.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/PurgeManager.h"

#include "display/SObject.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <utility>

// Until somebody brings the real ones.
static SlvmOneHooks s_noScripts;
static MediaHooks s_noMedia;
static TextHooks s_noText;
static DeviceTextHooks s_noDeviceText;

// ---- Making and ending a player

CorePlayer::PresweepCallback::PresweepCallback(CorePlayer& player)
    : CollectorCallback(player.collector)
    , player(player)
{
}

CorePlayer::CorePlayer(CoreGlobals& globalsGiven, Collector& collectorGiven, int flags)
    : CollectorRoot(&collectorGiven)
    , ScriptMachine(&collectorGiven)
    , globals(&globalsGiven)
    , collector(&collectorGiven)
    , slvmOne(&s_noScripts)
    , media(&s_noMedia)
    , text(&s_noText)
    , deviceText(&s_noDeviceText)
    , playerFlags(flags)
    , m_loop(new FrameLoop)
    , m_requests(new RequestQueue(*this))
    , m_sounds(new SoundActivity)
    , m_presweep(*this)
{
    collector->player = this;
    for (uintptr_t* word :
        { &currentContext, &secondaryContext, &securityWarnings, &securityViolations, &isPasting, &inUserEvent })
        collector->AddUnwindWord(word);
    startTime = Now();
    limitFramerate = globals->config.limitFramerate;
    disableSLVM1Loading = globals->config.disableSLVM1Loading == 1;
    securityContexts = new SecurityContextTable(this);
    policyFiles = new PolicyFileManager(this);
    AddFrameService(FramePhase::tick, 30, PlatformSocket::ServiceAll);
    MakeActionLists();
    defaultProps = SObjectProps::Create(this, true);
    stageCharacter = new CharacterDef(nullptr, kIdStage, kKindStage, 0);
    purgeManager = new PurgeManager(collector);
    mainDisplay = new (kZeroFill) DisplayContext(this);
    displays.Add(mainDisplay);
    ApplyQuality(quality);
    settings = new SettingsManager(*this);
    globals->AddPlayer(this);
    const CharString& address = globals->config.telemetryAddress;
    if (!address.IsEmpty())
        telemetry = new PlayerTelemetry(*this, new TelemetrySocket(*this, address.Text()));
}

CorePlayer::~CorePlayer()
{
    Shutdown();
    globals->RemovePlayer(this);
    delete std::exchange(telemetry, nullptr);
    delete products;
    delete urlWorkers;
    delete settings; // its dialogs may post until then
    delete std::exchange(policyFiles, nullptr);
    m_mainThread.Clear();
    delete m_backgroundWork;
    displays.Remove(mainDisplay);
    mainDisplay->Release();
    delete securityContexts;
    FlushDeferredDeletes();
    PlatformSocket::DropAll(*this);
    // What scripts dropped may still ask for the player when it goes.
    actionFrame = nullptr;
    initList = constructList = frameList = nextFrameList = nullptr;
    delete m_loop;
    delete m_requests;
    delete m_sounds;
    delete stageCharacter;
    delete purgeManager;
    delete fileSystem;
    collector->player = nullptr;
}

void CorePlayer::MakeActionLists()
{
    initList = ActionList::Create(this);
    constructList = ActionList::Create(this);
    frameList = ActionList::Create(this);
    nextFrameList = ActionList::Create(this);
}

void CorePlayer::Shutdown()
{
    if (shuttingDown)
        return;
    shuttingDown = true;
    StopFrameTimer();
    ResetPlayer(true);
    for (int i = 0; i < m_unloadServiceCount; i++)
        m_unloadServices[i](*this, nullptr);
}

void CorePlayer::ResetPlayer(bool unload)
{
    unloading = true;
    if (unload)
        UnloadEverything();
    drag = DragState();
    touchDragCount = 0;
    overNode = nullptr;
    overText = nullptr;
    pressedNode = nullptr;
    mainDisplay->SetFocus(nullptr, 0, 0);
    slvmOne->PrintJobComplete(false);
    media->StopPlayer();
    m_requests->DropAllOf(nullptr);
    streams.CloseStreamsOf(nullptr);
    EndScripts();
    rootMovieStarted = false;
    suppressScriptTimeout = false;
    abortStatus = false;
    m_quitSent = false;
    m_limitsSet = false;
    m_scriptTimeout = 0;
    maxRecursionDepth = 256;
    unloading = false;
    FlushDeferredDeletes();
}

// Levels go from the highest down, so that the root movie hears of all others.
void CorePlayer::UnloadEverything()
{
    while (ScriptPlayer* movie = levels.Last()) {
        if (UnloadMovie(movie))
            continue;
        // An unfinished sort only makes requests wait; this is the end.
        movie->SetFlag(ScriptThread::kSorting, false);
    }
    while (ScriptPlayer* sound = sounds.Last())
        UnloadMovie(sound);
    CloseLoads(nullptr);
    DoActions(false);
    DropLeavingNodes();
}

// Of the movie and of the libraries that it waits for; null: all.
void CorePlayer::CloseLoads(const ScriptPlayer* movie)
{
    for (int i = 0; i < clipCount; i++) {
        ScriptPlayer* loading = clips[i] ? clips[i]->AsMovie() : nullptr;
        const ScriptPlayer* importer = loading;
        while (importer && movie && importer != movie)
            importer = importer->importer;
        if (importer)
            loading->Close();
    }
}

void CorePlayer::EndScripts()
{
    while (actionFrame)
        PopActionContext();
    for (ActionList* list : { initList, constructList, frameList, nextFrameList }) {
        list->Clear();
        list->closed = false;
    }
    for (ScrivelStack* stack : { &operands, &exceptions, &registers, &arguments })
        stack->Truncate(0);
    scriptsAborted = false;
    throwState = 0;
    frameCount = 0;
}

// ---- Aborting

bool CorePlayer::ShouldAbort()
{
    const PageHeap* heap = PageHeap::Get();
    return m_mustDelete || (heap && heap->Status() == 3);
}

void CorePlayer::AbortPlayer()
{
    m_mustDelete = true;
    if (entryDepth == 0)
        globals->DestroyPlayer(this);
}

void CorePlayer::ReportCorruptSwf(ScriptThread* movie)
{
    PlayerTrace("Warning: corrupted SWF\n");
    ScriptPlayer* root = RootMovie();
    ScriptPlayer* broken = movie ? static_cast<ScriptPlayer*>(movie->rootMovie) : nullptr;
    if (!broken || broken == root) {
        SetPlayerAbortStatus(true);
        return;
    }
    broken->Close();
    for (int i = 0; i < clipCount; i++) {
        if (clips[i] && clips[i]->rootMovie == broken)
            clips[i]->StopPlaying();
    }
}

bool CorePlayer::NotifyAbort()
{
    if (!abortStatus)
        return false;
    if (!m_quitSent && drainDepth == 0 && callDepth == 0) {
        constexpr int kRootMovieFailed = 110;
        m_quitSent = true;
        globals->services.ReportError(kRootMovieFailed);
        for (int i = 0; i < clipCount; i++) {
            if (clips[i])
                clips[i]->StopPlaying();
        }
    }
    return true;
}

int CorePlayer::CheckStackSpace()
{
    if (HasStackHeadroom(StackBase())) [[likely]]
        return 0;
    if (!abortStatus)
        PlayerTrace("Assert\n");
    SetPlayerAbortStatus(true);
    return -5;
}

uintptr_t CorePlayer::StackBase()
{
    // Looking the stack up costs a call into the system; threads keep theirs.
    static thread_local uintptr_t base = ComputeStackBase();
    return base;
}

// ---- Services of the player

void CorePlayer::AddUnloadService(void (*run)(CorePlayer& player, ScriptThread* movie))
{
    if (m_unloadServiceCount < int(std::size(m_unloadServices)))
        m_unloadServices[m_unloadServiceCount++] = run;
    else
        PlayerTrace("Assert\n");
}

VmHostHooks* CorePlayer::EnsureVmHost()
{
    if (!vmHost && !IsShuttingDown())
        vmHost = globals->services.MakeVmHost(*this);
    return vmHost;
}

PlatformFileSystem* CorePlayer::GetFileSystem()
{
    if (!fileSystem)
        fileSystem = new PlatformFileSystem;
    return fileSystem;
}

namespace {

class FinishWork : public MainThreadMessage {
public:
    explicit FinishWork(CorePlayer* player)
        : m_player(player)
    {
    }
    void Run() override { m_player->GetBackgroundWorkManager()->CompleteFinished(); }

private:
    CorePlayer* m_player;
};

} // namespace

BackgroundWorkManager* CorePlayer::GetBackgroundWorkManager()
{
    if (!m_backgroundWork) {
        const auto wakeMain = [](void* player) {
            auto* owner = static_cast<CorePlayer*>(player);
            owner->PostToMainThread(new FinishWork(owner));
        };
        m_backgroundWork = new BackgroundWorkManager(wakeMain, this);
    }
    return m_backgroundWork;
}

void CorePlayer::Presweep()
{
    names.Presweep();
    m_bindings.DropDead(collector);
}

void CorePlayer::FlushDeferredDeletes()
{
    if (callDepth == 0 && drainDepth == 0)
        deferredDeletes.Flush();
}

WorkerPool* CorePlayer::GetWorkerPool()
{
    return globals->workerPool;
}

void CorePlayer::IdleWork()
{
    constexpr double kPrintIdleMs = 15000;
    // The caret blinks: the field is drawn again and looks at the clock.
    SObject* focus = mainDisplay->focusNode;
    if (focus && focus->GetEditText() && m_active)
        focus->SetDirty(SObject::kChanged);
    media->CloseIfIdle();
    if (sl3PrintJobRuns && Now() - lastPrintTime >= kPrintIdleMs) {
        PlayerTrace("Cleanup unfinished SL3 PrintJob\n");
        slvmOne->PrintJobComplete(false);
        sl3PrintJobRuns = false;
    }
}

// ---- Traces

void CorePlayer::PrintMessage(const char* format, ...)
{
    char line[2048];
    va_list arguments_;
    va_start(arguments_, format);
    vsnprintf(line, sizeof line, format, arguments_);
    va_end(arguments_);
    LogWrite(LogKind::playerMessage, line);
}

void CorePlayer::TraceOutput(const char* line)
{
    if (!line || !*line)
        return;
    const CharString clean = RedactLogLine(line);
    const bool logged = LogWrite(LogKind::actionTrace, clean.Text());
    if (globals->config.traceOutputFile)
        WriteTraceFile(clean.Text());
    if (!logged)
        PlayerTrace("TRACE: %s\n", clean.Text());
    if (telemetry)
        telemetry->WriteString(".trace", clean.Text());
}
