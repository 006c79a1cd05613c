#pragma once

// How the two views of a stereo video lie in its pictures, and what is shown of them.
class StereoSettings {
public:
    enum Layout : int { kOneView = 0, kTopAndBottom = 1, kSideBySide = 2 };
    enum Output : int { kMixedColors = 2, kDeviceStereo = 3 }; // others show one view

    virtual ~StereoSettings() = default;

    virtual bool CanSetMode(int newLayout, int /*newOutput*/) const { return newLayout == kOneView; }
    virtual bool SetMode(int newLayout, int newOutput)
    {
        if (!CanSetMode(newLayout, newOutput))
            return false;
        layout = newLayout;
        output = newOutput;
        return true;
    }

    // What each view adds to red, green and blue when their colours are mixed.
    void SetColorRows(const float left[3][3], const float right[3][3])
    {
        for (int row = 0; row < 3; row++) {
            for (int column = 0; column < 3; column++) {
                colorRows[row].left[column] = left[row][column];
                colorRows[row].right[column] = right[row][column];
            }
        }
    }

    struct ColorRows {
        float left[4] = {}; // the last one is unused, as shader constants want it
        float right[4] = {};
    };

    int layout = kOneView;
    int output = 0;
    ColorRows colorRows[3];
};
