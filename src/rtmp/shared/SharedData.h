#pragma once

#include <string>

// Several programs may have one shared object's file open. `known` is what this program last knew of it, `mine` what
// it has now, and `theirs` what lies there: only what this program changed is written over theirs. Empty ones hold
// nothing.
//
// No script runs. False when they can't be joined: they have different encodings, a class writes its objects itself,
// or something is damaged.
bool JoinSharedData(const std::string& known, const std::string& mine, const std::string& theirs, std::string& joined);
