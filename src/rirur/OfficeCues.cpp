#include "rirur/OfficeCues.h"

#include "OfficeAutomation.h"
#include "capture/camera/ScreenShareHooks.h"
#include "rirur/ProcessApi.h"

static bool DescribeSlide(ScreenCue& cue)
{
    OfficeSlide slide;
    RunningOffice* const office = FindRunningOffice();
    if (!office || !office->FindSlide(slide))
        return false;
    cue.kind = ScreenCue::kPresentation;
    cue.application = "PowerPoint";
    cue.document = ToUtf8Text(slide.presentation);
    cue.place = slide.index;
    cue.slide = ToUtf8Text(slide.title);
    cue.isSlideShow = slide.isShow;
    return true;
}

static bool DescribePage(ScreenCue& cue)
{
    OfficePage page;
    RunningOffice* const office = FindRunningOffice();
    if (!office || !office->FindPage(page))
        return false;
    cue.kind = ScreenCue::kText;
    cue.application = "Word";
    cue.document = ToUtf8Text(page.document);
    cue.place = page.number;
    return true;
}

bool DescribeProgram(const ProcessImage& image, ScreenCue& cue)
{
    cue = {};
    cue.application = image.name;
    cue.is32Bit = image.is32Bit;
    if (image.name == "powerpnt.exe")
        return DescribeSlide(cue);
    if (image.name == "winword.exe")
        return DescribePage(cue);
    return !image.name.empty();
}
