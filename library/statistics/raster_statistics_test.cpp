/*
 * Tests the statistics object through its interfaces: which changes invalidate it, what it keeps
 * in streams, XML, JSON and band properties, and how Recalculate uses its band. The function
 * `filled` supplies the reference values for the tests of the forms, and the Band class hands out
 * the same values as its computed result. Store keeps properties as texts in a map, so that a test
 * can compare or remove them. Validity is checked apart from the values, since setting values
 * doesn't change it.
 */
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"

#include <vexa/raster_dataset.h>
#include <vexa/statistics.h>

#include <cmath>
#include <map>

namespace vexa {
namespace {

Ref<IRasterStatistics3> newStatistics() { return create<IRasterStatistics3>(classes::RasterStatistics); }

// The values are picked to strain the text forms: 1/3 has no finite decimal form, 1e-9 and 2e-7
// vanish with six decimals, and the last covariance is the lowest float. Validity isn't set, so
// the object itself reports invalid even though its range is in order.
Ref<IRasterStatistics3> filled() {
    const auto statistics = newStatistics();
    check(statistics->put_Minimum(-2));
    check(statistics->put_Maximum(1 / 3.0));
    check(statistics->put_Mean(-0.5));
    check(statistics->put_StandardDeviation(1e-9));
    check(statistics->put_Count(10));
    check(statistics->put_SkipFactorY(4));
    // detach hands the array over to the plain VARIANT, so it has to be cleared here. The
    // statistics keep their own copy.
    VARIANT covariances = Variant(std::vector<double>{1.5, 2e-7, -3.4028234663852886e+38}).detach();
    check(statistics->put_Covariances(&covariances));
    VariantClear(&covariances);
    return statistics;
}

bool isValid(const Ref<IRasterStatistics3>& statistics) {
    VARIANT_BOOL valid = VARIANT_TRUE;
    check(statistics->get_IsValid(&valid));
    return valid != VARIANT_FALSE;
}
std::vector<double> listOf(const Ref<IRasterStatistics3>& statistics, bool ignored) {
    Variant values;
    check(ignored ? statistics->get_IgnoredValues(values.out()) : statistics->get_Covariances(values.out()));
    return values.list<double>();
}

TEST(RasterStatistics, AreInvalidUntilTheirFillerSaysSo) {
    const auto statistics = newStatistics();
    double minimum = 1, maximum = 1, deviation = 1, median = 1, sum = 1;
    check(statistics->get_Minimum(&minimum));
    check(statistics->get_Maximum(&maximum));
    check(statistics->get_StandardDeviation(&deviation));
    check(statistics->get_Median(&median));
    check(statistics->get_Sum(&sum));
    EXPECT_EQ((std::vector{minimum, maximum, deviation, sum}), (std::vector{0.0, -1.0, -1.0, 0.0}));
    // NaN equals nothing, itself included, so the median can't be part of the comparison above.
    EXPECT_TRUE(std::isnan(median));
    EXPECT_FALSE(isValid(statistics));

    // The put call is an argument and so runs before this body. The body then compares the
    // validity it left and sets it to true for the next step. The first step is different: it
    // starts from a new, invalid object and shows that putting a value doesn't make it valid.
    const auto becomes = [&](bool valid, HRESULT changed) {
        EXPECT_EQ(changed, S_OK);
        EXPECT_EQ(isValid(statistics), valid);
        check(statistics->put_IsValid(VARIANT_TRUE));
    };
    VARIANT seven = Variant(7).get();
    becomes(false, statistics->put_Maximum(5));
    // The factor is 1 from the start, so this changes nothing and the statistics stay valid. The 2
    // in the next step does invalidate them.
    becomes(true, statistics->put_SkipFactorX(1));
    becomes(false, statistics->put_SkipFactorX(2));
    becomes(false, statistics->put_SkipFactorY(2));
    becomes(true, statistics->put_Covariances(&seven));
    becomes(false, statistics->put_IgnoredValues(&seven));
    // The single number comes back as a list of one.
    EXPECT_EQ(listOf(statistics, true), std::vector<double>{7});
    EXPECT_EQ(statistics->put_Count(-1), E_INVALIDARG);
}

TEST(RasterStatistics, KeepTheirValuesInEveryForm) {
    const auto statistics = filled();
    checkPersisted(statistics);
    const Ref<IRasterStatistics3> fromStream = fromRecord(recordOf(statistics.get())).query<IRasterStatistics3>();
    const Ref<IRasterStatistics3> fromText = fromJson(toJson(statistics.get())).query<IRasterStatistics3>();
    const Ref<IRasterStatistics3> fromDocument = fromXml(toXml(statistics.get())).query<IRasterStatistics3>();
    for (const auto& loaded : {fromStream, fromText, fromDocument}) {
        EXPECT_EQ(listOf(loaded, false), listOf(statistics, false));
        // The original was never declared valid. The loaded objects are, because loading derives
        // validity from the range, and 1/3 is above -2.
        EXPECT_TRUE(isValid(loaded));
    }
    double sum = 0;
    check(fromText->get_Sum(&sum));
    // JSON carries the count, so the sum is 10 * -0.5.
    EXPECT_EQ(sum, -5);

    // The sample count is stored as a property beside the stream. Loading removes it.
    const Ref<IPropertySet> properties = newPropertySet();
    check(statistics.query<IPersistProperties>()->Save(properties.get()));
    // The stream brought the mean but no count, so the sum of this object would be 0 until the
    // count arrives from the properties.
    check(fromStream.query<IPersistProperties>()->Load(properties.get()));
    check(fromStream->get_Sum(&sum));
    EXPECT_EQ(sum, -5);
    EXPECT_FALSE(findProperty(properties.get(), "RasterStatics.Count"));

    const Ref<IBlobStream> old = newMemoryStream();
    check(old.query<IDocumentVersion>()->put_DocumentVersion(3));
    EXPECT_EQ(statistics.query<IPersistStream>()->Save(old.get(), 0), E_FAIL);
}

TEST(RasterStatistics, ReadJsonThatOthersWrote) {
    // A sum of 21 is too far from 10 * 2, while the matching 20 passes, and equal minimum and
    // maximum count as valid. A maximum of NaN fails the range comparison, and texts without a
    // range keep the invalid default of 0 and -1. The piece "x" is no number and fails the whole
    // reading, so not even the 1 before it is kept.
    const struct {
        const char* text;
        HRESULT result;
        std::vector<double> ignored;
        bool valid;
    } cases[] = {
        {R"({"count": 10, "mean": 2, "sum": 21})", E_INVALIDARG, {}, false},
        {R"({"count": 10, "mean": 2, "sum": 20, "min": 3, "max": 3})", S_OK, {}, true},
        {R"({"count": 10, "mean": 2, "max": "nan", "ignores": "0"})", S_OK, {0}, false},
        {R"({"ignores": "1.000000,-2.5"})", S_OK, {1, -2.5}, false},
        {R"({"ignores": 5.0})", S_OK, {5}, false},
        {R"({"ignores": "1,x"})", E_FAIL, {}, false},
    };
    for (const auto& one : cases) {
        const auto statistics = newStatistics();
        const auto json = create<IJSONObject>(classes::JSONObject);
        check(json->ParseString(Bstr(one.text)));
        const auto form = statistics.query<IJSONObjectSerialize>();
        EXPECT_EQ(form->DeserializeJSONObject(nullptr, json.get()), one.result) << one.text;
        EXPECT_EQ(listOf(statistics, true), one.ignored) << one.text;
        EXPECT_EQ(isValid(statistics), one.valid) << one.text;
    }
    const auto statistics = newStatistics();
    VARIANT ignored = Variant(std::vector<double>{1, -2.5}).detach();
    check(statistics->put_IgnoredValues(&ignored));
    VariantClear(&ignored);
    // Both values survive six decimals exactly, so they are written in that usual form and not in
    // the shorter one that small numbers need.
    EXPECT_NE(toJson(statistics.get()).find(R"("ignores":"1.000000,-2.500000")"), std::string::npos);
}

class Store final : public Object<Store, IBandPropertyStore> {
public:
    // The map sorts its keys, so comparing it doesn't depend on the order in which properties are
    // written.
    std::map<std::string, std::string> texts;
    HRESULT get_Count(int32_t* count) override { return give(count, texts.size()); }
    HRESULT RemoveAll() override { return texts.clear(), S_OK; }
    HRESULT SetProperty(BSTR name, VARIANT* value, int32_t, int32_t, int32_t) override {
        // Any value is turned into text, and a second value under the same name replaces the
        // first.
        return texts[bstrToUtf8(name)] = Variant(*value).text(), S_OK;
    }
    HRESULT HasProperty(BSTR name, VARIANT_BOOL* has) override { return give(has, texts.count(bstrToUtf8(name)) > 0); }
    HRESULT RemoveProperty(BSTR name) override { return texts.erase(bstrToUtf8(name)), S_OK; }
    HRESULT GetText(BSTR name, BSTR* text) override {
        const auto found = texts.find(bstrToUtf8(name));
        // A missing key is reported as an error. ReadBandProperties has to ignore it and use its
        // default.
        return found == texts.end() ? E_FAIL : give(text, found->second);
    }
};

TEST(RasterStatistics, HaveATextFormForEachBand) {
    const Ref<Store> store = make<Store>();
    check(filled()->WriteBandProperties(3, store.get()));
    // The maximum shows the 16 significant digits, and the last covariance shows how the lowest
    // float turns into -1.
    EXPECT_EQ(store->texts, (std::map<std::string, std::string>{{"Band[3]/skipFactorX", "1"},
                                                                {"Band[3]/skipFactorY", "4"},
                                                                {"Band[3]/min", "-2"},
                                                                {"Band[3]/max", "0.3333333333333333"},
                                                                {"Band[3]/mean", "-0.5"},
                                                                {"Band[3]/stddev", "1e-09"},
                                                                {"Band[3]/covariances", "1.5,2e-07,-1"}}));
    // Without its key the minimum must read as -1, which differs both from the -2 that was written
    // and from the 0 of a new object.
    store->texts.erase("Band[3]/min");
    const auto statistics = newStatistics();
    check(statistics->ReadBandProperties(3, store.get()));
    double minimum = 0, maximum = 0;
    int32_t skip = 0;
    check(statistics->get_Minimum(&minimum));
    check(statistics->get_Maximum(&maximum));
    check(statistics->get_SkipFactorY(&skip));
    EXPECT_EQ(minimum, -1);
    // Allows for a difference in the last bits, since 16 digits don't determine each double
    // exactly.
    EXPECT_DOUBLE_EQ(maximum, 1 / 3.0);
    EXPECT_EQ(skip, 4);
    EXPECT_EQ(listOf(statistics, false), (std::vector<double>{1.5, 2e-7, -1}));
}

// A band that only supports computing statistics.
class Band final : public Object<Band, IRasterBand, IRasterBandEdit> {
public:
    // No level was asked for yet. A real level is 0 or more, so -1 can't be mistaken for one.
    int32_t level = -1;
    HRESULT result = S_OK;
    Ref<IRasterStatistics> statistics;

    HRESULT get_Statistics(IRasterStatistics** out) override { return give(out, statistics); }
    HRESULT ComputeStatistics(int32_t pyramidLevel) override {
        // The statistics are filled in even when `result` is an error. Recalculate must therefore
        // notice the failure by the returned code and not by missing statistics.
        level = pyramidLevel;
        statistics = filled();
        return result;
    }
    // This class doesn't offer IRawPixels, so Recalculate has to take the way through
    // ComputeStatistics. If it tried to store its own results instead, this error would make the
    // test fail.
    HRESULT AlterStatistics(IRasterStatistics*) override { return E_NOTIMPL; }
    HRESULT AlterHistogram(IRasterHistogram*) override { return E_NOTIMPL; }
    HRESULT HasTable(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT HasStatistics(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT HasColormap(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT ComputeStatsAndHist() override { return E_NOTIMPL; }
    HRESULT get_Histogram(IRasterHistogram**) override { return E_NOTIMPL; }
    HRESULT get_Colormap(IRasterColormap**) override { return E_NOTIMPL; }
    HRESULT get_AttributeTable(ITable**) override { return E_NOTIMPL; }
    HRESULT get_RasterTable(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_Reserved(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_RasterDataset(IRasterDataset**) override { return E_NOTIMPL; }
    HRESULT get_ValueKind(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_ValueKind(int32_t) override { return E_NOTIMPL; }
    HRESULT get_PrimaryField(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_PrimaryField(int32_t) override { return E_NOTIMPL; }
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT get_BandName(BSTR*) override { return E_NOTIMPL; }
    HRESULT SelectSubset(int32_t) override { return E_NOTIMPL; }
    HRESULT get_Unit(BSTR*) override { return E_NOTIMPL; }
};

TEST(RasterStatistics, HaveTheirBandComputeThem) {
    const auto statistics = newStatistics();
    // No band is bound yet.
    EXPECT_EQ(statistics->Recalculate(), E_FAIL);
    const Ref<Band> band = make<Band>();
    EXPECT_EQ(statistics->putref_Band(band.get()), S_OK);
    EXPECT_EQ(statistics->putref_Band(band.get()), S_FALSE);
    check(statistics->put_SkipFactorX(9));
    check(statistics->put_SkipFactorY(8));
    EXPECT_EQ(statistics->Recalculate(), S_OK);
    // The smaller factor decides: 8 is two to the power of 3. Level 4 would have cells of 16
    // pixels, larger than both factors.
    EXPECT_EQ(band->level, 3);
    EXPECT_TRUE(isValid(statistics));
    // The records match in full, so the skip factors 9 and 8 set above have been replaced by the 1
    // and 4 of the band's statistics.
    EXPECT_EQ(recordOf(statistics.get()), recordOf(band->statistics.get()));
    band->result = E_ACCESSDENIED;
    EXPECT_EQ(statistics->Recalculate(), E_ACCESSDENIED);
    // The values of the successful run are still there, but the validity was cleared before the
    // band was asked and isn't restored after the error.
    EXPECT_FALSE(isValid(statistics));
}

}  // namespace
}  // namespace vexa
