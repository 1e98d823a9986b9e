/*
 * Checks that a compressed object returns the record it was given, both for data that shrinks and
 * for data that doesn't, and that it reports null, empty and damaged input. The objects are
 * compared by their saved records.
 */
#include <vexa/compressed_object.h>

#include "platform/com/activation.h"
#include "platform/core/test_persisted.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

Ref<IUnknown> blobOf(const std::vector<uint8_t>& bytes) {
    const auto blob = create<IBlobStream>(classes::BlobStream);
    check(blob->SetBuffer(bytes.data(), static_cast<uint32_t>(bytes.size())));
    return blob;
}

TEST(CompressedObject, GivesBackWhatItWasGiven) {
    std::vector<uint8_t> noise(5000);
    // The fixed seed gives the same noise in each run.
    std::minstd_rand random(3);
    for (auto& byte : noise) byte = static_cast<uint8_t>(random() >> 8);

    for (const auto& [bytes, shrinks] : {std::pair{std::vector<uint8_t>(5000, 7), true}, std::pair{noise, false}}) {
        const std::vector<uint8_t> record = recordOf(blobOf(bytes).get());
        const auto keeper = create<ICompressedObject>(classes::CompressedObject);
        ASSERT_EQ(keeper->SetObject(blobOf(record).get()), S_OK);  // a blob that holds a record
        Ref<IUnknown> back;
        ASSERT_EQ(keeper->GetObject(back.out()), S_OK);
        EXPECT_EQ(recordOf(back.get()), record);
        // The keeper's record has fields of its own besides the data, so with noise it is longer
        // than the original.
        EXPECT_EQ(recordOf(keeper.get()).size() < record.size(), shrinks);
        checkPersisted(keeper);
    }
}

TEST(CompressedObject, RefusesDamage) {
    const auto keeper = create<ICompressedObject>(classes::CompressedObject);
    Ref<IUnknown> back;
    // A new keeper holds an empty record, from which no object can be loaded.
    EXPECT_TRUE(failed(keeper->GetObject(back.out())));
    EXPECT_EQ(keeper->SetObject(nullptr), E_POINTER);
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    // Written by hand in the order of the persisted fields: version, compressed flag, record
    // length, then the number of data bytes and the single byte.
    out.put(int16_t{2});
    out.put(uint8_t{1});
    out.put(uint32_t{0xFFFFFFF0});  // claims four gigabytes from one byte
    out.put(int32_t{1});
    out.put(uint8_t{0});
    memory->Seek(0, IStream::FromStart, nullptr);
    // Loading succeeds, because the length is checked only when the object is requested.
    ASSERT_EQ(keeper.query<IPersistStream>()->Load(memory.get()), S_OK);
    EXPECT_EQ(keeper->GetObject(back.out()), E_OUTOFMEMORY);
}

}  // namespace
}  // namespace vexa
