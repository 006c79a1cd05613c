#pragma once

#include "rtmp/files/UploadHooks.h"

// Documents for uploads, and how uploads go, in the taskbar.
class DocumentUploads final : public UploadHooks {
public:
    const char* RefuseConversion(Format format, const CharString& name) override;
    const char* RefuseAnother(Format format) override;
    const char* Convert(Format format, const ZyrelFileString& document, ZyrelFileString& converted) override;
    bool DeleteConverted(const ZyrelFileString& path) override;
    void ShowBusy(bool isBusy) override;
    void ShowProgress(double done, double total) override;
};
