/*
 * Builds groups of 1, 2, 3 and 20 members in which everybody knows everybody, and compares what
 * the members work out on their own. For 100 addresses, one member must cover each, and all must
 * name the same nearest one. Then a walk along the ring must lead back to its start.
 */
#include "rtmfp/group/GroupNeighbors.h"

#include "rtmfp/RtmfpWire.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>
#include <vector>

namespace {

using GroupNeighborsTest = HeapTest;

} // namespace

// Where all know each other, each address belongs to one, and the ring closes.
TEST_F(GroupNeighborsTest, MembersDivideTheRing)
{
    for (const int count : { 1, 2, 3, 20 }) {
        SCOPED_TRACE(count);
        std::vector<std::string> peerIds;
        for (int i = 0; i < count; i++)
            peerIds.emplace_back(kPeerIdSize, char('a' + i));
        std::vector<GroupNeighbors> members;
        for (const std::string& own : peerIds) {
            members.emplace_back("group", own);
            for (const std::string& peerId : peerIds) {
                if (peerId != own)
                    members.back().Add(peerId);
            }
        }
        const auto covers = [](const GroupNeighbors& member, const std::string& address) {
            const std::string first = member.Coverage(false), last = member.Coverage(true);
            // The last address is left out, as it is the first of the next member. Where first is
            // greater than last, the range passes the top of the ring and consists of two pieces.
            return first <= last ? first <= address && address < last : address >= first || address < last;
        };
        for (int i = 0; i < 100; i++) {
            const std::string address = members[0].AddressOf(std::to_string(i));
            EXPECT_EQ(std::ranges::count_if(members, [&](const auto& member) { return covers(member, address); }), 1);
            // Each sends it on to the same one, which keeps it.
            std::string keeper;
            for (size_t j = 0; j < members.size(); j++) {
                const std::string* const next = members[j].Nearest(address, {});
                // Null means that the member asked is itself the nearest.
                const std::string& nearest = next ? *next : peerIds[j];
                EXPECT_TRUE(keeper.empty() || keeper == nearest);
                keeper = nearest;
            }
        }
        // Next needs at least one neighbour.
        if (count == 1)
            continue;
        size_t at = 0;
        for (int i = 0; i < count; i++) {
            const size_t next = size_t(std::ranges::find(peerIds, members[at].Next(true)) - peerIds.begin());
            // A step back from the next one has to lead here again.
            EXPECT_EQ(members[next].Next(false), peerIds[at]);
            at = next;
        }
        EXPECT_EQ(at, 0u);
    }
}
