/*
 * Checks the query parser against one set of properties of mixed types, and the texts that
 * ChangeVariantType makes of dates. The clauses run in turn through a single parser, so they also
 * show that a new clause fully replaces the one before. Each is set twice and evaluated twice to
 * cover both the fresh and the kept state.
 */
#include <vexa/query_parser.h>

#include "dataset/variant_conversion.h"
#include "platform/com/activation.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A number and a date are stored as texts on purpose, so that the clauses have to convert them.
Ref<IPropertySet> properties() {
    const auto set = create<IPropertySet>(classes::PropertySet);
    const auto put = [&](const char* name, const Variant& value) { check(set->SetProperty(Bstr(name), value)); };
    put("Sensor", "WorldView");
    put("SunElevation", "41.5");
    put("Bands", int32_t{8});
    put("Acquired", Variant(45351.25).convertedTo(VT_DATE));  // 2024-02-29, six in the morning
    put("Delivered", "2024-03-05");
    put("Corrected", true);
    // An object has no comparable value; the clause can only tell that it isn't null.
    put("Footprint", create<IPropertySet>(classes::PropertySet));
    return set;
}

TEST(RasterQueryParser, ComparesValuesAsTheClauseMeansThem) {
    const Ref<IPropertySet> values = properties();
    const auto parser = create<IRasterQueryParser2>(classes::RasterQueryParser);
    // LIKE ignores letter case here, while = heeds it. Acquired differs from DATE '2024-02-29' by
    // its six hours. A missing property is null, so neither = nor <> holds for it.
    const std::pair<const char*, HRESULT> cases[] = {
        {"Sensor LIKE 'world%'", S_OK},
        {"Sensor = 'worldview'", S_FALSE},
        {"Sensor = 'WorldView'", S_OK},  // letter case doesn't matter
        {"SunElevation > 5", S_OK},
        {"SunElevation < 41.6 AND Bands = '8'", S_OK},
        {"Acquired = DATE '2024-02-29'", S_FALSE},
        {"Acquired > '2024-2-28' AND Acquired < '2024-03-01'", S_OK},
        {"Delivered BETWEEN DATE '2024-03-01' AND DATE '2024-03-31'", S_OK},
        {"Corrected AND NOT Bands > 8", S_OK},
        {"Footprint IS NOT NULL", S_OK},
        {"Missing = 1 OR Missing <> 1", S_FALSE},
        {"Missing IS NULL", S_OK},
        {"Sensor =", E_INVALID_CLAUSE},
        {" ", S_OK},
    };
    for (const auto& [clause, expected] : cases) {
        SCOPED_TRACE(clause);
        EXPECT_EQ(parser->put_WhereClause(Bstr(clause)), S_OK);
        // Setting the same text again reports S_FALSE, even for a clause that can't be parsed.
        EXPECT_EQ(parser->put_WhereClause(Bstr(clause)), S_FALSE);
        EXPECT_EQ(parser->EvaluateProperties(values.get()), expected);
        EXPECT_EQ(parser->EvaluateProperties(values.get()), expected);
    }
    Bstr clause;
    // The last case left a single space in the parser, which counts as no clause.
    EXPECT_EQ(parser->get_WhereClause(clause.out()), S_FALSE);
    check(parser->put_WhereClause(Bstr("Bands IS NULL")));
    EXPECT_EQ(parser->Evaluate(nullptr), S_OK);
}

TEST(ChangeVariantType, WritesDatesForPeople) {
    for (const auto& [days, expected] :
         {std::pair{0.0, "1899-12-30"}, {0.5, "1899-12-30 12:00:00"}, {2958466.0, "<?>"}}) {
        // The value is converted in place, with the same VARIANT as source and target. After
        // detach nothing else frees it, hence the VariantClear below.
        VARIANT value = Variant(days).convertedTo(VT_DATE).detach();
        EXPECT_EQ(ChangeVariantType(&value, &value, VT_BSTR), S_OK);
        EXPECT_EQ(Variant(value).text(), expected);
        VariantClear(&value);
    }
    EXPECT_EQ(ChangeVariantType(nullptr, nullptr, VT_BSTR), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
