// Edits a dataset's band as a host does, and checks them in every way in which its pixels can be read.
#include <vexa/dataset_edit.h>
#include <vexa/raster_edit.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/write_claim.h"

#include <gdal_priv.h>
#include <ogrsf_frmts.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <sstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

// Lets tests edit a band and look at the result from two sides: write and edit change pixels
// through the band's interfaces, seen reads what users of the library get, and inFile asks GDAL
// what is stored. Where these two differ, edits are waiting in a journal. The save functions make
// files in forms that a commit must cope with.
class RasterTransactionTest : public RampFolder {
protected:
    // Puts the journals into a folder of the test's own.
    void SetUp() override {
        // The base class goes first, because create_directory makes just the last part of a path
        // and needs the test's folder to be there.
        RampFolder::SetUp();
        std::filesystem::create_directory(path("temporary"));
        if (const char* usual = std::getenv("TMPDIR")) usual_ = usual;
        ::setenv("TMPDIR", path("temporary").c_str(), 1);
    }
    void TearDown() override {
        // The variable belongs to the whole process. Left as it is, it would send later journals
        // into the folder of a finished test.
        usual_ ? ::setenv("TMPDIR", usual_->c_str(), 1) : ::unsetenv("TMPDIR");
        RampFolder::TearDown();
    }

    static Ref<IRasterBand> bandOf(const Ref<IRasterDataset>& dataset, int32_t index = 0) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(index, band.out()));
        return band;
    }
    static Ref<IPixelBlock> filled(int32_t width, int32_t height, double value, rstPixelType type = PT_F64) {
        const Ref<IPixelBlock> block = newPixelBlock({1, width, height, type});
        // forEachValid skips pixels without data, so this relies on a new block having none. Tests
        // that need a hole clear the mask afterwards.
        visitPlane(planeOf(block.get(), 0), [&](auto view) {
            view.forEachValid(
                [&](auto& pixel) { pixel = static_cast<std::remove_reference_t<decltype(pixel)>>(value); });
        });
        return block;
    }
    // Writes without an operation of its own. While one is open on the band, the pixels become
    // part of it; otherwise they go towards the file, which some formats refuse.
    static void write(const Ref<IRasterBand>& band, int32_t x, int32_t y, int32_t width, int32_t height, double value) {
        rstPixelType type = PT_F64;
        check(band.query<IRasterProps>()->get_PixelType(&type));
        if (!isComplex(type)) type = PT_F64;  // the band converts it
        check(band.query<IRawPixels>()->Write(newPnt(x, y).get(), filled(width, height, value, type).get()));
    }
    // Makes one step that Undo can take back. put_MaxOperations has to be called on the band
    // first, since BeginOperation answers E_PENDING until then.
    static void edit(const Ref<IRasterBand>& band, int32_t x, int32_t y, int32_t width, int32_t height, double value) {
        const auto transaction = band.query<IRasterTransaction2>();
        check(transaction->BeginOperation());
        write(band, x, y, width, height, value);
        check(transaction->EndOperation());
    }
    // Reads a pixel through the band, through a raster, through blocks, and through a raster of half the resolution.
    static std::vector<double> seen(const Ref<IRasterDataset>& dataset, int32_t x, int32_t y) {
        std::vector<double> values;
        const auto add = [&](const Ref<IPixelBlock>& block, int32_t column, int32_t row) {
            visitPlane(planeOf(block.get(), 0), [&](auto view) {
                // A pixel without data gives -1, not whatever its memory happens to hold.
                values.push_back(view.isValid(column, row) ? static_cast<double>(view.at(column, row)) : -1);
            });
        };
        const Ref<IPixelBlock> pixel = newPixelBlock({1, 1, 1, PT_F64});
        check(bandOf(dataset).query<IRawPixels>()->Read(newPnt(x, y).get(), pixel.get()));
        add(pixel, 0, 0);
        add(read(full(dataset), x, y, 1, 1), 0, 0);
        const auto blocks = dataset.query<IRawBlocks>();
        Ref<IRasterInfo> info;
        int32_t width = 0, height = 0;
        check(blocks->get_RasterInfo(info.out()));
        check(info->get_BlockWidth(&width));
        check(info->get_BlockHeight(&height));
        Ref<IPixelBlock> block;
        check(blocks->CreatePixelBlock(block.out()));
        // The division finds the block and the remainder the place in it. With blocks 8 pixels
        // wide, x = 11 is column 3 of block 1.
        check(blocks->ReadBlock(0, x / width, y / height, 0, block.get()));
        add(block, x % width, y % height);
        // At half the size, a pixel covers 2 x 2 pixels of the dataset: for (11, 9) it is (5, 4),
        // which covers columns 10 and 11 and rows 8 and 9. A test can expect the same value from
        // all four ways just where its edit covers that whole square. Others compare the first
        // entry.
        const Ref<IRaster> coarse = full(dataset);
        check(coarse.query<IRasterProps>()->put_Width(columns / 2));
        check(coarse.query<IRasterProps>()->put_Height(rows / 2));
        add(read(coarse, x / 2, y / 2, 1, 1), 0, 0);
        return values;
    }
    static std::vector<double> four(double value) { return std::vector<double>(4, value); }
    // Opens the file anew with GDAL, which knows nothing of journals, so edits that aren't
    // committed don't show. Bands count from 1 here but from 0 in bandOf: an edit of
    // bandOf(dataset, 1) has to turn up in band 2.
    static double inFile(const std::string& path, int32_t x, int32_t y, int32_t band = 1) {
        GDALAllRegister();
        GDALDataset* const file = GDALDataset::Open(path.c_str());
        double value = 0;
        EXPECT_EQ(file->GetRasterBand(band)->RasterIO(GF_Read, x, y, 1, 1, &value, 1, 1, GDT_Float64, 0, 0), CE_None);
        GDALClose(file);
        return value;
    }

    static void changeByGdal(const std::string& path, int x, int y, int width, int height) {
        GDALDataset* const file = GDALDataset::Open(path.c_str(), GDAL_OF_UPDATE);
        double pixel = 3;
        // The buffer is a single pixel, which GDAL spreads over the whole area. The change goes
        // past this library, as one by another program would.
        EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, x, y, width, height, &pixel, 1, 1, GDT_Float64, 0, 0),
                  CE_None);
        GDALClose(file);
    }

    // Writes a file with LZW compression in its form from before 1990, with reversed bit order, which no present
    // library writes.
    static void saveWithOldLzw(GDALDataset& source, const std::string& path) {
        // Codes 0 to 255 stand for pixel values, start empties the decoder's table and end closes
        // a strip. The division has to leave no remainder, or the last rows would be missing from
        // the file.
        constexpr uint32_t start = 256, end = 257, rowsInStrip = 10, strips = rows / rowsInStrip;
        // The length is given because the text would otherwise end at its first zero byte. The
        // last four bytes are the place for the offset of the directory, which is known only at
        // the end.
        std::string file("II*\0\0\0\0\0", 8);
        // Appends the lowest byte first, as "II" at the start of the file promises: number(259, 2)
        // adds 3 and then 1.
        const auto number = [&](uint32_t value, int bytes) {
            for (; bytes > 0; --bytes, value >>= 8) file += static_cast<char>(value);
        };
        std::vector<uint32_t> offsets, sizes;
        for (uint32_t strip = 0; strip < strips; ++strip) {
            std::vector<uint8_t> pixels(columns * rowsInStrip);
            EXPECT_EQ(
                source.GetRasterBand(1)->RasterIO(GF_Read, 0, static_cast<int>(strip * rowsInStrip), columns,
                                                  rowsInStrip, pixels.data(), columns, rowsInStrip, GDT_Byte, 0, 0),
                CE_None);
            offsets.push_back(static_cast<uint32_t>(file.size()));
            uint32_t bits = 0, count = 0;
            // Packs codes of 9 bits from the lowest bit upwards. The code 256 comes first: its low
            // eight bits give a byte 0, and the remaining 1 waits. A pixel of 5 then makes 1 | 5
            // << 1 = 11, which is the next byte, and two bits wait.
            const auto put = [&](uint32_t code) {
                bits |= code << count;
                for (count += 9; count >= 8; count -= 8) {
                    number(bits, 1);
                    bits >>= 8;
                }
            };
            for (size_t i = 0; i < pixels.size(); ++i) {
                // No code for a sequence is ever used, but the decoder still adds an entry to its
                // table for nearly each code it reads, from 258 on. Starting over after 200 pixels
                // keeps the table below 512 entries, where 9 bits would no longer do.
                if (i % 200 == 0) put(start);  // before codes become longer
                put(pixels[i]);
            }
            put(end);
            // put writes full bytes only, so up to seven bits of the end code may still be
            // waiting. Nine more zero bits push them out.
            put(0);
            sizes.push_back(static_cast<uint32_t>(file.size()) - offsets.back());
        }
        // The sizes follow the offsets directly, so they begin 4 * strips bytes after this
        // position. The directory's last entry counts on that.
        const auto lists = static_cast<uint32_t>(file.size());
        for (const auto* list : {&offsets, &sizes})
            for (const uint32_t value : *list) number(value, 4);
        const auto directory = static_cast<uint32_t>(file.size());
        // Each row is a tag, a count and a value, in rising order of tags as TIFF demands. A
        // single number stands in the entry itself, whereas 273 and 279 have one number for each
        // strip and so hold the position of their list.
        const uint32_t tags[][3] = {{256, 1, columns}, {257, 1, rows},        {258, 1, 8},
                                    {259, 1, 5},       {262, 1, 1},           {273, strips, lists},
                                    {277, 1, 1},       {278, 1, rowsInStrip}, {279, strips, lists + 4 * strips}};
        number(std::size(tags), 2);
        for (const auto& [id, count, value] : tags) {
            number(id, 2);
            // Each entry gets type 4, a 32-bit number, so that the value fills its four bytes and
            // needs no padding.
            number(4, 2);
            number(count, 4);
            number(value, 4);
        }
        // A zero offset ends the chain of directories.
        number(0, 4);
        // Fills the gap left in the header. The bytes are copied as the machine holds them, so
        // this needs a little-endian one, in line with "II".
        std::memcpy(file.data() + 4, &directory, 4);
        std::ofstream(path, std::ios::binary) << file;
    }

    // Writes a scan that is packed for fax with its bits in reverse order, which GDAL doesn't write.
    static void saveReversedFax(const std::string& path) {
        const char* const options[] = {"NBITS=1", "COMPRESS=CCITTFAX4", nullptr};
        GDALDataset* file = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path.c_str(), columns, rows, 1, GDT_Byte, const_cast<char**>(options));
        file->SetMetadataItem("TIFFTAG_IMAGEDESCRIPTION", "?");  // its tag will tell the order
        GDALClose(file);
        file = GDALDataset::Open(path.c_str());
        const auto numberOf = [&](const char* name) {
            return std::stoul(file->GetRasterBand(1)->GetMetadataItem(name, "TIFF"));
        };
        // GDAL tells where the packed data of the first block lies. Only that block is turned
        // round below, which relies on the file keeping the whole scan in one block.
        const size_t first = numberOf("BLOCK_OFFSET_0_0"), size = numberOf("BLOCK_SIZE_0_0");
        GDALClose(file);
        std::stringstream content;
        content << std::ifstream(path, std::ios::binary).rdbuf();
        std::string bytes = content.str();
        for (size_t i = first; i < first + size; ++i) {
            uint8_t reversed = 0;
            // Bit 0 moves to bit 7, bit 1 to bit 6 and so on: 0x16, which is 00010110, becomes
            // 01101000, or 0x68.
            for (int bit = 0; bit < 8; ++bit) reversed |= (bytes[i] >> bit & 1) << (7 - bit);
            bytes[i] = static_cast<char>(reversed);
        }
        const std::string description("\x0E\1\2\0", 4), order("\x0A\1\3\0\1\0\0\0\2\0\0\0", 12);
        // Both directory entries are 12 bytes long, so the new one takes the place of the
        // description's and nothing after it moves. The search needs just the first four bytes,
        // the tag and its type. The new tag is lower than the old one but keeps the rising order.
        bytes.replace(bytes.find(description), order.size(), order);
        std::ofstream(path, std::ios::binary) << bytes;
    }
    // A picture for print. Hosts see it in red, green and blue.
    static void savePrint(const std::string& path) {
        const char* const options[] = {"PHOTOMETRIC=CMYK", nullptr};
        GDALClose(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), columns, rows, 4, GDT_Byte,
                                                                           const_cast<char**>(options)));
    }

private:
    // What TMPDIR was before the test. No value means that it wasn't set, and TearDown then
    // removes it instead of leaving it empty.
    std::optional<std::string> usual_;
};

TEST_F(RasterTransactionTest, ShowsEditsEverywhereButInTheFileUntilTheyAreCommitted) {
    Ref<IRasterDataset> dataset = make("a.tif", 2);
    {
        const Ref<IRasterBand> band = bandOf(dataset);
        const auto transaction = band.query<IRasterTransaction2>();
        // The band has no journal until put_MaxOperations is called, so there is nothing yet in
        // which an operation could begin.
        EXPECT_EQ(transaction->BeginOperation(), E_PENDING);
        check(transaction->put_MaxOperations(3));
        // This edit covers columns 10 to 21 and rows 8 to 17, the next one starts at column 14 and
        // row 12. Pixel (11, 9) lies in the first alone and (15, 13) in both, where the later one
        // wins.
        edit(band, 10, 8, 12, 10, 7);
        edit(band, 14, 12, 30, 30, 9);  // reaches beyond the lower edge
        EXPECT_EQ(seen(dataset, 11, 9), four(7));
        EXPECT_EQ(seen(dataset, 15, 13), four(9));
        EXPECT_EQ(seen(dataset, 5, 5)[0], valueAt(5, 5));
        EXPECT_EQ(inFile(path("a.tif"), 15, 13), valueAt(15, 13));

        int32_t left = 0;
        check(transaction->Undo(1, &left));
        EXPECT_EQ(left, 1);
        EXPECT_EQ(seen(dataset, 15, 13), four(7));
        // A negative count brings operations back. Five are asked for but only one was undone, so
        // the call stops with both in force again.
        check(transaction->Undo(-5, &left));
        EXPECT_EQ(left, 2);

        VARIANT_BOOL edited = VARIANT_FALSE;
        // The area ends at column 9 and the edits begin at column 10.
        EXPECT_EQ(transaction->IsAreaEdited(0, 0, 9, 40, &edited), S_FALSE);
        // The last edit fills columns 14 to 43, so this area begins just where the edits end.
        // Touching them is enough to count as edited.
        EXPECT_EQ(transaction->IsAreaEdited(44, 0, 50, 20, &edited), S_OK);
        EXPECT_TRUE(edited);
        Ref<IEnvelope> extent;
        check(transaction->get_EditedExtent(extent.out()));
        const Box2 box = boxOf(extent.get());
        // The extent joins both edits, from column 10 to the edge at 14 + 30 = 44. vexa::left is
        // the raster's edge, as the local left counts operations. Map coordinates grow upwards, so
        // the first edited row, 8, gives yMax.
        EXPECT_EQ(box.xMin, vexa::left + 10 * cell);
        EXPECT_EQ(box.yMax, top - 8 * cell);
        EXPECT_EQ(box.xMax, vexa::left + 44 * cell);
    }
    // The program is started again.
    dataset = nullptr;
    dataset = open("a.tif");
    // Edits of an earlier run stay hidden until put_MaxOperations opens the journal again. Up to
    // then the band shows the file.
    EXPECT_EQ(seen(dataset, 15, 13)[0], valueAt(15, 13));
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto transaction = band.query<IRasterTransaction2>();
    check(transaction->put_MaxOperations(3));
    EXPECT_EQ(seen(dataset, 15, 13), four(9));

    // The commit may use files of its own while it works, but the folder has to look the same
    // afterwards.
    const std::set<std::string> before = listing();
    check(transaction->Commit());
    EXPECT_EQ(listing(), before);
    EXPECT_EQ(inFile(path("a.tif"), 15, 13), 9);
    EXPECT_EQ(inFile(path("a.tif"), 11, 9), 7);
    EXPECT_EQ(inFile(path("a.tif"), 5, 5), valueAt(5, 5));
    // The second band was never edited. It is band 2 for GDAL and index 1 for valueAt.
    EXPECT_EQ(inFile(path("a.tif"), 15, 13, 2), valueAt(15, 13, 1));
    EXPECT_EQ(seen(dataset, 15, 13), four(9));
    int32_t left = -1;
    // A commit empties the history. Undo still succeeds, with nothing left to take back and the
    // pixels as committed.
    check(transaction->Undo(1, &left));
    EXPECT_EQ(left, 0);
    EXPECT_EQ(seen(dataset, 15, 13), four(9));
}

TEST_F(RasterTransactionTest, CommitsIntoFilesOfAnyFormatAndType) {
    GDALAllRegister();
    const Ref<IRasterDataset> source = make("source.tif", 1, PT_U8);
    GDALDataset* const ramp = GDALDataset::Open(path("source.tif").c_str());
    // The files are named after their drivers and have no extension, except for cog.tif, so the
    // formats have to be told by content.
    for (const char* driver : {"PNG", "COG", "HFA", "JPEG"})
        GDALClose(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(
            path(driver == std::string("COG") ? "cog.tif" : driver).c_str(), ramp, FALSE, nullptr, nullptr, nullptr));
    saveWithOldLzw(*ramp, path("old.tif"));
    saveReversedFax(path("fax.tif"));
    savePrint(path("print.tif"));
    GDALClose(ramp);
    make("bits.tif", 1, PT_U1);
    make("complex.tif", 1, PT_CF32);
    make("short.img", 1, PT_S16, "IMAGINE Image");
    for (const char* name :
         {"PNG", "cog.tif", "HFA", "JPEG", "bits.tif", "complex.tif", "short.img", "old.tif", "fax.tif", "print.tif"}) {
        SCOPED_TRACE(name);
        const Ref<IRasterDataset> dataset = open(name);
        const Ref<IRasterBand> band = bandOf(dataset);
        const auto transaction = band.query<IRasterTransaction2>();
        // Taken from the file, not from valueAt, because bits.tif can't hold the ramp's values and
        // JPEG changes them a little.
        const double untouched = inFile(path(name), 50, 30);
        check(transaction->put_MaxOperations(1));
        edit(band, 8, 8, 16, 16, 0);
        edit(band, 8, 8, 8, 8, 1);  // the first operation can't be undone any more, and its edits stay
        check(transaction->Commit());
        // The second operation covers columns and rows 8 to 15, the first 8 to 23. So (12, 12)
        // shows the later value and (20, 20) the earlier one, which had to be kept although it was
        // past undoing. JPEG is lossy and gets some room.
        EXPECT_NEAR(inFile(path(name), 12, 12), 1, name == std::string("JPEG") ? 3 : 0);
        EXPECT_NEAR(inFile(path(name), 20, 20), 0, name == std::string("JPEG") ? 3 : 0);
        EXPECT_NEAR(inFile(path(name), 50, 30), untouched, name == std::string("JPEG") ? 6 : 0);
        // GDAL reads all rows with one handle, which may assume the compression of the first rows for all.
        GDALDataset* const file = GDALDataset::Open(path(name).c_str());
        // The untouched pixel is read first and the edited one after it, through the same handle,
        // so both kinds of rows have to suit what GDAL assumes about the file.
        for (const auto& [x, y, expected] : {std::tuple(50, 30, untouched), {12, 12, 1.0}}) {
            double found = -1;
            EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, x, y, 1, 1, &found, 1, 1, GDT_Float64, 0, 0), CE_None);
            EXPECT_NEAR(found, expected, name == std::string("JPEG") ? 6 : 0);
        }
        GDALClose(file);
    }
}

TEST_F(RasterTransactionTest, CommitsIntoOneRasterOfAFileWithSeveral) {
    GDALAllRegister();
    // Copies an empty raster in memory, so each pixel of the files is 0 until a commit writes to
    // it. A null option ends the list of options at once.
    const auto copy = [&](const char* driver, const char* name, int bands, const char* option = nullptr) {
        GDALDriverManager& drivers = *GetGDALDriverManager();
        const std::unique_ptr<GDALDataset> empty(
            drivers.GetDriverByName("MEM")->Create("", columns, rows, bands, GDT_Byte, nullptr));
        const char* const options[] = {option, nullptr};
        GDALClose(drivers.GetDriverByName(driver)->CreateCopy(path(name).c_str(), empty.get(), FALSE,
                                                              const_cast<char**>(options), nullptr, nullptr));
    };
    copy("GTiff", "pages.tif", 1);
    // Adds a second page to the file that the line above has made, instead of replacing it.
    copy("GTiff", "pages.tif", 1, "APPEND_SUBDATASET=YES");
    copy("netCDF", "a.nc", 2);
    const std::string pages = ":" + path("pages.tif"), variables = "NETCDF:\"" + path("a.nc") + "\":Band";
    // The second raster of each file is edited, and the first is the one that must not change.
    for (const auto& [one, other] :
         {std::pair("GTIFF_DIR:2" + pages, "GTIFF_DIR:1" + pages), {variables + "2", variables + "1"}}) {
        SCOPED_TRACE(one);
        const Ref<IRasterBand> band = bandOf(open(one.c_str()));
        const auto transaction = band.query<IRasterTransaction2>();
        check(transaction->put_MaxOperations(1));
        edit(band, 8, 8, 16, 16, 7);
        std::atomic<bool> isFree = false;
        // The claim is made while the thread's function is being built, before the thread starts,
        // so Commit can't get ahead of it. The thread sets isFree before it lets the claim go: a
        // commit that waits for its turn is bound to find it true.
        std::jthread writer([&, claim = std::make_unique<WriteClaim>(ExtractFileName(one))]() mutable {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            isFree = true;
            claim.reset();
        });
        check(transaction->Commit());
        EXPECT_TRUE(isFree) << "another program was writing the file";
        EXPECT_EQ(inFile(one, 12, 12), 7);
        EXPECT_EQ(inFile(one, 30, 30), 0);
        EXPECT_EQ(inFile(other, 12, 12), 0);
    }

    // A mask would be that of the first page.
    const Ref<IRasterBand> band = bandOf(open(("GTIFF_DIR:2" + pages).c_str()));
    // One cleared pixel in the block is enough to need a mask. The write is refused as a whole,
    // and the first page still reports that all of its pixels are valid.
    const Ref<IPixelBlock> hole = filled(4, 4, 7, PT_U8);
    planeOf(hole.get(), 0).mask.clear(0);
    EXPECT_EQ(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), hole.get()), E_FAIL);
    const std::unique_ptr<GDALDataset> first(GDALDataset::Open(path("pages.tif").c_str()));
    EXPECT_EQ(first->GetRasterBand(1)->GetMaskFlags(), GMF_ALL_VALID);
}

// Another program has the GeoPackage open all the time, and goes on saving features in it.
TEST_F(RasterTransactionTest, CommitsIntoADatabaseThatOthersWriteTo) {
    const Ref<IRaster> ramp = full(make("ramp.tif", 1, PT_S16));
    // Both rasters are tables of one database file. The dot in the second name checks that names
    // are taken as they are.
    const std::string file = path("land.gpkg"), one = "GPKG:" + file + ":land", two = "GPKG:" + file + ":my.two";
    Ref<IDataset> saved;
    check(ramp.query<ISaveAs>()->SaveAs(Bstr("land.gpkg"), place.get(), Bstr("GPKG"), saved.out()));
    // Released so that this dataset no longer holds the database when GDAL adds a table to it.
    saved = nullptr;
    {
        const char* const options[] = {"APPEND_SUBDATASET=YES", "RASTER_TABLE=my.two", nullptr};
        // The first raster serves as the source of the second, so both tables hold the same ramp.
        const std::unique_ptr<GDALDataset> first(GDALDataset::Open(file.c_str()));
        GDALClose(GetGDALDriverManager()->GetDriverByName("GPKG")->CreateCopy(
            file.c_str(), first.get(), FALSE, const_cast<char**>(options), nullptr, nullptr));
    }
    const std::unique_ptr<GDALDataset> other(GDALDataset::Open(file.c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    OGRLayer& roads = *other->CreateLayer("roads");
    // Called after each step that writes to the database. It fails if the library has left a lock
    // behind, or has put a new file in place of the one that the other program holds open.
    const auto addRoad = [&] {
        OGRFeature road(roads.GetLayerDefn());
        EXPECT_EQ(roads.CreateFeature(&road), OGRERR_NONE);
        EXPECT_EQ(roads.SyncToDisk(), OGRERR_NONE);
    };
    addRoad();
    // These edits stay open in the second raster while the first one is committed to the same
    // file. They must survive that and go in later.
    const Ref<IRasterBand> waiting = bandOf(open(two.c_str()));
    check(waiting.query<IRasterTransaction2>()->put_MaxOperations(1));
    edit(waiting, 8, 8, 16, 16, 5);
    const Ref<IRasterDataset> dataset = open(one.c_str());
    const auto transaction = bandOf(dataset).query<IRasterTransaction2>();
    check(transaction->put_MaxOperations(1));
    edit(bandOf(dataset), 8, 8, 16, 16, 7);
    check(transaction->Commit());
    addRoad();
    check(dataset.query<IRasterPyramid>()->Create());
    addRoad();
    EXPECT_EQ(inFile(one, 12, 12), 7);
    check(waiting.query<IRasterTransaction2>()->Commit());
    EXPECT_EQ(inFile(two, 12, 12), 5) << "edits that waited in the other raster";

    // Databases have no masks. The raster gets a value for no data that none of its pixels has.
    const Ref<IPixelBlock> hole = filled(2, 1, 7, PT_S16);
    planeOf(hole.get(), 0).mask.clear(0);
    check(transaction->BeginOperation());
    check(bandOf(dataset).query<IRawPixels>()->Write(newPnt(30, 30).get(), hole.get()));
    check(transaction->EndOperation());
    check(transaction->Commit());
    addRoad();
    // Reads columns 29 to 31 of row 30: the ramp beside the edit, the hole, and the valid pixel of
    // the edit. The value chosen for no data must hide the middle one alone.
    const Ref<IPixelBlock> kept = read(full(open(one.c_str())), 29, 30, 3, 1);
    const auto plane = planeOf(kept.get(), 0).as<int16_t>();
    EXPECT_EQ(plane.at(0, 0), valueAt(29, 30));
    EXPECT_FALSE(plane.isValid(1, 0));
    EXPECT_TRUE(plane.isValid(2, 0));
    const std::unique_ptr<GDALDataset> now(GDALDataset::Open(file.c_str(), GDAL_OF_VECTOR));
    // One road was added before the commits, and one each after the first commit, the pyramids and
    // the second commit of this raster. A new handle has to find all four.
    EXPECT_EQ(now->GetLayerByName("roads")->GetFeatureCount(), 4);
}

TEST_F(RasterTransactionTest, LeavesTheOtherBandsAlone) {
    Ref<IDataset> saved;
    check(full(make("source.tif", 3, PT_S32))
              .query<ISaveAs>()
              ->SaveAs(Bstr("a.mrf"), place.get(), Bstr("MRF"), saved.out()));
    const Ref<IRasterBand> band = bandOf(saved.query<IRasterDataset>(), 1);
    const auto transaction = band.query<IRasterTransaction2>();
    // This format takes no direct writes to a single band. The same pixels get in by a commit.
    EXPECT_LT(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), filled(4, 4, 7).get()), 0);
    check(transaction->put_MaxOperations(1));
    edit(band, 8, 8, 16, 16, 7);
    check(transaction->Commit());
    EXPECT_EQ(inFile(path("a.mrf"), 9, 9, 2), 7);
    // GDAL's bands 1 and 3 are the ramps with index 0 and 2. They have to come through the commit
    // with their exact values.
    for (const int other : {1, 3}) EXPECT_EQ(inFile(path("a.mrf"), 9, 9, other), valueAt(9, 9, other - 1));
}

// Maps made of photos of drones have a band of opacity.
TEST_F(RasterTransactionTest, TellsByOpacityWhatWasErased) {
    GDALAllRegister();
    const char* const options[] = {"PHOTOMETRIC=RGB", "ALPHA=YES", nullptr};
    GDALDataset* const made = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
        path("a.tif").c_str(), columns, rows, 4, GDT_Byte, const_cast<char**>(options));
    uint8_t opaque = 255;  // but for the upper rows
    EXPECT_EQ(made->GetRasterBand(4)->RasterIO(GF_Write, 0, 10, columns, rows - 10, &opaque, 1, 1, GDT_Byte, 0, 0),
              CE_None);
    GDALClose(made);
    const Ref<IRasterDataset> dataset = open("a.tif");
    const Ref<IPixelBlock> hole = filled(4, 4, 7, PT_U8);
    // The whole block is without data, so writing it erases a square of 4 x 4 pixels.
    planeOf(hole.get(), 0).mask.clearAll();
    std::vector<Ref<IRasterBand>> bands;
    // Each colour is erased at (20, 20) and painted at (20, 2), where the opacity is 0. The three
    // edits stand in their journals before the first commit, so the commits can see that all
    // colours are erased in the same place.
    for (int32_t i = 0; i < 3; ++i) {
        const Ref<IRasterBand> band = bands.emplace_back(bandOf(dataset, i));
        const auto transaction = band.query<IRasterTransaction2>();
        check(transaction->put_MaxOperations(1));
        check(transaction->BeginOperation());
        check(band.query<IRawPixels>()->Write(newPnt(20, 20).get(), hole.get()));
        write(band, 20, 2, 4, 4, 7);
        check(transaction->EndOperation());
    }
    for (const Ref<IRasterBand>& band : bands) check(band.query<IRasterTransaction2>()->Commit());
    // (21, 21) was erased in all colours and turns transparent. (21, 3) was painted in the
    // transparent rows and stays so, as paint doesn't raise the opacity. (30, 21) wasn't edited
    // yet and stays opaque.
    for (const auto& [x, y, opacity] : {std::tuple(21, 21, 0), {21, 3, 0}, {30, 21, 255}})
        EXPECT_EQ(inFile(path("a.tif"), x, y, 4), opacity) << x << ", " << y;
    // A colour that is erased alone changes no opacity, so the other bands' edits wait for their own commit.
    edit(bands[1], 40, 20, 4, 4, 7);
    const auto transaction = bands[0].query<IRasterTransaction2>();
    check(transaction->BeginOperation());
    check(bands[0].query<IRawPixels>()->Write(newPnt(30, 20).get(), hole.get()));
    check(transaction->EndOperation());
    check(transaction->Commit());
    // The second colour's 7 at (40, 20) is still in its journal. The commit of the first colour
    // must not carry it along.
    EXPECT_EQ(inFile(path("a.tif"), 41, 21, 2), 0);
}

// The file has one mask for all bands, so NoData in a single band can't be stored in it. The commit finds a NoData
// value for that band.
TEST_F(RasterTransactionTest, KeepsHolesOfOneBand) {
    const Ref<IPixelBlock> ramps = read(full(make("source.tif", 3, PT_S16)), 0, 0, columns, rows);
    // The blocks' masks are set throughout, since the writer below is told that there are no
    // holes.
    for (const Plane& plane : planesOf(ramps.get())) plane.mask.setAll();
    for (const auto& [name, format, packing] :
         {std::tuple("a.tif", "TIFF", "COMPRESS=LZW"), {"a.img", "IMAGINE Image", "COMPRESSED=YES"}}) {
        SCOPED_TRACE(name);
        std::shared_ptr<const RasterInfo> made;
        {
            // The options give the file a compression and blocks 8 rows high. Both are compared
            // after the commit: a file that was built anew with default settings would differ.
            const NewRaster shape{.columns = columns,
                                  .rows = rows,
                                  .bands = 3,
                                  .type = PT_S16,
                                  .hasHoles = false,
                                  .options = {packing, "BLOCKYSIZE=8"}};
            RasterWriter writer(path(name), formatNamed(format), shape);
            writer.write(0, 0, planesOf(ramps.get()));
            made = writer.finish()->info();
        }
        EXPECT_NE(made->compression, "");
        const Ref<IRasterDataset> dataset = open(name);
        const Ref<IRasterBand> band = bandOf(dataset, 1);
        const Ref<IPixelBlock> block = filled(4, 4, 7, PT_S16);
        planeOf(block.get(), 0).mask.clear(0);
        // Outside a transaction a hole in one band is refused, and none of the block's pixels may
        // arrive, not even the valid ones.
        EXPECT_EQ(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), block.get()), E_NOTIMPL);
        EXPECT_EQ(seen(dataset, 8, 8)[0], valueAt(8, 8));

        const auto transaction = band.query<IRasterTransaction2>();
        const Ref<IRasterBand> waiting = bandOf(dataset, 2);
        const double old = inFile(path(name), 20, 20, 3);
        // Both bands get an edit at the same place, but just the second band is committed. The
        // third one's file values have to stay as they were, in old.
        for (const Ref<IRasterBand>& one : {band, waiting}) {
            check(one.query<IRasterTransaction2>()->put_MaxOperations(2));
            edit(one, 20, 20, 4, 4, 9);
        }
        // Covers the place where the second band gets its hole, so the waiting edits lie right
        // over the pixels that the commit deals with.
        edit(waiting, 8, 8, 4, 4, 9);
        check(transaction->BeginOperation());
        check(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), block.get()));
        check(transaction->EndOperation());
        check(transaction->Commit());
        EXPECT_EQ(inFile(path(name), 20, 20, 2), 9);
        EXPECT_EQ(inFile(path(name), 20, 20, 3), old);
        // Takes back both edits of the third band, so that the read below shows what is in the
        // file at (8, 8) and not the 9 that waited there.
        check(waiting.query<IRasterTransaction2>()->Undo(2, nullptr));
        const Ref<IPixelBlock> kept = read(full(open(name)), 8, 8, 2, 1);
        // Pixel (8, 8) must be a hole in the second band alone. Its neighbour (9, 8) has the
        // edit's 7 there and the ramp in the other bands.
        for (const int32_t one : {0, 1, 2}) {
            const auto plane = planeOf(kept.get(), one).as<int16_t>();
            EXPECT_EQ(plane.isValid(0, 0), one != 1) << one;
            EXPECT_EQ(plane.at(1, 0), one == 1 ? 7 : static_cast<int16_t>(valueAt(9, 8, one))) << one;
        }
        const auto info = RasterSource::open(path(name))->info();
        EXPECT_EQ(info->compression, made->compression);
        EXPECT_EQ(info->bands[0].blockHeight, made->bands[0].blockHeight);  // it isn't made anew
    }
}

// Gaps that were erased in all bands are filled band by band, as after clouds were masked.
TEST_F(RasterTransactionTest, FillsHolesOfAllBandsOneByOne) {
    for (const auto& [name, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMAGINE Image"}, {"a.bmp", "BMP"}}) {
        SCOPED_TRACE(name);
        {
            // The file starts without holes, so the commits below are what first brings them in.
            const NewRaster shape{.columns = columns, .rows = rows, .bands = 3, .type = PT_U8, .hasHoles = false};
            RasterWriter writer(path(name), formatNamed(format), shape);
            const OwnedPlane fives(columns, rows, PT_U8);
            std::fill_n(static_cast<uint8_t*>(fives.plane().pixels), columns * rows, uint8_t{5});
            fives.plane().mask.setAll();
            // The same plane of fives is written three times, once for each band.
            writer.write(0, 0, std::vector<Plane>(3, fives.plane()));
            writer.finish();
        }
        const Ref<IRasterDataset> dataset = open(name);
        const Ref<IPixelBlock> hole = filled(4, 4, 0, PT_U8);
        planeOf(hole.get(), 0).mask.clearAll();
        // All three bands are erased in their journals before the first one is committed. A commit
        // that looked at its own band alone would have to treat the hole as one of a single band.
        for (const int32_t one : {0, 1, 2}) {
            const auto transaction = bandOf(dataset, one).query<IRasterTransaction2>();
            check(transaction->put_MaxOperations(2));
            check(transaction->BeginOperation());
            check(bandOf(dataset, one).query<IRawPixels>()->Write(newPnt(8, 8).get(), hole.get()));
            check(transaction->EndOperation());
        }
        for (const int32_t one : {0, 1, 2}) check(bandOf(dataset, one).query<IRasterTransaction2>()->Commit());
        // Fills the gap in the first band only.
        edit(bandOf(dataset, 0), 8, 8, 4, 4, 7);
        check(bandOf(dataset, 0).query<IRasterTransaction2>()->Commit());
        const Ref<IPixelBlock> kept = read(full(open(name)), 8, 8, 1, 1);
        EXPECT_EQ(planeOf(kept.get(), 0).as<uint8_t>().at(0, 0), 7);
        // The filled band is valid again, and the other two keep their holes. A mask that is
        // shared by all bands can't express this, so the commit must find another way to keep
        // them.
        for (const int32_t one : {0, 1, 2}) EXPECT_EQ(planeOf(kept.get(), one).mask.isValid(0), one == 0) << one;
    }
}

// All values are in use, so a single band can't get a NoData value, and a larger pixel type would change the raster.
TEST_F(RasterTransactionTest, KeepsHolesOfAllBandsOfAPictureTogether) {
    const Ref<IRasterDataset> dataset = make("a.tif", 3, PT_U8);
    const Ref<IPixelBlock> all = newPixelBlock({3, columns, rows, PT_U8}), hole = filled(4, 4, 7, PT_U8);
    // The cast wraps round at 256, so the pixels run through 0 to 255 again and again in each
    // band, and no value is left to stand for no data.
    for (const Plane& plane : planesOf(all.get()))
        for (size_t i = 0; i < plane.size(); ++i) static_cast<uint8_t*>(plane.pixels)[i] = static_cast<uint8_t>(i);
    check(full(dataset).query<IRasterEdit>()->Write(newPnt(0, 0).get(), all.get()));
    // Brings the pixels into the file, because the JPEG is made from what a new RasterSource reads
    // there.
    check(dataset.query<IRawBlocks>()->Flush());
    planeOf(hole.get(), 0).mask.clear(0);
    saveRaster(*RasterSource::open(path("a.tif")), path("a.jpg"), formatNamed("JPEG"));
    for (const char* name : {"a.tif", "a.jpg"}) {
        SCOPED_TRACE(name);
        const Ref<IRasterDataset> picture = open(name);
        for (const int32_t one : {0, 1, 2}) {
            const auto transaction = bandOf(picture, one).query<IRasterTransaction2>();
            check(transaction->put_MaxOperations(1));
            check(transaction->BeginOperation());
            check(bandOf(picture, one).query<IRawPixels>()->Write(newPnt(8, 8).get(), hole.get()));
            check(transaction->EndOperation());
            // The first two commits would leave a hole in some bands only, which neither file can
            // hold, and are refused with their edits kept. At the third, the other bands' edits
            // have the same hole, so one mask fits all three and everything can be stored.
            EXPECT_EQ(transaction->Commit(), one < 2 ? E_NOTIMPL : S_OK) << one;
        }
        // A wider pixel type would have made room for a value for no data, but it must not be
        // chosen.
        EXPECT_EQ(RasterSource::open(path(name))->info()->type(), PT_U8);
        const Ref<IPixelBlock> kept = read(full(open(name)), 8, 8, 2, 1);
        for (const Plane& plane : planesOf(kept.get())) {
            EXPECT_FALSE(plane.mask.isValid(0));
            EXPECT_TRUE(plane.mask.isValid(1));
            // The valid neighbour got 7 in each band. JPEG doesn't keep exact values, so there
            // only the masks count.
            EXPECT_TRUE(name == std::string("a.jpg") || static_cast<const uint8_t*>(plane.pixels)[1] == 7);
        }
    }
}

// A GeoPackage marks holes by a value or by a band of opacity. Here no value is free, and a commit adds no bands.
TEST_F(RasterTransactionTest, RefusesHolesThatNeedAnotherBand) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
    const Ref<IPixelBlock> all = newPixelBlock({1, columns, rows, PT_U8}), hole = filled(4, 4, 7, PT_U8);
    const Plane plane = planeOf(all.get(), 0);
    // Uses up all 256 values, as the cast starts again at 0 after 255.
    for (size_t i = 0; i < plane.size(); ++i) static_cast<uint8_t*>(plane.pixels)[i] = static_cast<uint8_t>(i);
    check(full(dataset).query<IRasterEdit>()->Write(newPnt(0, 0).get(), all.get()));
    check(dataset.query<IRawBlocks>()->Flush());
    Ref<IDataset> saved;
    check(full(dataset).query<ISaveAs>()->SaveAs(Bstr("a.gpkg"), place.get(), Bstr("GPKG"), saved.out()));
    const Ref<IRasterBand> band = bandOf(saved.query<IRasterDataset>());
    const auto transaction = band.query<IRasterTransaction2>();
    planeOf(hole.get(), 0).mask.clear(0);
    check(transaction->put_MaxOperations(1));
    check(transaction->BeginOperation());
    check(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), hole.get()));
    check(transaction->EndOperation());
    // Even the only band of the raster can't get its hole here, and the refusal must come before a
    // band is added to the file.
    EXPECT_EQ(transaction->Commit(), E_NOTIMPL);
    EXPECT_EQ(RasterSource::open(path("a.gpkg"))->info()->bands.size(), 1);
}

// Many formats have one NoData value for all bands. It is set for all as long as the other bands lose no NoData pixels
// by that.
TEST_F(RasterTransactionTest, AValueForNoDataIsThatOfOneBand) {
    for (const char* format : {"TIFF", "ERS"})
        for (const bool hasHoles : {true, false}) {
            const std::string name = std::string(hasHoles ? "holes." : "full.") + formatNamed(format).extension;
            // The value for no data is 7 while the pixels are 5, so no pixel is taken for a hole
            // by chance.
            const NewRaster shape{.columns = columns, .rows = rows, .bands = 3, .type = PT_S16, .noData = 7};
            RasterWriter writer(path(name), formatNamed(format), shape);
            const OwnedPlane fives(columns, rows, PT_S16);
            std::fill_n(static_cast<int16_t*>(fives.plane().pixels), columns * rows, int16_t{5});
            fives.plane().mask.setAll();
            // One hole per band is enough. It would turn into a valid pixel in the other bands if
            // their value for no data changed from 7 to 9.
            if (hasHoles) fives.plane().mask.clear(0);
            writer.write(0, 0, std::vector<Plane>(3, fives.plane()));
            writer.finish()->buildPyramids(Resampling::nearest, 1);
            // The TIFF can change one band alone. The ERS file has to change all bands at once,
            // which is allowed as long as the others have no holes to lose.
            const bool isTiff = std::string(format) == "TIFF", isPossible = isTiff || !hasHoles;
            EXPECT_EQ(bandOf(open(name.c_str()), 1).query<IRasterProps>()->put_NoDataValue(Variant(9).get()) == S_OK,
                      isPossible);
            const auto info = RasterSource::open(path(name))->info();
            // Pyramids were built with the old value in mind, so a change drops them. After a
            // refusal they have to be there still.
            EXPECT_EQ(info->bands[0].pyramids.empty(), isPossible);
            // In the TIFF the second band has 9 and the others 7. In the ERS file all have 7 where
            // the change was refused because of holes, and all have 9 where it went through.
            for (const size_t one : {0, 1, 2})
                EXPECT_EQ(info->bands[one].noData, isTiff ? (one == 1 ? 9 : 7) : hasHoles ? 7 : 9) << name << one;
            // Going back to 7 works in each case. Where the change was refused, 7 is the value
            // that is set already.
            EXPECT_EQ(bandOf(open(name.c_str()), 1).query<IRasterProps>()->put_NoDataValue(Variant(7).get()), S_OK);
        }
}

TEST_F(RasterTransactionTest, IsTheOnlyWayIntoFilesThatAreWrittenAsAWhole) {
    const Ref<IRaster> source = full(make("source.tif", 1, PT_U8));
    for (const auto& [name, format] : {std::pair("a.png", "PNG"), {"a.jp2", "JP2"}, {"a.asc", "ASC"}}) {
        SCOPED_TRACE(name);
        Ref<IDataset> saved;
        check(source.query<ISaveAs>()->SaveAs(Bstr(name), place.get(), Bstr(format), saved.out()));
        const auto dataset = saved.query<IRasterDataset>();
        // Statistics are made first so that the refused write has something to spoil: it must not
        // drop them when no pixel has changed.
        check(dataset.query<IRasterDatasetEdit>()->ComputeStatistics(0));
        const Ref<IRaster> raster = full(dataset);
        const auto edit = raster.query<IRasterEdit>();
        VARIANT_BOOL can = VARIANT_TRUE, has = VARIANT_FALSE;
        EXPECT_EQ(edit->CanEdit(&can), S_FALSE);
        EXPECT_FALSE(can);
        // The block comes from (1, 1) and goes to (0, 0), so a write that slipped through would
        // shift values of the ramp.
        EXPECT_LT(edit->Write(newPnt(0, 0).get(), read(raster, 1, 1, 2, 2).get()), 0);
        check(bandOf(dataset)->HasStatistics(&has));
        EXPECT_TRUE(has) << "the pixels are still the same";

        const auto transaction = bandOf(dataset).query<IRasterTransaction2>();
        check(transaction->put_MaxOperations(1));
        check(transaction->BeginOperation());
        // The raster was made before the operation began, yet it has to notice that the band now
        // takes edits.
        EXPECT_EQ(edit->CanEdit(&can), S_OK);
        EXPECT_TRUE(can);
    }
}

// GDAL can't remove the pyramids of PCIDSK files, so a commit writes these anew.
TEST_F(RasterTransactionTest, ReachesFilesWhosePyramidsStay) {
    Ref<IDataset> saved;
    check(full(make("source.tif", 1, PT_U8))
              .query<ISaveAs>()
              ->SaveAs(Bstr("a.pix"), place.get(), Bstr("PCIDSK"), saved.out()));
    // Lets go of the dataset before GDAL opens the same file for update.
    saved = {};
    const int level = 2;
    const GDALDatasetH file = GDALOpen(path("a.pix").c_str(), GA_Update);
    ASSERT_EQ(GDALBuildOverviews(file, "NEAREST", 1, &level, 0, nullptr, nullptr, nullptr), CE_None);
    GDALClose(file);
    const Ref<IRasterBand> band = bandOf(open("a.pix"));
    const auto transaction = band.query<IRasterTransaction2>();
    check(transaction->put_MaxOperations(1));
    edit(band, 10, 8, 12, 10, 7);
    // The pyramid made by GDAL shows the old pixels and can't be dropped, so a commit that
    // insisted on removing it would fail here.
    EXPECT_EQ(transaction->Commit(), S_OK);
    EXPECT_EQ(inFile(path("a.pix"), 11, 9), 7);
}

TEST_F(RasterTransactionTest, KeepsTheFileAndTheEditsWhereACommitFails) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto transaction = band.query<IRasterTransaction2>();
    check(transaction->put_MaxOperations(5));
    edit(band, 10, 8, 12, 10, 7);
    const std::set<std::string> before = listing();
    // A write beyond the limit sends SIGXFSZ, which ends the process by default. With the signal
    // ignored, the write just fails, and the commit has to deal with the error.
    const auto old = std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &limit), 0);
    // With 0 the first byte fails already. The larger limits let the commit begin to write, so
    // that it has half-finished files to clear away.
    for (const rlim_t most : {0, 1000, 15000}) {
        // The hard limit stays as it is, because a process without privileges couldn't raise it
        // again.
        const rlimit small{most, limit.rlim_max};
        ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
        const HRESULT result = transaction->Commit();
        // The limit is lifted before the checks, since it holds for all files that the process
        // writes, not just those of the commit.
        ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
        EXPECT_LT(result, 0);
        EXPECT_EQ(inFile(path("a.tif"), 11, 9), valueAt(11, 9));
        EXPECT_EQ(seen(dataset, 11, 9), four(7));
        // Nothing half-written may stay in the folder.
        EXPECT_EQ(listing(), before);
    }
    std::signal(SIGXFSZ, old);
    // The same transaction can try again once there is room: the failures have cost it no edits.
    check(transaction->Commit());
    EXPECT_EQ(inFile(path("a.tif"), 11, 9), 7);
}

TEST_F(RasterTransactionTest, CommitsIntoTheFileBehindALinkUnlessItIsReadOnly) {
    std::filesystem::create_directory(path("real"));
    check(make("real/a.tif").query<IRasterStorage>()->BuildPyramids(2, ResampleNearest, Bstr(""), 0));
    // A relative target is resolved from the link's own folder, so this leads to real/a.tif in the
    // test's folder.
    std::filesystem::create_symlink("real/a.tif", path("a.tif"));
    const Ref<IRasterDataset> dataset = open("a.tif");
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto transaction = band.query<IRasterTransaction2>();
    check(transaction->put_MaxOperations(5));
    edit(band, 10, 8, 12, 10, 7);

    // The folder is writable, so that a new file could take the place of the read-only one.
    std::filesystem::permissions(path("real"), std::filesystem::perms::all);
    std::filesystem::permissions(path("real/a.tif"), std::filesystem::perms{0444});
    const uid_t user = ::geteuid();
    // Without root rights this sets the user to what it is already and changes nothing.
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root could write read-only files, too
    const HRESULT refused = transaction->Commit();
    // Switches back before the checks and before the permissions are changed again, which needs
    // the file's owner or root.
    ASSERT_EQ(::seteuid(user), 0);
    EXPECT_EQ(refused, STG_E_ACCESSDENIED);
    EXPECT_EQ(inFile(path("real/a.tif"), 11, 9), valueAt(11, 9));

    std::filesystem::permissions(path("real/a.tif"), std::filesystem::perms{0644});
    check(transaction->Commit());
    // A commit that put a new file at the name it was given would replace the link and leave
    // real/a.tif as it was.
    EXPECT_TRUE(std::filesystem::is_symlink(path("a.tif")));
    EXPECT_EQ(inFile(path("real/a.tif"), 11, 9), 7);
    GDALDataset* const file = GDALDataset::Open(path("real/a.tif").c_str());
    // Both pyramid levels have to be there after the commit, too.
    EXPECT_EQ(file->GetRasterBand(1)->GetOverviewCount(), 2);
    GDALClose(file);
}

TEST_F(RasterTransactionTest, LeavesEditsWithTheirRaster) {
    // Opens the journal as a restarted host would, and reads a pixel in the middle of the area
    // that this test edits. 7 in all four entries means that the edits were found, and the ramp's
    // value means that they weren't.
    const auto resume = [](const Ref<IRasterDataset>& dataset) {
        check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
        return seen(dataset, 11, 9);
    };
    {
        const Ref<IRasterDataset> dataset = make("a.tif");
        resume(dataset);
        edit(bandOf(dataset), 10, 8, 12, 10, 7);
        // The edits have to move along with the file, both in the open dataset and for those who
        // open b.tif later.
        check(dataset.query<IDataset>()->Rename(Bstr("b.tif")));
        EXPECT_EQ(seen(dataset, 11, 9), four(7));
    }
    {
        // A new raster under the old name must not inherit the edits of the one that was renamed.
        EXPECT_EQ(resume(make("a.tif"))[0], valueAt(11, 9));
        const Ref<IRasterDataset> dataset = open("b.tif");
        EXPECT_EQ(resume(dataset), four(7));
        // Deletes the edits with the raster. The next b.tif is made from the same ramp, so its
        // pixels alone wouldn't tell it from the deleted one.
        check(dataset.query<IDataset>()->Delete());
    }
    EXPECT_EQ(resume(make("b.tif"))[0], valueAt(11, 9));

    // Another raster has the name for a while.
    {
        const Ref<IRasterDataset> dataset = open("b.tif");
        resume(dataset);
        edit(bandOf(dataset), 10, 8, 12, 10, 7);
    }
    EXPECT_EQ(resume(open("b.tif")), four(7));
    // Moves the file behind the library's back, so nothing tells the journal of its new name.
    std::filesystem::rename(path("b.tif"), path("old.tif"));
    {
        const Ref<IRasterDataset> other = make("b.tif");
        // The block reaches beyond the raster on purpose or not at all, but covers the pixel that
        // is read below. 3 is then the other raster's own value.
        check(full(other).query<IRasterEdit>()->Write(newPnt(0, 0).get(), filled(64, 48, 3, PT_U8).get()));
    }
    EXPECT_EQ(resume(open("b.tif"))[0], 3);
    // The first raster is back under its name. Its edits must have outlived the time in which
    // another one was opened there.
    std::filesystem::rename(path("old.tif"), path("b.tif"));
    EXPECT_EQ(resume(open("b.tif")), four(7));

    // A new version of the raster in which one pixel differs.
    std::filesystem::copy_file(path("b.tif"), path("next.tif"));
    // Here the changed file replaces the old one, so neither the file nor its content is the same,
    // and the edits no longer belong to it. The pixel at (6, 5) lies outside the edited area.
    changeByGdal(path("next.tif"), 6, 5, 1, 1);
    std::filesystem::rename(path("next.tif"), path("b.tif"));
    EXPECT_EQ(resume(open("b.tif"))[0], valueAt(11, 9));

    // In the second round the file is made anew with the same name, size and pixels. Showing 0
    // means that the edits of the first round weren't taken over.
    for (const char* which : {"first", "second"}) {  // empty rasters look alike, but are different ones
        std::filesystem::remove(path("empty.tif"));
        GDALClose(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("empty.tif").c_str(), columns, rows, 1,
                                                                           GDT_Byte, nullptr));
        const Ref<IRasterDataset> dataset = open("empty.tif");
        EXPECT_EQ(resume(dataset)[0], 0) << which;
        edit(bandOf(dataset), 10, 8, 12, 10, 7);
    }
    // A changed time alone doesn't make it another raster, so the edits of the second round are
    // still there.
    std::filesystem::last_write_time(path("empty.tif"), {});
    EXPECT_EQ(resume(open("empty.tif"))[0], 7);
}

TEST_F(RasterTransactionTest, KeepsEditsWhereOtherProgramsTouchTheFile) {
    // Each entry is a name for the messages and a change made without this library's interfaces.
    // All of them leave the edited area alone, apart from the pyramids, which are derived from it.
    const std::pair<const char*, void (*)(const std::string&)> changes[] = {
        {"time", [](const std::string& file) { std::filesystem::last_write_time(file, {}); }},
        {"copy",
         [](const std::string& file) {
             std::filesystem::copy_file(file, file + ".copy");
             // The copy gets the time of the original, so after the renaming it is a different
             // file with the same content and the same time.
             std::filesystem::last_write_time(file + ".copy", std::filesystem::last_write_time(file));
             std::filesystem::rename(file + ".copy", file);
         }},
        {"pyramids",
         [](const std::string& file) {
             int levels[] = {2, 4};
             GDALDataset* const dataset = GDALDataset::Open(file.c_str(), GDAL_OF_UPDATE);
             EXPECT_EQ(dataset->BuildOverviews("AVERAGE", 2, levels, 0, nullptr, nullptr, nullptr), CE_None);
             GDALClose(dataset);
         }},
        {"property",
         [](const std::string& file) {
             GDALDataset* const dataset = GDALDataset::Open(file.c_str(), GDAL_OF_UPDATE);
             EXPECT_EQ(dataset->SetMetadataItem("Mark", "x"), CE_None);
             GDALClose(dataset);
         }},
        {"one pixel", [](const std::string& file) { changeByGdal(file, 40, 30, 1, 1); }},
        {"update of this library", [](const std::string& file) {  // earlier versions wrote this
             struct stat now;
             ASSERT_EQ(::stat(file.c_str(), &now), 0);
             std::ostringstream owner;
             owner << "1 2 " << now.st_size << " " << now.st_mtim.tv_sec << " " << now.st_mtim.tv_nsec << " \n"
                   << file << "\n60x40:1\n64 48 64 48 bcc7b42d\n3.4";
             // Overwrites the journals' owner files in the test's own TMPDIR with text built from
             // the raster's present size and time. The edits have to be found by that form, too.
             for (const auto& entry : std::filesystem::recursive_directory_iterator(std::getenv("TMPDIR")))
                 if (entry.path().extension() == ".editof") std::ofstream(entry.path()) << owner.str();
         }}};
    {
        const Ref<IRasterDataset> dataset = make("a.tif");
        check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
        edit(bandOf(dataset), 10, 8, 12, 10, 7);
    }
    // The changes pile up on one file, and the edits made once above have to survive the whole
    // row. No dataset is open while a change runs, as each round's is released at its end.
    for (const auto& [what, change] : changes) {
        change(path("a.tif"));
        const Ref<IRasterDataset> dataset = open("a.tif");
        check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
        EXPECT_EQ(seen(dataset, 11, 9), four(7)) << what;
    }
}

// The edits aren't open in any program when the file changes.
TEST_F(RasterTransactionTest, KeepsEditsWhateverElseChangesInTheFile) {
    using Change = void (*)(const Ref<IRasterDataset>&);
    const std::pair<const char*, Change> changes[] = {
        {"pixels",
         [](const Ref<IRasterDataset>& dataset) {
             const auto raster = full(dataset).query<IRasterEdit>();
             // Writes beside the edited area, which ends at column 21 and row 17, so (11, 9) still
             // shows the edit.
             check(raster->Write(newPnt(40, 30).get(), filled(4, 4, 3, PT_U8).get()));
             check(raster->Refresh());
         }},
        {"reference",
         [](const Ref<IRasterDataset>& dataset) {
             check(dataset.query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(
                 newReference(SpatialReference::fromCode(32634)).get()));
         }},
        {"colours",
         [](const Ref<IRasterDataset>& dataset) {
             const auto colors = create<IRasterColormap>(classes::RasterColormap);
             check(colors->put_Colors(Variant(std::vector<int32_t>{0, 255, 0xFF00})));
             check(dataset.query<IRasterDatasetEdit2>()->AlterColormap(colors.get()));
         }},
        {"pyramids",
         [](const Ref<IRasterDataset>& dataset) {
             check(dataset.query<IRasterStorage>()->BuildPyramids(2, ResampleNearest, nullptr, 0));
         }},
        {"value of holes",
         [](const Ref<IRasterDataset>& dataset) {
             check(bandOf(dataset).query<IRasterProps>()->put_NoDataValue(Variant(250)));
         }},
        {"place",
         [](const Ref<IRasterDataset>& dataset) {
             const auto storage = dataset.query<IRasterStorage>();
             SAFEARRAY* place = nullptr;
             check(storage->get_GeoTransform(&place));
             // Moves the raster by changing one of the six numbers in place, in the array that is
             // then handed back.
             static_cast<double*>(place->data)[4] += 10;
             check(storage->put_GeoTransform(place));
             // The array belongs to the caller once get_GeoTransform has returned it, and
             // put_GeoTransform doesn't take it over.
             check(SafeArrayDestroy(place));
         }},
        {"property",
         [](const Ref<IRasterDataset>& dataset) {
             check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr("Mark"), Variant("x")));
         }},
        {"table", [](const Ref<IRasterDataset>& dataset) {
             check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
         }}};
    for (const auto& [file, format] : {std::pair("a.tif", "TIFF"), {"a.img", "IMAGINE Image"}, {"a.dat", "ENVI"}}) {
        {
            const Ref<IRasterDataset> dataset = make(file, 1, PT_U8, format);
            check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
            edit(bandOf(dataset), 10, 8, 12, 10, 7);
        }
        for (const auto& [what, change] : changes) {
            SCOPED_TRACE(std::string(file) + ", " + what);
            // The dataset lives just for this statement and nobody calls put_MaxOperations on it,
            // so the change happens while the journal is closed.
            change(open(file));
            std::filesystem::last_write_time(path(file), {});  // changed by another program
            const Ref<IRasterDataset> dataset = open(file);
            check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
            EXPECT_EQ(seen(dataset, 11, 9)[0], 7);
        }
    }

    std::filesystem::create_directory(path("old"));
    // Opens a.tif through the workspace of a folder, as the folder itself is renamed below.
    // Returns the workspace as well, because the renaming needs it.
    const auto openIn = [&](const char* name) {
        Ref<IWorkspace> folder;
        Ref<IRasterDataset> dataset;
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                  ->OpenFromFile(Bstr(path(name)), 0, folder.out()));
        check(folder.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("a.tif"), dataset.out()));
        check(bandOf(dataset).query<IRasterTransaction2>()->put_MaxOperations(5));
        return std::pair(dataset, folder);
    };
    std::filesystem::copy_file(path("a.tif"), path("old/a.tif"));
    // The copy gets 9 where the edits of the original a.tif have 7, so the last check can't
    // mistake one journal for the other.
    edit(bandOf(openIn("old").first), 10, 8, 12, 10, 9);
    const Ref<IWorkspace> folder = openIn("old").second;
    // The raster's own name stays the same, and only the path to it changes. Its edits have to be
    // found under the new path.
    check(folder.query<IDataset>()->Rename(Bstr("new")));
    EXPECT_EQ(seen(openIn("new").first, 11, 9)[0], 9);
}

TEST_F(RasterTransactionTest, LeavesNoFilesWithoutEdits) {
    // Counts the files in the journals' folder at any depth. Empty folders may stay.
    const auto scratch = [&] {
        size_t files = 0;
        for (const auto& one : std::filesystem::recursive_directory_iterator(path("temporary")))
            files += one.is_regular_file();
        return files;
    };
    Ref<IRasterDataset> dataset = make("a.tif", 2);
    for (const int32_t band : {0, 1}) {
        check(bandOf(dataset, band).query<IRasterTransaction2>()->put_MaxOperations(5));
        edit(bandOf(dataset, band), 10, 8, 12, 10, 7);
    }
    check(bandOf(dataset).query<IRasterTransaction2>()->Commit());
    // The journal is closed with the last reference to the dataset, so what is counted next is
    // what stays on disk for a later run.
    dataset = nullptr;
    EXPECT_EQ(scratch(), 3u);  // the edits of the second band, which still belong to this raster
    {
        // The block releases the band and its transaction before the files are counted again.
        const auto second = bandOf(open("a.tif"), 1).query<IRasterTransaction2>();
        check(second->put_MaxOperations(5));
        check(second->Commit());
    }
    EXPECT_EQ(scratch(), 0u);
    EXPECT_EQ(inFile(path("a.tif"), 11, 9, 2), 7);
}

// Two programs hold the edits: an editor, and a panel that only reads.
TEST_F(RasterTransactionTest, StaysOpenForOthersWhenOneIsClosed) {
    // Tries both orders: the panel opens the edits either before the editor has a journal or after
    // its first operation.
    for (const bool isPanelFirst : {false, true}) {
        const Ref<IRasterDataset> dataset = make(isPanelFirst ? "a.tif" : "b.tif");
        const Ref<IRasterBand> band = bandOf(dataset);
        const auto panel = create<IStash>(classes::RasterTransaction),
                   other = create<IStash>(classes::RasterTransaction);
        if (isPanelFirst) check(panel->Open(band.get(), 0));
        const auto editor = band.query<IRasterTransaction2>();
        check(editor->put_MaxOperations(5));
        edit(band, 10, 8, 12, 10, 7);
        if (!isPanelFirst) check(panel->Open(band.get(), 0));
        check(other->Open(band.get(), 0));
        check(editor->BeginOperation());
        // Both others leave while the editor's operation is open. Neither may end that operation
        // or close the journal, as neither of them began it.
        check(panel->Close());
        check(other->Close());
        // Covers columns 10 to 15 and rows 8 to 12, and so the square that seen reads at half the
        // resolution.
        write(band, 10, 8, 6, 5, 9);
        check(editor->EndOperation());
        EXPECT_EQ(seen(dataset, 11, 9), four(9));
        int32_t left = 0;
        check(editor->Undo(1, &left));
        // One operation is left, the first edit. Had the closing ended the editor's operation, the
        // 9 would not be a step that Undo takes back to 7.
        EXPECT_EQ(left, 1);
        EXPECT_EQ(seen(dataset, 11, 9), four(7));
    }
}

// A tool that fails doesn't end its operation.
TEST_F(RasterTransactionTest, TakesBackNoMoreThanWhatAFailedToolHasBegun) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto panel = band.query<IRasterTransaction2>();
    check(panel->put_MaxOperations(5));
    // Each tool has a transaction object of its own on the same band, so the band can tell whose
    // operation is whose. The object lives as long as the returned reference.
    const auto newTool = [&] {
        const auto tool = create<IStash>(classes::RasterTransaction);
        check(tool->Open(band.get(), 0));
        return tool.query<IRasterTransaction2>();
    };
    auto failed = newTool();
    const auto other = newTool();
    // Two tools have an operation open at the same time, and only the second one ends its own.
    check(failed->BeginOperation());
    check(other->BeginOperation());
    write(band, 10, 8, 12, 10, 7);
    check(other->EndOperation());
    // The new tool is made first, then the old one loses its last reference and closes without
    // having ended its operation. The 7 has to stay, since the other tool finished properly.
    failed = newTool();
    EXPECT_EQ(seen(dataset, 11, 9), four(7));
    check(failed->BeginOperation());
    write(band, 10, 8, 6, 5, 9);
    // Now the operation was this tool's alone, so closing takes back its 9 and brings the 7 to
    // light again.
    failed = nullptr;
    EXPECT_EQ(seen(dataset, 11, 9), four(7));

    // No operation may be open any more at this point. The write then goes to the file itself and
    // not into the journal, which the check in the file proves.
    write(band, 30, 30, 4, 4, 3);
    check(band.query<IRawPixels>()->Flush());
    EXPECT_EQ(inFile(path("a.tif"), 31, 31), 3);
    int32_t left = -1;
    // A single step is in the history, the one with the 7. Undoing it leaves none and shows the
    // ramp.
    check(panel->Undo(1, &left));
    EXPECT_EQ(left, 0);
    EXPECT_EQ(seen(dataset, 11, 9)[0], valueAt(11, 9));
}

TEST_F(RasterTransactionTest, StashesBlocksOfTheBandsOwnType) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
    const Ref<IRasterBand> band = bandOf(dataset);
    const auto stash = create<IStash>(classes::RasterTransaction);
    const auto transaction = stash.query<IRasterTransaction2>();
    // StashBlock cuts 3.9 down to 3, so the block covers columns 3 and 4 and rows 2 and 3.
    const Ref<IPnt> place = newPnt(3.9, 2);
    const Ref<IPixelBlock> block = filled(2, 2, 200, PT_U8);
    EXPECT_EQ(stash->StashBlock(place.get(), block.get()), E_PENDING);
    check(stash->Open(band.get(), 0));
    // A band is open now but nothing has been edited, so there is nothing to lay over the block.
    EXPECT_EQ(stash->ApplyEdits(place.get(), block.get()), E_FAIL);
    check(transaction->put_MaxOperations(2));
    // There is a journal, but stashing also needs an open operation.
    EXPECT_EQ(stash->StashBlock(place.get(), block.get()), E_FAIL);
    check(transaction->BeginOperation());
    // Another pixel type is refused, not converted, unlike in a write through the band.
    EXPECT_EQ(stash->StashBlock(place.get(), filled(2, 2, 200, PT_U16).get()), E_INVALIDARG);
    // So far to the left, the position means "nowhere": the block is skipped, which is no failure.
    EXPECT_EQ(stash->StashBlock(newPnt(-2e9, 0).get(), block.get()), S_FALSE);
    EXPECT_EQ(stash->StashBlock(place.get(), block.get()), S_OK);
    check(transaction->EndOperation());
    const Ref<IPixelBlock> over = filled(4, 4, 1, PT_U8);
    // This block starts at (2, 0), so the stashed pixel (3, 2) is its column 1, row 2 and becomes
    // 200. Column 0 of that row is pixel (2, 2), outside the stash, and keeps its 1.
    check(stash->ApplyEdits(newPnt(2, 0).get(), over.get()));
    EXPECT_EQ(planeOf(over.get(), 0).as<uint8_t>().at(1, 2), 200);
    EXPECT_EQ(planeOf(over.get(), 0).as<uint8_t>().at(0, 2), 1);
    EXPECT_EQ(seen(dataset, 4, 3)[0], 200);
    check(stash->Close());
    // This was the one transaction that held the edits open. After Close readers see the file
    // again, but the journal is kept, and the next Open brings the edits back.
    EXPECT_NE(seen(dataset, 4, 3)[0], 200);
    check(stash->Open(band.get(), 0));
    EXPECT_EQ(seen(dataset, 4, 3)[0], 200);
}

}  // namespace
}  // namespace vexa
