#pragma once

#include <string>
#include <string_view>
#include <vector>

// "file:" addresses, by which other programs name files.

// Whether an address with this host names a file here.
bool IsThisMachine(std::string_view host);

// The path on this machine, in the program's form. Empty for any other address, and for a
// file whose name the program's form can't hold.
std::u16string PathOfFileAddress(std::string_view address);

// Those of a list with one address a line, as it is dragged and copied; the rest is left out.
std::vector<std::u16string> PathsOfAddressList(std::string_view list);
