#include "swgen3d/PixelStageBuilder.h"

// What a quad sees of a texture: texels mixed with their neighbours, then levels with each other.

void PixelStageBuilder::EmitFilterLevelFixedPoint(ColourRecord& colour, SampledPlace& place, int number)
{
    const SamplerRecord& sampler = place.sampler;
    const int axes = place.Axes();
    TextureLevel level(this, sampler);
    EmitLevelAddress(level, place, number);

    AsmWords centre[3];
    for (int axis = 0; axis < axes; axis++) {
        centre[axis].SetAssembler(this);
        EmitTextureAddress(centre[axis], place.coordinates[axis], sampler.AddressModeOf(axis));
    }
    if (!sampler.IsLinear()) {
        EmitFetchTexels(colour, centre, level);
        EmitCompleteChannels(colour, sampler);
        return;
    }

    // The texels around the place: how far it lies between their middles gives their weights.
    AsmWords corners[3][2];
    AsmWords weights[3][2];
    for (int axis = 0; axis < axes; axis++) {
        for (int side = 0; side < 2; side++) {
            corners[axis][side].SetAssembler(this);
            weights[axis][side].SetAssembler(this);
            EmitCoordinateStep(corners[axis][side], centre[axis], level, axis, side);
        }
        movq(weights[axis][1], corners[axis][0]);
        pmullw(
            weights[axis][1], level.Field<Mem64>(offsetof(TextureLevelRecord, size[0]) + sizeof(uint16_t[4]) * axis));
        movq(weights[axis][0], weights[axis][1]);
        pxor(weights[axis][0], WordsOf<0xffff>());
        centre[axis].Free();
    }
    const int channels = sampler.TexelClass();
    for (int corner = 0; corner < 1 << axes; corner++) {
        const auto side = [corner](int axis) { return corner >> axis & 1; };
        AsmWords weight(this);
        AsmWords halfWeight(this);
        AsmWords coordinates[3];
        movq(weight, weights[0][side(0)]);
        for (int axis = 0; axis < axes; axis++) {
            if (axis)
                pmulhuw(weight, weights[axis][side(axis)]);
            coordinates[axis].SetAssembler(this);
            movq(coordinates[axis], corners[axis][side(axis)]);
        }
        ColourRecord tap(this);
        ColourRecord& texels = corner ? tap : colour;
        EmitFetchTexels(texels, coordinates, level);
        for (int c = 0; c < channels; c++) {
            if (sampler.ChannelIsUnsigned(c)) {
                pmulhuw(texels[c], weight);
            } else {
                // Signed products need a signed weight: half of it, made up for below.
                if (!halfWeight.HasSlot()) {
                    movq(halfWeight, weight);
                    psrlw(halfWeight, 1);
                }
                pmulhw(texels[c], halfWeight);
            }
            if (corner)
                paddw(colour[c], texels[c]);
        }
    }
    for (int c = 0; c < channels; c++) {
        if (!sampler.ChannelIsUnsigned(c))
            paddsw(colour[c], colour[c]);
    }
    EmitCompleteChannels(colour, sampler);
}

// The commonest textures are smooth ones of four bytes a texel. Each pixel sees a square of four texels.
// In registers of eight words the lower half belongs to u or to the left texels, the upper one to v or to the right
// ones.
struct PixelStageBuilder::TexelSquares {
    explicit TexelSquares(CodeAssembler* assembler)
        : first(assembler)
        , last(assembler)
        , upperWeights(assembler)
        , lowerWeights(assembler)
        , upper(assembler)
        , lower(assembler)
        , distance(assembler)
    {
        for (AsmFloats* texels : { &evens[0], &evens[1], &odds[0], &odds[1] })
            texels->SetAssembler(assembler);
    }

    AsmFloats first; // where the texels before the place and behind it lie, in 65536ths of the picture
    AsmFloats last;
    AsmFloats upperWeights;
    AsmFloats lowerWeights;
    AsmFloats upper; // the numbers of the left texels
    AsmFloats lower;
    AsmFloats distance; // how many texels on the right ones lie
    AsmFloats evens[2]; // pixels 0 and 2 of each row of texels
    AsmFloats odds[2];
};

void PixelStageBuilder::EmitSmoothBytes(VectorRegister& colour, SampledPlace& place, int number)
{
    TextureLevel level(this, place.sampler);
    EmitLevelAddress(level, place, number);
    TexelSquares squares(this);
    EmitSquarePlaces(squares, place, level);
    EmitSquareWeights(squares, level);
    EmitSquareNumbers(squares, level);
    EmitLoadSquares(squares, level);
    EmitMixSquares(colour, squares);
}

void PixelStageBuilder::EmitSquarePlaces(TexelSquares& squares, SampledPlace& place, TextureLevel& level)
{
    const bool isWrapped = place.sampler.AddressModeOf(0) == AddressMode::kWrap;
    AsmFloats& first = squares.first;
    AsmFloats& last = squares.last;
    for (int axis = 0; axis < 2; axis++) {
        AsmFloats& t = axis ? last : first;
        movaps(t, place.coordinates[axis]);
        mulps(t, LanesOf<BitsOf(65536.0f)>());
        cvttps2dq(t, t);
        if (isWrapped) {
            pslld(t, 16);
            psrad(t, 16);
        } else {
            psubd(t, LanesOf<0x8000>());
        }
    }
    packssdw(first, last);
    if (!isWrapped)
        paddw(first, LanesOf<0x80008000>());
    movaps(last, first);
    const Mem128 halfTexel = level.Field<Mem128>(offsetof(TextureLevelRecord, halfTexel));
    if (isWrapped) {
        psubw(first, halfTexel);
        paddw(last, halfTexel);
    } else {
        psubusw(first, halfTexel);
        paddusw(last, halfTexel);
    }
}

// They follow from how far the place lies between the middles of its texels.
void PixelStageBuilder::EmitSquareWeights(TexelSquares& squares, TextureLevel& level)
{
    AsmFloats& upperWeights = squares.upperWeights;
    AsmFloats& lowerWeights = squares.lowerWeights;
    AsmFloats acrossWeights(this);
    movaps(lowerWeights, squares.first);
    pmullw(lowerWeights, level.Field<Mem128>(offsetof(TextureLevelRecord, size)));
    movaps(upperWeights, lowerWeights);
    pxor(upperWeights, LanesOf<kAllOnes>());
    movaps(acrossWeights, upperWeights);
    punpcklqdq(acrossWeights, lowerWeights);
    for (AsmFloats* weights : { &upperWeights, &lowerWeights }) {
        punpckhqdq(*weights, *weights);
        pmulhuw(*weights, acrossWeights);
    }
}

// Uses up the places.
void PixelStageBuilder::EmitSquareNumbers(TexelSquares& squares, TextureLevel& level)
{
    AsmFloats& first = squares.first;
    AsmFloats& last = squares.last;
    const Mem128 size = level.Field<Mem128>(offsetof(TextureLevelRecord, size));
    pmulhuw(first, size);
    pmulhuw(last, size);
    movaps(squares.upper, first);
    movaps(squares.lower, first);
    movaps(squares.distance, last);
    psubw(squares.distance, first);
    psrldq(first, 8);
    psrldq(last, 8);
    punpcklwd(squares.upper, first);
    punpcklwd(squares.lower, last);
    pmaddwd(squares.upper, level.Field<Mem128>(offsetof(TextureLevelRecord, rowStep)));
    pmaddwd(squares.lower, level.Field<Mem128>(offsetof(TextureLevelRecord, rowStep)));
    first.Free();
    last.Free();
}

// Where left and right texels lie side by side, which is nearly everywhere, they are loaded together.
void PixelStageBuilder::EmitLoadSquares(TexelSquares& squares, TextureLevel& level)
{
    AsmInt isNext(this);
    {
        AsmFloats areNext(this);
        movaps(areNext, squares.distance);
        pcmpeqw(areNext, LanesOf<0x10001>());
        pmovmskb(isNext, areNext);
        and_(isNext, 0xff);
    }
    Hold(isNext);
    Hold(level.bases[0]);
    RegisterSnapshot before(this);
    SaveRegisters(before);
    cmp(isNext, 0xff);
    jne(AsmLabel { "apart" });
    EmitLoadTexelPairs(squares, level, true);
    RegisterSnapshot loaded(this);
    SaveRegisters(loaded);
    jmp(AsmLabel { "loaded" });
    ResumeRegisters(before);
    DefineLabel("apart");
    punpcklwd(squares.distance, squares.distance);
    psrad(squares.distance, 16);
    EmitLoadTexelPairs(squares, level, false);
    RestoreRegisters(loaded);
    DefineLabel("loaded");
}

void PixelStageBuilder::EmitLoadTexelPairs(TexelSquares& squares, TextureLevel& level, bool areNeighbours)
{
    for (int row = 0; row < 2; row++) {
        AsmFloats pairs[4];
        for (int i = 0; i < 4; i++) {
            AsmInt texel(this);
            pairs[i].SetAssembler(this);
            mov(texel, LaneOf(row ? squares.lower : squares.upper, i));
            if (areNeighbours) {
                movq(pairs[i], Mem64(level.bases[0] + texel * 4));
                continue;
            }
            AsmFloats right(this);
            movd(pairs[i], Mem32(level.bases[0] + texel * 4));
            add(texel, LaneOf(squares.distance, i));
            movd(right, Mem32(level.bases[0] + texel * 4));
            punpckldq(pairs[i], right);
        }
        punpcklbw(pairs[0], pairs[2]);
        punpcklbw(pairs[1], pairs[3]);
        movaps(squares.evens[row], pairs[0]);
        movaps(squares.odds[row], pairs[1]);
    }
}

void PixelStageBuilder::EmitMixSquares(VectorRegister& colour, TexelSquares& squares)
{
    AsmFloats redAlpha(this);
    AsmFloats& blueGreen = squares.evens[0];
    for (int row = 0; row < 2; row++) {
        AsmFloats& weights = row ? squares.lowerWeights : squares.upperWeights;
        AsmFloats& left = squares.evens[row];
        AsmFloats right(this);
        movaps(right, left);
        punpckhbw(right, squares.odds[row]);
        punpcklbw(left, squares.odds[row]); // blue of all four pixels, then green, red and alpha
        squares.odds[row].Free();
        for (int side = 0; side < 2; side++) {
            AsmFloats& texels = side ? right : left;
            AsmFloats weight(this);
            AsmFloats high(this);
            pshufd(weight, weights, side ? 0xee : 0x44);
            movaps(high, texels);
            punpckhbw(high, high);
            punpcklbw(texels, texels);
            pmulhuw(high, weight);
            pmulhuw(texels, weight);
            if (row || side) {
                paddw(blueGreen, texels);
                paddw(redAlpha, high);
            } else {
                movaps(redAlpha, high);
            }
        }
    }
    const auto toFloats = [&](AsmFloats& low, AsmFloats& high, AsmFloats& words) {
        movaps(low, words);
        movaps(high, words);
        punpcklwd(low, LanesOf<0>());
        punpckhwd(high, LanesOf<0>());
        for (AsmFloats* channel : { &low, &high }) {
            cvtdq2ps(*channel, *channel);
            mulps(*channel, LanesOf<0x37800080>());
        }
    };
    toFloats(colour[2], colour[1], blueGreen);
    toFloats(colour[0], colour[3], redAlpha);
}

// Channels that the format doesn't store.
void PixelStageBuilder::EmitCompleteChannels(ColourRecord& colour, const SamplerRecord& sampler)
{
    switch (sampler.FormatCode()) {
    case kA8:
        movq(colour[3], colour[0]);
        for (int c = 0; c < 3; c++)
            movq(colour[c], WordsOf<0>());
        break;
    case kL8:
    case kL16:
        movq(colour[1], colour[0]);
        movq(colour[2], colour[0]);
        movq(colour[3], WordsOf<0xffff>());
        break;
    case kA8L8:
        movq(colour[3], colour[1]);
        movq(colour[1], colour[0]);
        movq(colour[2], colour[0]);
        break;
    default:
        for (int c = sampler.TexelClass(); c < 4; c++)
            movq(colour[c], WordsOf<0xffff>());
    }
}

void PixelStageBuilder::EmitFilterLevelFloat(VectorRegister& colour, SampledPlace& place, int number)
{
    const SamplerRecord& sampler = place.sampler;
    const int axes = place.Axes();
    const int channels = sampler.TexelClass();
    TextureLevel level(this, sampler);
    EmitLevelAddress(level, place, number);

    AsmWords centre[3];
    for (int axis = 0; axis < axes; axis++) {
        centre[axis].SetAssembler(this);
        EmitTextureAddress(centre[axis], place.coordinates[axis], sampler.AddressModeOf(axis));
    }
    if (!sampler.IsLinear()) {
        EmitFetchFloatTexels(colour, centre, level);
    } else {
        VectorRegister taps[8];
        for (int corner = 0; corner < 1 << axes; corner++) {
            taps[corner].SetAssembler(this);
            AsmWords coordinates[3];
            for (int axis = 0; axis < axes; axis++) {
                coordinates[axis].SetAssembler(this);
                EmitCoordinateStep(coordinates[axis], centre[axis], level, axis, corner >> axis & 1);
            }
            EmitFetchFloatTexels(taps[corner], coordinates, level);
        }
        // Neighbours along u become one, then along v, then along w.
        for (int axis = 0; axis < axes; axis++) {
            AsmFloats fraction(this);
            movaps(fraction, place.coordinates[axis]);
            mulps(fraction, level.Field<Mem128>(offsetof(TextureLevelRecord, floatSize[0]) + sizeof(float[4]) * axis));
            subps(fraction, LanesOf<BitsOf(0.5f)>());
            EmitFraction(fraction, fraction);
            for (int corner = 0; corner < 1 << axes; corner += 2 << axis) {
                for (int c = 0; c < channels; c++) {
                    AsmFloats& first = taps[corner][c];
                    AsmFloats& second = taps[corner + (1 << axis)][c];
                    subps(second, first);
                    mulps(second, fraction);
                    addps(first, second);
                }
            }
        }
        for (int c = 0; c < channels; c++)
            movaps(colour[c], taps[0][c]);
    }
    for (int c = channels; c < 4; c++)
        movaps(colour[c], LanesOf<BitsOf(1.0f)>());
}

// ---- two levels

void PixelStageBuilder::EmitFilterMipsFixedPoint(ColourRecord& colour, SampledPlace& place)
{
    EmitFilterLevelFixedPoint(colour, place, 0);
    if (place.sampler.mipFilter != MipFilter::kLinear)
        return;
    ColourRecord second(this);
    AsmWords weight(this);
    EmitFilterLevelFixedPoint(second, place, 1);
    mulss(place.lod, ScalarOf<BitsOf(65536.0f)>());
    cvttps2pi(weight, place.lod);
    pshufw(weight, weight, 0);
    // Signed channels take half the weight, as between texels.
    AsmWords half(this);
    const auto scale = [&](ColourRecord& level) {
        half.Free();
        for (int c = 0; c < 4; c++) {
            if (place.sampler.ChannelIsUnsigned(c) || c >= place.sampler.TexelClass()) {
                pmulhuw(level[c], weight);
                continue;
            }
            if (!half.HasSlot()) {
                movq(half, weight);
                psrlw(half, 1);
            }
            pmulhw(level[c], half);
        }
    };
    scale(second);
    pxor(weight, WordsOf<0xffff>());
    scale(colour);
    for (int c = 0; c < 4; c++) {
        paddw(colour[c], second[c]);
        if (!place.sampler.ChannelIsUnsigned(c) && c < place.sampler.TexelClass())
            paddsw(colour[c], colour[c]);
    }
}

void PixelStageBuilder::EmitFilterMipsFloat(VectorRegister& colour, SampledPlace& place)
{
    const auto filterLevel = [&](VectorRegister& result, int number) {
        if (place.sampler.HasSmoothBytes())
            EmitSmoothBytes(result, place, number);
        else
            EmitFilterLevelFloat(result, place, number);
    };
    filterLevel(colour, 0);
    if (place.sampler.mipFilter != MipFilter::kLinear)
        return;
    VectorRegister second(this);
    filterLevel(second, 1);
    AsmFloats& weight = place.lod;
    pshufd(weight, weight, 0);
    EmitFraction(weight, weight);
    for (int c = 0; c < 4; c++)
        mulps(second[c], weight);
    subps(weight, LanesOf<BitsOf(1.0f)>());
    andps(weight, LanesOf<kNoSignBit>());
    for (int c = 0; c < 4; c++) {
        mulps(colour[c], weight);
        addps(colour[c], second[c]);
    }
}

void PixelStageBuilder::EmitBorder(ColourRecord& colour, SampledPlace& place)
{
    AsmWords inside(this);
    for (int axis = 0; axis < place.Axes(); axis++) {
        if (place.sampler.AddressModeOf(axis) != AddressMode::kBorder)
            continue;
        if (!inside.HasSlot()) {
            EmitBorderMask(inside, place.coordinates[axis]);
            continue;
        }
        AsmWords other(this);
        EmitBorderMask(other, place.coordinates[axis]);
        pand(inside, other);
    }
    if (!inside.HasSlot())
        return;
    for (int c = 0; c < (place.sampler.HasAlpha() ? 4 : 3); c++) {
        AsmWords outside(this);
        pand(colour[c], inside);
        movq(outside, inside);
        pandn(outside, Mem64(place.sampler.border[c]));
        por(colour[c], outside);
    }
}

void PixelStageBuilder::EmitSampleTexture(
    VectorRegister& destination, VectorRegister& coordinates, const TextureLookup& lookup)
{
    const SamplerRecord& sampler = m_state.samplers[lookup.sampler];
    for (int c = 0; c < 4; c++)
        destination.isUnit[c] = !sampler.isBound || (!sampler.IsFloatFormat() && sampler.ChannelIsUnsigned(c));
    if (!sampler.isBound) {
        for (int c = 0; c < 4; c++)
            movaps(destination[c], c < 3 ? LanesOf<0>() : LanesOf<BitsOf(1.0f)>());
        return;
    }
    SampledPlace place(this, sampler);
    EmitSampledPlace(place, coordinates, lookup);
    if (sampler.IsFloatFormat() || sampler.HasSmoothBytes()) {
        EmitFilterMipsFloat(destination, place);
        if (!sampler.HasAlpha())
            movaps(destination[3], LanesOf<BitsOf(1.0f)>());
        return;
    }
    ColourRecord colour(this);
    EmitFilterMipsFixedPoint(colour, place);
    EmitBorder(colour, place);
    const bool isSrgb = sampler.DecodesSrgb();
    if (isSrgb)
        EmitSrgbToLinear12(colour);
    for (int c = 0; c < 4; c++) {
        if (c < 3 && isSrgb)
            EmitFixed12ToFloat(destination[c], colour[c]);
        else if (c == 3 && !sampler.HasAlpha())
            movaps(destination[c], LanesOf<BitsOf(1.0f)>());
        else if (sampler.ChannelIsUnsigned(c))
            EmitUnorm16ToFloat(destination[c], colour[c]);
        else
            EmitSnorm16ToFloat(destination[c], colour[c]);
        colour[c].Free();
    }
}
