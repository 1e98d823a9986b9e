/*
 * Makes the same random seeks and reads on a handle from openToRead and on a stream of the C
 * library, and expects the same bytes, position and end flag from both.
 */
#include "platform/raster_store/gdal_gaps/read_file.h"

#include "platform/raster_store/files.h"
#include "platform/raster_store/test_folder.h"

#include <array>
#include <cstdio>
#include <memory>
#include <random>

using namespace vexa;

class ReadFileTest : public TestFolder {};

TEST_F(ReadFileTest, GivesWhatAStreamOfTheLibraryGives) {
    std::mt19937 random(1);
    // No multiple of 4096, so that a buffer can also be filled only in part.
    std::string bytes(50'001, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    files::write(path("a.bin"), bytes);
    const auto file = openToRead(path("a.bin").c_str());
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(std::fopen(path("a.bin").c_str(), "rb"), &std::fclose);
    ASSERT_TRUE(file && stream);
    for (int i = 0; i < 20'000; ++i) {
        const int from = std::array{SEEK_SET, SEEK_CUR, SEEK_END}[random() % 3];
        // Targets may lie behind the end, up to 59,999, or before the start, where both must
        // refuse to move.
        const int64_t to = from == SEEK_SET ? random() % 60'000 : static_cast<int64_t>(random() % 9000) - 6000;
        if (random() % 2) {
            const bool isMoved = std::fseek(stream.get(), to, from) == 0;
            ASSERT_EQ(file->Seek(static_cast<vsi_l_offset>(to), from) == 0, isMoved);
        }
        // Most reads have fewer than 20 items and use the buffer. The others have up to 2999 items
        // of 7 bytes, so they also take the direct way.
        const size_t size = 1 + random() % 7, count = random() % (random() % 8 ? 20 : 3000);
        std::string ours(size * count, 0), theirs = ours;
        ASSERT_EQ(file->Read(ours.data(), size, count), std::fread(theirs.data(), size, count, stream.get()));
        // Compares the whole memory, including the bytes of an incomplete last item, which the
        // returned count leaves out.
        ASSERT_EQ(ours, theirs);
        ASSERT_EQ(file->Tell(), static_cast<vsi_l_offset>(std::ftell(stream.get())));
        ASSERT_EQ(file->Eof() != 0, std::feof(stream.get()) != 0);
    }
    EXPECT_FALSE(openToRead(path("none").c_str()));
    EXPECT_FALSE(openToRead(path("").c_str())) << "a folder";
}
