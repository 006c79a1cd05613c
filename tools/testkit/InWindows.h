#pragma once

#include "tools/testkit/TestWindow.h"

#include <gtest/gtest.h>
#include <string>

// Much goes wrong only where a window is larger than its stage. So tests that click, point or look at pictures run in
// two windows, and count in pixels of the stage in both:
//
//   struct HitTest : InWindows { };
//   RUN_IN_WINDOWS(HitTest);
//   TEST_P(HitTest, FindsButtons) { ... }
class InWindows : public testing::TestWithParam<TestWindow> {
protected:
    InWindows() { TestWindow::Current() = GetParam(); }
    ~InWindows() override { TestWindow::Current() = TestWindow(); }
};

inline std::string NameOfWindow(const testing::TestParamInfo<TestWindow>& info)
{
    return info.param.IsAsStage() ? "AsStage" : "Letterboxed";
}

#define RUN_IN_WINDOWS(SUITE)                                                                                          \
    INSTANTIATE_TEST_SUITE_P(, SUITE, testing::Values(TestWindow(), TestWindow { 1.5, 20 }), NameOfWindow)
