#pragma once

// The kinds of objects whose natives lie in this folder, beside those that ScriptObject
// names.
constexpr int kLocalConnectionKind = 23;
constexpr int kFileReferenceKind = 24;
constexpr int kFileReferenceListKind = 40;
