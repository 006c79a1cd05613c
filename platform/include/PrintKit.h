#pragma once

#include "windef.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Pages for a printer, or for a PDF file in its place. Lengths are points, 72 an inch, from the
// paper's left upper corner.

struct PrintTarget {
    std::string printer; // its name; empty: the pages go into the file
    std::string file;
    double width = 595; // of the paper
    double height = 842;
    bool isPortrait = true;
    int firstPage = 1;
    int lastPage = 1;
};

// Asks the user for a printer or a file, and which of the pages; 0: it isn't known yet how many there will be. False
// when the user gives up.
bool ChoosePrinter(HWND owner, int pages, PrintTarget& target);

struct PrintedPages;

PrintedPages* BeginPrinting(const PrintTarget& target, const char* title); // null: it can't be written
void BeginPrintedPage(PrintedPages* pages, double width, double height);   // that can be seen
void EndPrintedPage(PrintedPages* pages, bool isWhole = true);             // with half a page nothing is printed
// One word or several, in a line of this place. The hidden one is for searching and copying: what
// is printed later covers it.
struct PrintedFont {
    std::string family;
    double size;
    bool isBold, isItalic;
    double spacing = 0; // behind each letter
};
void PrintText(PrintedPages* pages, double x, double y, double width, double height, const PrintedFont& font,
    uint32_t argb, std::string_view text);
void PrintHiddenText(PrintedPages* pages, double x, double y, double width, double height, std::string_view text);
// A line or a quadratic curve of an outline, which never turns in y and is told going down.
// Level ones may be missing.
struct PrintedEdge {
    double x0, y0, cx, cy, x1, y1;
    bool isStraight;
    bool runsUp; // in the outline
};
// What lies between the edges; by winding number, else where an odd number was crossed.
void PrintArea(PrintedPages* pages, const std::vector<PrintedEdge>& edges, uint32_t argb, bool isWinding);
// Until its end only that area can be seen, inside of those before.
void BeginPrintedMask(PrintedPages* pages, const std::vector<PrintedEdge>& edges, bool isWinding);
void EndPrintedMask(PrintedPages* pages);
// 0xAARRGGBB, premultiplied, rows one behind the other.
void PrintPicture(PrintedPages* pages, const uint32_t* pixels, int width, int height, double x, double y,
    double widthOnPaper, double heightOnPaper);
bool EndPrinting(PrintedPages* pages); // and sends them; false: something went wrong
