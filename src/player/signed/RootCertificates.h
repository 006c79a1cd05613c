#pragma once

#include <cstdint>

// The certificates that everything signed for this program leads up to, in DER form.
// Their keys are with the makers.

extern const uint8_t kAuthorityRoot[]; // products and signed components
extern const uint32_t kAuthorityRootSize;
extern const uint8_t kAddInRoot[]; // signed movies
extern const uint32_t kAddInRootSize;
