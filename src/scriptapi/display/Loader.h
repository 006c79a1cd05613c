#pragma once

#include "player/MovieOwnerHooks.h"
#include "scriptapi/display/DisplayObjectContainer.h"

class ApplicationDomainObject;
class AsyncBitmapDecode;
class ByteArrayObject;
class LoaderInfoObject;
class ScriptPlayer;
class SecurityDomainObject;
class URLRequestObject;
struct URLStreamParams;

// Loads one movie or picture, which becomes its only child.
class LoaderObject final : public ContainerObject, public MovieOwnerHooks {
public:
    LoaderObject(ScriptVTable* vtable, VMObject* prototype);
    ~LoaderObject() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    LoaderInfoObject* info() const { return m_info; }

    // --- Natives

    void _load(URLRequestObject* request, bool checkPolicyFile, ApplicationDomainObject* domain,
        SecurityDomainObject* securityDomain, ContainerObject* parent, Atom parameters, double deblocking,
        bool allowCodeImport, String* decodingPolicy, bool isSigned);
    void _loadBytes(ByteArrayObject* bytes, bool checkPolicyFile, ApplicationDomainObject* domain,
        SecurityDomainObject* securityDomain, ContainerObject* parent, Atom parameters, double deblocking,
        bool allowCodeImport, String* decodingPolicy);
    void _close();
    void _unload(bool stops, bool collects);
    void endGuest(); // no script of the content runs any more; watchers of the load hear of it
    VMObject* get_content();
    VMObject* get_contentLoaderInfo();

    // --- How the loading goes

    void OnOpen() override;
    void OnTotalLength(uint32_t total) override;
    void OnBytes(int count) override;
    void SetContentDomain(ScriptPlayer* movie) override;
    void OnContentReady(SObject* content) override;
    void OnImageDecoded(VMObject* content) override;
    void FinishInit() override;
    ScriptThread* GetMovie() const override;
    void OnReplaced(ScriptPlayer* before, ScriptPlayer* next) override;
    void OnDataComplete() override;
    void OnLoadError(ScriptError error) override;
    void OnSecurityError(ScriptError error) override;
    void OnContentDenied(const char* url, bool headersOnly) override;
    void OnContentRefused(const char* url) override;
    bool AllowsCodeImport() override { return m_allowsCode; }

private:
    struct Load;
    struct EndReport;

    void checkOptions(String* decodingPolicy, ContainerObject* parent);
    void checkDomain(const ApplicationDomainObject* domain);
    void begin(ApplicationDomainObject* domain, ContainerObject* parent, Atom parameters);
    void await(ScriptPlayer* movie);
    void cancel();                               // without an event
    void reportEnd(const CharString* brokenOff); // the address of what still came
    void finish();
    void endLoad();
    DisplayObject* takeContent(); // null: there is none
    void unloadContent(bool stops = false);
    void endContent(DisplayObject* content, bool stops);
    void attach(DisplayObject* content);
    bool giveToParent();
    void softenBlocks();
    void dispatchProgress();
    bool dispatchHttpStatus();

    CountedRef<LoaderInfoObject> m_info;
    CountedRef<DisplayObject> m_content;
    CountedRef<ApplicationDomainObject> m_domain;
    CountedRef<ContainerObject> m_requestedParent;
    TracedPointer<ScriptPlayer> m_movie;   // that arrives, or has
    Load* m_load = nullptr;                // while something arrives
    AsyncBitmapDecode* m_decode = nullptr; // of a picture that isn't shown before
    double m_deblocking = 0;
    ScriptError m_thrownError = ScriptError::None; // for the caller of loadBytes
    bool m_allowsCode = true;
    bool m_isFromBytes = false;
    bool m_isInitialised = false;
    bool m_hasAllData = false;
    bool m_decodesFirst = false;
};
