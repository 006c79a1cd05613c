#pragma once

#include "scriptapi/events/UncaughtErrorEvents.h"

class ApplicationDomainObject;
class ByteArrayObject;
class LoaderObject;
class ScriptPlayer;

// What is known of one movie or image, and where its loading is heard. A Loader has one
// for all it loads; other movies get theirs when it is first asked for.
class LoaderInfoObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    static LoaderInfoObject* create(MovieToplevel* toplevel, LoaderObject* loader); // null: loaded by none
    static LoaderInfoObject* of(ScriptThread* movie);                               // null when it has none yet

    void watch(ScriptPlayer* movie); // null: forgets what was known
    void setDomain(ApplicationDomainObject* domain) { m_domain = domain; }
    void setParameters(VMObject* parameters) { m_parameters = parameters; }
    void announceInit();     // once for each movie; sends "init"
    void announceProgress(); // between them
    void announceComplete();
    ScriptPlayer* movie() const { return m_movie; }
    LoaderObject* owner() const { return m_loader; }
    UncaughtErrorEventsObject* errorEvents() const { return m_errorEvents; } // null when nobody asked for them
    SecurityContext* contentContext() const;
    bool mayHear(const PlayerEventObject* event, const SecurityContext* listener) const override;

    // --- Natives

    String* get_loaderURL();
    String* get_url();
    bool get_isURLInaccessible();
    uint32_t get_bytesLoaded();
    uint32_t get_bytesTotal();
    VMObject* get_applicationDomain();
    uint32_t get_swfVersion();
    uint32_t get_scrivelVersion();
    double get_frameRate();
    int32_t get_width();
    int32_t get_height();
    String* get_contentType();
    VMObject* get_sharedEvents();
    bool get_sameDomain();
    bool get_childAllowsParent();
    bool get_parentAllowsChild();
    VMObject* get_loader();
    VMObject* get_content();
    ByteArrayObject* get_bytes();
    Atom _getArgs();
    VMObject* get_uncaughtErrorEvents();

private:
    SecurityContext* loaderContext() const;
    ScriptPlayer* described();    // NotReadyYet before "init"
    ScriptPlayer* describedSwf(); // and NotASwf for an image
    void requireInitForOld();
    bool mayRead();

    TracedPointer<ScriptPlayer> m_movie;
    CountedRef<LoaderObject> m_loader;
    CountedRef<ApplicationDomainObject> m_domain;
    CountedRef<VMObject> m_parameters;
    CountedRef<VMObject> m_sharedEvents;
    CountedRef<UncaughtErrorEventsObject> m_errorEvents;
    bool m_isAvailable = false;
    bool m_isComplete = false;
};
