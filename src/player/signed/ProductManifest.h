#pragma once

#include "memory/CharString.h"
#include "runtime/WideText.h"

class ByteBuffer;

// The signed list of a product's files, and the digest of them all.
//
// Its lines end in CR LF. A name that would lead out of the product's folder makes the
// manifest unusable.
class ProductManifest {
public:
    explicit ProductManifest(const char* text);
    ~ProductManifest();
    ProductManifest(const ProductManifest&) = delete;
    ProductManifest& operator=(const ProductManifest&) = delete;

    bool Lists(const char16_t* fileName) const; // letter case doesn't matter
    // Whether the files in the folder are what the digest was made of.
    bool Matches(const char16_t* folder) const;

private:
    struct Reference : FixedObject {
        Reference* next = nullptr;
        WideText name;
    };

    void ReadLine(const char* begin, const char* end);

    Reference* m_first = nullptr; // in the order of the list
    Reference** m_end = &m_first;
    CharString m_digest; // in Base64
    bool m_isUsable = true;
};
