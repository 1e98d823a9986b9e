/*
 * Keeps an object as its saved record, compressed with zlib unless that would make it longer.
 * SetObject saves the object to memory and compresses the bytes; GetObject reverses this and loads
 * a new object each time. Only State is persisted, and since it may come from a damaged stream,
 * GetObject compares the claimed length with the data before it allocates memory.
 */
#include <vexa/compressed_object.h>

#include "platform/core/pack.h"
#include "platform/core/persisted.h"

#include <zlib.h>

namespace vexa {
namespace {

class CompressedObject final
    : public Object<CompressedObject, ICompressedObject, StreamForm<CompressedObject>, VersionForm<CompressedObject>> {
public:
    static constexpr Guid clsid = classes::CompressedObject;
    static constexpr auto className = "CompressedObject";
    static constexpr Versions versions{-1, -1, -1, -1, -1, -1, -1, -1, 2};

    struct State {
        std::vector<uint8_t> data;  // compressed with zlib, or the plain record if that is shorter
        uint32_t recordLength = 0;
        bool isCompressed = false;
        void fields(auto& a) {
            if (a.version < 2) isCompressed = true;  // the first version always compressed
            a("Compressed", isCompressed, {.since = 2});
            a("RecordLength", recordLength);
            a("Data", data);
        }
    };
    State state;

    HRESULT SetObject(IUnknown* object) override {
        if (!object) return E_POINTER;
        return guarded([&] {
            Ref<IBlobStream> record = queryAs<IBlobStream>(object);  // a blob is taken as a finished record
            if (!record) {
                record = newMemoryStream();
                SaveObject(object,
                           record.get());  // the object stays "dirty", since its own document hasn't been saved
            }
            // The span refers to the stream's memory, so `record` must stay alive until the bytes
            // are compressed or copied.
            const std::span<const uint8_t> bytes = bytesIn(*record);
            const auto count = static_cast<uint32_t>(bytes.size());
            State newState{.recordLength = count, .isCompressed = true};
            // compressBound gives the largest size that zlib can need, so room can't run out.
            // compress2 then sets `length` to the size really used.
            uLongf length = compressBound(count);
            newState.data.resize(length);
            if (compress2(newState.data.data(), &length, bytes.data(), count, Z_BEST_COMPRESSION) != Z_OK)
                fail(E_OUTOFMEMORY);
            newState.data.resize(length);
            // If 100 bytes would take 108, the plain bytes are kept; at equal length the
            // compressed form stays.
            if (count < length) {
                newState.data.assign(bytes.begin(), bytes.end());
                newState.isCompressed = false;
            }
            newState.data.shrink_to_fit();
            // Replaced only at the end, so a failure leaves the previous object in place.
            state = std::move(newState);
        });
    }

    HRESULT GetObject(IUnknown** object) override {
        return guarded(object, [&] {
            std::vector<uint8_t> record = state.data;
            if (state.isCompressed) {
                constexpr size_t bestRatio = 1032;  // zlib's limit; a record that claims more is damaged
                // For one byte of data, a length of 2063 passes, as 2063 / 1032 is 1, and 2064 is
                // refused.
                if (state.recordLength / bestRatio > state.data.size())
                    fail(E_OUTOFMEMORY, "The compressed object is damaged.");
                record.resize(state.recordLength);
                uLongf length = state.recordLength;
                if (uncompress(record.data(), &length, state.data.data(), state.data.size()) != Z_OK)
                    fail(E_OUTOFMEMORY, "The compressed object is damaged.");
                // uncompress reports the true length, which can be less than the claimed one.
                record.resize(length);
            }
            return give(object, loadAnyObject(newBlobStream(record).get()));
        });
    }
};
REGISTER_CLASS(CompressedObject);

}  // namespace
}  // namespace vexa
