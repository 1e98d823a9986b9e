/*
 * Tests the StatsHistogram class through its COM interfaces and, where inner values matter,
 * through the BandStatistics that `statisticsOf` reaches. Most tests start from `counted`, which
 * gives an object that has values and two covariances but isn't finished. From there they ask for
 * statistics by name, convert the object to other statistics objects, or store and load it as
 * binary records and as XML or JSON. An unfinished object has to keep its running sums through all
 * this, while conversions and texts show finished results.
 */
#include "statistics/stats_histogram.h"

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"

#include <cmath>

namespace vexa {
namespace {

// Covariance 0 pairs each value with itself, so it equals the variance; covariance 1 pairs it with
// its square. For 0, 0, 1, 7 the mean is 2 and the squared distances add up to 4 + 4 + 1 + 25 =
// 34, which makes a sample variance of 34 / 3.
Ref<IStatsHistogram4> counted(std::initializer_list<double> values) {
    const auto made = create<IStatsHistogram4>(classes::StatsHistogram);
    check(made->SetHistogramDefinition(256, 1, 0, 255));
    check(made->SetCovarianceCount(2));
    for (const double value : values) {
        check(made->AddValue(value, 1));
        check(made->SetCovariance(0, 1, 0, value, value));
        check(made->SetCovariance(1, 1, 0, value, value * value));
    }
    return made;
}

// Names are accepted in different cases, and some have short forms. The bins of 0 and 1 hold three
// of four values, 75 percent, so percentile 90 still gives 1 and only 100 gives 7. Minority and a
// percentile that isn't a number give E_FAIL, unlike the unknown name Mode.
TEST(StatsHistogram, AnswersStatisticsByName) {
    const auto object = counted({0, 0, 1, 7});
    const auto statistics = object.query<IStatsHistogramImpl>();
    const double deviation = std::sqrt(34.0 / 3);
    struct {
        const char* name;
        HRESULT result;
        double value;
    } cases[] = {
        {"Minimum", S_OK, 0},      {"max", S_OK, 7},           {"MEAN", S_OK, 2},           {"Std", S_OK, deviation},
        {"STDV", S_OK, deviation}, {"Sum", S_OK, 8},           {"Median", S_OK, 0},         {"Majority", S_OK, 0},
        {"Minority", E_FAIL, 0},   {"percentile@90", S_OK, 1}, {"Percentile", S_OK, 0},     {"Percentile@100", S_OK, 7},
        {"Mode", E_INVALIDARG, 0}, {"", E_INVALIDARG, 0},      {"Percentile@x", E_FAIL, 0},
    };
    for (const auto& [name, result, value] : cases) {
        Variant found;
        EXPECT_EQ(statistics->GetStatistic(Bstr(name), found.out()), result) << name;
        if (result != S_OK) continue;
        EXPECT_DOUBLE_EQ(found.as<double>(), value) << name;
    }
    // Without values, a known name gives S_FALSE and an empty Variant, not an error.
    object->Reset();
    Variant none;
    EXPECT_EQ(statistics->GetStatistic(Bstr("Mean"), none.out()), S_FALSE);
    EXPECT_TRUE(none.empty());
}

// The numbers fit together: one 1 and three 2s have the mean 1.75 and the sample deviation 0.5, so
// the counts 1 and 3 that follow describe the same values.
TEST(StatsHistogram, TakesReadyMadeStatistics) {
    const auto object = create<IStatsHistogram4>(classes::StatsHistogram);
    VARIANT_BOOL is = VARIANT_TRUE;
    EXPECT_EQ(object->get_IsValid(&is), S_FALSE);
    EXPECT_EQ(object->SetStatistics(1, 2, 1.75, 0.5), S_OK);
    EXPECT_EQ(object->get_IsValid(&is), S_OK);
    double low = 0, high = 0, count = 0;
    EXPECT_EQ(object->GetHistogramRange(&low, &high), S_FALSE) << "only the range of the values is known";
    EXPECT_EQ(high, 2);

    // `detach` hands the arrays to plain VARIANTs, so the test has to free them with VariantClear
    // at the end. The calls in between must leave them intact, because `counts` is passed twice.
    VARIANT counts = Variant(std::vector<double>{1, 3}).detach(), whole = Variant(std::vector<int32_t>{1, 3}).detach();
    EXPECT_EQ(object->put_Histogram(&counts), S_OK);
    EXPECT_EQ(object->put_Histogram(&whole), E_INVALIDARG);
    EXPECT_EQ(object->put_Histogram(nullptr), E_INVALIDARG);
    // The two rejected calls changed nothing: the count is still 1 + 3 = 4, and the bins hold
    // shares of it, 1 / 4 and 3 / 4.
    object->get_SampleCount(&count);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(statisticsOf(object.get()).bins, (std::vector<double>{0.25, 0.75}));
    Variant bins;
    EXPECT_EQ(object->get_Histogram(bins.out()), S_FALSE) << "nobody said where its bins lie";
    object->SetHistogramRange(0, 510);
    // The upper end of the range itself belongs to bin 255, and that bin is given as the count 3,
    // not as a share.
    object->AddValue(510, 3);
    EXPECT_EQ(object->get_Histogram(bins.out()), S_OK);
    EXPECT_EQ(bins.list<double>()[255], 3);

    EXPECT_EQ(object->put_Covariances(&counts), S_OK);
    // The array of two numbers also set how many covariances there are, so index 2 is just past
    // the end. None of the rejected calls may change the stored 1 and 3.
    EXPECT_EQ(object->SetCovariance(2, 0, 1, 1, 1), E_INVALIDARG);
    EXPECT_EQ(object->SetCovariance(-1, 0, 1, 1, 1), E_INVALIDARG);
    EXPECT_EQ(object->SetCovariance(1, 0.5, 1, 1, 1), E_INVALIDARG);
    Variant covariances;
    EXPECT_EQ(object->get_Covariances(covariances.out()), S_OK);
    EXPECT_EQ(covariances, Variant(std::vector<double>{1, 3}));
    VariantClear(&counts);
    VariantClear(&whole);
    EXPECT_THROW(statisticsOf(newArray().get()), Failure);
    EXPECT_EQ(object.query<IStatsHistogramImpl>()->Merge(nullptr), E_FAIL);
}

// Conversions also work before `finish`, and accumulation can continue afterwards.
TEST(StatsHistogram, TurnsIntoTheObjectsThatKeepStatistics) {
    const auto object = counted({0, 0, 1, 7});
    Ref<IRasterStatistics> statistics;
    ASSERT_EQ(object->ToRasterStatistics(statistics.out()), S_OK);
    const auto kept = statistics.query<IRasterStatistics3>();
    double mean = 0, count = 0, median = -1, mode = -1;
    Variant covariances;
    kept->get_Mean(&mean);
    kept->get_Count(&count);
    kept->get_Median(&median);
    kept->get_Mode(&mode);
    kept->get_Covariances(covariances.out());
    EXPECT_EQ((std::vector<double>{mean, count, median, mode}), (std::vector<double>{2, 4, 0, 0}));
    EXPECT_DOUBLE_EQ(covariances.list<double>().at(0), 34.0 / 3);

    Ref<IRasterHistogram> histogram;
    ASSERT_EQ(object->ToRasterHistogram(histogram.out()), S_OK);
    int32_t bins = 0;
    double low = 0, high = 0;
    histogram.query<IRasterHistogramImpl>()->GetRange(&bins, &low, &high);
    // The 256 bins are cut down to those up to the maximum 7. Eight bins with the integers 0 to 7
    // in their middles reach from -0.5 to 7.5.
    EXPECT_EQ((std::vector<double>{double(bins), low, high}), (std::vector<double>{8, -0.5, 7.5}));
    Variant counts;
    histogram->get_Counts(counts.out());
    EXPECT_EQ(counts.list<double>(), (std::vector<double>{2, 1, 0, 0, 0, 0, 0, 1}));

    Ref<IUniqueValues> unique;
    ASSERT_EQ(object.query<IStatsHistogramImpl>()->ToUniqueValues(unique.out()), S_OK);
    Variant values;
    unique.query<IUniqueValues3>()->GetValuesAndDoubleCounts(values.out(), counts.out());
    // Empty bins don't become unique values, so 2 to 6 are absent.
    EXPECT_EQ(values.list<double>(), (std::vector<double>{0, 1, 7}));
    EXPECT_EQ(counts.list<double>(), (std::vector<double>{2, 1, 1}));

    // The running weight is still that of the four values, so the conversions left the sums alone.
    EXPECT_EQ(statisticsOf(object.get()).running.weight, 4);
    object->Reset();
    // The references held the earlier results. Along with S_FALSE they have to become null, or a
    // caller could take old results for new ones.
    EXPECT_EQ(object->ToRasterStatistics(statistics.out()), S_FALSE);
    EXPECT_EQ(object->ToRasterHistogram(histogram.out()), S_FALSE);
    EXPECT_EQ(object.query<IStatsHistogramImpl>()->ToUniqueValues(unique.out()), S_FALSE);
    EXPECT_FALSE(statistics || histogram || unique);
}

// A record has to hold the running sums, not just results, or a value added after loading would
// lead elsewhere. Here the mean goes from 24 / 4 = 6 to 44 / 5 = 8.8.
TEST(StatsHistogram, GoesOnAfterItWasStored) {
    const auto object = counted({3, 5, 5, 11});
    checkPersisted(object, false);  // texts hold finished results
    checkPersisted(create<IUnknown>(classes::StatsHistogram));
    const Ref<IUnknown> loaded = fromRecord(recordOf(object.get()));
    // Both references lead into the live objects, so the loop below changes `object` itself, and
    // the last check stores its finished state.
    BandStatistics& before = statisticsOf(object.get());
    BandStatistics& after = statisticsOf(loaded.get());
    for (BandStatistics* all : {&before, &after}) {
        all->add(20);
        // Covariance 1 pairs a value with its square, as in `counted`.
        all->covariances[1].add(20, 400);
        *all = all->finished();
    }
    // The comparisons are exact, because both sides do the same arithmetic on what should be the
    // same doubles.
    EXPECT_EQ(after.mean, before.mean);
    EXPECT_EQ(after.deviation, before.deviation);
    EXPECT_EQ(after.bins, before.bins);
    EXPECT_EQ(after.covariances[1].value, before.covariances[1].value);
    checkPersisted(object, false);  // texts hold finished results
}

// Integers are in the middle of their bins. The bins of fractions aren't shifted.
TEST(StatsHistogram, KeepsThePlaceOfItsBins) {
    // The sets differ in where a fraction arrives: nowhere, after an integer, or first and as the
    // smallest value.
    for (const std::vector<double>& values : {std::vector<double>{3, 5, 5, 11}, {3, 5.25, 5.5, 11}, {3.5, 5, 5, 11}}) {
        const auto object = create<IStatsHistogram4>(classes::StatsHistogram);
        object->SetHistogramDefinition(256, 1, 0, 255);
        for (const double value : values) object->AddValue(value, 1);
        const auto placeOf = [](const Ref<IUnknown>& from) {
            Ref<IRasterHistogram> histogram;
            int32_t bins = 0;
            double low = 0, high = 0;
            check(from.query<IStatsHistogram4>()->ToRasterHistogram(histogram.out()));
            check(histogram.query<IRasterHistogramImpl>()->GetRange(&bins, &low, &high));
            return std::pair(low, high);
        };
        checkPersisted(object, false);
        EXPECT_EQ(placeOf(fromRecord(recordOf(object.get()))), placeOf(object.query<IUnknown>()));
        // Once finished, the object has to survive the text forms as well, and its bins must still
        // lie where they do in the original.
        check(object->Finish());
        checkPersisted(object);
        EXPECT_EQ(placeOf(fromRecord(recordOf(object.get()))), placeOf(object.query<IUnknown>()));
    }
}

// Documents of each version store an unfinished object as far as they can.
TEST(StatsHistogram, FitsIntoOlderDocuments) {
    constexpr size_t bins = 256 * sizeof(double);
    // Each size adds up the stored parts. The bins take 256 * 8 = 2048 bytes, so document 1 needs
    // 4 + 48 + 2048 = 2100. Covariances begin with document 5, which has room for one double for
    // each of the two; document 6 has room for four. `mean` is what is there right after loading:
    // document 1 keeps the result 6, the later ones leave it 0 until `finish`.
    struct {
        vexaQuorinVersion document;
        size_t size;
        double mean;
        size_t covariances;
    } cases[] = {
        {0, 0, 0, 0},
        {1, 4 + 6 * 8 + bins, 6, 0},
        {4, 4 + 7 * 8 + bins, 0, 0},
        {5, 4 + 8 * 8 + 4 + bins + 4 + 2 * 8, 0, 2},
        {6, 4 + 8 * 8 + 4 + bins + 4 + 8 * 8, 0, 2},
    };
    for (const auto& wanted : cases) {
        SCOPED_TRACE(wanted.document);
        const Ref<IBlobStream> memory = newMemoryStream(wanted.document);
        const Ref<IPersistStream> object = counted({3, 5, 5, 11}).query<IPersistStream>();
        EXPECT_EQ(object->Save(memory.get(), 0), wanted.size ? S_OK : E_FAIL);
        uint64_t size = 0;
        memory->GetSize(&size);
        EXPECT_EQ(size, wanted.size);
        if (!wanted.size) continue;
        memory->Seek(0, IStream::FromStart, nullptr);
        // The object loads what it saved itself. It had two covariances, so the 0 expected for
        // documents 1 and 4 shows that loading replaces the old state.
        ASSERT_EQ(object->Load(memory.get()), S_OK);
        BandStatistics& loaded = statisticsOf(object.get());
        EXPECT_EQ(loaded.mean, wanted.mean);
        EXPECT_EQ(loaded.bins.size(), 256u);
        EXPECT_EQ(loaded.covariances.size(), wanted.covariances);
        loaded.finish();
        EXPECT_EQ(loaded.mean, 6);
        loaded.finishCovariances();
        // The squared distances from the mean 6 add up to 9 + 1 + 1 + 25 = 36. Divided by 3, as
        // for a sample, that is 12; divided by 4 it would be 9. The covariance with the squares is
        // larger, 528 / 3 = 176.
        for (const double covariance : loaded.covarianceValues()) {
            EXPECT_GE(covariance, 12) << "of a sample, not of a population";
        }
    }
}

// Nothing calls Finish here, yet the text has results: the squared distances add up to 2, so the
// variance is 2 / 3 and the deviation 0.816. Only the three bins up to the maximum are written, as
// shares.
TEST(StatsHistogram, HasTextsOfWhatFinishingGives) {
    const auto object = counted({0, 1, 1, 2});
    EXPECT_EQ(toJson(object.get()),
              R"({"type":"StatsHistogram","min":0.0,"max":2.0,"mean":1.0,"stddev":0.816496580927726,"limitMin":0.0,)"
              R"("limitMax":2.0,"histogram":[0.25,0.5,0.25],"nsamples":4.0,"resolution":1.0,"nBands":2,)"
              R"("covariances":[0.6666666666666666,1.3333333333333333]})");
    EXPECT_EQ(toJson(create<IUnknown>(classes::StatsHistogram).get()), R"({"type":"StatsHistogram","resolution":0.0})");
    // A text for document 4 leaves out the elements it doesn't know instead of failing.
    const std::string old = toXml(object.get(), 4);
    EXPECT_NE(old.find("<limitMax>2</limitMax>"), old.npos);
    for (const char* later : {"nsamples", "resolution", "nBands", "covariances"})
        EXPECT_EQ(old.find(later), old.npos) << later;
    const Ref<IUnknown> other = fromXml(
        R"(<O xmlns:xsi="i" xsi:type="vexa:StatsHistogram"><min>1</min><histogram xsi:type="vexa:Set"><a>b</a></histogram></O>)");
    EXPECT_TRUE(statisticsOf(other.get()).bins.empty()) << "another kind of histogram";

    const Ref<IBlobStream> memory = newMemoryStream();
    const auto text = object.query<ICIMPersistStream>();
    ASSERT_EQ(text->Save(memory.get(), ICIMPersistStream::WithClassID), S_OK);
    memory->Seek(0, IStream::FromStart, nullptr);
    // Save put the class ID in front of the text. Reading it here moves the stream to where the
    // text starts, which is where Load begins.
    EXPECT_EQ(StreamReader(memory.get()).get<Guid>(), classes::StatsHistogram);
    const auto copy = create<ICIMPersistStream>(classes::StatsHistogram);
    EXPECT_EQ(copy->Load(memory.get()), S_OK);
    EXPECT_EQ(toJson(copy.get()), toJson(object.get()));
    EXPECT_EQ(copy->Load(memory.get()), E_FAIL) << "there is no more";
    EXPECT_EQ(copy->Save(nullptr, 0), E_POINTER);
}

}  // namespace
}  // namespace vexa
