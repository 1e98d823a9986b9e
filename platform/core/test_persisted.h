// Checks that every persisted class must pass. A test calls it in one line:
//
//     checkPersisted(Ref<IUnknown>(filter));
//
// checkPersisted stores and loads the object, as a stream and in its text forms, and compares the result. Then it loads
// every truncated version of the object's bytes, which must fail, and some thousand damaged versions, which must load or fail
// cleanly.
#pragma once

#include "platform/com/attach.h"
#include "platform/core/json.h"
#include "platform/core/stream.h"
#include "platform/core/xml.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace vexa {

inline const Attached attachedForTests;

inline std::vector<uint8_t> recordOf(IUnknown* object) {
    const Ref<IBlobStream> memory = newMemoryStream();
    SaveObject(object, memory.get());
    const uint8_t* bytes = nullptr;
    uint32_t count = 0;
    check(memory->GetBuffer(&bytes, &count));
    return {bytes, bytes + count};
}

// Null when the bytes are refused.
inline Ref<IUnknown> fromRecord(const std::vector<uint8_t>& record) {
    const Ref<IBlobStream> memory = newMemoryStream();
    check(memory->SetBuffer(record.data(), static_cast<uint32_t>(record.size())));
    try {
        return loadAnyObject(memory.get());
    } catch (const std::exception&) {
        return nullptr;
    }
}

// Lists lose their null elements in texts. Tests of objects with such lists set `textsSayAll` to false.
inline void checkPersisted(const Ref<IUnknown>& object, bool textsSayAll = true) {
    const std::vector<uint8_t> record = recordOf(object.get());
    const Ref<IUnknown> loaded = fromRecord(record);
    ASSERT_TRUE(loaded) << "its own bytes are refused";
    EXPECT_EQ(recordOf(loaded.get()), record) << "the loaded object stores other bytes";
    if (object.query<IXMLSerialize>()) {
        EXPECT_EQ(toXml(fromXml(toXml(object.get())).get()), toXml(object.get()));
        if (textsSayAll) {
            EXPECT_EQ(recordOf(fromXml(toXml(object.get())).get()), record) << "its XML has lost something";
        }
    }
    if (object.query<IJSONRasterSerialize>()) {
        EXPECT_EQ(toJson(fromJson(toJson(object.get())).get()), toJson(object.get()));
        if (textsSayAll) {
            EXPECT_EQ(recordOf(fromJson(toJson(object.get())).get()), record) << "its JSON has lost something";
        }
    }
    if (const auto cloning = object.query<IClone>()) {
        Ref<IClone> copy;
        ASSERT_EQ(cloning->Clone(copy.out()), S_OK);
        EXPECT_EQ(recordOf(copy.get()), record) << "the clone stores other bytes";
        EXPECT_FALSE(sameObject(copy.get(), cloning.get()));
    }

    for (size_t length = 0; length < record.size(); length += 1 + record.size() / 2000) {
        std::vector<uint8_t> cut(record.begin(), record.begin() + static_cast<ptrdiff_t>(length));
        EXPECT_FALSE(fromRecord(cut)) << "cut at byte " << length;
    }
    std::minstd_rand random(1);
    for (int i = 0; i < 3000; ++i) {
        std::vector<uint8_t> damaged = record;
        for (int changes = 1 + static_cast<int>(random() % 3); changes > 0; --changes)
            damaged[20 + random() % (damaged.size() - 20)] = static_cast<uint8_t>(random() % 5 == 0 ? 0xFF : random());
        fromRecord(damaged);  // must neither crash nor allocate huge amounts of memory
    }
}

}  // namespace vexa
