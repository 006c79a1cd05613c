#pragma once

#include "text/EditTextRenderer.h"
#include "text/FieldHooks.h"

class SystemFont;

// Text fields in the fonts of the system: they measure with the widths that the text is
// drawn with. Drawn are pictures alone (TextRenderTarget::picture).
class SystemTextRenderer final : public EditTextRenderer {
public:
    using EditTextRenderer::EditTextRenderer;

protected:
    void PlatformLock(TextRenderTarget* target) override;
    void PlatformUnlock() override;
    void PlatformSelect(const TextFormatRecord& format) override;
    FontMetrics PlatformMetrics() override;
    void PlatformMeasure(const char16_t* text, int count, int32_t x, int32_t* ends) override;
    void PlatformFill(const IntRect& rect, uint32_t argb) override;
    void PlatformClip(const IntRect& rect) override;
    void PlatformDraw(int32_t x, int32_t baseline, const char16_t* text, int count, uint32_t argb) override;

private:
    void GetWidths(const char16_t* text, int count, int* widths);
    IntRect Seen(int64_t xmin, int64_t xmax, int64_t ymin, int64_t ymax) const; // empty: nothing
    uint32_t* PixelAt(int32_t x, int32_t y) const;

    TextRenderTarget* m_target = nullptr;
    IntRect m_clip;
    SystemFont* m_system = nullptr;
    int32_t m_spacing = 0;
};

class SystemText : public DeviceFieldHooks {
public:
    EditTextRenderer* NewEditTextRenderer(RichEdit& field) override { return new SystemTextRenderer(field); }
};
