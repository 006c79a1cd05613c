/*
 * Decodes the tiles of a JPEG XR image into the macroblocks of one or two planes and hands
 * finished rows to a callback. Spatial data holds whole macroblocks, so rows go through the
 * pipeline while later ones are still being read; data by frequency holds one band per packet, so
 * output starts only after the last packet. Both ways read a tile's quantiser headers first, then
 * choose quantisers for each macroblock before decoding its coefficients. m_macroblockError is
 * shared by all steps: once set, it stops decoding and output, and Decode settles what becomes of
 * it.
 */
#include "codecs/jxr/JxrTileDecoder.h"

#include "runtime/PaintBreak.h"

// The values are also the places of a tile's packets in the index table, so their order is fixed.
enum { kDcBand, kLpBand, kHpBand, kFlexBand };

// A plane with what its current tile uses.
struct JxrTileDecoder::PlaneState {
    PlaneState(const JxrImageHeader& header, JxrPlane& dataPlane, int first, int end)
        : plane(dataPlane)
        , bands(dataPlane)
        , pipeline(header, dataPlane, first, end)
        , output(header, dataPlane, first, end)
        , dc(dataPlane.dc)
        , lp(dataPlane.lp)
        , hp(dataPlane.hp)
    {
    }

    bool HasLp() const { return plane.bands != kJxrDcOnly; }
    bool HasHp() const { return HasLp() && plane.bands != kJxrNoHighPass; }

    JxrPlane& plane;
    JxrBandDecoder bands;
    JxrRowPipeline pipeline;
    JxrOutput output;
    // Start as copies of the plane's sets. A band that is uniform over the plane keeps them;
    // otherwise the tile headers overwrite these copies and leave the plane's alone.
    JxrQuantiserSets dc, lp, hp;
    bool lpIsDc = false;
    // When set, a macroblock reuses the set index stored by its low-pass band instead of reading
    // one.
    bool hpIsLp = false;
};

// The reader must already stand at the start of the tile data, as its position becomes the origin
// of the index table's offsets.
JxrTileDecoder::JxrTileDecoder(BitReader& reader, const JxrImageHeader& header, JxrPlane* const (&planes)[2],
    const std::vector<uint64_t>& indexTable, int selectedRow, RowDone rowDone)
    : m_reader(reader)
    , m_header(header)
    , m_indexTable(indexTable)
    , m_selectedRow(selectedRow)
    , m_rowDone(std::move(rowDone))
    , m_origin(reader.Position())
{
    // The list ends at the first null, so a second plane counts only behind a first one, and
    // m_states[0] is used without a check elsewhere.
    for (int i = 0; i < 2 && planes[i]; i++)
        m_states[i] = std::make_unique<PlaneState>(header, *planes[i], FirstRow(), EndRow());
}

JxrTileDecoder::~JxrTileDecoder() = default;

// Bands can't be told apart by rows, so with them the whole image is put out.
int JxrTileDecoder::FirstRow() const
{
    return m_selectedRow < 0 || m_header.isByFrequency ? 0 : m_header.rows.starts[size_t(m_selectedRow)];
}

// The end is exclusive: with row starts 0, 2, 5 and tile row 1 selected, FirstRow gives 2 and
// EndRow gives 5.
int JxrTileDecoder::EndRow() const
{
    return m_selectedRow < 0 || m_header.isByFrequency ? m_header.MacroblockRows()
                                                       : m_header.rows.starts[size_t(m_selectedRow) + 1];
}

template <class Function> void JxrTileDecoder::ForEachPlane(const Function& function)
{
    for (const auto& state : m_states) {
        if (state)
            function(*state);
    }
}

// Goes through the planes within each macroblock, the order in which their data is interleaved.
// The error is tested only between macroblocks, so after a failure in the first plane the function
// is still called for the second and has to test for itself.
template <class Function> void JxrTileDecoder::ForEachMacroblock(const Tile& tile, int row, const Function& function)
{
    const std::vector<int>& columns = m_header.columns.starts;
    Place place { columns[size_t(tile.column)], row, columns[size_t(tile.column)],
        m_header.rows.starts[size_t(tile.row)], columns[size_t(tile.column) + 1] };
    for (; place.column < place.tileEnd && !m_macroblockError; place.column++)
        ForEachPlane([&](PlaneState& state) { function(state, place); });
}

JxrStatus JxrTileDecoder::AllocateRows(int count)
{
    static constexpr int64_t kMaxMacroblocks = 8388608;
    // The pipeline's own rows are granted at any width. Beyond them the limit is exclusive: 1024
    // columns with 8191 rows pass, with 8192 they don't.
    if (count > JxrRowPipeline::kRowsInWork && int64_t(count) * m_header.MacroblockColumns() >= kMaxMacroblocks)
        return kJxrOutOfRange;
    JxrStatus status = kJxrOk;
    ForEachPlane([&](PlaneState& state) {
        // The first failure is kept, and planes after it aren't allocated.
        if (!status)
            status = state.plane.Allocate(m_header.MacroblockColumns(), count);
    });
    return status;
}

// Entries count bytes from m_origin, the reader counts bits. The clamp comes before the
// multiplication, since an entry of 2^61 times 8 would wrap to 0 in 64 bits and land on the
// origin.
JxrStatus JxrTileDecoder::SeekTo(size_t entry)
{
    if (entry >= m_indexTable.size())
        return kJxrOutOfRange;
    // Whatever lies behind the end reads the same.
    m_reader.Seek(m_origin + size_t(std::min<uint64_t>(m_indexTable[entry], INT32_MAX)) * 8);
    return kJxrOk;
}

JxrStatus JxrTileDecoder::Decode()
{
    // Both ways return kJxrOk when m_macroblockError stopped them. An overrun, kJxrMalformed,
    // therefore ends the output early and still answers kJxrOk.
    const JxrStatus status = m_header.isByFrequency ? DecodeByFrequency() : DecodeSpatial();
    // Runs that lead out of a high-pass block are told at once, other damage isn't.
    return !status && m_macroblockError == kJxrOutOfRange ? m_macroblockError : status;
}

// False when no more output may come.
bool JxrTileDecoder::Run(int row)
{
    // Recorded as kJxrOutOfRange because that is the one macroblock error Decode passes on; an
    // interrupted image would otherwise answer kJxrOk.
    if (!m_macroblockError && PaintBreak::IsDueHere())
        m_macroblockError = kJxrOutOfRange;
    int done = -1;
    ForEachPlane([&](PlaneState& state) {
        // A negative answer means that no row is finished yet. The planes step through the same
        // rows, and the last one's answer stands for both.
        done = state.pipeline.Step(row);
        if (done >= 0 && !m_macroblockError)
            m_macroblockError = state.output.Format(done);
    });
    // Called only after every plane has formatted the row, so the receiver gets matching outputs.
    if (done >= 0 && !m_macroblockError)
        m_rowDone(done, { &m_states[0]->output, m_states[1] ? &m_states[1]->output : nullptr });
    return !m_macroblockError;
}

// --- Whole macroblocks

JxrStatus JxrTileDecoder::DecodeSpatial()
{
    const int tileColumns = m_header.columns.Count();
    // Tiles side by side are found through the index table; a single column can be read straight
    // on.
    if (tileColumns > 1 && !m_header.hasIndexTable)
        return kJxrMalformed;
    // A tile is decoded from top to bottom before its neighbour, so with several columns the rows
    // of the tallest tile row must all be held until the last column fills them.
    const int kept = tileColumns > 1 ? m_header.rows.Largest() : 0;
    if (const JxrStatus status = AllocateRows(kept + JxrRowPipeline::kRowsInWork))
        return status;
    for (int tileRow = 0; tileRow < m_header.rows.Count(); tileRow++) {
        if (m_selectedRow >= 0 && tileRow != m_selectedRow)
            continue;
        for (int tileColumn = 0; tileColumn < tileColumns; tileColumn++) {
            if (m_header.hasIndexTable) {
                if (const JxrStatus status = SeekTo(size_t(tileRow) * size_t(tileColumns) + size_t(tileColumn)))
                    return status;
            }
            if (const JxrStatus status = DecodeSpatialTile({ tileColumn, tileRow }))
                return status;
            if (m_macroblockError)
                return kJxrOk;
        }
        // Without an index table the next tile is read from here, and it starts on a whole byte.
        m_reader.AlignToByte();
    }
    // The tile loop runs a row only when it starts the next, so the last row is still due. Three
    // more steps let the pipeline finish what it holds back: with EndRow 10 these are rows 9 to
    // 12.
    for (int row = EndRow() - 1; row < EndRow() + 3; row++) {
        if (!Run(row))
            break;
    }
    return kJxrOk;
}

JxrStatus JxrTileDecoder::DecodeSpatialTile(const Tile& tile)
{
    m_reader.Skip(32); // the start code
    m_trim = m_header.trimsFlexBits ? int(m_reader.Read(4)) : 0;
    // The headers follow one another in the data in this order, which also lets the low-pass sets
    // be copied from DC and the high-pass sets from low-pass.
    ForEachPlane([&](PlaneState& state) {
        ReadDcHeader(state);
        if (state.HasLp())
            ReadLpHeader(state);
        if (state.HasHp())
            ReadHpHeader(state);
        state.bands.StartTile();
    });
    const bool isLast = tile.column + 1 == m_header.columns.Count();
    for (int row = m_header.rows.starts[size_t(tile.row)]; row < m_header.rows.starts[size_t(tile.row) + 1]; row++) {
        // The rows above are whole only when the last tile beside them is.
        if (isLast && row > FirstRow() && !Run(row - 1))
            return kJxrOk;
        // There may be fewer rows of storage than rows in the image, so a row can hold old values.
        // Only the first column clears it; later ones would wipe the tiles to their left.
        if (tile.column == 0)
            ForEachPlane([&](PlaneState& state) { state.plane.ClearRow(row); });
        ForEachMacroblock(tile, row, [&](PlaneState& state, const Place& place) { DecodeMacroblock(state, place); });
        // Behind its end the data would go on for as long as the image is large.
        if (!m_macroblockError && m_reader.Overrun())
            m_macroblockError = kJxrMalformed;
        if (m_macroblockError)
            return kJxrOk;
    }
    return kJxrOk;
}

void JxrTileDecoder::DecodeMacroblock(PlaneState& state, const Place& place)
{
    if (m_macroblockError)
        return;
    // The set indices lie ahead of the coefficients, so all quantisers are chosen before the first
    // band is decoded.
    ChooseDcQuantisers(state, place);
    if (state.HasLp())
        ChooseLpQuantisers(state, place);
    if (state.HasHp())
        ChooseHpQuantisers(state, place);
    state.bands.DecodeDc(m_reader, place);
    if (state.HasLp())
        m_macroblockError = state.bands.DecodeLp(m_reader, place);
    // Needed for a plane with DC only as well, so it isn't tied to HasLp.
    state.bands.PredictLp(place);
    if (!state.HasHp() || m_macroblockError)
        return;
    // -1 says that no flexible bits are mixed in; 0 can't, being a valid trim in the range 0 to
    // 15.
    m_macroblockError = state.bands.DecodeHp(m_reader, place, state.plane.bands == kJxrNoFlexBits ? -1 : m_trim);
    state.bands.PredictHp(place);
}

// --- Bands

JxrStatus JxrTileDecoder::DecodeByFrequency()
{
    const int bands = m_states[0]->plane.bands;
    if (bands > 4)
        return kJxrOutOfRange;
    // Each band passes over the image again, so every row needs storage of its own until the end.
    if (const JxrStatus status = AllocateRows(m_header.MacroblockRows()))
        return status;
    // A bands value of 4 passes the check above but reads no packets.
    for (int band = 0; band < (bands < 4 ? JxrBandCount(bands) : 0); band++) {
        for (int tileRow = 0; tileRow < m_header.rows.Count(); tileRow++) {
            if (m_selectedRow >= 0 && tileRow != m_selectedRow)
                continue;
            for (int tileColumn = 0; tileColumn < m_header.columns.Count(); tileColumn++) {
                if (const JxrStatus status = DecodePacket({ tileColumn, tileRow }, band))
                    return status;
                if (m_macroblockError)
                    return kJxrOk;
            }
        }
    }
    // Covers the whole image even when one tile row is selected, matching FirstRow and EndRow,
    // with three steps more to empty the pipeline.
    for (int row = 0; row < m_header.MacroblockRows() + 3; row++) {
        if (!Run(row))
            break;
    }
    return kJxrOk;
}

JxrStatus JxrTileDecoder::DecodePacket(const Tile& tile, int band)
{
    const int bandCount = JxrBandCount(m_states[0]->plane.bands);
    // A tile's bands are neighbours in the table: with 4 bands and 3 columns, band 2 of the tile
    // in row 1, column 2 has entry 4 * (1 * 3 + 2) + 2 = 22.
    const size_t entry = size_t(bandCount) * (size_t(tile.row) * size_t(m_header.columns.Count()) + size_t(tile.column))
        + size_t(band);
    // Also proves entry to be in range for the direct look into the table below.
    if (const JxrStatus status = SeekTo(entry))
        return status;
    // A tile may have no flexible bits; its high-pass band is finished all the same.
    const bool isAbsent = band == kFlexBand && m_indexTable[entry] >> 63;
    if (!isAbsent) {
        // Either way 32 bits are passed: the DC packet's are skipped unread, the others must begin
        // with 24 bits of value 1.
        if (band != kDcBand && m_reader.Read(24) != 1)
            return kJxrOutOfRange;
        m_reader.Skip(band == kDcBand ? 32 : 8);
    }
    m_trim = band == kFlexBand && !isAbsent && m_header.trimsFlexBits ? int(m_reader.Read(4)) : 0;
    ForEachPlane([&](PlaneState& state) {
        if (band == kDcBand)
            ReadDcHeader(state);
        else if (band == kLpBand && state.HasLp())
            ReadLpHeader(state);
        else if (band == kHpBand && state.HasHp())
            ReadHpHeader(state);
        state.bands.StartTile();
    });
    for (int row = m_header.rows.starts[size_t(tile.row)]; row < m_header.rows.starts[size_t(tile.row) + 1]; row++) {
        ForEachMacroblock(tile, row, [&](PlaneState& state, const Place& place) {
            // The high-pass packet left prediction to this pass, so it has to run even though
            // there is nothing to read.
            if (isAbsent)
                state.bands.PredictHp(place);
            else if (!m_macroblockError)
                DecodeBand(state, place, band);
        });
        if (!m_macroblockError && !isAbsent && m_reader.Overrun())
            m_macroblockError = kJxrMalformed;
    }
    return kJxrOk;
}

// Prediction runs once for each macroblock, after the last band that adds to its coefficients:
// low-pass prediction after DC if there is nothing more, otherwise after low-pass; high-pass
// prediction after the high-pass band, or after the flexible bits if the plane has them. The
// number of packets comes from the first plane, so each case checks what this plane has.
void JxrTileDecoder::DecodeBand(PlaneState& state, const Place& place, int band)
{
    switch (band) {
    case kDcBand:
        ChooseDcQuantisers(state, place);
        state.bands.DecodeDc(m_reader, place);
        if (!state.HasLp())
            state.bands.PredictLp(place);
        break;
    case kLpBand:
        if (!state.HasLp())
            break;
        ChooseLpQuantisers(state, place);
        m_macroblockError = state.bands.DecodeLp(m_reader, place);
        state.bands.PredictLp(place);
        break;
    case kHpBand:
        if (!state.HasHp())
            break;
        ChooseHpQuantisers(state, place);
        m_macroblockError = state.bands.DecodeHp(m_reader, place, -1);
        if (state.plane.bands == kJxrNoFlexBits)
            state.bands.PredictHp(place);
        break;
    case kFlexBand:
        if (state.HasHp() && state.plane.bands != kJxrNoFlexBits) {
            state.bands.RefineHp(m_reader, place, m_trim);
            state.bands.PredictHp(place);
        }
        break;
    }
}

// --- Quantisers: those of the plane, or the tile's own

void JxrTileDecoder::ReadDcHeader(PlaneState& state)
{
    // DC has a single set per tile, which is why ChooseDcQuantisers takes set 0.
    if (!state.plane.hasUniformDc)
        JxrReadQuantisers(m_reader, state.plane.channels, 1, state.dc);
}

void JxrTileDecoder::ReadLpHeader(PlaneState& state)
{
    if (state.plane.hasUniformLp)
        return;
    state.lpIsDc = m_reader.ReadFlag();
    // Four bits plus one give 1 to 16 sets.
    if (state.lpIsDc)
        state.lp = state.dc;
    else
        JxrReadQuantisers(m_reader, state.plane.channels, int(m_reader.Read(4)) + 1, state.lp);
}

void JxrTileDecoder::ReadHpHeader(PlaneState& state)
{
    if (state.plane.hasUniformHp)
        return;
    state.hpIsLp = m_reader.ReadFlag();
    if (state.hpIsLp)
        state.hp = state.lp;
    else
        JxrReadQuantisers(m_reader, state.plane.channels, int(m_reader.Read(4)) + 1, state.hp);
}

void JxrTileDecoder::ChooseDcQuantisers(PlaneState& state, const Place& place)
{
    // Stored in the macroblock because the next tile's header may overwrite state.dc.
    for (int channel = 0; channel < state.plane.channels; channel++)
        state.plane.At(channel, place.column, place.row).dcQuantiser = state.dc.quantisers[0][channel];
}

void JxrTileDecoder::ChooseLpQuantisers(PlaneState& state, const Place& place)
{
    // An index is in the data only if there is a choice, and one serves all channels. The mask
    // below keeps it within the 16 possible sets.
    const int set = state.lp.count > 1 ? JxrReadSetIndex(m_reader, state.lp.count) : 0;
    for (int channel = 0; channel < state.plane.channels; channel++) {
        JxrMacroblock& macroblock = state.plane.At(channel, place.column, place.row);
        macroblock.lpSet = uint8_t(set);
        macroblock.lpQuantiser = state.lp.quantisers[set & 15][channel];
    }
}

void JxrTileDecoder::ChooseHpQuantisers(PlaneState& state, const Place& place)
{
    int set = 0;
    // With sets shared with low-pass no index is read here, so ChooseLpQuantisers must have stored
    // lpSet for this macroblock before.
    if (state.hp.count > 1)
        set = state.hpIsLp ? state.plane.At(0, place.column, place.row).lpSet
                           : JxrReadSetIndex(m_reader, state.hp.count);
    for (int channel = 0; channel < state.plane.channels; channel++)
        state.plane.At(channel, place.column, place.row).hpQuantiser = state.hp.quantisers[set & 15][channel];
}
