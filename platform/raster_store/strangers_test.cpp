// Rasters may come from anyone, in archives or in shared folders, and their companions can name any file. Work with
// such a raster must neither change files outside of its folder nor show their content.
#include "platform/com/error.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/test_service.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/small_raster.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/test_variables.h"
#include "platform/tables/table.h"

#include <functional>
#include <map>
#include <sys/stat.h>

namespace vexa {
namespace {

namespace fs = std::filesystem;

// Keeps two folders side by side: "home" stands for the user's other files, "data" holds the
// raster with its companions. A test works in "data" and then compares "home" with the copy that
// SetUp() took.
class Strangers : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        fs::create_directory(path("home"));
        // 90,000 bytes are exactly 300 x 300 pixels of one byte, so the label and the raw virtual
        // raster below can take the whole document for an image.
        replaceFile(path("home/thesis.docx"), std::string(90'000, 'x'));
        makeRaster(path("home/scan.tif"));
        // Has to follow the last change to "home", or that change would count as damage.
        before_ = home();
        fs::create_directory(path("data"));
    }
    // Maps paths to contents. Folders are listed too, with an empty text, so that a new empty
    // folder is noticed as well as a new, lost or changed file.
    std::map<std::string, std::string> home() const {
        std::map<std::string, std::string> files;
        for (const auto& file : fs::recursive_directory_iterator(path("home")))
            files[file.path().string()] = file.is_regular_file() ? readFile(file.path()) : "";
        return files;
    }
    bool isHomeAsBefore() const { return home() == before_; }

    // Makes a raster of 600 x 600 bytes with the value 7, replacing a file of that name. The
    // function "more" gets the dataset while it is still open, so what it sets is stored with the
    // raster.
    void makeRaster(const std::string& name, const std::function<void(GDALDataset&)>& more = {}) const {
        const GdalErrors errors(name);
        setUpGdal();
        const DatasetHandle file(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(name.c_str(), 600, 600, 1, GDT_Byte, nullptr));
        file->GetRasterBand(1)->Fill(7);
        if (more) more(*file);
    }
    // Writes a label that names the thesis as its pixels.
    void makeLabel(const std::string& name) const {
        // 300 records of 300 bytes are the 90,000 bytes of the thesis. The path is relative to the
        // label, which therefore has to lie in "data" or another folder beside "home".
        replaceFile(name,
                    "PDS_VERSION_ID = PDS3\r\nRECORD_TYPE = FIXED_LENGTH\r\nRECORD_BYTES = 300\r\n"
                    "FILE_RECORDS = 300\r\n^IMAGE = \"../home/thesis.docx\"\r\nOBJECT = IMAGE\r\n"
                    "LINES = 300\r\nLINE_SAMPLES = 300\r\nSAMPLE_TYPE = UNSIGNED_INTEGER\r\n"
                    "SAMPLE_BITS = 8\r\nEND_OBJECT = IMAGE\r\nEND\r\n");
    }
    // The text of an .aux.xml file that tells GDAL where the pyramids of a raster are. A name that
    // begins with ":::BASE:::" is relative to the raster's folder.
    static std::string aboutPyramids(const std::string& file) {
        return "<PAMDataset><Metadata domain=\"OVERVIEWS\"><MDI key=\"OVERVIEW_FILE\">" + file +
               "</MDI></Metadata></PAMDataset>";
    }

private:
    std::map<std::string, std::string> before_;
};

// A journal of a database whose change was interrupted. It restores nothing, but names a file as the main journal of
// several.
std::string commonJournal(const std::string& file) {
    // These bytes both open the journal and close the record with the name; SQLite looks for them
    // in both places.
    const std::string mark = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
    const auto number = [](uint32_t value) {
        std::string bytes;
        // The highest byte comes first: 512 becomes 00 00 02 00.
        for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(value >> shift);
        return bytes;
    };
    // The first zero is the number of saved pages, hence nothing is restored. 512 is the size of a
    // sector, to which the header is filled up below, and 4096 that of a page.
    std::string head = mark + number(0) + number(0) + number(0) + number(512) + number(4096);
    head.resize(512);
    // The checksum is the plain sum of the letters: "ab" gives 97 + 98 = 195. With a wrong sum
    // SQLite would ignore the name, and the case would test nothing.
    uint32_t sum = 0;
    for (const char letter : file) sum += static_cast<uint32_t>(letter);
    // The record begins with the number of the page that SQLite keeps for locks, at 1 GiB:
    // 1073741824 / 4096 + 1 = 262145. SQLite reads the record from its end: mark, sum, length,
    // then the name.
    return head + number((1 << 30) / 4096 + 1) + file + number(static_cast<uint32_t>(file.size())) + number(sum) + mark;
}

// Runs a table of cases. In each, prepare() puts something beside or in place of the raster that
// leads to "home", and use() does ordinary work with it. The work may succeed or be refused, as
// the case says, but "home" must stay the same either way.
TEST_F(Strangers, ChangeNothingOutsideOfTheirFolder) {
    const std::string dem = path("data/dem.tif"), saving = FoundFolder::nameBeside(dem), home = path("home"),
                      thesis = path("home/thesis.docx");
    const OwnedPlane one(1, 1, PT_U8);
    one.plane().mask.setAll();
    const auto open = [&] { return RasterSource::open(dem); };
    // Opens the raster twice. The first source lives until the end of the whole expression, so it
    // still exists when the second is opened and flushed.
    const auto writePixel = [&] { open()->write(1, 0, 0, one.plane()), open()->flush(); };
    const auto buildPyramids = [&] { open()->buildPyramids(Resampling::nearest, 2, "", 0); };
    // Leads to the thesis in two steps: the companion names l.lbl as the pyramids, and the label
    // names the thesis as its pixels. Writing to such pyramids would overwrite the document.
    const auto nameLabel = [&] { replaceFile(dem + ".aux.xml", aboutPyramids(":::BASE:::l.lbl")); };
    // The same detour without a companion: the name stands in the metadata of the TIFF itself,
    // which replaces the one that the loop has made.
    const auto nameInside = [&] {
        makeRaster(dem,
                   [](GDALDataset& file) { file.SetMetadataItem("OVERVIEW_FILE", ":::BASE:::l.lbl", "OVERVIEWS"); });
    };
    // The flag 2 is GMF_PER_DATASET: GDAL then takes the .msk file for one mask of the whole
    // raster.
    const char* const aboutMask =
        "<PAMDataset><Metadata><MDI key=\"INTERNAL_MASK_FLAGS_1\">2</MDI></Metadata></PAMDataset>";
    const auto readPixel = [&] { open()->read(1, {0, 0, 1, 1}, one.plane()); };
    // An MRF file that keeps what it reads from other.tif. Its data would go into the thesis and
    // its index into a new file in "home", so that even reading a pixel could write there. GDAL
    // knows the format by the content, so the name may end in .tif.
    const auto makeCache = [&](const std::string& name) {
        makeRaster(path("data/other.tif"));
        replaceFile(name, "<MRF_META><CachedSource><Source>" + path("data/other.tif") +
                              "</Source></CachedSource><Raster><Size x=\"600\" y=\"600\"/><DataFile>../home/thesis.docx"
                              "</DataFile><IndexFile>../home/new</IndexFile></Raster></MRF_META>");
    };
    // Lies outside of both folders: the loop empties "data", and "home" must not change.
    makeRaster(path("map.tif"));
    const std::string picture = readFile(path("map.tif"));
    // Gives the same picture for any address; its 600 x 600 pixels are the one block of the web
    // map below.
    const TestService service([&](const std::string&, const std::string&) { return std::optional(picture); });
    // The flag "works" tells whether use() has to succeed or to raise a Failure.
    struct Case {
        const char* name;
        std::function<void()> prepare, use;
        bool works = true;
    };
    const Case cases[] = {
        {"a link in place of the folder where companions are made",
         [&] { fs::create_symlink(home, FoundFolder::nameBeside(dem + ".aux.xml")); },
         [&] { open()->setMetadata("Place", "Here"); }, false},
        {"a link in place of the folder where a raster is made", [&] { fs::create_symlink(home, saving); },
         [&] { RasterWriter(dem, formatNamed("TIFF"), {.columns = 5, .rows = 5}, true).finish(); }, false},
        {"a note of files that have to go",
         [&] {
             struct stat facts;
             ASSERT_EQ(::stat(dem.c_str(), &facts), 0);
             fs::create_directory(saving);
             // The first line is the file number of the raster that is really there, so the note
             // seems to belong to it. The others name the thesis by an absolute path and by
             // relative ones with both kinds of slashes. Opening the raster must remove none of
             // them.
             replaceFile(saving + "/.publishing", std::to_string(facts.st_ino) + "\n" + thesis +
                                                      "\n../home/thesis.docx\n..\\home\\thesis.docx\n");
         },
         open},
        {"a note on what nobody has begun",
         [&] {
             const std::string folder = FoundFolder::nameBeside(dem + ".aux.xml");
             fs::create_directory(folder);
             // Here the number is 0 and not that of the raster, so the file named must stay.
             replaceFile(folder + "/.publishing", "0\nl.lbl\n");
         },
         [&] {
             open()->setMetadata("Place", "Here");
             // The comparison at the end covers only "home", so a loss in "data" has to be found
             // here.
             if (!fileExists(path("data/l.lbl"))) fail(E_FAIL, "A file beside the raster is gone.");
         }},
        {"pyramids elsewhere, and pixels that change", nameLabel, writePixel},
        {"pyramids elsewhere, and new ones", nameLabel, buildPyramids},
        {"pyramids elsewhere that go", nameLabel, [&] { open()->dropPyramids(); }},
        {"pyramids elsewhere, told inside, and pixels that change", nameInside, writePixel},
        {"pyramids elsewhere, told inside, and new ones", nameInside, buildPyramids},
        {"pyramids elsewhere, told by a mask, and new ones",
         [&] {
             makeRaster(dem, [](GDALDataset& file) { file.CreateMaskBand(GMF_PER_DATASET); });
             // One step further away: the companion belongs to the mask and not to the raster, but
             // building pyramids reaches the mask too.
             replaceFile(dem + ".msk.aux.xml", aboutPyramids(":::BASE:::l.lbl"));
         },
         buildPyramids},
        {"pixels elsewhere in place of the pyramids of a virtual raster",
         [&] {
             replaceFile(dem,
                         "<VRTDataset rasterXSize=\"600\" rasterYSize=\"600\"><VRTRasterBand dataType=\"Byte\">"
                         "<SimpleSource><SourceFilename relativeToVRT=\"1\">other.tif</SourceFilename>"
                         "</SimpleSource></VRTRasterBand></VRTDataset>");
             makeRaster(path("data/other.tif"));
             // GDAL looks for pyramids under this name. The copy lies in the same folder as the
             // label, so its relative path still leads to the thesis.
             fs::copy_file(path("data/l.lbl"), dem + ".ovr");
         },
         buildPyramids},
        {"a mask whose pixels lie elsewhere",
         [&] {
             makeLabel(dem + ".msk");
             replaceFile(dem + ".msk.aux.xml", aboutMask);
         },
         writePixel, GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 12, 0)},  // later versions don't open such a mask
        {"a link in place of a mask",
         [&] {
             // The target is a real raster of the same size, so it would do as a mask. The pixel
             // has to be written without a change to the file behind the link.
             fs::create_symlink(path("home/scan.tif"), dem + ".msk");
             replaceFile(dem + ".msk.aux.xml", aboutMask);
         },
         writePixel},
        {"a raster whose pixels lie elsewhere",
         [&] {
             // A raw band maps pixels straight to bytes: pixel 0, 0 is the first byte of the
             // thesis. There is no other place for the change, so the work has to fail.
             replaceFile(dem,
                         "<VRTDataset rasterXSize=\"300\" rasterYSize=\"300\"><VRTRasterBand dataType=\"Byte\" "
                         "subClass=\"VRTRawRasterBand\"><SourceFilename relativeToVRT=\"1\">../home/thesis.docx"
                         "</SourceFilename></VRTRasterBand></VRTDataset>");
         },
         writePixel, false},
        {"a folder elsewhere for pictures of a web map",
         [&] {
             // With Unique set to False the pictures would go straight into the folder named,
             // without a subfolder for the service. The pixel must be readable all the same.
             replaceFile(dem,
                         "<GDAL_WMS><Service name=\"TMS\"><ServerUrl>" + service.url +
                             "/${z}/${x}/${y}</ServerUrl></Service><DataWindow><SizeX>600</SizeX><SizeY>600</SizeY>"
                             "</DataWindow><BandsCount>1</BandsCount><BlockSizeX>600</BlockSizeX>"
                             "<BlockSizeY>600</BlockSizeY><Cache><Path>" +
                             home + "</Path><Unique>False</Unique></Cache></GDAL_WMS>");
         },
         readPixel},
        {"a place elsewhere for pixels that are read", [&] { makeCache(dem); }, readPixel},
        {"a place elsewhere for the pixels of a mask",
         [&] {
             makeCache(dem + ".msk");
             replaceFile(dem + ".msk.aux.xml", aboutMask);
         },
         readPixel},
        {"a place elsewhere for the pixels of a scene's tile",
         [&] {
             makeCache(path("data/tile.mrf"));
             // The scene names its tile, and only the tile names places in "home", so a look at
             // the opened file alone isn't enough.
             replaceFile(dem,
                         "<Dimap_Document><Metadata_Identification><METADATA_FORMAT version=\"2.0\"/>"
                         "</Metadata_Identification><Raster_Data><Data_Access><Data_Files><Data_File tile_R=\"1\" "
                         "tile_C=\"1\"><DATA_FILE_PATH href=\"tile.mrf\"/></Data_File></Data_Files></Data_Access>"
                         "<Raster_Dimensions><NROWS>600</NROWS><NCOLS>600</NCOLS><NBANDS>1</NBANDS>"
                         "</Raster_Dimensions></Raster_Data></Dimap_Document>");
         },
         readPixel},
        {"a journal of several databases",
         [&] {
             Database::open(path("data/City.qmd"), Database::create).flush();
             // Put down only when the database is complete. SQLite finds it by its name when it
             // next reads, and may delete the common journal named in it, here the thesis, once no
             // other journal needs it.
             replaceFile(path("data/City.qmd-journal"), commonJournal(thesis));
         },
         [&] { Database::open(path("data/City.qmd"), Database::read).tables(); }, false},
        {"a link in place of a chip's draft", [&] { fs::create_symlink(thesis, path("data/1.tif.part")); },
         [&] {
             // The writer has to succeed, so it must get rid of the link instead of writing
             // through it.
             SmallRasterWriter(SpatialReference())
                 .write(path("data/1.tif"), formatNamed("TIFF"), {{0, 1, 0, 0, 0, -1}, std::array{one.plane()}});
         }},
        {"a link in place of a block's draft",
         [&] {
             BlockStore::create(path("data/a.crf"), {.columns = 1, .rows = 1, .blockWidth = 1, .blockHeight = 1});
             // The link needs its folders before the store has made them.
             fs::create_directories(path("data/a.crf/1/0"));
             fs::create_symlink(thesis, path("data/a.crf/1/0/0.part"));
         },
         [&] { BlockStore::open(path("data/a.crf")).write(1, 0, 0, one.plane()); }},
        {"a link in place of a lock", [&] { fs::create_symlink(home + "/new", dem + ".lock"); },
         [&] { const FileLock lock(dem + ".lock"); }, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // Removes links themselves and not what they lead to, so links into "home" from the case
        // before do no harm here.
        fs::remove_all(path("data"));
        fs::create_directory(path("data"));
        makeRaster(dem);
        makeLabel(path("data/l.lbl"));
        // Comes last, since several cases replace the raster that was just made.
        c.prepare();
        bool works = true;
        try {
            c.use();
        } catch (const Failure& failure) {
            // Both outcomes are compared below, so a case that should be refused but succeeds
            // fails as well. The text is shown only for a refusal that nobody expected.
            works = false;
            if (c.works) ADD_FAILURE() << failure.text();
        }
        EXPECT_EQ(works, c.works);
        // Ends the test at the first change, as the cases after it would find "home" already
        // different.
        ASSERT_TRUE(isHomeAsBefore());
    }
}

// An MRF file caches another raster in files of its own. If the other raster is gone, only these pixels are left.
TEST_F(Strangers, KeepWhatTheyHaveOfOthers) {
    makeRaster(path("data/other.tif"));
    // Names no files for data and index, unlike makeCache(), so they get their usual place beside
    // a.mrf.
    replaceFile(path("data/a.mrf"),
                "<MRF_META><CachedSource><Source>" + path("data/other.tif") +
                    "</Source></CachedSource><Raster><Size x=\"600\" y=\"600\"/></Raster></MRF_META>");
    const OwnedPlane one(1, 1, PT_U8);
    // The first round reads from other.tif and then removes it; the second can get the 7 only from
    // what was kept. The pixel is set to 0 before, so that a value left over can't pass for a read
    // one.
    for (int i = 0; i < 2; ++i) {
        *static_cast<uint8_t*>(one.plane().pixels) = 0;
        RasterSource::open(path("data/a.mrf"))->read(1, {0, 0, 1, 1}, one.plane());
        EXPECT_EQ(*static_cast<uint8_t*>(one.plane().pixels), 7);
        fs::remove(path("data/other.tif"));
    }
}

// Assets of an item must be images that contain their own pixels.
TEST_F(Strangers, ShowNothingOfThisMachine) {
    makeRaster(path("data/own.tif"));
    // The image has pixels of its own, but names another file of this machine as its pyramids, so
    // smaller views would show that file.
    makeRaster(path("data/a.tif"), [&](GDALDataset& file) {
        file.SetMetadataItem("OVERVIEW_FILE", path("data/own.tif").c_str(), "OVERVIEWS");
    });
    {
        // The block ends the life of both datasets before a.jpg is read and written again.
        const GdalErrors errors("a.jpg");
        const DatasetHandle own(GDALDataset::Open(path("data/own.tif").c_str()));
        const DatasetHandle made(GetGDALDriverManager()->GetDriverByName("JPEG")->CreateCopy(
            path("data/a.jpg").c_str(), own.get(), FALSE, nullptr, nullptr, nullptr));
    }
    // The file begins with a comment that is a virtual raster.
    std::string comment =
        "<VRTDataset rasterXSize=\"600\" rasterYSize=\"600\"><VRTRasterBand dataType=\"Byte\">"
        "<SimpleSource><SourceFilename>" +
        path("data/own.tif") + "</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>";
    // The length of a JPEG comment includes its own two bytes: 03 05 is 773, which leaves 771 =
    // 0x303 for the text. Blanks fill the rest; a longer text would be cut.
    comment.resize(0x303, ' ');
    // Position 2 is right behind the mark that begins a JPEG file, so the image stays valid while
    // its first bytes also contain a virtual raster.
    replaceFile(path("data/a.jpg"), readFile(path("data/a.jpg")).insert(2, "\xFF\xFE\x03\x05" + comment));
    const auto item = [](const std::string& image) {
        return R"({"type": "Feature", "stac_version": "1.0.0", "properties": {}, "assets": {"a": {"href": ")" + image +
               R"(", "type": "image/)" + (image.ends_with("jpg") ? "jpeg" : "tiff") + "\"}}}";
    };
    // Offers the item and a.tif but not own.tif, which the image names by its path on the disk.
    const TestService service([&](const std::string& address, const std::string&) -> std::optional<std::string> {
        if (address == "/item.json") return item("a.tif");
        if (address == "/a.tif") return readFile(path("data/a.tif"));
        return std::nullopt;
    });
    for (const char* image : {"a.tif", "a.jpg"}) {
        replaceFile(path("data/item.json"), item(image));
        EXPECT_THROW(RasterSource::open(path("data/item.json")), Failure) << image;
    }
    // The same image has to be refused when it comes from the web.
    EXPECT_THROW(RasterSource::open(service.url + "/item.json"), Failure);
}

// GDAL also tries the name of a part as the name of a file in the current folder.
TEST_F(Strangers, PartsOfFilesCanBeChangedFromElsewhere) {
    writeSea(path("data/sea.nc"));
    // The whole text, with prefix and quotes, names one variable and isn't the path of a file.
    // Opening it for changes has to work nevertheless.
    EXPECT_NO_THROW(openRasterFile("NETCDF:\"" + path("data/sea.nc") + "\":temp", FileUse::change));
}

}  // namespace
}  // namespace vexa
