/*
 * Checks what Clause answers, with SQLite as the judge in the largest test. That one puts `rows`
 * into a table in memory, lets Clause pick rows by calling back for column values, and expects
 * SQLite to pick the same ids, both for the text as given and for the SQL that Clause writes from
 * it. The other tests cover column names and types, very long clauses, dates as numbers of days,
 * and the places named in error messages.
 */
#include "platform/com/error.h"
#include "platform/tables/clause.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

namespace vexa {
namespace {

// The same rows are tested by this library and by SQLite.
const std::vector<Value> rows[] = {{int64_t{1}, std::string("Berlin"), 3.5, int64_t{10}},
                                   {int64_t{2}, std::string("b%r_in"), -1.0, Value()},
                                   {int64_t{3}, std::string("O'Hara"), Value(), int64_t{-7}},
                                   {int64_t{4}, Value(), 0.0, int64_t{0}},
                                   {int64_t{5}, std::string("05"), 5.0, int64_t{5}},
                                   {int64_t{6}, std::string("5"), 1e300, int64_t{INT64_MAX}},
                                   {int64_t{7}, std::string("\xC3\xA4rger"), 2.0, int64_t{3}},
                                   {int64_t{8}, std::string(""), 2.5, int64_t{2}}};
// The order is that of the values in each row and of the columns in the CREATE TABLE below.
const char* const names[] = {"ID", "Name", "Real", "Whole"};

// SQLite gets these texts unchanged, so each must be valid there, too. Some differ only in
// conversions: `Name = 5` compares as text and finds row 6 but not "05" in row 5, while `Whole =
// '5'` compares as numbers and finds row 5. `Whole NOT IN (5, NULL)` finds nothing, as no
// comparison with NULL is true.
const char* const clauses[] = {"Name = 'Berlin'",
                               "name <> 'Berlin'",
                               "\"Name\" = 'O''Hara'",
                               "[Name] LIKE 'b%'",
                               "Name LIKE '_erlin'",
                               "Name NOT LIKE '%r%'",
                               "Name LIKE 'b!%%' ESCAPE '!'",
                               "Name LIKE '_rger'",
                               "Name = 5",
                               "Whole = '5'",
                               "Real = '5.0'",
                               "Name IN ('5', '05', NULL)",
                               "Whole NOT IN (5, 10)",
                               "Whole NOT IN (5, NULL)",
                               "Whole IN ()",
                               "Whole BETWEEN 0 AND 5",
                               "Whole NOT BETWEEN 0 AND 5",
                               "Real BETWEEN NULL AND 3",
                               "Name IS NULL OR Whole IS NULL",
                               "NOT (Whole > 3 AND Real < 4)",
                               "NOT Whole",
                               "Whole > 3 OR Real IS NULL",
                               "Whole + 1 > Whole",
                               "Whole * 2 = 10",
                               "7 / Whole = 2",
                               "Whole % 3 = 1",
                               "7.0 / Real > 3",
                               "-Whole > 0",
                               "Whole - -1 = 4",
                               "UPPER(Name) = 'BERLIN'",
                               "LENGTH(Name) = 5",
                               "ABS(Whole) = 7",
                               "Name || '!' = '5!'",
                               "Name > 'a' AND Name < 'z'",
                               "Whole < 'x'",
                               "1 = 1",
                               "'a' = 'b'",
                               "'5' = 5",
                               "Name = ''",
                               "ID IN (1, 2, 3) AND NOT ID = 2",
                               "Whole = 9223372036854775807",
                               "(((ID))) = 1",
                               "Real = 1e300",
                               "Name < 6",
                               "TRUE",
                               "NULL",
                               "Name IN (Whole)",
                               "'3abc' + ID = 4",
                               "LENGTH(Real) = 3",
                               "Whole = LOWER(Whole)",
                               "7 % Real > 0",
                               "(Real * 1e300 - Real * 1e300) IS NULL",
                               "Real || '' = '1.0e+300'"};

TEST(Clause, AnswersAsSqliteDoes) {
    sqlite3* base = nullptr;
    ASSERT_EQ(sqlite3_open(":memory:", &base), SQLITE_OK);
    // The declared types matter: SQLite converts the other side of a comparison according to them.
    sqlite3_exec(base, "CREATE TABLE t (ID INTEGER, Name TEXT, Real REAL, Whole INTEGER)", nullptr, nullptr, nullptr);
    // Places count from 1. A Value of another kind stays unbound, which SQLite reads as NULL.
    const auto bind = [](sqlite3_stmt* statement, int i, const Value& value) {
        if (const auto* whole = std::get_if<int64_t>(&value)) sqlite3_bind_int64(statement, i, *whole);
        else if (const auto* real = std::get_if<double>(&value)) sqlite3_bind_double(statement, i, *real);
        else if (const auto* text = std::get_if<std::string>(&value))
            sqlite3_bind_text(statement, i, text->c_str(), -1, SQLITE_TRANSIENT);
    };
    sqlite3_stmt* statement = nullptr;
    for (const auto& row : rows) {
        sqlite3_prepare_v2(base, "INSERT INTO t VALUES (?, ?, ?, ?)", -1, &statement, nullptr);
        for (int i = 0; i < 4; ++i) bind(statement, i + 1, row[static_cast<size_t>(i)]);
        sqlite3_step(statement);
        sqlite3_finalize(statement);
    }
    // Joins the ids without separators, which is unambiguous only while each has one digit: rows 1
    // and 3 give "13".
    const auto idsOf = [&](const std::string& where, const std::vector<Value>& values) {
        std::string ids;
        // ASSERT_EQ can't be used here, as it returns without a value. After a failure the
        // statement is null, so the loop below ends at once.
        EXPECT_EQ(sqlite3_prepare_v2(base, ("SELECT ID FROM t WHERE " + where).c_str(), -1, &statement, nullptr),
                  SQLITE_OK)
            << sqlite3_errmsg(base);
        for (size_t i = 0; i < values.size(); ++i) bind(statement, static_cast<int>(i) + 1, values[i]);
        while (sqlite3_step(statement) == SQLITE_ROW) ids += std::to_string(sqlite3_column_int(statement, 0));
        sqlite3_finalize(statement);
        return ids;
    };
    for (const char* text : clauses) {
        const Clause clause(text);
        std::string own;
        for (const auto& row : rows)
            if (clause.holds([&](size_t column) {
                    // Clause asks by its own column number, which leads through the name to the
                    // place in the row. Case is ignored, so `name` finds "Name".
                    for (size_t i = 0; i < 4; ++i)
                        if (strcasecmp(names[i], clause.columns()[column].c_str()) == 0) return row[i];
                    return Value();
                }))
                own += std::to_string(std::get<int64_t>(row[0]));
        EXPECT_EQ(own, idsOf(text, {})) << text;
        std::vector<Value> values;
        const std::string sql =
            clause.toSql([&](size_t column) { return '"' + clause.columns()[column] + '"'; }, values);
        EXPECT_EQ(own, idsOf(sql, values)) << text << " written as " << sql;
        // Texts must travel as bound values, so no quoted constant may be left in the SQL.
        EXPECT_EQ(sql.find('\''), std::string::npos);
    }
    sqlite3_close(base);
}

TEST(Clause, TellsItsColumnsAndTheirTypes) {
    const Clause clause(
        "Taken >= DATE '2024-02-29' AND (Name LIKE 'a%' OR 5 < Cloud) AND NOT Hidden AND name <> Other AND Any IS "
        "NULL");
    // Each column is listed once, in the order and spelling of its first use: the later `name`
    // adds nothing to "Name".
    EXPECT_EQ(clause.columns(), (std::vector<std::string>{"Taken", "Name", "Cloud", "Hidden", "Other", "Any"}));
    using enum Clause::Type;
    // Types follow from use: Taken is compared with a date, Name is matched by LIKE, Cloud is
    // compared with 5, and Hidden is a condition by itself. Other gets its type from Name, while
    // IS NULL tells nothing about Any.
    EXPECT_EQ(clause.columnTypes(), (std::vector{date, text, number, truth, text, unknown}));
    const auto taken = [&](const char* day) {
        return Clause("Taken = TIMESTAMP '2024-02-29 12:30:00'").holds([&](size_t) { return Value(day); });
    };
    EXPECT_TRUE(taken("2024-02-29T12:30:00.000Z"));
    EXPECT_FALSE(taken("2024-02-29T12:30:00.001Z"));
}

TEST(Clause, CopesWithThousandsOfConditions) {
    std::string text = "ID = 0";
    for (int i = 1; i < 50000; ++i) text += " OR ID = " + std::to_string(i);
    const Clause clause(text);
    // Only the last condition matches 49999, and none matches 50000, so both answers depend on the
    // whole chain.
    EXPECT_TRUE(clause.holds([](size_t) { return int64_t{49999}; }));
    EXPECT_FALSE(clause.holds([](size_t) { return int64_t{50000}; }));
}

TEST(Values, KeepDates) {
    double days = 0;
    // Day 0 is 1899-12-30, and the fraction is the time of day even before it: -1.25 is one day
    // back and then a quarter forward, so 06:00 on the 29th, not 18:00 on the 28th.
    for (const auto& [text, number] : {std::pair{"1899-12-30T00:00:00.000Z", 0.0},
                                       {"2024-02-29T12:30:00.250Z", 45351.52083622685},
                                       {"1899-12-29T06:00:00.000Z", -1.25}}) {
        EXPECT_EQ(dateText(number), text);
        ASSERT_TRUE(readDate(text, days)) << text;
        EXPECT_NEAR(days, number, 1e-9);
    }
    // 01:30 at two hours ahead of UTC is 23:30 on the day before, which is 29 February in a leap
    // year.
    ASSERT_TRUE(readDate("2024-03-01 01:30+02:00", days));
    EXPECT_EQ(dateText(days), "2024-02-29T23:30:00.000Z");
    for (const char* wrong : {"", "2023-02-29", "2024-02-29T24:00:00", "2024-02-29x", "today"})
        EXPECT_FALSE(readDate(wrong, days)) << wrong;
}

TEST(Clause, SaysWhereAFaultIs) {
    // Places count from 1 and name the start of the faulty part: in `a = 12x` that is 5, where the
    // number begins. If the text ends too early, the place is one past its end, as 8 for the seven
    // characters of `Name = `.
    struct {
        const char* text;
        const char* place;
    } wrong[] = {{"Name = ", "character 8"},     {"Name = 'x", "character 8"}, {"a = 1; DROP TABLE t", "character 6"},
                 {"a IN (1, 2", "character 11"}, {"a = 1 b", "character 7"},   {"EVAL(a)", "character 1"},
                 {"a = 12x", "character 5"},     {"a NOT 5", "character 7"},   {"a > DATE 'soon'", "character 10"},
                 {"a = 1 ''", "character 7"}};
    for (const auto& [text, place] : wrong) {
        try {
            const Clause clause(text);
            ADD_FAILURE() << text;
        } catch (const Failure& failure) {
            EXPECT_NE(failure.text().find(place), std::string::npos) << text << ": " << failure.text();
        }
    }
    // Deep nesting must end in a Failure as well, not in an exhausted stack.
    EXPECT_THROW(Clause(std::string(100000, '(')), Failure);
    // A clause of blanks is no fault: it holds without any condition.
    EXPECT_TRUE(Clause("  ").holds({}));
}

}  // namespace
}  // namespace vexa
