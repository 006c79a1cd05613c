#pragma once

#include <map>
#include <string>
#include <string_view>

// The members that this one talks to, and their places in the group: each member has an address, a number of
// 256 bits on a ring. Here addresses have 32 bytes, for scripts 64 digits.
class GroupNeighbors {
public:
    GroupNeighbors(std::string groupId, std::string_view ownPeerId);

    std::string AddressOf(std::string_view peerId) const;
    const std::string& OwnAddress() const { return m_ownAddress; }

    void Add(const std::string& peerId) { m_addresses[peerId] = AddressOf(peerId); }
    bool Remove(const std::string& peerId) { return m_addresses.erase(peerId) > 0; }
    bool Contains(const std::string& peerId) const { return m_addresses.contains(peerId); }
    size_t Count() const { return m_addresses.size(); }
    const std::map<std::string, std::string>& Get() const { return m_addresses; } // by peer IDs

    // The first and the last address that this member answers for: half of the way to the next on each side.
    std::string Coverage(bool isUpper) const;
    // The one that is nearer to an address than all others and than this member; null: none.
    const std::string* Nearest(const std::string& address, const std::string& but) const;
    // The next one on the ring; there must be some.
    std::string Next(bool isIncreasing) const;

private:
    const std::string m_groupId;
    const std::string m_ownAddress;
    std::map<std::string, std::string> m_addresses;
};
