// Ids, result codes and the plain types that every interface of the system is made of.
//
// All sizes are fixed: `long`, `wchar_t` and friends, whose size depends on the system, occur in no interface.
// Text crosses interfaces as BSTR (UTF-16 with its length in front; see automation.h).
#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

namespace vexa {

using HRESULT = int32_t;
using ULONG = uint32_t;
using BOOL = int32_t;
using VARIANT_BOOL = int16_t;
using BSTR = char16_t*;
using VARTYPE = uint16_t;

inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

constexpr bool failed(HRESULT result) { return result < 0; }
constexpr bool succeeded(HRESULT result) { return result >= 0; }

// Result codes that several parts of the system use. A code of a single class is declared with that class.
#define VEXA_RESULT(name, value) inline constexpr HRESULT name = static_cast<HRESULT>(value)
VEXA_RESULT(S_OK, 0);
VEXA_RESULT(S_FALSE, 1);
VEXA_RESULT(E_NOTIMPL, 0x80004001u);
VEXA_RESULT(E_NOINTERFACE, 0x80004002u);
VEXA_RESULT(E_POINTER, 0x80004003u);
VEXA_RESULT(E_ABORT, 0x80004004u);
VEXA_RESULT(E_FAIL, 0x80004005u);
VEXA_RESULT(E_PENDING, 0x8000000Au);
VEXA_RESULT(E_UNEXPECTED, 0x8000FFFFu);
VEXA_RESULT(E_ACCESSDENIED, 0x80070005u);
VEXA_RESULT(E_OUTOFMEMORY, 0x8007000Eu);
VEXA_RESULT(E_INVALIDARG, 0x80070057u);
VEXA_RESULT(DISP_E_TYPEMISMATCH, 0x80020005u);
VEXA_RESULT(DISP_E_BADINDEX, 0x8002000Bu);
VEXA_RESULT(DISP_E_OVERFLOW, 0x8002000Au);
VEXA_RESULT(STG_E_FILENOTFOUND, 0x80030002u);
VEXA_RESULT(STG_E_ACCESSDENIED, 0x80030005u);
VEXA_RESULT(STG_E_READFAULT, 0x8003001Eu);
VEXA_RESULT(STG_E_WRITEFAULT, 0x8003001Du);
VEXA_RESULT(STG_E_MEDIUMFULL, 0x80030070u);
VEXA_RESULT(OLE_E_NOCONNECTION, 0x80040004u);
VEXA_RESULT(CLASS_E_NOAGGREGATION, 0x80040110u);
VEXA_RESULT(CLASS_E_CLASSNOTAVAILABLE, 0x80040111u);
VEXA_RESULT(REGDB_E_CLASSNOTREG, 0x80040154u);
VEXA_RESULT(CO_E_CLASSSTRING, 0x800401F3u);
VEXA_RESULT(CONNECT_E_NOCONNECTION, 0x80040200u);
VEXA_RESULT(CONNECT_E_CANNOTCONNECT, 0x80040202u);
VEXA_RESULT(SELFREG_E_CLASS, 0x80040201u);
VEXA_RESULT(E_CANCELLED, 0x80048026u);  // the caller cancelled a long operation; some operations answer E_ABORT instead
VEXA_RESULT(E_SCAN_STOPPED, 0x80040001u);     // cancelled, too: answered by a band while it computes its statistics
VEXA_RESULT(E_TOO_MANY_VALUES, 0x8004801Fu);  // more different values than the limit allows
VEXA_RESULT(E_INVALID_PIXEL_TYPE, 0x80048020u);
VEXA_RESULT(E_INVALID_COMMAND, 0x80048031u);
VEXA_RESULT(E_COMMANDS_IN_FLIGHT, 0x80048041u);  // the next command depends on results that haven't arrived yet
VEXA_RESULT(E_BLOCK_TOO_LARGE, 0x80048044u);
VEXA_RESULT(E_DEM_EXTENT, 0x80047F32u);      // the DEM doesn't cover the whole area
VEXA_RESULT(E_DEM_REFERENCE, 0x80047FCBu);   // the DEM's reference is neither WGS 84 degrees nor Web Mercator
VEXA_RESULT(E_INVALID_CLAUSE, 0x80040207u);  // a where clause that can't be parsed
VEXA_RESULT(E_NO_SUCH_FIELD, 0x80040358u);
VEXA_RESULT(E_NOT_IN_32_BITS, 0x80040959u);  // a row id or count is too large for a caller or file that keeps 32 bits
VEXA_RESULT(E_READ_ONLY_CURSOR, 0x80041051u);
#undef VEXA_RESULT

// A 16-byte id of an interface or a class, written as Guid{"7ACA3D07-0629-11D2-8D24-0000F8780535"};
// a malformed text doesn't compile. The 16 bytes in memory are the same as in stored files.
struct Guid {
    uint32_t data1 = 0;
    uint16_t data2 = 0;
    uint16_t data3 = 0;
    std::array<uint8_t, 8> data4{};

    constexpr Guid() = default;
    consteval Guid(const char (&text)[37]) {
        for (int i : {8, 13, 18, 23})
            if (text[i] != '-') throw "a dash is missing";
        data1 =
            static_cast<uint32_t>(byte(text + 0)) << 24 | byte(text + 2) << 16 | byte(text + 4) << 8 | byte(text + 6);
        data2 = static_cast<uint16_t>(byte(text + 9) << 8 | byte(text + 11));
        data3 = static_cast<uint16_t>(byte(text + 14) << 8 | byte(text + 16));
        data4[0] = byte(text + 19);
        data4[1] = byte(text + 21);
        for (int i = 0; i < 6; ++i) data4[i + 2] = byte(text + 24 + 2 * i);
    }

    constexpr bool operator==(const Guid&) const = default;
    constexpr auto operator<=>(const Guid&) const = default;

private:
    static consteval uint8_t digit(char c) {
        if (c >= '0' && c <= '9') return static_cast<uint8_t>(c - '0');
        if (c >= 'A' && c <= 'F') return static_cast<uint8_t>(c - 'A' + 10);
        if (c >= 'a' && c <= 'f') return static_cast<uint8_t>(c - 'a' + 10);
        throw "not a hexadecimal digit";
    }
    static consteval uint8_t byte(const char* two) { return static_cast<uint8_t>(digit(two[0]) << 4 | digit(two[1])); }
};
static_assert(sizeof(Guid) == 16);

}  // namespace vexa

template<> struct std::hash<vexa::Guid> {
    size_t operator()(const vexa::Guid& id) const noexcept { return id.data1 ^ (size_t{id.data2} << 32); }
};
