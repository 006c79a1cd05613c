#pragma once

#include "swf/ActionCodes.h"

#include <string_view>

namespace scriptc {

constexpr int kWithCode = -2;

// What action::Name(...) writes, by the columns of ACTION_CODES.
struct NamedAction {
    std::string_view name;
    int code;
    int operands;
    bool pushes;
    std::string_view immediates;
};

constexpr NamedAction kNamedActions[] = {
#define V(code, name, operands, pushes, immediates) { #name, code, operands, pushes, immediates },
    ACTION_CODES(V)
#undef V
};

constexpr const NamedAction* FindNamedAction(std::string_view name)
{
    for (const NamedAction& action : kNamedActions) {
        if (action.name == name && action.operands != kWithCode)
            return &action;
    }
    return nullptr;
}

} // namespace scriptc
