#pragma once

#include <string>

// Whether a file is a presentation that others may read and write anew: convertix::kDone,
// kInvalidFile, kWeakPasswordProtected or kPasswordProtected.
int CheckPresentation(const std::string& nativePath);
