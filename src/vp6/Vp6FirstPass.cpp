#include "vp6/Vp6FirstPass.h"

#include "windows.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

static constexpr double Vp6FirstPassRecord::*kValues[] = { &Vp6FirstPassRecord::bits, &Vp6FirstPassRecord::squareBits,
    &Vp6FirstPassRecord::interError, &Vp6FirstPassRecord::intraError, &Vp6FirstPassRecord::motion,
    &Vp6FirstPassRecord::varianceX, &Vp6FirstPassRecord::varianceY, &Vp6FirstPassRecord::moving,
    &Vp6FirstPassRecord::newMotion, &Vp6FirstPassRecord::fromGolden };

void Vp6FirstPassRecord::Add(const Vp6FirstPassRecord& other)
{
    count++;
    key += other.key;
    golden += other.golden;
    for (double Vp6FirstPassRecord::*value : kValues)
        this->*value += other.*value;
}

void Vp6FirstPassRecord::Divide()
{
    for (double Vp6FirstPassRecord::*value : kValues)
        this->*value /= std::max(count, 1);
}

void Vp6FirstPassRecord::SetMotion(const Vp6FrameAnalysis& analysis, int macroblocks)
{
    const double vectors = double(std::max<int64_t>(analysis.vectors, 1));
    const auto variance = [&](int64_t squares, int64_t sum) {
        return (vectors * double(squares) - double(sum) * double(sum)) / (vectors * vectors);
    };
    const auto percent = [&](int64_t part) { return double(part * 100 / std::max(macroblocks, 1)); };
    motion = double(std::max(analysis.sizeX, analysis.sizeY)) / vectors;
    varianceX = variance(analysis.squaresX, analysis.sumX);
    varianceY = variance(analysis.squaresY, analysis.sumY);
    const uint32_t* modes = analysis.modes;
    const int64_t known = int64_t(macroblocks) - modes[kIntra] - modes[kInterNewMv] - modes[kInterFourMv];
    moving = percent(known);
    newMotion = percent(known - modes[kInterNoMv] - modes[kGoldenNoMv]);
    fromGolden
        = percent(int64_t(modes[kGoldenNoMv]) + modes[kGoldenNewMv] + modes[kGoldenNearest] + modes[kGoldenNear]);
}

// ---- Files

Vp6StatisticsFiles::Vp6StatisticsFiles(const Vp6EncoderSettings& settings)
{
    snprintf(frames, sizeof(frames), "%s", settings.FirstPassFile);
    snprintf(means, sizeof(means), "%s.sst", settings.FirstPassFile);
}

bool Vp6FirstPass::NameFile(Vp6EncoderSettings& settings, const char* name)
{
    char folder[MAX_PATH + 1];
    const DWORD length = GetTempPathA(sizeof(folder), folder);
    if (!length || length >= sizeof(folder))
        return false;
    const bool isEnded = folder[length - 1] == '\\';
    const int written
        = snprintf(settings.FirstPassFile, sizeof(settings.FirstPassFile), "%s%s%s", folder, isEnded ? "" : "\\", name);
    return written > 0 && size_t(written) < sizeof(settings.FirstPassFile);
}

void Vp6FirstPass::DeleteFiles(const Vp6EncoderSettings& settings)
{
    constexpr int kFirstSecondPass = 4; // of the modes
    if (settings.Mode < kFirstSecondPass || !settings.DeleteFirstPassFiles || !*settings.FirstPassFile)
        return;
    const Vp6StatisticsFiles files(settings);
    DeleteFileA(files.means);
    DeleteFileA(files.frames);
}

Vp6FirstPass::~Vp6FirstPass()
{
    Close();
}

void Vp6FirstPass::Close()
{
    if (m_means && m_summary.count) {
        m_summary.Divide();
        WriteLine(m_means, m_summary);
    }
    delete std::exchange(m_lines, nullptr);
    delete std::exchange(m_means, nullptr);
    FixedFree(std::exchange(m_records, nullptr));
    m_summary = {};
    m_count = 0;
}

void Vp6FirstPass::OpenForWriting(const Vp6StatisticsFiles& files)
{
    static constexpr char kHeader[] = "                #      key   golden      bits/mb   sq bits/mb        Inter      "
                                      "  Intra       Motion         VarX"
                                      "         VarY      %Motion   %NewMotion      %Golden \n";
    Close();
    m_lines = m_files.OpenWrite(ZyrelFileString(files.frames), PlatformFileSystem::kCreate, false);
    m_means = m_lines ? m_files.OpenWrite(ZyrelFileString(files.means), PlatformFileSystem::kCreate, false) : nullptr;
    if (!m_means) {
        delete std::exchange(m_lines, nullptr);
        return;
    }
    m_lines->Write(kHeader, sizeof(kHeader) - 1);
    m_means->Write(kHeader, sizeof(kHeader) - 1);
}

void Vp6FirstPass::WriteLine(OutputStream* file, const Vp6FirstPassRecord& record)
{
    char line[400];
    int length
        = snprintf(line, sizeof(line), "%8d %8d %8d %8d ", record.frame, record.count, record.key, record.golden);
    for (double Vp6FirstPassRecord::*value : kValues)
        length += snprintf(line + length, sizeof(line) - size_t(length), "%12.04f ", std::min(record.*value, 1e12));
    line[length++] = '\n';
    file->Write(line, uint32_t(length));
}

void Vp6FirstPass::Write(const Vp6FirstPassRecord& record)
{
    if (!m_lines)
        return;
    m_summary.Add(record);
    WriteLine(m_lines, record);
}

static bool ReadLine(const char*& text, Vp6FirstPassRecord& record)
{
    char* end;
    for (int Vp6FirstPassRecord::*number : { &Vp6FirstPassRecord::frame, &Vp6FirstPassRecord::count,
             &Vp6FirstPassRecord::key, &Vp6FirstPassRecord::golden }) {
        record.*number = int(strtol(text, &end, 10));
        if (end == text)
            return false;
        text = end;
    }
    for (double Vp6FirstPassRecord::*value : kValues) {
        record.*value = strtod(text, &end);
        if (end == text || !std::isfinite(record.*value))
            return false;
        text = end;
    }
    return true;
}

bool Vp6FirstPass::OpenForReading(const Vp6StatisticsFiles& files)
{
    Close();
    const auto read = [&](const char* path, uint8_t*& bytes, const char*& text) {
        uint32_t size = 0;
        bytes = m_files.ReadFileContents(ZyrelFileString(path), size);               // with a 0 behind them
        text = bytes ? strchr(reinterpret_cast<const char*>(bytes), '\n') : nullptr; // behind the header
        return text != nullptr;
    };
    uint8_t* contents[2] = {};
    const char* text;
    bool done = read(files.means, contents[0], text) && ReadLine(text, m_summary) && m_summary.count > 0
        && read(files.frames, contents[1], text);
    if (done) {
        size_t lines = 0;
        for (const char* at = text; (at = strchr(at, '\n')); at++)
            lines++;
        m_records = static_cast<Vp6FirstPassRecord*>(
            FixedAlloc(sizeof(Vp6FirstPassRecord) * (lines + 1), kZeroFill | kMayFail));
        while (m_records && size_t(m_count) < lines && ReadLine(text, m_records[m_count]))
            m_count++;
        done = m_count > 0;
    }
    FixedFree(contents[0]);
    FixedFree(contents[1]);
    return done;
}

// ---- The second pass

static constexpr double kLittle = 0.00001; // added to what may be 0

void Vp6SecondPass::Start(const Vp6FirstPass& statistics, const Vp6EncoderSettings& settings, int macroblocks,
    Vp6RateControl& rate, bool isUnderWay)
{
    const int finestStart = isUnderWay ? 63 : 50;
    *this = {};
    m_records = statistics.GetRecords();
    m_count = statistics.GetCount();
    m_settings = &settings;
    m_macroblocks = macroblocks;
    const Vp6FirstPassRecord& summary = statistics.GetSummary();
    const double load = summary.bits * macroblocks * rate.frameRate / double(rate.bitsPerSecond);
    const double size = std::log(std::max(load, kLittle));
    const double start = isUnderWay ? 63 - (size / std::log(1.05) + 37.5) : 32 - (size / std::log(1.04) + 1.5);
    m_baseQuantiser = rate.nominal;
    m_startQuantiser
        = std::min(int(std::clamp<double>(start, rate.nominal, std::max(rate.ceiling, rate.nominal))), finestStart);
    rate.nominal = rate.floor = m_startQuantiser;
    if (!isUnderWay)
        rate.smoothed = rate.averageInter = m_startQuantiser;
    m_bitsLeft = double(summary.count) * double(rate.configuredBitsPerSecond) / rate.frameRate;
    m_errorLeft = summary.count * summary.interError;
}

Vp6SecondPass::Plan Vp6SecondPass::PlanFrame(Vp6RateControl& rate, int goldenCountdown, int goldenInterval)
{
    Plan plan;
    m_decay = 4;
    if (m_next >= m_count)
        return plan;
    const Vp6FirstPassRecord& record = m_records[m_next++];
    if (m_framesLeft > 0) {
        if (!goldenCountdown)
            PlanGolden(rate, goldenInterval, plan);
    } else {
        plan.wantsKey = true;
        PlanSection(rate);
        plan.isPlannedKey = m_continues;
    }
    m_errorLeft -= record.interError;
    m_framesLeft--;
    return plan;
}

void Vp6SecondPass::PlanGolden(Vp6RateControl& rate, int goldenInterval, Plan& plan) const
{
    constexpr int kLookAhead = 4;
    constexpr int kLeastLeft = 3; // frames, for a refresh to be worth it
    Vp6FirstPassRecord ahead;
    for (int i = m_next + 1; ahead.count < kLookAhead; i++) {
        if (i >= m_count)
            return;
        ahead.Add(m_records[i]);
        i += m_records[i].golden != 0;
    }
    ahead.Divide();
    const int golden = int(ahead.fromGolden);
    const double gain = std::trunc(std::min(ahead.intraError * 100 / (ahead.interError + kLittle), 1e6));
    int64_t boost = int64_t(ahead.newMotion * gain * 0.01);
    boost = boost * Vp6RateControl::GoldenShareFactor(golden) / 16 * Vp6RateControl::GoldenWeight(rate.smoothed) / 1000;
    if (ahead.newMotion <= 25 || ahead.motion > 16)
        return;
    const double usual
        = double(rate.bitsPerInterFrame) * goldenInterval * 100 / (double(boost) + 100 * goldenInterval + kLittle);
    plan.goldenBoost = boost;
    plan.target = int64_t(usual + double(boost) * usual / 100);
    plan.refreshesGolden = m_framesLeft > kLeastLeft;
    const int interval = int(ahead.motion) ? 48 / int(ahead.motion) : 8;
    plan.goldenInterval = interval >= 9 ? 8 : std::max(interval, 4);
}

void Vp6SecondPass::PlanSection(Vp6RateControl& rate)
{
    m_continues = std::exchange(m_wasCut, false);
    m_framesLeft = FindSectionEnd();
    m_decay = MeasureDecay(m_framesLeft);
    Vp6FirstPassRecord section;
    for (int i = m_next; i < m_count && section.count < m_framesLeft - 1; i++)
        section.Add(m_records[i]);
    section.Divide();
    ShareBits(section, rate);
}

// Where the picture changes as a whole, or where a section gets too long. The frames up to there.
int Vp6SecondPass::FindSectionEnd()
{
    constexpr int kNoScenes = 101; // as a threshold
    const int limit = std::max(m_settings->ForceKeyFrameEvery, 1);
    int length = 1;
    int i = m_next;
    for (; i < m_count; i++) {
        const Vp6FirstPassRecord& record = m_records[i];
        const Vp6FirstPassRecord& before = m_records[i - 1];
        const auto differs = [](double a, double b) { return std::abs(a - b) > 0.4 * (b + kLittle); };
        if (m_settings->AutoKeyFrameThreshold < kNoScenes && record.key
            && length > m_settings->MinimumDistanceToKeyFrame
            && (differs(before.interError, record.interError) || differs(before.intraError, record.intraError)
                || record.interError * 6 > record.intraError * 5))
            break;
        if (i + 1 < m_count && m_records[i + 1].interError + 2000 < m_records[i + 1].intraError && record.key)
            break;
        if (++length > 2 * limit) {
            m_wasCut = true;
            return limit;
        }
    }
    if (i == m_count)
        length++;
    if (length > limit) {
        length /= 2;
        m_wasCut = true;
    }
    return length;
}

int Vp6SecondPass::MeasureDecay(int length) const
{
    constexpr int kLeastLength = 4;
    if (length < kLeastLength)
        return 0;
    double share = 1;
    double sum = 0;
    for (int i = m_next; i < std::min(m_count, m_next + kLeastLength); i++) {
        const Vp6FirstPassRecord& record = m_records[i];
        const double gain = record.intraError - record.interError;
        share *= gain / (record.intraError + kLittle);
        sum += gain * share;
        if (share < 0.1 || record.intraError < 200)
            break;
    }
    return int(std::clamp(sum, 0.0, 1e6)) / 180;
}

void Vp6SecondPass::ShareBits(const Vp6FirstPassRecord& section, Vp6RateControl& rate) const
{
    const double configured = double(rate.configuredBitsPerSecond);
    double share = configured;
    if (section.count > 1)
        share = section.interError / std::max(m_errorLeft, kLittle) * m_bitsLeft * rate.frameRate;
    if (const int bias = m_settings->TwoPassVBRBias)
        share = configured * (100 - bias) / 100 + share * bias / 100;
    share = std::max(std::min(share, configured * m_settings->TwoPassVBRMaxSection / 100),
        configured * m_settings->TwoPassVBRMinSection / 100);
    if (m_settings->TwoPassVBREnabled != 1) {
        // No more than the buffer stands.
        const double frames = section.count + m_decay / 16.0 + kLittle;
        const double refill
            = configured / rate.frameRate * rate.maxAllowedDatarate / 100 * section.count + double(rate.limitedLevel);
        const auto bound
            = [&](double rest) { return std::max(rate.frameRate * (refill - rest) / frames, configured / 3); };
        share = std::min(share, bound(double(rate.optimalLevel) / 4));
        share = std::max(share, bound(double(rate.maximumLevel)));
        const double load = rate.frameRate * double(m_macroblocks) * section.bits / std::max(share, 1.0);
        const double quantiser = 32 - (std::log(std::max(load, kLittle)) / std::log(1.04) + 0.5);
        rate.nominal = rate.floor = quantiser < m_startQuantiser
            ? std::max(int(std::max(quantiser, 0.0)), m_baseQuantiser)
            : m_startQuantiser;
    }
    rate.SetRate(int64_t(share));
}
