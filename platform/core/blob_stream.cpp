// The classes of streams: over memory, over another stream for objects, and over a file.
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/stream.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {
namespace {

// Computes the position that a seek leads to; positions before the start are refused.
HRESULT seekFrom(int64_t offset, uint32_t origin, uint64_t at, uint64_t size, uint64_t& to) {
    // An offset of -3 from the end of 10 bytes leads to 7, while -5 from position 4 is refused, as
    // it would lead to -1. An origin beyond FromEnd takes the size here, but the next check turns
    // it down. The end of the stream is no limit: 20 is a valid position in 10 bytes.
    const auto from = static_cast<int64_t>(origin == IStream::FromStart     ? 0
                                           : origin == IStream::FromCurrent ? at
                                                                            : size);
    if (origin > IStream::FromEnd || from + offset < 0) return E_INVALIDARG;
    // Written only on success, so a caller can pass its own position as `to` and keeps it when the
    // seek is refused.
    to = static_cast<uint64_t>(from + offset);
    return S_OK;
}

// A file that checks every write, and reports failures with their reason.
class File {
public:
    // Programs that the process starts don't inherit the descriptor. The mode 0666 matters only
    // when the file is created, and the umask narrows it.
    File(const std::string& path, int flags) : path_(path), handle_(::open(path.c_str(), flags | O_CLOEXEC, 0666)) {
        if (handle_ < 0) failWithErrno(path_, "can't be opened");
    }
    // `close` leaves -1 behind, so a file that was closed explicitly isn't closed a second time.
    ~File() {
        if (handle_ >= 0) ::close(handle_);
    }
    File(const File&) = delete;

    // Asks again until the buffer is full, as the system may deliver less than was asked for. Only
    // the end of the file gives a result below `count`; a call that a signal interrupted is
    // repeated.
    size_t read(void* buffer, size_t count) {
        size_t readCount = 0;
        while (readCount < count) {
            const ssize_t got = ::read(handle_, static_cast<char*>(buffer) + readCount, count - readCount);
            if (got < 0 && errno != EINTR) failWithErrno(path_, "can't be read");
            if (got == 0) break;
            if (got > 0) readCount += static_cast<size_t>(got);
        }
        return readCount;
    }
    // The system may accept only a part of the data, so the loop goes on behind the bytes already
    // written until all are out.
    void write(const void* data, size_t count) {
        size_t done = 0;
        while (done < count) {
            const ssize_t put = ::write(handle_, static_cast<const char*>(data) + done, count - done);
            if (put < 0 && errno != EINTR) failWithErrno(path_, "can't be written");
            if (put > 0) done += static_cast<size_t>(put);
        }
    }
    uint64_t seek(int64_t offset, int origin) {
        const off_t at = ::lseek(handle_, offset, origin);
        if (at < 0) failWithErrno(path_, "can't be read at this place");
        return static_cast<uint64_t>(at);
    }
    // Asks for the state of the open file instead of seeking to its end, so the position stays
    // where it is.
    uint64_t size() {
        struct stat info;
        if (::fstat(handle_, &info) != 0) failWithErrno(path_, "can't be read");
        return static_cast<uint64_t>(info.st_size);
    }
    void resize(uint64_t size) {
        if (::ftruncate(handle_, static_cast<off_t>(size)) != 0) failWithErrno(path_, "can't be resized");
    }
    void close() {
        // The handle is given up before the result is looked at, so the destructor doesn't close
        // it again after a failure. A file system may report a failed write only at this point,
        // hence the check.
        if (::close(std::exchange(handle_, -1)) != 0) failWithErrno(path_, "can't be written");
    }

private:
    std::string path_;
    int handle_;
};

// Keeps the content in one vector and works at a position that may lie beyond its end. The stored
// form is the length followed by the bytes; the position and the document version aren't part of
// it.
class BlobStream final : public Object<BlobStream, IBlobStream, IDocumentVersion, IPersistStream> {
public:
    static constexpr Guid clsid = classes::BlobStream;
    static constexpr auto className = "BlobStream";

    explicit BlobStream(vexaQuorinVersion version = currentDocumentVersion) : version_(version) {}

    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        // Without the first test the subtraction would wrap around for a position beyond the end.
        // With 10 bytes and position 8, a request for 4 gives 2 and S_FALSE.
        const size_t inside = position_ < bytes_.size() ? std::min<size_t>(count, bytes_.size() - position_) : 0;
        if (inside > 0) std::memcpy(buffer, bytes_.data() + position_, inside);
        position_ += inside;
        if (read) *read = static_cast<uint32_t>(inside);
        return inside == count ? S_OK : S_FALSE;
    }
    HRESULT Write(const void* data, uint32_t count, uint32_t* written) override {
        return guarded([&] {
            // Writing 4 bytes at position 12 of a 10-byte stream makes it 16 bytes long, with
            // zeros in places 10 and 11. If memory runs out here, content and position are still
            // as before.
            if (position_ + count > bytes_.size()) bytes_.resize(position_ + count);
            if (count > 0) std::memcpy(bytes_.data() + position_, data, count);
            position_ += count;
            if (written) *written = count;
        });
    }
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        const HRESULT result = seekFrom(offset, origin, position_, bytes_.size(), position_);
        if (succeeded(result) && position) *position = position_;
        return result;
    }
    HRESULT SetSize(uint64_t size) override {
        // The position stays, even when it now lies beyond the end; a read there gives no bytes.
        return guarded([&] { bytes_.resize(size); });
    }
    HRESULT GetSize(uint64_t* size) override { return give(size, bytes_.size()); }

    // Lends the vector's memory instead of copying it, so the pointer holds only until the content
    // changes or the stream is destroyed. The count has 32 bits, which is why longer content is
    // refused.
    HRESULT GetBuffer(const uint8_t** bytes, uint32_t* count) override {
        if (!bytes || !count) return E_POINTER;
        if (bytes_.size() > UINT32_MAX) return E_OUTOFMEMORY;
        *bytes = bytes_.data();
        *count = static_cast<uint32_t>(bytes_.size());
        return S_OK;
    }
    HRESULT SetBuffer(const uint8_t* bytes, uint32_t count) override {
        // Null is accepted together with a count of 0, which empties the stream.
        if (!bytes && count > 0) return E_POINTER;
        return guarded([&] {
            bytes_.assign(bytes, bytes + count);
            position_ = 0;
        });
    }
    HRESULT LoadFromFile(BSTR path) override {
        return guarded([&] {
            // The file is read completely before the old content is replaced, so a failed read
            // leaves the stream as it was.
            const std::string content = readFile(bstrToUtf8(path));
            bytes_.assign(content.begin(), content.end());
            position_ = 0;
        });
    }
    HRESULT SaveToFile(BSTR path) override {
        return guarded([&] {
            replaceFile(bstrToUtf8(path), {reinterpret_cast<const char*>(bytes_.data()), bytes_.size()});
        });
    }

    HRESULT get_DocumentVersion(vexaQuorinVersion* version) override { return give(version, version_); }
    HRESULT put_DocumentVersion(vexaQuorinVersion version) override {
        version_ = version;
        return S_OK;
    }

    HRESULT GetClassID(Guid* classId) override { return give(classId, clsid); }
    // Changes aren't tracked, so the stream reports itself as changed at any time.
    HRESULT IsDirty() override { return S_OK; }
    // The 8 bytes are for the length that `Save` puts in front.
    HRESULT GetSizeMax(uint64_t* size) override { return give(size, bytes_.size() + 8); }
    HRESULT Save(IStream* stream, BOOL) override {
        return guarded([&] {
            StreamWriter out(stream);
            out.put(uint64_t{bytes_.size()});
            out.bytes(bytes_.data(), bytes_.size());
        });
    }
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            StreamReader in(stream);
            // Takes the 8-byte length that `Save` wrote, here as a signed number, and then the
            // bytes. An exception while reading them leaves the old content in place.
            bytes_ = in.list<uint8_t>(in.get<int64_t>());
            position_ = 0;
        });
    }

private:
    std::vector<uint8_t> bytes_;
    uint64_t position_ = 0;
    vexaQuorinVersion version_;
};
REGISTER_CLASS(BlobStream);

// Adds the storing of whole objects to another stream. It has no position of its own: bytes and
// objects go through the same stream, each from where the last call left it.
class ObjectStream final : public Object<ObjectStream, IObjectStream, IDocumentVersion> {
public:
    static constexpr Guid clsid = classes::ObjectStream;
    static constexpr auto className = "ObjectStream";

    // Until it is bound to a stream, the object uses a stream in memory.
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override { return stream_->Read(buffer, count, read); }
    HRESULT Write(const void* data, uint32_t count, uint32_t* written) override {
        return stream_->Write(data, count, written);
    }
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* at) override { return stream_->Seek(offset, origin, at); }
    HRESULT SetSize(uint64_t size) override { return stream_->SetSize(size); }
    HRESULT GetSize(uint64_t* size) override { return stream_->GetSize(size); }
    HRESULT get_DocumentVersion(vexaQuorinVersion* version) override {
        return guarded([&] { return give(version, documentVersionOf(stream_.get())); });
    }
    HRESULT put_DocumentVersion(vexaQuorinVersion version) override {
        // The version belongs to the stream beneath, and one without this interface can't take it.
        const auto document = stream_.query<IDocumentVersion>();
        return document ? document->put_DocumentVersion(version) : E_NOTIMPL;
    }

    HRESULT get_Stream(IStream** stream) override { return give(stream, stream_); }
    HRESULT putref_Stream(IStream* stream) override {
        if (!stream) return E_POINTER;
        // Nothing is carried over: what was written to the former stream stays there, and this
        // object drops its reference to it.
        stream_ = Ref(stream);
        return S_OK;
    }
    HRESULT SaveObject(IUnknown* object) override {
        return guarded([&] { vexa::SaveObject(object, stream_.get(), true); });
    }
    HRESULT LoadObject(const Guid& id, IUnknown* outer, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        return guarded([&] {
            // A null object in the stream is a success with a null result. Otherwise
            // QueryInterface gives the caller a reference of its own, while `loaded` releases the
            // one held here.
            const Ref<IUnknown> loaded = loadAnyObject(stream_.get());
            return loaded ? loaded->QueryInterface(id, object) : S_OK;
        });
    }

private:
    Ref<IStream> stream_ = newMemoryStream();
};
REGISTER_CLASS(ObjectStream);

// Offers a File through the stream interface. It holds one only between a successful `Open` and
// the next `Close`; at other times `withFile` answers E_PENDING.
class FileStream final : public Object<FileStream, IFileStream> {
public:
    static constexpr Guid clsid = classes::FileStream;
    static constexpr auto className = "FileStream";

    HRESULT Open(BSTR path, int32_t mode) override {
        if (mode != Reading && mode != Writing) return E_INVALIDARG;
        return guarded([&] {
            // The former file is closed before the new one is opened. If that fails, the stream is
            // left without a file.
            file_.reset();
            // Writing creates the file or empties an existing one, and also lets the caller read
            // back what was written.
            file_ = std::make_unique<File>(bstrToUtf8(path), mode == Reading ? O_RDONLY : O_RDWR | O_CREAT | O_TRUNC);
        });
    }
    HRESULT Close() override {
        return withFile([&](File& file) {
            // Takes the file out of the member first, so the stream counts as closed even when
            // `close` raises. `closing` keeps the object alive meanwhile, as `file` refers to it.
            const auto closing = std::move(file_);
            file.close();
        });
    }
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        return withFile([&](File& file) {
            const size_t got = file.read(buffer, count);
            if (read) *read = static_cast<uint32_t>(got);
            return got == count ? S_OK : S_FALSE;
        });
    }
    HRESULT Write(const void* data, uint32_t count, uint32_t* written) override {
        return withFile([&](File& file) {
            file.write(data, count);
            if (written) *written = count;
        });
    }
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        // The choice below would take an unknown origin for FromEnd, so such values are refused
        // first.
        if (origin > FromEnd) return E_INVALIDARG;
        return withFile([&](File& file) {
            const uint64_t at = file.seek(offset, origin == FromStart     ? SEEK_SET
                                                  : origin == FromCurrent ? SEEK_CUR
                                                                          : SEEK_END);
            if (position) *position = at;
        });
    }
    HRESULT SetSize(uint64_t size) override {
        return withFile([&](File& file) { file.resize(size); });
    }
    HRESULT GetSize(uint64_t* size) override {
        return withFile([&](File& file) { return give(size, file.size()); });
    }

private:
    // Every access to the open file goes through here, so that the test for a missing file and the
    // turning of exceptions into results are in one place.
    template<class Work> HRESULT withFile(Work&& work) {
        if (!file_) return E_PENDING;
        return guarded([&] { return work(*file_); });
    }
    std::unique_ptr<File> file_;
};
REGISTER_CLASS(FileStream);

}  // namespace

// The class has no name outside its unnamed namespace, so other C++ code gets memory streams from
// here.
Ref<IBlobStream> newMemoryStream(vexaQuorinVersion version) { return make<BlobStream>(version); }

}  // namespace vexa
