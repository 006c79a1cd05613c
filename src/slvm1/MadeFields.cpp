#include "slvm1/MadeFields.h"

#include "display/SObject.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceInfo.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptTargets.h"
#include "player/script/ScriptValues.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "text/RichEdit.h"

#include <cmath>

static CharacterDef* EmptyField(ScriptThread* movie)
{
    CharacterDef* character = movie->FindCharacter(kIdEditText);
    if (!character && (character = movie->CreateCharacter(kIdEditText))) {
        character->kind = kKindEditText;
        character->tagCode = kTagPlayerMade;
    }
    return character;
}

void CreateTextField(NativeCallRecord* call)
{
    constexpr int kArguments = 6;
    CorePlayer& player = *call->player;
    if (call->argumentCount < kArguments)
        return;
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript | PlaceInfo::kHasName;
    place.name = player.values.ToName(call->arguments[0]);
    place.depth = StoredDepth(player.values.ToInteger(call->arguments[1]));
    int32_t twips[4];
    for (int i = 0; i < 4; i++) {
        ScriptValue given = call->arguments[i + 2];
        // Texts measured on an enlarged stage have fractions. A size without them would wrap the text.
        if (i >= 2)
            given = player.values.MakeNumberValue(std::ceil(player.values.ToNumber(given)));
        twips[i] = RichEdit::Clamp(int64_t(player.values.ToInteger(given)) * 20);
    }
    ScriptThread* const parent = ClipOf(call, call->thisValue);
    ScriptThread* const movie = parent ? static_cast<ScriptThread*>(parent->rootMovie) : nullptr;
    if (!movie || !player.targets.MayScript(parent) || !parent->node || place.depth > kMaxStoredDepth
        || place.depth < 0)
        return;
    place.definition = EmptyField(movie);
    SObject* const node = place.definition ? CreateDisplayObject(player, parent->node, place) : nullptr;
    auto* const field = node ? static_cast<RichEdit*>(node->GetEditText()) : nullptr;
    if (!field)
        return;
    field->SetFlags(RichEdit::kReadOnly, true);
    field->SetBounds({ 0, twips[2], 0, twips[3] });
    Matrix2D matrix = node->matrix;
    matrix.tx = twips[0];
    matrix.ty = twips[1];
    node->SetMatrix(matrix);
    node->SetDirty(SObject::kChanged);
    if (player.GetSwfVersion() >= 8 && node->scriptThread)
        call->result.InitMovieClipRef(ScriptThread::Of(node));
}

void RemoveTextField(CorePlayer& player, RichEdit& field)
{
    const SObject* const node = field.GetNode();
    const int end = field.GetSwfVersion() < 9 ? 0x104000 : 0x7efffff0;
    if (node->depth >= kScriptDepthBase && node->depth < end && node->scriptThread)
        player.tree.RemoveClip(ScriptThread::Of(node));
}

// In a field that nobody sees.
void GetTextExtent(NativeCallRecord* call, const TextFormatData& format)
{
    constexpr int32_t kHeight = 2000; // twips
    CorePlayer& player = *call->player;
    const ScriptValue given = Argument(call, 0);
    ScriptThread* const caller = CallingClip(call);
    if (given.IsNull() || given.IsUndefined() || !caller || !caller->rootMovie)
        return;
    const TextFormatData data = format; // conversions run scripts, which may change it
    CharString text;
    player.values.ToStringInto(given, text);
    const bool wraps = call->argumentCount > 1;
    const int32_t wanted = wraps ? player.values.ToInteger(call->arguments[1]) : 1;
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript | PlaceInfo::kNotLinked;
    ScriptThread* const movie = caller->rootMovie;
    place.definition = EmptyField(movie);
    SObject* const node = place.definition ? CreateDisplayObject(player, nullptr, place) : nullptr;
    auto* const field = node ? static_cast<RichEdit*>(node->GetEditText()) : nullptr;
    if (!field)
        return;
    const int style = data.bold + 2 * data.italic;
    const CharacterDef* const linked = movie->FindExportedCharacter(data.font.Text());
    const bool isEmbedded = (data.mask & TextFormatData::kFont)
        && ((linked && linked->kind == kKindFont) || movie->FindFontByName(data.font.Text(), style, true));
    field->SetFlags(RichEdit::kReadOnly, true);
    field->SetFlags(RichEdit::kWordWrap, wraps);
    field->SetFlags(RichEdit::kUseOutlines, isEmbedded);
    field->SetBounds({ 0, RichEdit::Clamp(int64_t(wanted) * 20), 0, kHeight });
    field->CheckTransform();
    SetNewTextFormat(data, *field);
    field->SetText(text.Text());

    const int version = field->GetSwfVersion();
    const auto shown = [version](double pixels) { return version < 8 ? std::trunc(pixels) : pixels; };
    // Whole pixels that hold the text: in a field without the last one, its last word would go to the next line.
    const auto pixels = [&](int32_t length) {
        const double exact = field->ToFieldPixels(length);
        return version < 8 ? std::ceil(exact) : exact;
    };
    const double width = pixels(field->TextWidth()), height = pixels(field->TextHeight());
    RichEdit::LineMetrics line = {};
    field->GetLineMetrics(0, line);
    player.tree.DestroyNode(node);

    ScriptObject* const extent = player.classes.NewObject();
    if (!extent)
        return;
    call->result = ScriptValue::FromObject(extent);
    extent->SetNumberMemberByName("width", width);
    extent->SetNumberMemberByName("height", height);
    if (version < 7)
        return;
    constexpr int kGutters = 4;
    extent->SetNumberMemberByName("textFieldWidth", width == 0 ? 0 : wraps ? wanted : width + kGutters);
    extent->SetNumberMemberByName("textFieldHeight", height == 0 ? 0 : height + kGutters);
    extent->SetNumberMemberByName("ascent", shown(line.ascent));
    extent->SetNumberMemberByName("descent", shown(line.descent));
}
