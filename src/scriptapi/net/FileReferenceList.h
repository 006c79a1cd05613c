#pragma once

#include "rtmp/files/FileReference.h"
#include "scriptapi/events/EventDispatcher.h"

class FileReferenceObject;

// Several files that the user has chosen at once.
class FileReferenceListObject final : public EventDispatcherObject, public FileChooser {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;
    void OnChosen(const std::vector<CharString>& paths) override;

    // For scripts that already run.
    void add(const std::vector<CharString>& paths);      // that the user has chosen
    void addNames(const std::vector<CharString>& paths); // whose files stay closed

    // --- Natives

    VMObject* get_fileList();
    bool browse(VMObject* typeFilter);

private:
    FileReferenceObject* addReference();

    CountedRef<VMObject> m_files;
};
