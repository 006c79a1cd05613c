#include "PrintKit.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <algorithm>
#include <cairo/cairo-pdf.h>
#include <cstdio>
#include <cstring>
#include <cups/cups.h>
#include <memory>
#include <vector>

struct PrintedPages {
    PrintTarget target;
    std::string title;
    std::string path; // of the PDF file; one that goes to a printer is removed afterwards
    cairo_surface_t* surface;
    cairo_t* page;
};

// Where what a printer gets is written first; empty: nowhere.
static std::string TemporaryPath()
{
    WCHAR folder[MAX_PATH], path[MAX_PATH];
    if (!GetTempPathW(MAX_PATH, folder) || !GetTempFileNameW(folder, u"prt", 0, path))
        return {};
    std::string name = ToUtf8(path);
    std::ranges::replace(name, '\\', '/');
    return name;
}

PrintedPages* BeginPrinting(const PrintTarget& target, const char* title)
{
    const std::string path = target.printer.empty() ? target.file : TemporaryPath();
    if (path.empty())
        return nullptr;
    const double width = target.isPortrait ? target.width : target.height;
    const double height = target.isPortrait ? target.height : target.width;
    cairo_surface_t* const surface = cairo_pdf_surface_create(path.c_str(), width, height);
    if (cairo_surface_status(surface) != CAIRO_STATUS_SUCCESS) {
        cairo_surface_destroy(surface);
        return nullptr;
    }
    cairo_pdf_surface_set_metadata(surface, CAIRO_PDF_METADATA_TITLE, title);
    return new PrintedPages { target, title, path, surface, cairo_create(surface) };
}

void BeginPrintedPage(PrintedPages* pages)
{
    cairo_save(pages->page);
}

void EndPrintedPage(PrintedPages* pages)
{
    cairo_restore(pages->page);
    cairo_show_page(pages->page);
}

void PrintHiddenText(PrintedPages* pages, double x, double baseline, double width, double height, std::string_view text)
{
    const std::string copy(text);
    cairo_t* const page = pages->page;
    if (height <= 0 || width <= 0 || !IsUtf8(copy))
        return;
    cairo_save(page);
    cairo_select_font_face(page, "sans-serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(page, height);
    cairo_text_extents_t extents;
    cairo_text_extents(page, copy.c_str(), &extents);
    cairo_translate(page, x, baseline);
    if (extents.x_advance > 0)
        cairo_scale(page, width / extents.x_advance, 1);
    cairo_set_source_rgb(page, 0, 0, 0);
    cairo_move_to(page, 0, 0);
    cairo_show_text(page, copy.c_str());
    cairo_restore(page);
}

// Each edge spans an area to the left, as far as the paper's end. Where these lie over each other
// they cancel out, and what lies between the edges is left.
void PrintArea(PrintedPages* pages, const std::vector<PrintedEdge>& edges, uint32_t argb, bool isWinding)
{
    constexpr double kThird = 1 / 3.0;
    cairo_t* const page = pages->page;
    double left = 0;
    for (const PrintedEdge& edge : edges)
        left = std::min({ left, edge.x0, edge.x1, edge.cx });
    for (const PrintedEdge& edge : edges) {
        const bool isUp = isWinding && edge.runsUp;
        const double fromX = isUp ? edge.x1 : edge.x0, fromY = isUp ? edge.y1 : edge.y0;
        const double toX = isUp ? edge.x0 : edge.x1, toY = isUp ? edge.y0 : edge.y1;
        cairo_move_to(page, left, fromY);
        cairo_line_to(page, fromX, fromY);
        if (edge.isStraight)
            cairo_line_to(page, toX, toY);
        else
            cairo_curve_to(page, fromX + (edge.cx - fromX) * 2 * kThird, fromY + (edge.cy - fromY) * 2 * kThird,
                toX + (edge.cx - toX) * 2 * kThird, toY + (edge.cy - toY) * 2 * kThird, toX, toY);
        cairo_line_to(page, left, toY);
        cairo_close_path(page);
    }
    const auto channel = [=](int shift) { return (argb >> shift & 255) / 255.0; };
    cairo_set_source_rgba(page, channel(16), channel(8), channel(0), channel(24));
    cairo_set_fill_rule(page, isWinding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
    cairo_fill(page);
}

void PrintPicture(PrintedPages* pages, const uint32_t* pixels, int width, int height, double x, double y,
    double widthOnPaper, double heightOnPaper)
{
    if (width <= 0 || height <= 0)
        return;
    cairo_surface_t* const picture = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height);
    if (uint8_t* const rows = cairo_image_surface_get_data(picture)) {
        cairo_surface_flush(picture);
        const int stride = cairo_image_surface_get_stride(picture);
        for (int row = 0; row < height; row++)
            memcpy(rows + ptrdiff_t(row) * stride, pixels + ptrdiff_t(row) * width, size_t(width) * 4);
        cairo_surface_mark_dirty(picture);
        cairo_save(pages->page);
        cairo_translate(pages->page, x, y);
        cairo_scale(pages->page, widthOnPaper / width, heightOnPaper / height);
        cairo_set_source_surface(pages->page, picture, 0, 0);
        cairo_pattern_set_extend(cairo_get_source(pages->page), CAIRO_EXTEND_PAD);
        cairo_rectangle(pages->page, 0, 0, width, height);
        cairo_fill(pages->page);
        cairo_restore(pages->page);
    }
    cairo_surface_destroy(picture);
}

bool EndPrinting(PrintedPages* given)
{
    const std::unique_ptr<PrintedPages> pages(given);
    bool isDone = cairo_status(pages->page) == CAIRO_STATUS_SUCCESS;
    cairo_destroy(pages->page);
    cairo_surface_finish(pages->surface);
    isDone &= cairo_surface_status(pages->surface) == CAIRO_STATUS_SUCCESS;
    cairo_surface_destroy(pages->surface);
    if (!pages->target.printer.empty()) {
        isDone = isDone
            && cupsPrintFile(pages->target.printer.c_str(), pages->path.c_str(), pages->title.c_str(), 0, nullptr) > 0;
        remove(pages->path.c_str());
    }
    return isDone;
}
