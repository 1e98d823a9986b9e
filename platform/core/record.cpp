/*
 * Stores objects as records in a stream and creates them again from there. SaveObject writes a
 * header with length 0, lets the object write its data, then goes back to fill in the length.
 * loadAnyObject reads the header, creates the object by its class id and lets it load through a
 * RecordStream, which ends where the record ends. Objects inside objects take the same path.
 * copyOfObject joins both halves through a stream in memory when an object has no IClone.
 */
#include "platform/core/record.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/depth.h"
#include "platform/core/stand_in.h"
#include "platform/core/stream.h"

namespace vexa {
namespace {

uint64_t positionOf(IStream* stream) {
    uint64_t position = 0;
    // Seeking by 0 from the current place moves nothing and only reports the position.
    check(stream->Seek(0, IStream::FromCurrent, &position));
    return position;
}
void moveTo(IStream* stream, uint64_t position) {
    check(stream->Seek(static_cast<int64_t>(position), IStream::FromStart, nullptr));
}

// Shows one record of a stream as a whole stream to the object that loads from it.
class RecordStream final : public Object<RecordStream, IStream, IDocumentVersion> {
public:
    // The record's data begins where the whole stream stands now, so the header must have been
    // read before.
    RecordStream(IStream* whole, uint64_t length) : stream_(whole), start_(positionOf(whole)), length_(length) {}

    // Never asks for bytes behind the record: with length 100 and position 90, a request for 20
    // reads at most 10 and gives S_FALSE. The subtraction can't wrap around, as Seek and Read keep
    // position_ within length_.
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        const uint32_t inside = static_cast<uint32_t>(std::min<uint64_t>(count, length_ - position_));
        uint32_t got = 0;
        const HRESULT result = stream_->Read(buffer, inside, &got);
        position_ += got;
        if (read) *read = got;
        return failed(result) ? result : got == count ? S_OK : S_FALSE;
    }
    HRESULT Write(const void*, uint32_t, uint32_t*) override { return STG_E_ACCESSDENIED; }
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        const auto from = static_cast<int64_t>(origin == FromStart ? 0 : origin == FromCurrent ? position_ : length_);
        const int64_t to = from + offset;
        if (to < 0 || static_cast<uint64_t>(to) > length_) return E_INVALIDARG;
        // Positions count from the start of the record, so start_ is added for the stream beneath.
        // position_ changes only after that stream has moved, which keeps the two in step when
        // seeking fails.
        const HRESULT result = stream_->Seek(static_cast<int64_t>(start_) + to, FromStart, nullptr);
        if (failed(result)) return result;
        position_ = static_cast<uint64_t>(to);
        if (position) *position = position_;
        return S_OK;
    }
    HRESULT SetSize(uint64_t) override { return STG_E_ACCESSDENIED; }
    HRESULT GetSize(uint64_t* size) override { return give(size, length_); }
    // Passes on the version of the stream beneath, so that objects nested at any depth see the
    // document's version.
    HRESULT get_DocumentVersion(vexaQuorinVersion* version) override {
        return give(version, documentVersionOf(stream_.get()));
    }
    HRESULT put_DocumentVersion(vexaQuorinVersion) override { return E_NOTIMPL; }

private:
    Ref<IStream> stream_;
    uint64_t start_, length_, position_ = 0;
};

}  // namespace

// Constant initialization sets the null before any constructor runs, so a StandIns object built
// during the start of another source file isn't overwritten. The one built last counts.
constinit static StandIns::Find findStandIn = nullptr;
StandIns::StandIns(Find find) { findStandIn = find; }
Ref<IUnknown> standInFor(IUnknown* object) { return findStandIn ? findStandIn(object) : nullptr; }

vexaQuorinVersion documentVersionOf(IStream* stream) {
    // Streams that don't tell a version count as current.
    vexaQuorinVersion version = currentDocumentVersion;
    if (const auto document = queryAs<IDocumentVersion>(stream)) check(document->get_DocumentVersion(&version));
    return version;
}

void SaveObject(IUnknown* object, IStream* stream, bool clearDirty) {
    StreamWriter out(stream);
    if (!object) {
        out.put(Guid{});
        out.put(uint32_t{0});
        return;
    }
    auto persistentForm = queryAs<IPersistStream>(object);
    if (!persistentForm) persistentForm = standInFor(object).query<IPersistStream>();
    if (!persistentForm) fail(E_FAIL, "The object can't be stored.");
    Guid classId;
    check(persistentForm->GetClassID(&classId));

    const DepthGuard here;
    const uint64_t start = positionOf(stream);
    try {
        out.put(classId);
        out.put(uint32_t{0});
        check(persistentForm->Save(stream, clearDirty));
        const uint64_t end = positionOf(stream);
        // The header takes 20 bytes, 16 for the id and 4 for the length. With start 100 and end
        // 150 the length is 30 and goes to position 116. Data too long for 32 bits keeps the 0,
        // which means unknown.
        if (const uint64_t length = end - start - 20; length <= UINT32_MAX) {
            moveTo(stream, start + 16);
            out.put(static_cast<uint32_t>(length));
            moveTo(stream, end);
        }
    } catch (...) {
        // Cuts off the partial record, so that no header without its data remains.
        moveTo(stream, start);
        stream->SetSize(start);
        throw;
    }
}

Ref<IUnknown> loadAnyObject(IStream* stream) {
    StreamReader in(stream);
    const auto classId = in.get<Guid>();
    // The length is read even for a null object, so that the stream stands behind the whole header
    // afterwards.
    const size_t length = in.checkedCount(in.get<uint32_t>(), 1);
    if (classId == Guid{}) return nullptr;

    const DepthGuard here;
    const Ref<IClassFactory> factory = knownClass(classId);
    Ref<IPersistStream> object;
    if (!factory ||
        failed(factory->CreateInstance(nullptr, IPersistStream::iid, reinterpret_cast<void**>(object.out()))))
        fail(E_FAIL, "The stored data names a class that isn't known here: " + toText(classId) + ".");
    if (length == 0) {
        check(object->Load(stream));
    } else {
        // Must be computed before loading, because the RecordStream moves this same stream.
        const uint64_t end = positionOf(stream) + length;
        check(object->Load(make<RecordStream>(stream, length).get()));
        moveTo(stream, end);  // skips data that a newer version may have added
    }
    return object;
}

Ref<IUnknown> copyOfObject(IUnknown* object) {
    const DepthGuard here;  // guards against objects that contain themselves
    if (const auto cloning = queryAs<IClone>(object)) {
        Ref<IClone> copy;
        check(cloning->Clone(copy.out()));
        return copy;
    }
    if (!queryAs<IPersistStream>(object)) return Ref(object);
    const Ref<IBlobStream> memory = newMemoryStream();
    SaveObject(object, memory.get());
    // Saving left the position at the end of the record, where there is nothing to load.
    moveTo(memory.get(), 0);
    return loadAnyObject(memory.get());
}

}  // namespace vexa
