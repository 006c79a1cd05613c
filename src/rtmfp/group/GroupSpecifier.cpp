#include "rtmfp/group/GroupSpecifier.h"

#include "rtmfp/RtmfpKeys.h"

static constexpr size_t kMaxText = 8192;

enum GroupOption : uint64_t {
    kRouting = 0,
    kMulticast = 1,
    kReplication = 2,
    kPosting = 3,
    kPublishHash = 5,
    kPostingHash = 7,
    kMulticastAddress = 10,
    kMemberPeer = 11,
    kServerChannel = 12,
    kWithoutPeers = 13,
    kPublishPassword = 21,
    kPostingPassword = 23,
};

std::string ProofOfMember(const std::string& groupId, const std::string& peerId)
{
    return DigestOf(peerId + groupId);
}

// Empty for anything but pairs of hexadecimal digits behind the mark.
static std::string ReadBytes(std::string_view text)
{
    std::string bytes;
    if (text.size() < 4 || text.size() > kMaxText || text.size() % 2 || (text[0] | 0x20) != 'g' || text[1] != ':')
        return bytes;
    for (size_t i = 2; i < text.size(); i++) {
        const char letter = char(text[i] | 0x20);
        const bool isDigit = text[i] >= '0' && text[i] <= '9';
        if (!isDigit && (letter < 'a' || letter > 'f'))
            return {};
        const int digit = isDigit ? text[i] - '0' : letter - 'a' + 10;
        if (i % 2)
            bytes.back() = char(bytes.back() | digit);
        else
            bytes += char(digit << 4);
    }
    return bytes;
}

int GroupSpecifier::Classify(const char* text)
{
    const GroupSpecifier specifier(text ? text : "");
    return !specifier.IsGood() ? 0 : specifier.isWithoutPeers ? 2 : 1;
}

GroupSpecifier::GroupSpecifier(std::string_view text)
{
    const std::string bytes = ReadBytes(text);
    if (bytes.empty() || !ReadOptions(bytes))
        id.clear();
}

// What stands behind the empty option says how to get in, and is no part of the name.
bool GroupSpecifier::ReadOptions(std::string_view bytes)
{
    std::string_view name = bytes;
    std::string hashes[2], passwords[2];
    SerialStream in(bytes.data(), bytes.size());
    while (in.Remaining()) {
        const uint64_t start = in.Position();
        const std::string_view whole = ReadVluText(in);
        if (in.Failed())
            return false;
        if (whole.empty()) {
            if (name.size() == bytes.size())
                name = bytes.substr(0, start);
            continue;
        }
        SerialStream inner(whole.data(), whole.size());
        RtmfpOption option { ReadVlu(inner), {} };
        option.value = ReadRest(inner);
        if (inner.Failed())
            return false;
        const bool isOfName = name.size() == bytes.size();
        if (option.type == kPublishPassword || option.type == kPostingPassword)
            passwords[option.type == kPostingPassword] = option.value;
        else if (!isOfName && option.type != kMulticastAddress && option.type != kMemberPeer)
            continue;
        else if (option.type == kPublishHash || option.type == kPostingHash)
            hashes[option.type == kPostingHash] = option.value;
        else
            Take(option);
    }
    // A hash is that of some salt and the password, behind the salt.
    const auto opens = [&](int i) {
        if (hashes[i].empty())
            return true;
        const size_t salt = hashes[i].size() - std::min<size_t>(hashes[i].size(), Sha256::kSize);
        return hashes[i].substr(salt) == DigestOf(hashes[i].substr(0, salt) + passwords[i]);
    };
    mayPublish = opens(0);
    mayPost = opens(1);
    id = DigestOf(name);
    return true;
}

void GroupSpecifier::Take(const RtmfpOption& option)
{
    const std::string_view value = option.value;
    switch (option.type) {
    case kRouting:
        hasRouting = true;
        break;
    case kMulticast:
        hasMulticast = true;
        break;
    case kReplication:
        hasReplication = true;
        break;
    case kPosting:
        hasPosting = true;
        break;
    case kServerChannel:
        hasServerChannel = true;
        break;
    case kWithoutPeers:
        isWithoutPeers = value.empty() || value == std::string_view("\0", 1);
        break;
    case kMemberPeer:
        if (value.size() == kPeerIdSize)
            peerIds.emplace_back(value);
        break;
    case kMulticastAddress: {
        constexpr size_t kIPv6Size = 18; // with its port
        std::string address(1, char(value.size() >= kIPv6Size ? 0x80 : 0));
        address += value;
        SerialStream in(address.data(), address.size());
        const RtmfpAddress place = ReadAddress(in);
        if (!in.Failed() && place.IsMulticast()) // content sends to no other place this way
            multicastAddresses.push_back(place);
        break;
    }
    default:
        break;
    }
}
