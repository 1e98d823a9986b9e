// How objects are stored and copied: byte streams, and the interfaces of persisted classes.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Versions of the documents that objects are stored in: 0 to 12, then three-digit codes. A class says which it can be
// written to; see IDocumentVersionSupport.
using vexaQuorinVersion = int32_t;
inline constexpr vexaQuorinVersion currentDocumentVersion = 330;

struct IStream : IUnknown {
    static constexpr Guid iid{"0000000C-0000-0000-C000-000000000046"};
    enum Origin : uint32_t { FromStart = 0, FromCurrent = 1, FromEnd = 2 };
    virtual HRESULT Read(void* buffer, uint32_t count, uint32_t* read) = 0;  // S_FALSE when there were fewer bytes
    virtual HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) = 0;
    virtual HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
    virtual HRESULT SetSize(uint64_t size) = 0;
    virtual HRESULT GetSize(uint64_t* size) = 0;
};

// Answered by streams that belong to a document of a certain version; one that doesn't is of the current version.
struct IDocumentVersion : IUnknown {
    static constexpr Guid iid{"DDCAD65E-6E6B-4A45-8B0B-64A4A5D1C7F0"};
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

}  // namespace vexa
