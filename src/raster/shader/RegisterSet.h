#pragma once

#include <array>
#include <cstdint>
#include <memory>

// The register slots (below 0x80000) that a shader touches, and their new, dense numbers.
// Programs use a few slots far apart, so the tables are made where something is marked.
class RegisterSet {
public:
    void Mark(uint32_t slot);
    // Numbers the marked slots from 0 in rising order; returns how many there are.
    uint32_t Number();
    // Puts the slot's new number into the field and returns it. The slot must be marked.
    uint32_t Lookup(uint32_t* slotField) const;

private:
    using Leaf = std::array<uint32_t, 64>;
    using Table = std::array<std::unique_ptr<Leaf>, 64>;

    std::array<std::unique_ptr<Table>, 128> m_tables;
};
