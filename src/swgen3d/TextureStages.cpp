/*
 * Builds the machine code that reads textures for a quad of four pixels; the C++ branches are
 * decided while building. EmitSampledPlace works out the coordinates, the cube faces and the level
 * of detail, and EmitLevelAddress then turns the last two into addresses, so it must come later.
 * EmitTextureAddress makes 16-bit words of the coordinates, and EmitCoordinateStep can move them.
 * EmitFetchTexels and EmitFetchFloatTexels both number the texels through EmitTexelIndexes and
 * leave one register for each channel, with the four pixels side by side.
 */
#include "swgen3d/CpuFeatures.h"
#include "swgen3d/PixelStageBuilder.h"

// Texture look-ups of a quad: which place of which level, and the texels there. TextureFilters.cpp mixes them.
//
// Coordinates become fractions of the texture in 16 bits, so that going round it is the overflow,
// and no coordinate leads out of it.

// ---- coordinates

void PixelStageBuilder::EmitTextureAddress(AsmWords& result, AsmFloats& coordinate, AddressMode mode)
{
    AsmFloats t(this);
    movaps(t, coordinate);
    mulps(t, LanesOf<BitsOf(65536.0f)>());
    cvttps2dq(t, t);
    if (mode == AddressMode::kMirrorOnce && CpuFeatures::Ssse3Enabled()) {
        pabsd(t, t);
    } else if (mode == AddressMode::kMirrorOnce) {
        AsmFloats sign(this);
        movaps(sign, t);
        psrad(sign, 31);
        // Flipping the bits gives one less than the absolute value: -5 becomes 4.
        pxor(t, sign);
    }
    if (mode == AddressMode::kClamp || mode == AddressMode::kMirrorOnce) {
        // Less 0x8000, the range 0 to 0xffff fits signed words, so packssdw holds what lies
        // outside at the ends. 1.5 is 98304, becomes 65536, is held at 32767 and ends as 0xffff;
        // -0.25 ends as 0.
        psubd(t, LanesOf<0x8000>());
        packssdw(t, t);
        movdq2q(result, t);
        paddw(result, WordsOf<0x8000>());
        return;
    }
    if (mode == AddressMode::kMirror) {
        // Every other repetition runs backwards.
        AsmFloats backwards(this);
        // Bit 16 tells odd repetitions from even ones. Spread over the lane, it flips the
        // fraction: 1.25 is 0x14000, and its low word becomes 0xbfff, just below 0.75.
        movaps(backwards, t);
        pslld(backwards, 15);
        psrad(backwards, 31);
        pxor(t, backwards);
    }
    // Keeps the low word of each lane and so drops whole repetitions: -0.25 leaves 0xc000, which
    // is 0.75. packssdw would hold such values at the ends instead.
    pshuflw(t, t, 8);
    pshufhw(t, t, 8);
    pshufd(t, t, 8);
    movdq2q(result, t);
}

// All ones where the coordinate lies from 0 to below 1.
void PixelStageBuilder::EmitBorderMask(AsmWords& result, AsmFloats& coordinate)
{
    AsmFloats t(this);
    movaps(t, coordinate);
    mulps(t, LanesOf<BitsOf(65536.0f)>());
    cvtps2dq(t, t);
    // Takes the high words, which count whole repetitions: 1.25 gives 1 and -0.25 gives 0xffff, so
    // neither equals 0.
    pshuflw(t, t, 0xdd);
    pshufhw(t, t, 0xdd);
    pshufd(t, t, 8);
    movdq2q(result, t);
    pcmpeqw(result, WordsOf<0>());
}

// Moves a copy of the coordinate by the level's halfTexel. When wrapping, the sum may overflow to
// the other side; in the other modes it saturates and stays at the edge. 0xfff0 and 0x20 give 0x10
// when wrapping, otherwise 0xffff.
void PixelStageBuilder::EmitCoordinateStep(
    AsmWords& result, AsmWords& coordinate, TextureLevel& level, int axis, bool isForward)
{
    const Mem64 step = level.Field<Mem64>(offsetof(TextureLevelRecord, halfTexel[0]) + sizeof(uint16_t[4]) * axis);
    movq(result, coordinate);
    if (level.sampler.AddressModeOf(axis) == AddressMode::kWrap) {
        if (isForward)
            paddw(result, step);
        else
            psubw(result, step);
    } else if (isForward) {
        paddusw(result, step);
    } else {
        psubusw(result, step);
    }
}

// ---- the faces of a cube

// The coordinates of the three axes on the faces that the masks choose, from -0.5 to 0.5.
struct FaceMasks {
    explicit FaceMasks(CodeAssembler* assembler)
        : isX(assembler)
        , isY(assembler)
        , isZ(assembler)
        , isNegative(assembler)
    {
    }
    // Each lane is all ones or zero, and each pixel has just one of isX, isY and isZ set.
    AsmFloats isX;
    AsmFloats isY;
    AsmFloats isZ;
    AsmFloats isNegative;
};

// Finds each pixel's face and its place there; s0 and t0 are a second set of coordinates that
// serves only the level.
void PixelStageBuilder::EmitCubeFace(SampledPlace& place, AsmFloats& s0, AsmFloats& t0, VectorRegister& direction)
{
    AsmFloats& x = direction[0];
    AsmFloats& y = direction[1];
    AsmFloats& z = direction[2];
    FaceMasks own(this);

    // The longest component is the major axis; of two alike the later one, in a circle.
    {
        AsmFloats sizes[3];
        for (int i = 0; i < 3; i++) {
            sizes[i].SetAssembler(this);
            movaps(sizes[i], direction[i]);
            andps(sizes[i], LanesOf<kNoSignBit>());
        }
        AsmFloats zAboveX(this);
        AsmFloats yAboveZ(this);
        movaps(zAboveX, sizes[2]);
        cmpnleps(zAboveX, sizes[0]);
        movaps(yAboveZ, sizes[1]);
        cmpnleps(yAboveZ, sizes[2]);
        // This overwrites |x|, so it must follow the comparison of z with x.
        cmpnleps(sizes[0], sizes[1]); // x above y
        movaps(own.isX, zAboveX);
        andnps(own.isX, sizes[0]);
        movaps(own.isY, sizes[0]);
        andnps(own.isY, yAboveZ);
        // What is neither x nor y is z, so every pixel gets a face even when all three are alike.
        // (1, 1, 0) goes to y and (1, 0, 1) to x.
        movaps(own.isZ, own.isX);
        orps(own.isZ, own.isY);
        xorps(own.isZ, LanesOf<kAllOnes>());
    }
    const auto major = [&](AsmFloats& result, FaceMasks& masks) {
        AsmFloats part(this);
        movaps(result, masks.isX);
        andps(result, x);
        movaps(part, masks.isY);
        andps(part, y);
        orps(result, part);
        movaps(part, masks.isZ);
        andps(part, z);
        orps(result, part);
    };
    AsmFloats axis(this);
    major(axis, own);
    // Negative means not above 0, so a major component of 0 counts as negative too.
    movaps(own.isNegative, LanesOf<0>());
    cmpltps(own.isNegative, axis);
    xorps(own.isNegative, LanesOf<kAllOnes>());

    // Faces are numbered +x, -x, +y, -y, +z, -z.
    {
        AsmFloats number(this);
        AsmFloats part(this);
        movaps(number, own.isNegative);
        andps(number, LanesOf<1>());
        movaps(part, own.isY);
        andps(part, LanesOf<2>());
        orps(number, part);
        movaps(part, own.isZ);
        andps(part, LanesOf<4>());
        orps(number, part);
        for (int i = 0; i < 4; i++) {
            if (i)
                pshufd(number, number, 0x39);
            movd(place.faces[i], number);
        }
    }

    // The scale is the reciprocal of the major component with its sign, so it also turns
    // coordinates on negative faces, which the flips allow for. For (2, 1, 0), t is -1 * 0.5 * 0.5
    // = -0.25. The scale is halved in place and is used up.
    const auto coordinates = [&](AsmFloats& s, AsmFloats& t, FaceMasks& masks, AsmFloats& scale) {
        AsmFloats part(this);
        AsmFloats flip(this);
        // s: -z on the faces of x, else x, turned on -y
        movaps(flip, masks.isNegative);
        andps(flip, masks.isY);
        andps(flip, LanesOf<kSignBit>());
        xorps(flip, x);
        movaps(part, masks.isX);
        andnps(part, flip);
        movaps(s, z);
        xorps(s, LanesOf<kSignBit>());
        andps(s, masks.isX);
        orps(s, part);
        // t: z on the faces of y, else -y, turned on the negative ones
        movaps(flip, masks.isNegative);
        andnps(flip, LanesOf<kSignBit>());
        xorps(flip, y);
        movaps(part, masks.isY);
        andnps(part, flip);
        movaps(t, masks.isY);
        andps(t, z);
        orps(t, part);
        mulps(scale, LanesOf<BitsOf(0.5f)>());
        mulps(s, scale);
        mulps(t, scale);
    };

    // For the level, all four pixels lie on the first one's face.
    FaceMasks first(this);
    AsmFloats scale(this);
    const std::pair<AsmFloats*, AsmFloats*> copies[] = { { &first.isX, &own.isX }, { &first.isY, &own.isY },
        { &first.isZ, &own.isZ }, { &first.isNegative, &own.isNegative } };
    for (const auto& [to, from] : copies)
        pshufd(*to, *from, 0);
    // Each pixel is divided by its own component along the shared axis, so that the differences
    // don't jump where the quad crosses an edge of the cube.
    major(scale, first);
    rcpps(scale, scale);
    coordinates(s0, t0, first, scale);

    // One Newton step, 2r - a * r * r, refines the rough result of rcpps: for a = 4 and r = 0.24
    // it gives 0.2496.
    AsmFloats square(this);
    rcpps(scale, axis);
    movaps(square, scale);
    mulps(square, scale);
    mulps(square, axis);
    addps(scale, scale);
    subps(scale, square);
    coordinates(place.coordinates[0], place.coordinates[1], own, scale);
}

// ---- the level

// The logarithm of how many texels one pixel spans, from the coordinates of the four.
void PixelStageBuilder::EmitMipLevel(SampledPlace& place, AsmFloats& u, AsmFloats& v, AsmFloats& q, bool hasBias)
{
    const SamplerRecord& sampler = place.sampler;
    AsmFloats& lod = place.lod;
    // place.lod stays unset here; EmitLevelAddress tests the same filter before reading it.
    if (sampler.mipFilter < MipFilter::kNearest)
        return;
    AsmFloats t(this);
    if (sampler.IsVolume()) {
        for (int axis = 0; axis < 3; axis++) {
            // Along x in the first lane, along y in the second.
            pshufd(t, place.coordinates[axis], 0xdd);
            subps(t, place.coordinates[axis]);
            mulps(t, Mem128(sampler.lodSizes[axis]));
            mulps(t, t);
            if (axis == 0)
                movaps(lod, t);
            else
                addps(lod, t);
        }
        pshufd(t, lod, 0x55);
    } else {
        // u and v of the first pixel, less those to its right and below.
        movaps(lod, u);
        // The lanes become the steps of u along x and y, then those of v along x and y. Once
        // squared, the upper half is added to the lower, giving one squared length for each
        // direction.
        shufps(lod, v, 0x00);
        movaps(t, u);
        shufps(t, v, 0x99);
        subps(lod, t);
        mulps(lod, Mem128(sampler.lodSizes2D));
        mulps(lod, lod);
        movhlps(t, lod);
        addps(lod, t);
        pshufd(t, lod, 1);
    }
    maxss(lod, t);
    // Read as an integer, a float is nearly its logarithm. Half of it, as this is a square.
    cvtdq2ps(lod, lod);
    // 1065353216 is 1.0f read as an integer, and 0x33800000 is 2^-24, half a mantissa step of
    // 2^-23. Four texels to a pixel make a square of 16, or 0x41800000; less 0x3f800000 that is
    // 2^25, so the level is 2.
    subss(lod, ScalarOf<BitsOf(1065353216.0f)>());
    mulss(lod, ScalarOf<0x33800000>());
    if (hasBias)
        addss(lod, q);
    if (sampler.IsCube())
        addss(lod, ScalarOf<BitsOf(-0.15f)>());
    // maxss answers its second operand if the first is not a number, so such a level becomes 0.
    // The upper bound leaves room for adding one and staying below kMaxLevels.
    maxss(lod, ScalarOf<0>());
    minss(lod, ScalarOf<BitsOf(float(SamplerRecord::kMaxLevels - 2))>());
}

// Finds the record of a level and the start of its texels; number is added to the level that lod
// gives. The address of the sampler's table goes into the code as a constant, so the sampler must
// stay where it is.
void PixelStageBuilder::EmitLevelAddress(TextureLevel& level, SampledPlace& place, int number)
{
    const SamplerRecord& sampler = level.sampler;
    if (sampler.mipFilter >= MipFilter::kNearest) {
        // Under the usual rounding mode 1.7 gives level 2 here, while cutting off the fraction
        // gives 1, the lower of two neighbours.
        if (sampler.mipFilter == MipFilter::kNearest)
            cvtss2si(level.record, place.lod);
        else
            cvttss2si(level.record, place.lod);
        imul(level.record, int32_t(sizeof(TextureLevelRecord)));
        add(level.record, int32_t(ToWord(&sampler.levels[number])));
    }
    if (!sampler.IsCube()) {
        mov(level.bases[0], level.Field<Mem32>(0));
        return;
    }
    // The pixels of one quad may lie on different faces, so each gets a base of its own.
    for (int i = 0; i < 4; i++) {
        if (level.record.HasSlot())
            mov(level.bases[i], Mem32(level.record + place.faces[i] * 4));
        else
            mov(level.bases[i], Mem32(TableEntry(sampler.levels[0].faces, place.faces[i], 4)));
    }
}

void PixelStageBuilder::EmitSampledPlace(SampledPlace& place, VectorRegister& coordinates, const TextureLookup& lookup)
{
    const SamplerRecord& sampler = place.sampler;
    AsmFloats& q = coordinates[3];
    if (sampler.IsCube()) {
        AsmFloats s0(this);
        AsmFloats t0(this);
        EmitCubeFace(place, s0, t0, coordinates);
        EmitMipLevel(place, s0, t0, q, lookup.hasBias);
        // s0 and t0 need no such shift, because only their differences count.
        for (int i = 0; i < 2; i++)
            addps(place.coordinates[i], LanesOf<BitsOf(0.5f)>());
        return;
    }
    AsmFloats reciprocal(this);
    if (lookup.isProjected)
        EmitReciprocal(reciprocal, q, false);
    for (int i = 0; i < place.Axes(); i++) {
        movaps(place.coordinates[i], coordinates[i]);
        if (lookup.isProjected)
            mulps(place.coordinates[i], reciprocal);
    }
    // The level must be measured on the divided coordinates, so this comes after the loop.
    EmitMipLevel(place, place.coordinates[0], place.coordinates[1], q, lookup.hasBias);
}

// ---- texels

// The numbers of the four texels in their level. The coordinates are used up.
void PixelStageBuilder::EmitTexelIndexes(AsmInt (&indexes)[4], AsmWords (&coordinates)[3], TextureLevel& level)
{
    using Level = TextureLevelRecord;

    const SamplerRecord& sampler = level.sampler;
    AsmWords& low = coordinates[0];
    AsmWords high(this);
    const auto size
        = [&](int axis) { return level.Field<Mem64>(offsetof(Level, size[0]) + sizeof(uint16_t[4]) * axis); };
    if (sampler.NeedsScaledAddressing() || sampler.IsFloatFormat() || sampler.IsVolume()) {
        // The high half of coordinate times size is the texel's number: 0xc000 of 100 texels gives
        // 75. pmaddwd then multiplies each pair of x and y by the pair in rowStep and adds the
        // products.
        pmulhuw(coordinates[0], size(0));
        pmulhuw(coordinates[1], size(1));
        movq(high, low);
        punpcklwd(low, coordinates[1]);
        punpckhwd(high, coordinates[1]);
        pmaddwd(low, level.Field<Mem64>(offsetof(Level, rowStep)));
        pmaddwd(high, level.Field<Mem64>(offsetof(Level, rowStep)));
    } else {
        // For powers of two, shifts are enough. The row lies above the 16 bits of x, and one shift
        // cuts x to its texel and closes the gap. With widthRest 8, row 3 and x = 0x8000 make
        // 0x38000, then 0x380, which is 3 * 256 + 128.
        psrlw(coordinates[1], level.Field<Mem64>(offsetof(Level, heightRest)));
        movq(high, low);
        punpcklwd(low, coordinates[1]);
        punpckhwd(high, coordinates[1]);
        psrld(low, level.Field<Mem64>(offsetof(Level, widthRest)));
        psrld(high, level.Field<Mem64>(offsetof(Level, widthRest)));
    }
    coordinates[1].Free();
    if (sampler.IsVolume()) {
        AsmWords& slice = coordinates[2];
        AsmWords highSlice(this);
        pmulhuw(slice, size(2));
        movq(highSlice, slice);
        // Zeros widen the slice numbers to 32 bits, in the same pixel order as low and high, so
        // the offsets add lane by lane.
        punpcklwd(slice, WordsOf<0>());
        punpckhwd(highSlice, WordsOf<0>());
        pmaddwd(slice, level.Field<Mem64>(offsetof(Level, sliceStep)));
        pmaddwd(highSlice, level.Field<Mem64>(offsetof(Level, sliceStep)));
        paddd(low, slice);
        paddd(high, highSlice);
        slice.Free();
    }
    movd(indexes[0], low);
    psrlq(low, 32);
    movd(indexes[1], low);
    movd(indexes[2], high);
    psrlq(high, 32);
    movd(indexes[3], high);
    low.Free();
}

// Fetches four texels and turns them from one per pixel into one register per channel, as words.
// Registers of channels that the format lacks hold nothing of use; with two wide channels, blue is
// scratch.
void PixelStageBuilder::EmitFetchTexels(ColourRecord& colour, AsmWords (&coordinates)[3], TextureLevel& level)
{
    const SamplerRecord& sampler = level.sampler;
    AsmInt indexes[4];
    for (AsmInt& index : indexes)
        index.SetAssembler(this);
    EmitTexelIndexes(indexes, coordinates, level);
    const auto texel = [&](int i, int size) { return level.Base(i) + indexes[i] * size; };

    AsmWords& red = colour[0];
    AsmWords& green = colour[1];
    AsmWords& blue = colour[2];
    AsmWords& alpha = colour[3];
    const int texelClass = sampler.TexelClass();
    if (sampler.HasWideChannels() && texelClass == 4) {
        for (int i = 0; i < 4; i++)
            movq(colour[i], Mem64(texel(i, 8)));
        TransposeWords4(red, green, blue, alpha);
        return;
    }
    if (sampler.HasWideChannels() && texelClass == 2) {
        movd(red, Mem32(texel(0, 4)));
        // r0 g0 and r1 g1 become r0 r1 g0 g1; the halves of both such pairs then join by channel.
        punpcklwd(red, Mem64(texel(1, 4)));
        movd(blue, Mem32(texel(2, 4)));
        punpcklwd(blue, Mem64(texel(3, 4)));
        movq(green, red);
        punpckldq(red, blue);
        punpckhdq(green, blue);
        return;
    }
    if (texelClass == 2 || sampler.HasWideChannels()) {
        for (int i = 0; i < 4; i++)
            pinsrw(red, Mem16(texel(i, 2)), i);
        if (texelClass == 2) {
            // The low half of the second channel's word is the first one: less than one step.
            movq(green, red);
            // Both channels belong in the high byte: the first is shifted there, and the second is
            // there already.
            psllw(red, 8);
        }
        return;
    }
    if (texelClass == 1) {
        AsmInt bytes(this);
        AsmInt byte(this);
        movzx(bytes, Mem8(texel(0, 1)));
        for (int i = 1; i < 4; i++) {
            movzx(byte, Mem8(texel(i, 1)));
            shl(byte, 8 * i);
            or_(bytes, byte);
        }
        movd(red, bytes);
        // 0x80 becomes 0x8080 and 0xff becomes 0xffff, so full stays full, which a shift by 8
        // wouldn't give.
        punpcklbw(red, red);
        return;
    }

    // Four bytes each. A byte twice is the word that stands for the same part of 1.
    movd(red, Mem32(texel(0, 4)));
    punpcklbw(red, Mem64(texel(1, 4)));
    movd(green, Mem32(texel(2, 4)));
    punpcklbw(green, Mem64(texel(3, 4)));
    movq(blue, red);
    punpcklwd(red, green);
    punpckhwd(blue, green);
    // Now red holds the first two bytes of all pixels, and blue the others.
    const bool isSigned = sampler.FormatCode() == kX8L8V8U8;
    movq(green, red);
    if (texelClass == 4) {
        // The copy must be made before blue is widened below, which overwrites the fourth bytes.
        movq(alpha, blue);
        punpckhbw(alpha, alpha);
    }
    if (isSigned) {
        // Signed bytes keep their sign bit on top, with zeros below: 0x81 becomes 0x8100. The
        // third byte is still doubled like an unsigned one.
        punpcklbw(red, WordsOf<0>());
        psllw(red, 8);
        punpckhbw(green, WordsOf<0>());
        psllw(green, 8);
    } else {
        punpcklbw(red, red);
        punpckhbw(green, green);
    }
    punpcklbw(blue, blue);
    if (sampler.FormatCode() == kA8R8G8B8 || sampler.FormatCode() == kX8R8G8B8) {
        AsmWords first(this);
        movq(first, red);
        movq(red, blue);
        movq(blue, first);
    }
}

// The counterpart of EmitFetchTexels for channels of 32-bit floats. With one or two channels, some
// of the other registers serve as scratch.
void PixelStageBuilder::EmitFetchFloatTexels(VectorRegister& colour, AsmWords (&coordinates)[3], TextureLevel& level)
{
    AsmInt indexes[4];
    for (AsmInt& index : indexes)
        index.SetAssembler(this);
    EmitTexelIndexes(indexes, coordinates, level);
    const auto texel = [&](int i, int size) { return level.Base(i) + indexes[i] * size; };
    switch (level.sampler.TexelClass()) {
    case 4:
        for (int i = 0; i < 4; i++) {
            // An address can scale an index by 8 at most, so texels of 16 bytes need a shift.
            // movaps faults unless they lie on multiples of 16.
            shl(indexes[i], 4);
            movaps(colour[i], Mem128(texel(i, 1)));
        }
        EmitTranspose4(colour[0], colour[1], colour[2], colour[3]);
        break;
    case 2:
        movq(colour[0], Mem64(texel(0, 8)));
        movhps(colour[0], Mem64(texel(1, 8)));
        movq(colour[2], Mem64(texel(2, 8)));
        movhps(colour[2], Mem64(texel(3, 8)));
        movaps(colour[1], colour[0]);
        // From r0 g0 r1 g1 and r2 g2 r3 g3, 0x88 picks the even lanes and 0xdd the odd ones.
        shufps(colour[0], colour[2], 0x88);
        shufps(colour[1], colour[2], 0xdd);
        break;
    default:
        for (int i = 0; i < 4; i++)
            movss(colour[i], Mem32(texel(i, 4)));
        unpcklps(colour[0], colour[1]);
        unpcklps(colour[2], colour[3]);
        movlhps(colour[0], colour[2]);
    }
}
