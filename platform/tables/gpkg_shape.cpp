/*
 * Puts the GeoPackage header in front of well-known binary and takes it off again. The header has
 * 8 fixed bytes (mark, version, flags, reference) and an optional extent, so that packedExtent can
 * often answer without decoding the geometry. Both readers let headSize check the header first.
 */
#include "platform/tables/gpkg_shape.h"

#include "platform/com/error.h"
#include "platform/geometry/wkb.h"

#include <cstring>

namespace vexa {
namespace {

enum Flags : uint8_t { littleEndian = 1, withExtent = 2, emptyShape = 0x10 };

size_t headSize(std::span<const uint8_t> bytes) {
    constexpr size_t extents[] = {0, 32, 48, 48, 64};
    // Too few bytes give kind 5, which fails before the mark is read. Flags of 3 give kind 1, an
    // extent of 32 bytes and a head of 40.
    const size_t kind = bytes.size() < 8 ? 5 : (bytes[3] >> 1) & 7u;
    if (kind > 4 || bytes[0] != 'G' || bytes[1] != 'P' || bytes.size() < 8 + extents[kind])
        fail(E_FAIL, "A stored shape is damaged.");
    return 8 + extents[kind];
}

}  // namespace

Value packShape(const Shape& shape, int32_t reference, bool ofOnePart) {
    if (shape.kind == ShapeKind::none) return {};
    const Box2 box = extentOf(shape);
    const double extent[] = {box.xMin, box.xMax, box.yMin, box.yMax};
    Blob bytes{'G', 'P', 0,
               static_cast<uint8_t>(box.isEmpty() ? littleEndian | emptyShape : littleEndian | withExtent)};
    const auto add = [&](const void* data, size_t size) {
        bytes.insert(bytes.end(), static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size);
    };
    add(&reference, 4);
    if (!box.isEmpty()) add(extent, sizeof extent);
    const std::vector<uint8_t> wkb = toWkb(shape);
    constexpr size_t list = 9;  // bytes before the first part: byte order, type and count
    const bool hasParts = shape.kind == ShapeKind::line || shape.kind == ShapeKind::polygon;
    uint32_t parts = 0;
    if (hasParts) std::memcpy(&parts, wkb.data() + 5, sizeof parts);
    // Skipping the list head leaves the only part, which is a complete geometry by itself.
    const size_t first = ofOnePart && parts == 1 ? list : 0;
    add(wkb.data() + first, wkb.size() - first);
    return bytes;
}

Shape unpackShape(std::span<const uint8_t> bytes) {
    return bytes.empty() ? Shape() : fromWkb(bytes.subspan(headSize(bytes)));
}

Box2 packedExtent(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return {};
    const size_t head = headSize(bytes);
    if (bytes[3] & emptyShape) return {};
    // Without a stored extent, or with one in big-endian order, the geometry is decoded instead.
    if (head == 8 || !(bytes[3] & littleEndian)) return extentOf(fromWkb(bytes.subspan(head)));
    double extent[4];
    std::memcpy(extent, bytes.data() + 8, sizeof extent);
    // Stored as x limits, then y limits; the box takes both minima first.
    return {extent[0], extent[2], extent[1], extent[3]};
}

}  // namespace vexa
