#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/tables/dbf.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace vexa {
namespace {

TEST(Dbf, KeepsValuesAndIsReadByOthers) {
    char pattern[] = "/tmp/vexa-dbf-XXXXXX";
    const std::string folder = mkdtemp(pattern), path = folder + "/ground.vat.dbf";
    Database base = Database::inMemory();
    Table table = base.createTable("t", {.fields = {{"Value", FieldType::integer},
                                                    {"Count", FieldType::real},
                                                    {"A name that is long", FieldType::text, 12},
                                                    {"A name that is longer", FieldType::text},
                                                    {"Day", FieldType::date},
                                                    {"Big", FieldType::bigInteger}}});
    table.insert({0,
                  {int64_t{-5}, 0.1, std::string("M\xC3\xBCll"), std::string("x"), std::string("2024-02-29"),
                   int64_t{123456789012345}},
                  {}});
    table.insert({0, {int64_t{7}, 1e300, std::string("elf Zeichen\xC3\xBC"), Value(), Value(), Value()}, {}});
    writeDbf(path, table);

    const Table back = readDbf(path);
    EXPECT_EQ(back.schema().fields[3].name, "A name t_1");
    Row one = *back.get(1), two = *back.get(2);
    EXPECT_EQ(one.values, (std::vector<Value>{int64_t{-5}, 0.1, std::string("M\xC3\xBCll"), std::string("x"),
                                              std::string("2024-02-29T00:00:00.000Z"), int64_t{123456789012345}}));
    EXPECT_EQ(two.values[1], Value(1e300));
    EXPECT_EQ(two.values[2], Value("elf Zeichen")) << "cut before the character that doesn't fit";
    EXPECT_TRUE(isNull(two.values[3]) && isNull(two.values[4]) && isNull(two.values[5]));

    table.insert({0, {int64_t{1}, 0.0, Value(), Value(), Value(), int64_t{1} << 62}, {}});
    EXPECT_THROW(writeDbf(path, table), Failure);
    EXPECT_EQ(readDbf(path).count(), 2) << "the old file stays";
    if (std::system("which ogrinfo >/dev/null 2>&1") == 0) {
        FILE* pipe = popen(("ogrinfo -al " + path + " 2>&1").c_str(), "r");
        std::string text(3000, 0);
        text.resize(fread(text.data(), 1, text.size(), pipe));
        pclose(pipe);
        EXPECT_NE(text.find("Value (Integer64) = -5"), std::string::npos) << text;
        EXPECT_NE(text.find("= M\xC3\xBCll"), std::string::npos) << text;
    }
    // A file of another code page keeps it until a letter comes that it lacks.
    Table words = base.createTable("words", {.fields = {{"Word", FieldType::text, 10}}});
    words.insert({0, {std::string("M\xC3\xBCll")}, {}});
    writeDbf(path, words);
    replaceFile(folder + "/ground.vat.cpg", "1252");
    writeDbf(path, words);
    EXPECT_NE(readFile(path).find("M\xFCll"), std::string::npos);
    EXPECT_EQ(readDbf(path).get(1)->values[0], Value("M\xC3\xBCll"));
    words.insert({0, {std::string("\xD0\x9C\xD0\xB8\xD1\x80")}, {}});
    writeDbf(path, words);
    EXPECT_EQ(readDbf(path).get(1)->values[0], Value("M\xC3\xBCll"));
    EXPECT_EQ(readDbf(path).get(2)->values[0], Value("\xD0\x9C\xD0\xB8\xD1\x80"));

    // Field names are of that page too, and as long as it has room for.
    Table sizes = base.createTable("sizes", {.fields = {{"Gr\xC3\xB6\xC3\x9F"
                                                         "e \xC3\xBC.NN A",
                                                         FieldType::integer},
                                                        {"Gr\xC3\xB6\xC3\x9F"
                                                         "e \xC3\xBC.NN B",
                                                         FieldType::integer}}});
    replaceFile(folder + "/ground.vat.cpg", "1252");
    writeDbf(path, sizes);
    EXPECT_NE(readFile(path).find("Gr\xF6\xDF"
                                  "e \xFC.NN"),
              std::string::npos);
    writeDbf(path, readDbf(path));
    EXPECT_EQ(readDbf(path).schema().fields[0].name,
              "Gr\xC3\xB6\xC3\x9F"
              "e \xC3\xBC.NN");
    EXPECT_EQ(readDbf(path).schema().fields[1].name,
              "Gr\xC3\xB6\xC3\x9F"
              "e \xC3\xBC._1");

    // Too long a text is cut there too; zeros for a date say nothing.
    Table notes = base.createTable("notes", {.fields = {{"Note", FieldType::text, 2}, {"Day", FieldType::date}}});
    notes.insert({0, {std::string("\xD0\x9C\xD0\x98\xD0\xA0"), std::string("2024-02-29")}, {}});
    replaceFile(folder + "/ground.vat.cpg", "866");
    writeDbf(path, notes);
    std::string zeros = readFile(path);
    replaceFile(path, zeros.replace(zeros.find("20240229"), 8, "00000000"));
    EXPECT_EQ(readDbf(path).get(1)->values, (std::vector<Value>{"\xD0\x9C\xD0\x98", Value()}));

    writeDbf(path, base.createTable("ids", {.fields = {{"ObjectID", FieldType::integer}}, .idName = "Row"}));
    writeDbf(path, readDbf(path));
    EXPECT_EQ(readDbf(path).schema().fields[0].name, "ObjectID") << "the file's own fields keep their names";

    writeDbf(path, back);
    // Any cut of the file is refused or read as far as it goes.
    const std::string whole = readFile(path);
    for (size_t length = 0; length < whole.size(); length += 7) {
        replaceFile(path, whole.substr(0, length));
        try {
            readDbf(path);
        } catch (const Failure&) {}
    }
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace vexa
