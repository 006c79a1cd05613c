// screenshot FILE.png [SECONDS]: writes what the display shows to a file.
//
// It waits until a window is there (10 seconds at most) and then for SECONDS (1),
// so that the window has something to show.

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <png.h>

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// True once some child of the root window is viewable and wider than one pixel. A failed query
// counts as no window, so main just asks again.
bool ShowsWindow(Display* display)
{
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count))
        return false;
    bool found = false;
    for (unsigned i = 0; i < count && !found; i++) {
        XWindowAttributes attributes;
        found = XGetWindowAttributes(display, children[i], &attributes) && attributes.map_state == IsViewable
            && attributes.width > 1;
    }
    // Xlib hands the list over to the caller, and leaves it null when the root has no children.
    if (children)
        XFree(children);
    return found;
}

uint8_t Channel(unsigned long pixel, unsigned long mask)
{
    // The lowest set bit of the mask is the shift; the mask must not be 0, for which the builtin
    // is undefined.
    const int shift = __builtin_ctzl(mask);
    // Scales the channel's own range to 0 to 255. With mask 0xf800 a full 31 gives 255 and 16
    // gives 131, rounded down.
    return uint8_t(((pixel & mask) >> shift) * 255 / (mask >> shift));
}

bool WritePng(const char* name, XImage* image)
{
    // Three bytes per pixel without padding between rows, which the row stride of 0 below tells
    // libpng.
    std::vector<uint8_t> rgb(size_t(image->width) * image->height * 3);
    uint8_t* out = rgb.data();
    for (int y = 0; y < image->height; y++) {
        for (int x = 0; x < image->width; x++) {
            const unsigned long pixel = XGetPixel(image, x, y);
            *out++ = Channel(pixel, image->red_mask);
            *out++ = Channel(pixel, image->green_mask);
            *out++ = Channel(pixel, image->blue_mask);
        }
    }
    // The simplified libpng API wants the structure zeroed and its version set before the call.
    png_image png {};
    png.version = PNG_IMAGE_VERSION;
    png.width = png_uint_32(image->width);
    png.height = png_uint_32(image->height);
    png.format = PNG_FORMAT_RGB;
    return png_image_write_to_file(&png, name, 0, rgb.data(), 0, nullptr);
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 2 || argv[1][0] == '-') {
        fprintf(stderr, "usage: screenshot FILE.png [SECONDS]\n");
        return 2;
    }
    Display* display = XOpenDisplay(nullptr);
    if (!display) {
        fprintf(stderr, "screenshot: there is no display\n");
        return 1;
    }
    // 100 tries, 100 ms apart. When they run out, the picture is taken all the same.
    for (int i = 0; i < 100 && !ShowsWindow(display); i++)
        usleep(100000);
    // atof gives 0 for text that isn't a number, which means no wait.
    std::this_thread::sleep_for(std::chrono::duration<double>(argc > 2 ? atof(argv[2]) : 1.0));

    const int screen = DefaultScreen(display);
    XImage* image = XGetImage(display, RootWindow(display, screen), 0, 0, unsigned(DisplayWidth(display, screen)),
        unsigned(DisplayHeight(display, screen)), AllPlanes, ZPixmap);
    if (!image || !WritePng(argv[1], image)) {
        fprintf(stderr, "screenshot: can't write %s\n", argv[1]);
        return 1;
    }
    XDestroyImage(image);
    XCloseDisplay(display);
    return 0;
}
