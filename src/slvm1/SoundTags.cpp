#include "slvm1/SoundTags.h"

#include "memory/CodePoints.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "slvm1/Id3Reader.h"
#include "slvm1/NativeArguments.h"

static void SetText(ScriptObject* out, const char* name, const uint8_t* text, int length)
{
    CharString value;
    for (int i = 0; i < length && text[i]; i++) { // ISO-8859-1
        AppendCodePoint(value, text[i]);
    }
    value.TrimRight();
    out->SetStringMemberByName(name, value.Text());
}

void AddId3v1(ScriptObject* out, const uint8_t* tag)
{
    SetText(out, "songname", tag + 3, 30);
    SetText(out, "artist", tag + 33, 30);
    SetText(out, "album", tag + 63, 30);
    SetText(out, "year", tag + 93, 4);
    const bool hasTrack = tag[125] == 0;
    SetText(out, "comment", tag + 97, hasTrack ? 28 : 30);
    CharString number;
    if (hasTrack) {
        number.AppendInt(tag[126]);
        out->SetStringMemberByName("track", number.Text());
    }
    number = "";
    number.AppendInt(tag[127]);
    out->SetStringMemberByName("genre", number.Text());
}

namespace {

struct FrameName {
    const char* id;
    const char* name;
};
constexpr FrameName kFrameNames[] = { { "TALB", "album" }, { "TCON", "genre" }, { "TPE1", "artist" },
    { "TIT2", "songname" }, { "TYER", "year" }, { "TRCK", "track" }, { "COMM", "comment" } };

} // namespace

bool AddId3v2(CorePlayer& player, ScriptObject* out, const uint8_t* data, int length)
{
    Id3Reader reader;
    if (reader.Open(data, length) <= 0 || reader.GetVersion() < 3)
        return false;
    CharString id, text, value;
    ScriptObject* comments = nullptr;
    while (reader.NextFrame(id, text, value)) {
        const bool isComment = id.Equals("COMM");
        CharString& shown = isComment ? value : text;
        shown.TrimRight();
        for (const FrameName& frame : kFrameNames) {
            if (id.Equals(frame.id))
                out->SetStringMemberByName(frame.name, shown.Text());
        }
        if (!isComment) {
            out->SetStringMemberByName(id.Text(), shown.Text());
            continue;
        }
        if (!comments) {
            comments = player.classes.NewArray();
            out->SetMemberByName("COMM", ScriptValue::FromObject(comments));
        }
        comments->PushElement(player.values.MakeString(shown.Text()));
    }
    return true;
}
