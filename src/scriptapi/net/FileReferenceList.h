#pragma once

#include "rtmp/files/FileReference.h"
#include "scriptapi/events/EventDispatcher.h"

// Several files that the user has chosen at once.
class FileReferenceListObject final : public EventDispatcherObject, public FileChooser {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;
    void OnChosen(const std::vector<CharString>& paths) override;

    // --- Natives

    VMObject* get_fileList();
    bool browse(VMObject* typeFilter);

private:
    CountedRef<VMObject> m_files;
};
