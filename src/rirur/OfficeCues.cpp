#include "rirur/OfficeCues.h"

#include "OfficeAutomation.h"
#include "capture/camera/ScreenShareHooks.h"
#include "rirur/ProcessApi.h"

static bool DescribeSlide(RunningOffice& office, ScreenCue& cue)
{
    OfficeSlide slide;
    if (!office.FindSlide(slide))
        return false;
    cue.kind = ScreenCue::kPresentation;
    cue.application = "PowerPoint";
    cue.document = ToUtf8Text(slide.presentation);
    cue.place = slide.index;
    cue.slide = ToUtf8Text(slide.title);
    cue.isSlideShow = slide.isShow;
    return true;
}

static bool DescribePage(RunningOffice& office, ScreenCue& cue)
{
    OfficePage page;
    if (!office.FindPage(page))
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
    RunningOffice* const office = FindRunningOffice(); // null: they are programs like others
    if (office && image.name == "powerpnt.exe")
        return DescribeSlide(*office, cue);
    if (office && image.name == "winword.exe")
        return DescribePage(*office, cue);
    return !image.name.empty();
}
