#pragma once

#include "textengine/engine/Engine.h"
#include "textengine/font/FontSet.h"
#include "textengine/layout/Analysis.h"
#include "textengine/layout/Justifier.h"
#include "textengine/layout/Shape.h"
#include "tools/testkit/HeapTest.h"

#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <vector>

// An engine on a heap of its own, with font files of the system by their names.
class TextFixture : public HeapTest {
protected:
    TextFixture() { m_engine = tle_create_engine(&m_allocator, &m_status, &m_host); }
    ~TextFixture() override
    {
        for (auto& [name, opened] : m_fonts) {
            tle_free_font(opened.font);
            tle_free_source(opened.source);
        }
        tle_destroy_engine(m_engine);
        EXPECT_EQ(m_allocator.blocks, 0) << "blocks left";
    }

    tle_font* OpenFont(const std::string& file)
    {
        Opened& opened = m_fonts[file];
        if (!opened.font) {
            std::ifstream stream(file, std::ios::binary);
            opened.data.assign(std::istreambuf_iterator<char>(stream), {});
            opened.source = tle_create_memory_source(
                &m_allocator, &m_status, opened.data.data(), uint32_t(opened.data.size()), nullptr);
            opened.font = opened.source ? tle_create_font(&m_allocator, &m_status, opened.source, nullptr) : nullptr;
            EXPECT_TRUE(opened.font) << file << ": " << std::hex << m_status;
        }
        return opened.font;
    }
    const std::vector<uint8_t>& DataOf(const std::string& file) { return m_fonts[file].data; }

    struct Free {
        void operator()(tle_buffer* buffer) const { tle_free_buffer(buffer); }
    };
    using Buffer = std::unique_ptr<tle_buffer, Free>;

    Buffer MakeBuffer(const std::u16string& text, tle_font* font, int32_t size, int level = 0, int textIndex = 0)
    {
        Buffer buffer(tle_create_buffer(&m_allocator, &m_status, level));
        tle_buffer_append_text(buffer.get(), text.data(), 0, int(text.size()), textIndex);
        for (int i = 0; i < buffer->Count(); i++) {
            (*buffer)[i].font = font;
            (*buffer)[i].fontSize = size;
            (*buffer)[i].kerning = kKerningOn;
        }
        return buffer;
    }
    int Shape(tle_buffer* buffer)
    {
        tle_analyze(buffer, 0, buffer->Count());
        return tle_shape(buffer, 0, buffer->Count(), m_engine, 0);
    }

    struct Allocator : tle_allocator {
        Allocator()
        {
            allocate = [](tle_allocator* self, size_t size) {
                auto& own = *static_cast<Allocator*>(self);
                if (own.left == 0)
                    return static_cast<void*>(nullptr);
                own.left--;
                own.blocks++;
                return FixedAlloc(size);
            };
            reallocate = [](tle_allocator* self, void* block, size_t size) {
                void* moved = self->allocate(self, size);
                if (moved && block) {
                    std::memcpy(moved, block, std::min(size, FixedSizeHeap::GetSize(block)));
                    self->free(self, block);
                }
                return moved;
            };
            free = [](tle_allocator* self, void* block) {
                static_cast<Allocator*>(self)->blocks -= block != nullptr;
                FixedFree(block);
            };
            query = [](tle_allocator*, int) { return 1; };
        }
        int blocks = 0;
        int left = -1; // until memory ends
    };
    struct Host : tle_host {
        Host()
        {
            resolve_font = [](tle_host* self, tle_status*, const std::u16string_view& name, const tle_font&) {
                const auto& fonts = static_cast<Host*>(self)->fonts;
                const auto found = fonts.find(std::u16string(name));
                return found != fonts.end() ? found->second : nullptr;
            };
        }
        std::map<std::u16string, tle_font*> fonts;
    };

    Allocator m_allocator;
    Host m_host;
    tle_status m_status = 0;
    tle_engine* m_engine;

private:
    struct Opened {
        std::vector<uint8_t> data;
        tle_font_source* source = nullptr;
        tle_font* font = nullptr;
    };
    std::map<std::string, Opened> m_fonts;
};
