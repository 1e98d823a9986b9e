/*
 * Tests where the statistics and histograms of a band come from, how long they are kept and what
 * is stored with the image. The fixture makes small ramps with one NoData pixel and listens for
 * scans, so a test can tell an answer that was kept from one that was computed. Results are
 * compared with values worked out directly from the pixels, or written and read with GDAL as
 * another program would. Where a test is about the file, it opens the image again or lets go of
 * its objects first.
 */
#include <vexa/dataset_edit.h>
#include <vexa/events.h>
#include <vexa/statistics.h>

#include "dataset/test_ramps.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"

#include <gdal_priv.h>

#include <cmath>
#include <numeric>

namespace vexa {
namespace {

using Numbers = std::vector<double>;

// The order is minimum, maximum, mean, standard deviation, and the tests index the result
// accordingly: [1] is the maximum. Statistics that aren't valid fail the test.
Numbers numbersOf(IRasterStatistics* statistics) {
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
    VARIANT_BOOL valid = VARIANT_FALSE;
    check(statistics->get_Minimum(&minimum));
    check(statistics->get_Maximum(&maximum));
    check(statistics->get_Mean(&mean));
    check(statistics->get_StandardDeviation(&deviation));
    check(statistics->get_IsValid(&valid));
    EXPECT_TRUE(valid);
    return {minimum, maximum, mean, deviation};
}
Numbers statisticsOf(const Ref<IRasterBand>& band) {
    Ref<IRasterStatistics> statistics;
    check(band->get_Statistics(statistics.out()));
    // An empty list stands for a band without statistics.
    return statistics ? numbersOf(statistics.get()) : Numbers();
}

// The range goes from the lower edge of the first bin to the upper edge of the last, so the width
// of a bin is the range divided by the number of counts.
struct Histogram {
    Numbers counts;
    double minimum = 0, maximum = 0;
};
Histogram histogramOf(const Ref<IRasterBand>& band) {
    Ref<IRasterHistogram> object;
    check(band->get_Histogram(object.out()));
    Histogram histogram;
    Variant counts;
    int32_t bins = 0;
    check(object->get_Counts(counts.out()));
    // The counts and the range come from two interfaces of the same object, so the number of bins
    // is checked against the counts.
    check(object.query<IRasterHistogramImpl>()->GetRange(&bins, &histogram.minimum, &histogram.maximum));
    histogram.counts = counts.list<double>();
    EXPECT_EQ(histogram.counts.size(), static_cast<size_t>(bins));
    return histogram;
}

// Only asks what is there and starts no scan, so it can be used between the checks of the
// watcher's count.
std::pair<bool, bool> has(const Ref<IRasterBand>& band) {  // statistics, a histogram
    VARIANT_BOOL statistics = VARIANT_FALSE, histogram = VARIANT_FALSE;
    check(band->HasStatistics(&statistics));
    check(band.query<IRasterBandImpl>()->HasHistogram(&histogram));
    return {statistics != 0, histogram != 0};
}

// Counts the scans of this thread, and stops them if it is told to.
class Watcher final : public Object<Watcher, IRasterStatusEvent> {
public:
    // The comma operator counts the scan and still returns S_OK, which lets it go on.
    HRESULT Start(int32_t, int32_t) override { return ++scans, S_OK; }
    // E_ABORT ends the scan that is running; the band's methods then return E_SCAN_STOPPED.
    HRESULT Step(int32_t) override { return stops ? E_ABORT : S_OK; }
    HRESULT Stop() override { return S_OK; }
    int scans = 0;
    bool stops = false;
};

// Connects the watcher to the status events before each test and disconnects it afterwards.
// Without Unadvise it would stay connected beyond its test.
class BandStatisticsTest : public RampFolder {
protected:
    void SetUp() override {
        RampFolder::SetUp();
        // The RasterStatus object is let go at the end of this statement, yet the watcher hears of
        // later scans. The connection point therefore mustn't depend on this one object.
        check(create<IConnectionPointContainer>(classes::RasterStatus)
                  ->FindConnectionPoint(IRasterStatusEvent::iid, point_.out()));
        check(point_->Advise(Ref<IRasterStatusEvent>(watcher).get(), &cookie_));
    }
    void TearDown() override {
        check(point_->Unadvise(cookie_));
        RampFolder::TearDown();
    }
    Ref<IRasterBand> bandOf(const Ref<IRasterDataset>& dataset, int32_t index = 0) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(index, band.out()));
        return band;
    }
    // Changes a single pixel, in column 7 of the first row. That isn't the NoData pixel, which is
    // in column 5, so the write replaces a value that counts in the statistics.
    static void write(const Ref<IRasterBand>& band, rstPixelType type, double value) {
        const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, type});
        // The view has the element type of the block, so the value is converted to that type
        // before it is stored.
        visitPlane(planeOf(block.get(), 0),
                   [&](auto view) { view.at(0, 0) = static_cast<typename decltype(view)::Value>(value); });
        check(band.query<IRawPixels>()->Write(newPnt(7, 0).get(), block.get()));
    }

    // The namespace is needed because the make of the fixture, which makes images, hides the
    // function that makes objects.
    const Ref<Watcher> watcher = vexa::make<Watcher>();

private:
    Ref<IConnectionPoint> point_;
    uint32_t cookie_ = 0;
};

TEST_F(BandStatisticsTest, ComeFromTheFileWhereOthersStoredThem) {
    make("a.tif", 3);
    {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
        // The fine histogram has 512 bins of 3 pixels, more than a host is given, and the coarse
        // one has so few that it can be passed on as it is.
        std::vector<GUIntBig> fine(512, 3), coarse{5, 0, 7};
        // The second band gets statistics and a histogram, the third only a histogram and the
        // first nothing, so that each is seen to be reported separately.
        ASSERT_EQ(file->GetRasterBand(2)->SetStatistics(1, 90, 40, 2.5), CE_None);
        ASSERT_EQ(file->GetRasterBand(2)->SetDefaultHistogram(0.5, 3.5, 3, coarse.data()), CE_None);
        ASSERT_EQ(file->GetRasterBand(3)->SetDefaultHistogram(-0.5, 511.5, 512, fine.data()), CE_None);
    }
    // Opened only after GDAL has closed the file, so that everything it stored is on disk.
    const Ref<IRasterDataset> dataset = open("a.tif");
    const Ref<IRasterBand> second = bandOf(dataset, 1), third = bandOf(dataset, 2);
    EXPECT_EQ(has(bandOf(dataset)), std::pair(false, false));
    EXPECT_EQ(has(second), std::pair(true, true));
    EXPECT_EQ(has(third), std::pair(false, true));
    EXPECT_EQ(statisticsOf(second), (Numbers{1, 90, 40, 2.5}));
    const Histogram coarse = histogramOf(second), fine = histogramOf(third);
    EXPECT_EQ(coarse.counts, (Numbers{5, 0, 7}));
    EXPECT_EQ(std::pair(coarse.minimum, coarse.maximum), std::pair(0.5, 3.5));
    // Neighbouring bins are joined in pairs: 512 bins of 3 become 256 bins of 6. The sum stays
    // 1536 and so does the range.
    EXPECT_EQ(fine.counts.size(), 256u) << "hosts work with as many bins";
    EXPECT_EQ(std::accumulate(fine.counts.begin(), fine.counts.end(), 0.0), 512 * 3);
    EXPECT_EQ(fine.counts[100], 6);
    EXPECT_EQ(std::pair(fine.minimum, fine.maximum), std::pair(-0.5, 511.5));
    // All the answers above came from what was stored, without reading the pixels.
    EXPECT_EQ(watcher->scans, 0);
}

TEST_F(BandStatisticsTest, AreFoundByOneScanAndKeptUntilThePixelsChange) {
    for (const rstPixelType type : {PT_U8, PT_U16, PT_F32}) {
        SCOPED_TRACE(type);
        const std::string name = "type" + std::to_string(type) + ".tif";
        const Ref<IRasterDataset> dataset = make(name.c_str(), 1, type);
        // Taken before the first question, so that any file written by the questions shows up in
        // the comparison below.
        const auto files = listing();
        Numbers values;  // all but the NoData pixel
        const Ref<IPixelBlock> block = read(full(dataset), 0, 0, columns, rows);
        const auto pixels = planeOf(block.get(), 0);
        visitPlane(pixels, [&](auto view) {
            // Visits the runs of valid pixels, each from first up to but not including end, so the
            // NoData pixel never gets into the values.
            view.mask.forEachRun(true, 0, view.size(), [&](size_t first, size_t end) {
                for (size_t i = first; i < end; ++i) values.push_back(static_cast<double>(view.pixels[i]));
            });
        });
        const auto count = static_cast<double>(values.size());
        ASSERT_EQ(count, columns * rows - 1);
        const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
        double squares = 0;
        for (const double value : values) squares += (value - mean) * (value - mean);

        const Ref<IRasterBand> band = bandOf(dataset);
        watcher->scans = 0;
        const Numbers found = statisticsOf(band);
        ASSERT_EQ(found.size(), 4u);
        EXPECT_EQ(found[0], *std::min_element(values.begin(), values.end()));
        EXPECT_EQ(found[1], *std::max_element(values.begin(), values.end()));
        EXPECT_NEAR(found[2], mean, 1e-9 * mean);
        // The sum of squares is divided by the count less one, as for a sample.
        EXPECT_NEAR(found[3], std::sqrt(squares / (count - 1)), 1e-6);
        // Another band object of the same dataset gives the same numbers, and the count of scans
        // below shows that they weren't computed twice.
        EXPECT_EQ(statisticsOf(bandOf(dataset)), found);
        EXPECT_EQ(watcher->scans, 1);
        EXPECT_TRUE(has(band).first);

        const Histogram histogram = histogramOf(band);
        ASSERT_EQ(histogram.counts.size(), 256u);
        const double width = (histogram.maximum - histogram.minimum) / 256;
        Numbers expected(256);
        // Cutting off the fraction finds the bin: for PT_U8 the value 3 gives (3 + 0.5) / 1 +
        // 0.001 = 3.501 and so bin 3. The 0.001 keeps a value on an edge out of the bin before,
        // should the division come out slightly too small. The range has to end above the largest
        // value, or the index would be 256 and past the end.
        for (const double value : values) ++expected[static_cast<size_t>((value - histogram.minimum) / width + 0.001)];
        EXPECT_EQ(histogram.counts, expected);
        // With these edges each 8-bit value lies in the middle of a bin of its own.
        if (type == PT_U8) EXPECT_EQ(std::pair(histogram.minimum, width), std::pair(-0.5, 1.0));
        else EXPECT_LE(histogram.minimum, found[0]);
        EXPECT_EQ(histogramOf(bandOf(dataset)).counts, expected);
        // Still one: the scan for the statistics has also counted the histogram.
        EXPECT_EQ(watcher->scans, 1);
        EXPECT_EQ(has(band), std::pair(true, true));
        EXPECT_EQ(listing(), files) << "a question writes no files";

        // One changed pixel makes both out of date, so the band has to forget them and scan again
        // when it is next asked.
        write(band, type, 99);
        EXPECT_EQ(has(band), std::pair(false, false));
        EXPECT_NE(statisticsOf(band), found);
    }
}

TEST_F(BandStatisticsTest, AreNotThereWhenTheScanIsStoppedOrFindsNoPixel) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto files = listing();
    Ref<IRasterStatistics> statistics;
    Ref<IRasterHistogram> histogram;
    // From here every scan is stopped at its first step. Each way to start one must report that,
    // give no object and leave neither results nor files.
    watcher->stops = true;
    EXPECT_EQ(band->get_Statistics(statistics.out()), E_SCAN_STOPPED);
    EXPECT_EQ(band->get_Histogram(histogram.out()), E_SCAN_STOPPED);
    EXPECT_EQ(band->ComputeStatsAndHist(), E_SCAN_STOPPED);
    EXPECT_EQ(create<IRasterCalcStatsHistogram>(classes::RasterCalcStatsHistogram)
                  ->FromBandStatistics(band.get(), {}, create<IUnknown>(classes::StatsHistogram).get()),
              E_SCAN_STOPPED);
    EXPECT_FALSE(statistics || histogram);
    EXPECT_EQ(has(band), std::pair(false, false));
    EXPECT_EQ(listing(), files);
    watcher->stops = false;
    // A stopped scan doesn't prevent a later one on the same band. The ramp has its largest value
    // in the last pixel.
    EXPECT_EQ(statisticsOf(band)[1], valueAt(columns - 1, rows - 1));

    const Ref<IPixelBlock> nothing = newPixelBlock({1, columns, rows, PT_F64});
    // With no valid pixel in the mask, writing this block over the whole image turns all of it
    // into NoData.
    planeOf(nothing.get(), 0).mask.clearAll();
    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), nothing.get()));
    // For a band without valid pixels, missing statistics are an answer, S_FALSE, while a missing
    // histogram is an error. Callers have to tell the two apart.
    EXPECT_EQ(band->get_Statistics(statistics.out()), S_FALSE);
    EXPECT_EQ(band->get_Histogram(histogram.out()), E_FAIL);
    EXPECT_FALSE(statistics || histogram);
}

TEST_F(BandStatisticsTest, AreStoredWhereOthersFindThem) {
    const auto stored = [&] {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
        Numbers found(4);
        // The two FALSE arguments forbid approximate statistics and computing them, so GDAL can
        // succeed only with those that are stored.
        EXPECT_EQ(file->GetRasterBand(1)->GetStatistics(FALSE, FALSE, &found[0], &found[1], &found[2], &found[3]),
                  CE_None);
        return found;
    };
    Numbers computed;
    {
        const Ref<IRasterBand> band = bandOf(make("a.tif"));
        const auto edit = band.query<IRasterBandEdit>();
        Ref<IRasterStatistics> statistics;
        check(band.query<IRasterBandImpl>()->CreateStatistics(statistics.out()));
        EXPECT_EQ(edit->AlterStatistics(nullptr), E_INVALIDARG);
        // New statistics aren't valid until put_IsValid says so, which is why the same object is
        // accepted further below.
        EXPECT_EQ(edit->AlterStatistics(statistics.get()), E_INVALIDARG) << "it is empty";
        check(statistics->put_Minimum(-3));
        check(statistics->put_Maximum(17.25));
        check(statistics->put_Mean(1.0 / 3));  // all digits stay
        check(statistics->put_StandardDeviation(0.5));
        check(statistics->put_IsValid(VARIANT_TRUE));
        EXPECT_EQ(edit->AlterStatistics(statistics.get()), S_OK);
    }
    // The band was let go at the end of the block above, and the numbers are compared exactly, so
    // a third has to survive storing without rounding.
    EXPECT_EQ(stored(), (Numbers{-3, 17.25, 1.0 / 3, 0.5}));
    {
        const Ref<IRasterBand> band = bandOf(open("a.tif"));
        EXPECT_EQ(statisticsOf(band), (Numbers{-3, 17.25, 1.0 / 3, 0.5}));
        // The range that was set contains only few of the values.
        EXPECT_EQ(histogramOf(band).minimum, 0);
        Ref<IRasterStatistics> said;
        check(band->get_Statistics(said.out()));
        // Computes from the pixels and replaces the numbers that were set by hand, in this object,
        // in the band and in the file.
        EXPECT_EQ(said->Recalculate(), S_OK);
        computed = statisticsOf(band);
        double maximum = 0;
        EXPECT_EQ(said->get_Maximum(&maximum), S_OK);
        EXPECT_EQ(maximum, computed[1]);
        EXPECT_EQ(computed[1], valueAt(columns - 1, rows - 1));
    }
    EXPECT_EQ(stored(), computed);
    // Recalculating has stored the histogram as well, so opening the image again needs no scan for
    // it.
    watcher->scans = 0;
    const Histogram histogram = histogramOf(bandOf(open("a.tif")));
    EXPECT_EQ(std::accumulate(histogram.counts.begin(), histogram.counts.end(), 0.0), columns * rows - 1);
    EXPECT_EQ(watcher->scans, 0);
}

// Skipped values, sampled pixels, and approximate statistics that another program has stored.
TEST_F(BandStatisticsTest, TellWhatTheyAreMadeOf) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U16));
    const auto statistics = create<IRasterStatistics3>(classes::RasterStatistics);
    // Recalculate needs a band to read from; this object was created without one.
    check(statistics->putref_Band(band.get()));
    const double last = valueAt(columns - 1, rows - 1);
    // A VARIANT that holds a number owns no memory, so it needn't be cleared after detach.
    VARIANT ignored = Variant(last).detach();
    check(statistics->put_IgnoredValues(&ignored));
    EXPECT_EQ(statistics->Recalculate(), S_OK);
    double count = 0, maximum = 0;
    check(statistics->get_Count(&count));
    check(statistics->get_Maximum(&maximum));
    EXPECT_LT(maximum, last);
    // Two pixels are missing: the one of NoData and the last one, whose value is ignored.
    EXPECT_EQ(count, columns * rows - 2);
    const Numbers counts = histogramOf(band).counts;
    EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0.0), count) << "the histogram is of the same pixels";
    EXPECT_EQ(statisticsOf(band)[1], maximum) << "the band keeps them";
    Ref<IRasterStatistics> stored;
    Variant leftOut;
    // Opened again, so the ignored values have to come with the statistics that were stored.
    check(bandOf(open("a.tif"))->get_Statistics(stored.out()));
    check(stored->get_IgnoredValues(leftOut.out()));
    EXPECT_EQ(leftOut.list<double>(), Numbers{last}) << "they aren't those of all pixels";

    check(statistics->put_SkipFactorX(2));
    check(statistics->put_SkipFactorY(3));
    EXPECT_EQ(statistics->Recalculate(), S_OK);
    check(statistics->get_Count(&count));
    // Every second column and every third row is read. The margin leaves room for the NoData pixel
    // and the ignored one, whether or not the steps hit them.
    EXPECT_NEAR(count, columns / 2 * (rows / 3), 2);
    // Returns the count, the step between rows and the validity of the statistics that the image
    // has when it is opened again.
    const auto validOf = [&] {
        Ref<IRasterStatistics> kept;
        check(bandOf(open("a.tif"))->get_Statistics(kept.out()));
        double told = 0;
        int32_t skip = 0;
        VARIANT_BOOL valid = VARIANT_FALSE;
        check(kept.query<IRasterStatistics3>()->get_Count(&told));
        check(kept->get_SkipFactorY(&skip));
        check(kept->get_IsValid(&valid));
        return std::tuple(told, skip, valid != VARIANT_FALSE);
    };
    EXPECT_EQ(validOf(), std::tuple(count, 3, true));
    const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE));
    // Null removes an item. Without these three, nothing tells how many pixels the statistics were
    // made of, as when another program has stored an estimate. They are then read with a count of
    // 0 and a step of 1, and aren't valid.
    for (const char* name : {"STATISTICS_SKIPFACTORX", "STATISTICS_SKIPFACTORY", "STATISTICS_COUNT"})
        file->GetRasterBand(1)->SetMetadataItem(name, nullptr);
    // GDAL may hold changes back until it flushes or closes the file, so this must precede the
    // reading below.
    file->FlushCache();
    renewAux(path("a.tif"));  // otherwise they could belong to another image
    // The band from the start still has the image open, so the change made behind its back has to
    // be read explicitly.
    RasterSource::open(path("a.tif"))->refresh();
    EXPECT_EQ(validOf(), std::tuple(0.0, 1, false));
    EXPECT_FALSE(has(bandOf(open("a.tif"))).first) << "an estimate doesn't replace statistics";
}

// The median is exact, also if the file had another histogram before. That of a sample is unknown if its histogram has
// bins of several values.
TEST_F(BandStatisticsTest, TellTheMedianAsItIs) {
    std::vector<double> values;
    for (int32_t i = 0; i < columns * rows; ++i)
        if (i != 5) values.push_back(valueAt(i % columns, i / columns));  // the NoData pixel
    std::ranges::sort(values);
    Ref<IRasterBand> band;
    Ref<IRasterStatistics> statistics;
    double median = 0;
    check(make("a.tif").query<IRasterBandCollection>()->Item(0, band.out()));
    check(band->get_Statistics(statistics.out()));
    check(statistics->get_Median(&median));
    // For an even number of values this is the lower of the two in the middle: of four, the one at
    // index 1.
    EXPECT_EQ(median, values[(values.size() - 1) / 2]) << "not the edge of the bin that it is in";

    check(statistics->put_SkipFactorX(2));
    check(statistics->Recalculate());
    check(statistics->get_Median(&median));
    // NaN is how an unknown median is told, so callers have to test for it before they compare.
    EXPECT_TRUE(std::isnan(median)) << median;
    // Copies have the median of their source in the file itself.
    std::unique_ptr<GDALDataset> copy(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE));
    // Plants a median that doesn't belong to these pixels. After the statistics are computed again
    // it mustn't be taken for theirs.
    ASSERT_EQ(copy->GetRasterBand(1)->SetMetadataItem("STATISTICS_MEDIAN", "5"), CE_None);
    // Closing the file writes the item, which has to be done before the library opens the image.
    copy.reset();
    check(open("a.tif").query<IRasterDatasetEdit>()->ComputeStatistics(1));
    check(bandOf(open("a.tif"))->get_Statistics(statistics.out()));
    check(statistics->get_Median(&median));
    EXPECT_TRUE(std::isnan(median)) << median;
}
// Values of 16 bits are counted one by one, so that the pixels needn't be read again for the median.
TEST_F(BandStatisticsTest, TellTheMedianOf16Bits) {
    // 257 * 257 = 66049 is odd, so exactly one value is in the middle, the one at index 33024.
    constexpr int side = 257;
    std::vector<int16_t> values;
    // The values run from -3000 to 2002 in mixed order. These are 5003 different ones, far more
    // than 256 bins could keep apart, and many are negative, which a table of counts has to allow
    // for.
    for (int i = 0; i < side * side; ++i) values.push_back(static_cast<int16_t>(i * 37 % 5003 - 3000));
    // The test uses GDAL before it calls anything else of the library, and GetDriverByName finds
    // only drivers that are registered.
    setUpGdal();
    GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName("GTiff");
    std::unique_ptr<GDALDataset> file(driver.Create(path("a.tif").c_str(), side, side, 1, GDT_Int16, nullptr));
    ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, values.data(), side, side, GDT_Int16, 0, 0,
                                               nullptr),
              CE_None);
    // Closes the file, so that its pixels are on disk before the image is opened below.
    file.reset();
    std::ranges::sort(values);
    Ref<IRasterStatistics> statistics;
    double median = 0;
    check(bandOf(open("a.tif"))->get_Statistics(statistics.out()));
    check(statistics->get_Median(&median));
    EXPECT_EQ(median, values[values.size() / 2]);
}

TEST_F(BandStatisticsTest, FollowThePixelsWhenTheyAreComputedAgain) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U16));
    EXPECT_EQ(band->ComputeStatsAndHist(), S_OK);
    const Histogram first = histogramOf(bandOf(open("a.tif")));
    // Plants a histogram of two bins from 0 to 10. The source counts bands from 1, whereas Item
    // counts them from 0.
    RasterSource::open(path("a.tif"))->setHistogram(1, {0, 10, {1, 2}});
    EXPECT_EQ(histogramOf(bandOf(open("a.tif"))).counts, (Numbers{1, 2}));
    // Must replace the planted histogram; if stored results were reused here, the counts 1 and 2
    // would remain.
    EXPECT_EQ(band->ComputeStatsAndHist(), S_OK);
    EXPECT_EQ(histogramOf(bandOf(open("a.tif"))).counts, first.counts);
}

TEST_F(BandStatisticsTest, HistogramsCountPixels) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U8));
    const auto histogram = create<IRasterHistogramImpl>(classes::RasterHistogram);
    // Fills the same histogram object anew for each call, with as many bins as there are counts,
    // and gives it to the band.
    const auto alter = [&](const Numbers& counts) {
        check(histogram->Initialize(static_cast<int32_t>(counts.size()), 0, 10, nullptr, counts.data()));
        return band.query<IRasterBandEdit>()->AlterHistogram(histogram.query<IRasterHistogram>().get());
    };
    EXPECT_EQ(alter({3, 4}), S_OK);
    EXPECT_EQ(alter({0.4, 0.3, 0.3}), E_INVALIDARG);  // all counts would become 0
    // These are the counts of the first call, so the refused ones have changed nothing.
    EXPECT_EQ(histogramOf(band).counts, (Numbers{3, 4}));
    EXPECT_EQ(alter({0, 0}), S_OK);  // copies of bands without data have such counts
}

}  // namespace
}  // namespace vexa
