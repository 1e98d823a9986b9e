// How objects are stored and copied: byte streams, and the interfaces of classes that can be stored.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// The version of the document that an object is stored in: 0 to 12, later three-digit codes. Each class tells which
// versions it supports; see IDocumentVersionSupport.
using vexaQuorinVersion = int32_t;
inline constexpr vexaQuorinVersion currentDocumentVersion = 330;

struct IStream : IUnknown {
    static constexpr Guid iid{"0000000C-0000-0000-C000-000000000046"};
    enum Origin : uint32_t { FromStart = 0, FromCurrent = 1, FromEnd = 2 };
    // S_FALSE when there were fewer bytes than asked for.
    virtual HRESULT Read(void* buffer, uint32_t count, uint32_t* read) = 0;
    virtual HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) = 0;
    virtual HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
    virtual HRESULT SetSize(uint64_t size) = 0;
    virtual HRESULT GetSize(uint64_t* size) = 0;
};

// Answered by streams that belong to a document of a certain version. All other streams count as the current version.
struct IDocumentVersion : IUnknown {
    static constexpr Guid iid{"0C2C8DE1-5A3B-4B0E-9D5E-52D9E1F0A6C4"};
    virtual HRESULT get_DocumentVersion(vexaQuorinVersion* version) = 0;
    virtual HRESULT put_DocumentVersion(vexaQuorinVersion version) = 0;
};

struct IPersist : IUnknown {
    static constexpr Guid iid{"0000010C-0000-0000-C000-000000000046"};
    virtual HRESULT GetClassID(Guid* classId) = 0;
};

struct IPersistStream : IPersist {
    using Base = IPersist;
    static constexpr Guid iid{"00000109-0000-0000-C000-000000000046"};
    virtual HRESULT IsDirty() = 0;  // S_OK when changed since it was last stored, else S_FALSE
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(uint64_t* size) = 0;
};

// Answered by classes that can be stored in a stream as JSON text.
struct ICIMPersistStream : IUnknown {
    static constexpr Guid iid{"10C94FEE-744E-40EF-9E20-5D5D7F2E2522"};
    // Writes the class id first, so that the object can be created from the stream alone.
    enum Flags : int32_t { WithClassID = 15 };
    virtual HRESULT Save(IStream* stream, int32_t flags) = 0;
    virtual HRESULT Load(IStream* stream) = 0;  // begins behind the class id
};

struct IClone : IUnknown {
    static constexpr Guid iid{"9BFF8AEB-E415-11D0-943C-080009EEBECB"};
    virtual HRESULT Clone(IClone** copy) = 0;
    virtual HRESULT Assign(IClone* source) = 0;
    virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) = 0;
    virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) = 0;
};

struct IDocumentVersionSupport : IUnknown {
    static constexpr Guid iid{"C9E7A782-3DDC-411F-8A66-908C579F123D"};
    virtual HRESULT IsSupportedAtVersion(vexaQuorinVersion version, VARIANT_BOOL* supported) = 0;
    virtual HRESULT ConvertToSupportedObject(vexaQuorinVersion version, IUnknown** object) = 0;
};

// The same operations under a second id; an object that answers one id answers both.
struct IDocumentVersionSupportGEN : IDocumentVersionSupport {
    using Base = IDocumentVersionSupport;
    static constexpr Guid iid{"BB75DA81-8DFE-4122-A9C2-86F07C539AD5"};
};

// A stream of bytes in memory, which can also be read and replaced as a whole. Class BlobStream.
struct IBlobStream : IStream {
    using Base = IStream;
    static constexpr Guid iid{"BC92995F-E736-11D0-9A93-080009EC734B"};
    virtual HRESULT GetBuffer(const uint8_t** bytes, uint32_t* count) = 0;  // valid until the blob changes
    // Copies the bytes, and moves the position to the start.
    virtual HRESULT SetBuffer(const uint8_t* bytes, uint32_t count) = 0;
    virtual HRESULT LoadFromFile(BSTR path) = 0;
    virtual HRESULT SaveToFile(BSTR path) = 0;
};

// A stream of whole objects, each behind its class id. Class ObjectStream.
struct IObjectStream : IStream {
    using Base = IStream;
    static constexpr Guid iid{"18A45BA7-1266-11D1-86AD-0000F8751720"};
    virtual HRESULT get_Stream(IStream** stream) = 0;
    virtual HRESULT putref_Stream(IStream* stream) = 0;
    virtual HRESULT SaveObject(IUnknown* object) = 0;
    virtual HRESULT LoadObject(const Guid& id, IUnknown* outer, void** object) = 0;
};

// Class FileStream.
struct IFileStream : IStream {
    using Base = IStream;
    static constexpr Guid iid{"381D1AA2-C06F-11D2-9F82-00C04F8ED211"};
    enum Mode : int32_t { Reading = 1, Writing = 2 };
    virtual HRESULT Open(BSTR path, int32_t mode) = 0;
    virtual HRESULT Close() = 0;  // fails when buffered bytes couldn't be written
};

namespace classes {
// Answers IDocumentVersion, IBlobStream.
inline constexpr Guid BlobStream{"BC929960-E736-11D0-9A93-080009EC734B"};
// Answers IDocumentVersion, IObjectStream.
inline constexpr Guid ObjectStream{"043731D0-A7CF-11D1-8BD1-080009EE4E41"};
// Answers IFileStream.
inline constexpr Guid FileStream{"381D1AA1-C06F-11D2-9F82-00C04F8ED211"};
}  // namespace classes

}  // namespace vexa
