#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace scriptc {

// Memory for what lives as long as one run of the compiler. Destructors don't
// run, so only plain records go here.
class Arena {
public:
    template <class T, class... Args> T* New(Args&&... args)
    {
        static_assert(std::is_trivially_destructible_v<T>);
        return new (Allocate(sizeof(T))) T { std::forward<Args>(args)... };
    }

    template <class T> std::span<T> Copy(const std::vector<T>& items)
    {
        static_assert(std::is_trivially_destructible_v<T>);
        if (items.empty())
            return {};
        T* copy = static_cast<T*>(Allocate(items.size() * sizeof(T)));
        std::uninitialized_copy(items.begin(), items.end(), copy);
        return { copy, items.size() };
    }

    std::string_view Copy(std::string_view text)
    {
        char* copy = static_cast<char*>(Allocate(text.size() + 1));
        text.copy(copy, text.size());
        return { copy, text.size() };
    }

private:
    void* Allocate(size_t size)
    {
        size = (size + 7) & ~size_t(7);
        if (size > m_left) {
            const size_t block = size > kBlockSize ? size : kBlockSize;
            m_blocks.emplace_back(new char[block]);
            m_next = m_blocks.back().get();
            m_left = block;
        }
        void* memory = m_next;
        m_next += size;
        m_left -= size;
        return memory;
    }

    static constexpr size_t kBlockSize = 256 * 1024;
    std::vector<std::unique_ptr<char[]>> m_blocks;
    char* m_next = nullptr;
    size_t m_left = 0;
};

} // namespace scriptc
