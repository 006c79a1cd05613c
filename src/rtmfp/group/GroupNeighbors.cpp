/*
 * Places members on the ring by a digest of the group's and the peer's ID, so that all members
 * work out the same addresses. Coverage and Next sort the neighbours' addresses and look to both
 * sides of the own one, going round at the ends. Nearest measures otherwise, by XOR. Addresses are
 * big-endian, so comparing them as strings compares the numbers.
 */
#include "rtmfp/group/GroupNeighbors.h"

#include "rtmfp/RtmfpKeys.h"

#include <algorithm>
#include <utility>
#include <vector>

GroupNeighbors::GroupNeighbors(std::string groupId, std::string_view ownPeerId)
    : m_groupId(std::move(groupId))
    , m_ownAddress(AddressOf(ownPeerId))
{
}

std::string GroupNeighbors::AddressOf(std::string_view peerId) const
{
    return DigestOf(m_groupId + std::string(peerId));
}

static std::string HalfWay(const std::string& from, const std::string& to)
{
    std::string sum(from.size(), 0);
    int carry = 0;
    // from + (to - from) / 2, both modulo 2^256.
    std::string distance(from.size(), 0);
    // The last borrow is dropped, which makes ways across the top of the ring come out right. With
    // one byte, from 0xF0 to 0x10 is 0x20, half of it 0x10, and the sum 0x00.
    for (size_t i = from.size(); i-- > 0;) {
        const int difference = int(uint8_t(to[i])) - int(uint8_t(from[i])) - carry;
        distance[i] = char(difference);
        carry = difference < 0;
    }
    int low = 0;
    for (char& byte : distance) {
        const int value = uint8_t(byte);
        byte = char(value >> 1 | low << 7);
        low = value & 1;
    }
    carry = 0;
    for (size_t i = from.size(); i-- > 0;) {
        const int total = int(uint8_t(from[i])) + int(uint8_t(distance[i])) + carry;
        sum[i] = char(total);
        carry = total >> 8;
    }
    return sum;
}

std::string GroupNeighbors::Coverage(bool isUpper) const
{
    if (m_addresses.empty())
        return std::string(m_ownAddress.size(), char(isUpper ? 0xff : 0));
    std::vector<std::string> addresses;
    for (const auto& [peerId, address] : m_addresses)
        addresses.push_back(address);
    std::ranges::sort(addresses);
    const auto higher = std::ranges::upper_bound(addresses, m_ownAddress);
    // The next member calls HalfWay with the same two addresses for its lower end, so the two ends
    // meet without a gap.
    if (isUpper)
        return HalfWay(m_ownAddress, higher == addresses.end() ? addresses.front() : *higher);
    return HalfWay(higher == addresses.begin() ? addresses.back() : *std::prev(higher), m_ownAddress);
}

const std::string* GroupNeighbors::Nearest(const std::string& address, const std::string& but) const
{
    const auto distance = [&](const std::string& other) {
        std::string difference(address.size(), 0);
        for (size_t i = 0; i < address.size(); i++)
            difference[i] = char(address[i] ^ other[i]);
        return difference;
    };
    // Starting with the own distance gives null when this member is the nearest itself. Two
    // different addresses can't be equally far by XOR.
    std::string least = distance(m_ownAddress);
    const std::string* nearest = nullptr;
    for (const auto& [peerId, each] : m_addresses) {
        std::string away = distance(each);
        if (peerId == but || away >= least)
            continue;
        least = std::move(away);
        nearest = &peerId;
    }
    return nearest;
}

std::string GroupNeighbors::Next(bool isIncreasing) const
{
    std::vector<std::pair<std::string, std::string>> ring; // address, peer
    for (const auto& [peerId, address] : m_addresses)
        ring.emplace_back(address, peerId);
    std::ranges::sort(ring);
    const auto higher = std::ranges::upper_bound(ring, std::pair(m_ownAddress, std::string()));
    if (isIncreasing)
        return (higher == ring.end() ? ring.front() : *higher).second;
    return (higher == ring.begin() ? ring.back() : *std::prev(higher)).second;
}
