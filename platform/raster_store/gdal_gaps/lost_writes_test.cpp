#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include "platform/core/file.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/test_folder.h"

#include <cpl_vsi.h>

namespace vexa {
namespace {

class LostWritesTest : public TestFolder {};

// libtiff leads the header to nowhere first, then to a directory that it hasn't written yet.
TEST_F(LostWritesTest, TheHeaderOfATiffFileLeadsToItsOldDirectoryUntilTheNewOneIsWritten) {
    setUpGdal();
    const std::string old("II*\0AAAA--------", 16);
    replaceFile(path("a.tif"), old);
    VSILFILE* const file = VSIFOpenL(path("a.tif").c_str(), "r+");
    ASSERT_TRUE(file);
    const auto onDisk = [&] {
        std::string text;
        EXPECT_TRUE(readFileIfThere(path("a.tif"), text));
        return text;
    };
    for (const char* link : {"\0\0\0\0", "BBBB"}) {
        EXPECT_EQ(VSIFSeekL(file, 4, SEEK_SET), 0);
        EXPECT_EQ(VSIFWriteL(link, 1, 4, file), 4u);
    }
    EXPECT_EQ(VSIFTellL(file), 8u);
    EXPECT_EQ(VSIFWriteL("new directory", 1, 13, file), 13u);
    EXPECT_EQ(VSIFSeekL(file, 0, SEEK_END), 0);  // the stream writes what it holds back
    EXPECT_EQ(onDisk().substr(0, 8), old.substr(0, 8));
    EXPECT_EQ(VSIFCloseL(file), 0);
    EXPECT_EQ(onDisk(), std::string("II*\0BBBBnew directory", 21));
}

// Other files may have a number there that is written again with the rest of the header.
TEST_F(LostWritesTest, OtherFilesAreWrittenInTheOrderOfTheCalls) {
    setUpGdal();
    replaceFile(path("a.bin"), "RIFF0000data");
    VSILFILE* const file = VSIFOpenL(path("a.bin").c_str(), "r+");
    ASSERT_TRUE(file);
    for (const auto& [place, text] : {std::pair(4, std::string("1111")), {0, "RIFF2222"}}) {
        EXPECT_EQ(VSIFSeekL(file, static_cast<vsi_l_offset>(place), SEEK_SET), 0);
        EXPECT_EQ(VSIFWriteL(text.data(), 1, text.size(), file), text.size());
    }
    EXPECT_EQ(VSIFCloseL(file), 0);
    std::string text;
    EXPECT_TRUE(readFileIfThere(path("a.bin"), text));
    EXPECT_EQ(text, "RIFF2222data");
}

}  // namespace
}  // namespace vexa
