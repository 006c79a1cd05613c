#pragma once

// How compiled code takes a script value apart: an AtomKind in the lowest bits, and above them a number or an address.

constexpr int kAtomKindBits = 3;
constexpr int kAtomKindMask = 7;
constexpr int kAtomAddressMask = ~kAtomKindMask;
