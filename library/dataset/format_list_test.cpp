/*
 * Checks the format list through the interfaces hosts use and compares its claims with what the
 * raster drivers really do. The fixture holds a list and a test folder; its tests write tiny
 * rasters and ask for the formats of their paths, or walk the list and try to create a file for
 * each writable format. A search returns the list itself as the format, so a name is read right
 * after the call that selected it. The catalogue's parsing and the table of pixel types are tested
 * without the fixture.
 */
#include <vexa/formats.h>

#include "dataset/format_catalog.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

void writeRaster(const std::string& path, std::string_view format) {
    NewRaster shape;
    // A single cell is enough, as only the kind of content matters. The format is given apart from
    // the path, so a file can have an extension that contradicts its content.
    shape.columns = shape.rows = 1;
    RasterWriter(path, formatNamed(format), shape).finish();
}

std::string text(const Ref<IFormatData>& format, HRESULT (IFormatData::*get)(BSTR*)) {
    Bstr value;
    EXPECT_EQ((format.get()->*get)(value.out()), S_OK);
    return value.str();
}

struct FormatLists : TestFolder {
    // The name of the format for a path; empty when there is none.
    std::string formatOf(const std::string& path) {
        Ref<IFormatData> format;
        const HRESULT found = list.query<IFormatTest>()->FindFormat(Bstr(path), format.out());
        EXPECT_EQ(found, format ? S_OK : E_FAIL);
        return format ? text(format, &IFormatData::get_Name) : "";
    }
    // Whether the format can store an ordinary raster of one of the usual types.
    bool canBeMade(const std::string& format, const std::string& extension) const {
        // The try block is the body of the loop, so a refusal moves on to the next pair. A driver
        // that takes only three bands of bytes fails on the first pair and passes on the second;
        // false is returned after all three fail.
        for (const auto& [bands, type] : {std::pair(1, PT_U8), {3, PT_U8}, {1, PT_F32}}) try {
                NewRaster shape;
                shape.columns = 100;
                shape.rows = 80;
                shape.bands = bands;
                shape.type = type;
                shape.transform = transformOf({500000, 5500000, 10, 10, 100, 80});
                shape.reference = SpatialReference::fromCode(32633);
                RasterWriter(path("made" + extension), formatNamed(format), shape).finish();
                removeRasterFiles(path("made" + extension));
                return true;
            } catch (const Failure&) {}
        return false;
    }
    const Ref<IFormatList> list = create<IFormatList>(classes::FormatList);
};

TEST_F(FormatLists, TellsWhatTheDriversCanDo) {
    int32_t count = 0;
    ASSERT_EQ(list->get_Count(&count), S_OK);
    // Guards the loop below, which would pass without checking much if the list were nearly empty.
    ASSERT_GT(count, 20);
    for (int32_t i = 0; i < count; ++i) {
        Ref<IFormatData> format;
        ASSERT_EQ(list->get_Format(i, format.out()), S_OK);
        const std::string name = text(format, &IFormatData::get_Name);
        SCOPED_TRACE(name);
        const std::optional<RasterFormat> known = findFormat(name);
        ASSERT_TRUE(known);
        VARIANT_BOOL writable = VARIANT_FALSE, folder = VARIANT_FALSE;
        format->get_IsWritable(&writable);
        format->get_IsFolderBased(&folder);
        // The claim is tested in one direction: a writable format must be creatable, but one
        // listed as read-only isn't tried.
        EXPECT_TRUE(!writable || canBeMade(name, "." + text(format, &IFormatData::get_Extension)));
        EXPECT_EQ(folder != 0, known->isFolder);
    }
    EXPECT_EQ(list->put_CurrentFormat(count), E_INVALIDARG);
}

TEST_F(FormatLists, FindsTheFormatOfAPath) {
    // The paths in these three lines lead to no files, so only the extension can decide, and its
    // case doesn't matter.
    EXPECT_EQ(formatOf("/nowhere/a.TIF"), "TIFF");  // the extension tells
    EXPECT_EQ(formatOf("/nowhere/a.unknown"), "");
    EXPECT_EQ(formatOf("/nowhere/a.img"), "IMAGINE Image");

    writeRaster(path("a.img"), "IMAGINE Image");
    writeRaster(path("b.img"), "TIFF");
    writeRaster(path("b.tff"), "TIFF");
    // The extension names no format here, so the content decides. For d, which has no extension at
    // all, a TIFF inside is not enough.
    writeRaster(path("c.picture"), "PNG");
    writeRaster(path("d"), "TIFF");
    EXPECT_EQ(formatOf(path("a.img")), "IMAGINE Image");
    EXPECT_EQ(formatOf(path("b.img")), "");  // its content is another format than the extension says
    EXPECT_EQ(formatOf(path("b.tff")), "TIFF");
    EXPECT_EQ(formatOf(path("c.picture")), "PNG");
    EXPECT_EQ(formatOf(path("d")), "");
    // A folder is recognised by what lies in it; here hdr.adf is expected to mark it as a GRID.
    std::filesystem::create_directory(path("grid"));
    replaceFile(path("grid/hdr.adf"), "");
    EXPECT_EQ(formatOf(path("grid")), "GRID");

    VARIANT_BOOL is = VARIANT_FALSE;
    EXPECT_EQ(list.query<IFormatTest>()->IsFormat(Bstr(path("a.img")), Bstr("imagine image"), &is), S_OK);
    EXPECT_EQ(is, VARIANT_TRUE);
}

TEST_F(FormatLists, TakesFurtherFormats) {
    const auto registry = list.query<IFormatListImpl>();
    // Both calls below use the same name and extension and differ only in the driver, so the
    // refusal of the first is due to the driver alone.
    const auto add = [&](const char* name, const char* driver) {
        return registry->RegisterFormat(Bstr(name), Bstr("mine"), Bstr("*.mine"), Bstr(driver), nullptr, VARIANT_TRUE,
                                        VARIANT_FALSE);
    };
    EXPECT_EQ(add("Mine", "NoSuchDriver"), E_INVALIDARG);
    EXPECT_EQ(formatOf("a.mine"), "");
    EXPECT_EQ(add("Mine", "GTiff"), S_OK);
    EXPECT_EQ(registry->AddAlias(Bstr("mine"), Bstr("ours")), S_OK);
    EXPECT_EQ(registry->AddAlias(Bstr("theirs"), Bstr("ours")), S_FALSE);
    EXPECT_EQ(formatOf("a.ours"), "Mine");
    int32_t before = 0, after = 0;
    list->get_Count(&before);
    EXPECT_EQ(registry->Reload(), S_OK);
    list->get_Count(&after);
    EXPECT_EQ(after, before - 1);
    EXPECT_EQ(formatOf("a.ours"), "Mine");  // still found, but not listed any more
}

TEST(FormatCatalog, GivesSharedKeysToTheLaterFormat) {
    FormatCatalog formats;
    // The lines end in different ways and one is empty. The empty line still takes index 1, so Two
    // is at index 2. The long pattern has 2 + 500 = 502 characters and must not be cut.
    formats.load("One; TIF; *.one\r\n\nTwo; tif; *." + std::string(500, 'x') + "; writable folder");
    ASSERT_EQ(formats.size(), 3u);
    EXPECT_EQ(formats[0].pattern, "*.one");
    EXPECT_EQ(formats[2].pattern.size(), 502u);
    EXPECT_TRUE(formats[2].isWritable && formats[2].isFolder);
    // Records 0 and 2 both claim this extension, in different case, and the later one wins; gtiff
    // leads to the same record.
    EXPECT_EQ(formats.find("a.tif"), 2u);
    EXPECT_EQ(formats.find("a.gtiff"), 2u);
    EXPECT_EQ(formats.find("a.one"), 0u);  // names count too
    formats.load("Three; XXX; *.xxx");
    EXPECT_EQ(formats.find("a.one"), std::nullopt);
    // add() returns false once the list is full, which ends the loop. The record loaded before
    // must stay in place.
    while (formats.add({"More", "MORE", "*.more"})) {}
    EXPECT_EQ(formats.size(), FormatCatalog::maxFormats);
    EXPECT_EQ(formats[0].name, "Three");
}

TEST(FormatList, KnowsWhatFormatsStore) {
    // In the last two columns -1 stands for S_FALSE, no usable type. The DT1 row expects PT_U8 to
    // be kept as PT_S16, and no type at all when a file is to be created.
    const struct {
        const char* format;
        rstPixelType type;
        int32_t bands;
        rstPixelType found, toCreate;
    } cases[] = {
        {"TIF", PT_U8, 1, PT_U8, PT_U8},
        {"GIF", PT_U16, 1, -1, -1},
        {"JPEG", PT_U8, 4, -1, -1},
        {".DT1", PT_U8, 1, PT_S16, -1},
        {"asc", PT_U32, 1, PT_S32, -1},
        {"PNG", PT_U8, 1, PT_U8, -1},
        {"IMAGINE Image", PT_CS16, 3, -1, -1},
        {"BMP", PT_U1, 3, PT_U8, PT_U8},
        {"WEBP", PT_S8, 1, PT_S8, PT_S8},
        {"GIF", PT_F32, 0, -1, -1},
        {"RST", PT_S32, 1, PT_F32, PT_F32},
        {"BIL", PT_F64, 1, -1, -1},
        {"MRF", PT_CF32, 1, -1, -1},
        {"TIF", 15, 1, -1, -1},
        {"TIF", -1, 1, -1, -1},
    };
    const auto list = create<IFormatListImpl>(classes::FormatList);
    rstPixelType found = 0;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.format + std::to_string(one.type));
        EXPECT_EQ(list->FindPixelType(Bstr(one.format), one.type, one.bands, VARIANT_FALSE, &found),
                  one.found < 0 ? S_FALSE : S_OK);
        EXPECT_EQ(found, one.found);
        EXPECT_EQ(list->FindCreatablePixelType(Bstr(one.format), one.type, one.bands, VARIANT_FALSE, &found),
                  one.toCreate < 0 ? S_FALSE : S_OK);
        EXPECT_EQ(found, one.toCreate);
    }
    EXPECT_EQ(list->FindPixelType(Bstr("jpg"), PT_U8, 1, VARIANT_TRUE, &found), E_FAIL);
    EXPECT_EQ(found, -1);
    EXPECT_EQ(list->FindPixelType(Bstr("jpg"), PT_U8, 1, 1, &found), S_OK);
    EXPECT_EQ(found, PT_U8);
    EXPECT_EQ(list->FindPixelType(Bstr(""), PT_U16, 1, 0, &found), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
