// The common part of transforms that forward every call to others: chains, and wrappers around a single transform. The
// members are in `state.members`, in their order from the image to the map. Areas and cell sizes are transformed along
// the chain, so that each member gets them in its own coordinates.
#pragma once

#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "pixel/sensor_heights.h"
#include "platform/com/give.h"
#include "platform/core/record.h"
#include "platform/geometry/basic_transformation.h"
#include "xform/transform_base.h"

namespace vexa {

// The part of the state that ForwardingXform works on. The final class must offer it as a member
// named `state`, because the code below reaches it through self().state.
struct MembersState {
    std::vector<Ref<IGeodataXform>> members;
    // While this is set and no elevation can be found, the whole transform acts as the identity;
    // see isIdentity().
    bool requireDem = false;
};

// Self is the final class, which owns `state`; Lead is its first base. Points, extents and cell
// sizes go through all members in turn by walk(). What is given in map coordinates for preparation
// goes from the last member to the first by backwards(). Getters of single properties ask the last
// member that knows the interface, and setters go to all that do, so that the members agree.
template<class Self, class Lead>
struct ForwardingXform : Lead, BasicTransformation<ITransformation>, IGeodataXform2, IRasterXform3, ISensorXform2 {
    OBJECT_PART(Lead, BasicTransformation<ITransformation>, IGeodataXform2, IRasterXform3, ISensorXform2);

    // The last member ends at the map, so its reference is that of the whole transform.
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        if (!reference) return E_POINTER;
        *reference = nullptr;
        return members().empty() ? whenEmpty() : members().back()->get_SpatialReference(reference);
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        // Called before the member is touched, so a derived class drops what it has derived from
        // the members even if the call then fails.
        changed();
        return members().empty() ? whenEmpty() : members().back()->putref_SpatialReference(reference);
    }
    // The domains of the last member that has any, transformed by the members behind it.
    HRESULT get_Domains(IGeometryCollection** domains) override {
        if (!domains) return E_POINTER;
        *domains = nullptr;
        if (members().empty()) return whenEmpty();
        return guarded([&] {
            for (size_t i = members().size(); i-- > 0;) {
                Ref<IGeometryCollection> found;
                check(members()[i]->get_Domains(found.out()));
                if (!found) continue;
                // Domains found at member i are in the coordinates behind it, so only the members
                // from i + 1 on still have to move them. With three members and domains at index
                // 0, these are 1 and 2. movedOn() empties and refills the collection it gets,
                // hence the copy: the member's own domains must stay as they are.
                if (i + 1 < members().size()) found = movedOn(copyOf(found), i + 1);
                return give(domains, found);
            }
            // No member has domains: success without a result, and the caller's pointer stays
            // null.
            return S_FALSE;
        });
    }
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        if (!identity) return E_POINTER;
        return guarded([&] { return give(identity, isIdentity()); });
    }
    // An empty chain is answered by whenEmpty() before the arguments are tested. An identity
    // leaves the points untouched, which includes the case of a required but absent elevation.
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (members().empty()) return whenEmpty();
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] {
            if (!isIdentity()) movePoints(direction, coordsOf(count, points));
        });
    }
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        if (members().empty()) return whenEmpty();
        if (!width || !height) return E_POINTER;
        return guarded([&] {
            if (isIdentity()) return;
            // A copy, since it is moved along with the cell size and the caller's area must not
            // change.
            Ref<IEnvelope> here = area ? newEnvelope(boxOf(area)) : nullptr;
            walk(direction, [&](IGeodataXform& member, bool last) {
                // The cell size comes first, because the member needs the area in the coordinates
                // it starts from. Only then is the area moved on for the next member; behind the
                // last one nobody reads it.
                check(member.TransformCellsize(direction, width, height, here.get()));
                if (here && !last) check(member.TransformExtent(direction, here.get()));
            });
        });
    }
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (members().empty()) return whenEmpty();
        if (!extent) return E_POINTER;
        return guarded([&] {
            // The numbers stay the same here, but the extent still gets its spatial reference,
            // which the members would otherwise have set.
            if (isIdentity()) return setReference(extent, referenceBehind(*this, TransformForward).get());
            walk(direction, [&](IGeodataXform& member, bool) { check(member.TransformExtent(direction, extent)); });
        });
    }
    HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (members().empty()) return whenEmpty();
        if (!points) return E_POINTER;
        return guarded([&] {
            if (!isIdentity()) shapeThrough(*this, direction, points);
        });
    }
    // Copies the points and transforms them in place in the target, so `from` keeps its values
    // unless both are the same array. A count of 0 succeeds without asking Transform, even when
    // the chain is empty.
    HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              WKSPoint* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        if (from != to) std::copy_n(from, count, to);
        return count ? Transform(direction, count, to) : S_OK;
    }

    // The heights travel with the points, so each member gets the z that the one before it has
    // left. An empty chain has nothing to walk through and leaves the points as they are.
    // ImageToMap and MapToImage end here too.
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] {
            walk(direction,
                 [&](IGeodataXform& member, bool) { moveThrough(member, direction, coordsOf(count, points)); });
        });
    }
    HRESULT Transform3DPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (!points) return E_POINTER;
        return members().empty() ? S_OK : guarded([&] { shapeThrough3D(*this, direction, points); });
    }
    // The footprint after one member is the area for the next. Members with IGeodataXform2 compute
    // it themselves; for the others footprintThrough does it with the same density. An empty chain
    // gives back the area itself.
    HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry* area, int32_t density,
                             IGeometry** footprint) override {
        if (!footprint) return E_POINTER;
        *footprint = nullptr;
        if (!area) return E_INVALIDARG;
        return guarded([&] {
            Ref<IGeometry> shape(area);
            walk(direction, [&](IGeodataXform& member, bool) {
                Ref<IGeometry> next;
                if (const auto high = queryAs<IGeodataXform2>(&member))
                    check(high->ComputeFootprint(direction, shape.get(), density, next.out()));
                else next = footprintThrough(member, direction, shape.get(), density);
                // A member may report success and yet return no geometry. Without this test the
                // next member would get a null shape.
                if (!next) fail(E_FAIL, "The area has no footprint.");
                shape = next;
            });
            return give(footprint, shape);
        });
    }
    // The place is given in map coordinates. The search starts at the map side and takes the place
    // back through each member that knows no heights, so the first one that does gets it in its
    // own map coordinates. When there is none, the result is S_FALSE and z is not written.
    HRESULT GetZ(double x, double y, double* z) override {
        if (!z) return E_POINTER;
        return guarded([&] {
            Coord place{x, y};
            for (size_t i = members().size(); i-- > 0;) {
                if (const auto high = members()[i].template query<IGeodataXform2>())
                    return high->GetZ(place.x, place.y, z);
                moveThrough(*members()[i], TransformReverse, {&place, 1});
            }
            return S_FALSE;
        });
    }
    HRESULT Simplify(IGeodataXform** simplified) override {
        if (!simplified) return E_POINTER;
        *simplified = nullptr;
        if (members().empty()) return S_OK;
        const auto high = members().front().template query<IGeodataXform2>();
        return high ? high->Simplify(simplified) : give(simplified, members().front());
    }

    // Answers S_OK with a null extent when no member is a raster transform.
    HRESULT get_FullExtent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        *extent = nullptr;
        const auto last = lastThat<IRasterXform>();
        return last ? last->get_FullExtent(extent) : S_OK;
    }
    // The extent is in map coordinates; backwards() converts it for each member. No cell size is
    // passed, so none is transformed on the way.
    HRESULT put_FullExtent(IEnvelope* extent) override {
        return guarded([&] {
            backwards(extent, nullptr, [](IGeodataXform& member, IEnvelope* here, CellSize) {
                if (const auto raster = queryAs<IRasterXform>(&member)) check(raster->put_FullExtent(here));
            });
        });
    }
    // Extent and cell size describe the output in the map. Each raster transform in the chain has
    // to prepare for the same request as it looks from its own map side.
    HRESULT Prepare(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent) override {
        return guarded([&] {
            const CellSize cell{cellWidth, cellHeight};
            backwards(extent, &cell, [&](IGeodataXform& member, IEnvelope* here, CellSize size) {
                if (const auto raster = queryAs<IRasterXform>(&member))
                    check(raster->Prepare(domain, size.width, size.height, here));
            });
        });
    }
    HRESULT Prepared(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent,
                     VARIANT_BOOL* prepared) override {
        // Starts as true, so members without IRasterXform3 count as prepared. The first member
        // that says no settles the answer, and those further in front are no longer asked.
        if (!prepared) return E_POINTER;
        *prepared = VARIANT_TRUE;
        return guarded([&] {
            const CellSize cell{cellWidth, cellHeight};
            backwards(extent, &cell, [&](IGeodataXform& member, IEnvelope* here, CellSize size) {
                if (const auto raster = queryAs<IRasterXform3>(&member); raster && *prepared)
                    check(raster->Prepared(domain, size.width, size.height, here, prepared));
            });
        });
    }
    // Runs through toAll(), so changed() is called here as well.
    HRESULT Finish() override {
        return toAll<IRasterXform2>([](IRasterXform2& raster) { return raster.Finish(); });
    }
    HRESULT get_ApplyDEM(VARIANT_BOOL* apply) override {
        return fromLast<IRasterXform3>(apply, &IRasterXform3::get_ApplyDEM);
    }
    HRESULT put_ApplyDEM(VARIANT_BOOL apply) override {
        return toAll<IRasterXform3>([=](IRasterXform3& raster) { return raster.put_ApplyDEM(apply); });
    }
    HRESULT get_Rigorious(VARIANT_BOOL* rigorous) override {
        return fromLast<IRasterXform3>(rigorous, &IRasterXform3::get_Rigorious);
    }
    HRESULT put_Rigorious(VARIANT_BOOL rigorous) override {
        return toAll<IRasterXform3>([=](IRasterXform3& raster) { return raster.put_Rigorious(rigorous); });
    }
    // The whole circle is set beforehand and remains the answer when no member has IRasterXform3.
    HRESULT QueryLongitudeExtent(double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        *minimum = -180;
        *maximum = 180;
        const auto last = lastThat<IRasterXform3>();
        return last ? last->QueryLongitudeExtent(minimum, maximum) : S_OK;
    }
    HRESULT PutLongitudeExtent(double minimum, double maximum) override {
        return toAll<IRasterXform3>([=](IRasterXform3& raster) { return raster.PutLongitudeExtent(minimum, maximum); });
    }

    HRESULT get_ConstantZ(double* z) override { return fromLast<ISensorXform>(z, &ISensorXform::get_ConstantZ); }
    // Setting the value that already applies does nothing: requireDem stays and changed() isn't
    // called. Any other value clears requireDem, since the height is then given without an
    // elevation raster. When no member is a sensor, get_ConstantZ yields 0, so putting 0 has no
    // effect, while putting 12 still clears the flag.
    HRESULT put_ConstantZ(double z) override {
        double now = 0;
        const HRESULT result = get_ConstantZ(&now);
        if (failed(result) || now == z) return result;
        self().state.requireDem = false;
        return toAll<ISensorXform>([=](ISensorXform& sensor) { return sensor.put_ConstantZ(z); });
    }
    HRESULT get_ZFactor(double* factor) override { return fromLast<ISensorXform>(factor, &ISensorXform::get_ZFactor); }
    HRESULT put_ZFactor(double factor) override {
        return toAll<ISensorXform>([=](ISensorXform& sensor) { return sensor.put_ZFactor(factor); });
    }
    HRESULT get_ZOffset(double* offset) override { return fromLast<ISensorXform>(offset, &ISensorXform::get_ZOffset); }
    HRESULT put_ZOffset(double offset) override {
        return toAll<ISensorXform>([=](ISensorXform& sensor) { return sensor.put_ZOffset(offset); });
    }
    HRESULT get_DEM(IRaster** dem) override {
        if (!dem) return E_POINTER;
        *dem = nullptr;
        const auto last = lastThat<ISensorXform>();
        return last ? last->get_DEM(dem) : S_OK;
    }
    HRESULT putref_DEM(IRaster* dem) override {
        return toAll<ISensorXform>([=](ISensorXform& sensor) { return sensor.putref_DEM(dem); });
    }
    // Kept in the chain's own state and not passed to the members.
    PROPERTY(VARIANT_BOOL, RequireDEM, self().state.requireDem);
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override {
        return fromLast<ISensorXform>(correct, &ISensorXform::get_CorrectGeoid);
    }
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override {
        return toAll<ISensorXform>([=](ISensorXform& sensor) { return sensor.put_CorrectGeoid(correct); });
    }
    HRESULT get_MinimumZ(double* z) override {
        // When no member has a lowest height, the caller gets noHeight with S_OK, not 0, which
        // would be a real height.
        return fromLast<ISensorXform2>(z, &ISensorXform2::get_MinimumZ, noHeight);
    }
    HRESULT put_MinimumZ(double z) override {
        return toAll<ISensorXform2>([=](ISensorXform2& sensor) { return sensor.put_MinimumZ(z); });
    }
    HRESULT get_MaximumZ(double* z) override {
        return fromLast<ISensorXform2>(z, &ISensorXform2::get_MaximumZ, noHeight);
    }
    HRESULT put_MaximumZ(double z) override {
        return toAll<ISensorXform2>([=](ISensorXform2& sensor) { return sensor.put_MaximumZ(z); });
    }
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override {
        return guarded([&] {
            const CellSize cell{cellWidth, cellHeight};
            backwards(area, &cell, [&](IGeodataXform& member, IEnvelope* here, CellSize size) {
                if (const auto sensor = queryAs<ISensorXform2>(&member))
                    check(sensor->ComputeMinimumMaximumZ(here, size.width, size.height));
            });
        });
    }
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformForward, count, points);
    }
    HRESULT MapToImage(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformReverse, count, points);
    }
    // Searches like GetZ, but for members with ISensorXform2. The place is moved back through the
    // others first, and S_FALSE means that no member could be asked.
    HRESULT GetNearestZ(double x, double y, double* z) override {
        if (!z) return E_POINTER;
        return guarded([&] {
            Coord place{x, y};
            for (size_t i = members().size(); i-- > 0;) {
                if (const auto sensor = members()[i].template query<ISensorXform2>())
                    return sensor->GetNearestZ(place.x, place.y, z);
                moveThrough(*members()[i], TransformReverse, {&place, 1});
            }
            return S_FALSE;
        });
    }
    HRESULT Resect(IPointCollection*, IPointCollection*) override { return E_NOTIMPL; }

protected:
    // Valid only when Self is the class that derives from this template with itself as the
    // argument.
    Self& self() { return static_cast<Self&>(*this); }
    std::vector<Ref<IGeodataXform>>& members() { return self().state.members; }
    virtual HRESULT whenEmpty() { return S_OK; }  // an empty chain is the identity
    virtual void changed() {}                     // called when the transform of points may have changed
    // The step to override for another way of moving plain points. Transform calls it only for a
    // chain that has members and isn't the identity.
    virtual void movePoints(vexaTransformDirection direction, std::span<Coord> points) {
        walk(direction, [&](IGeodataXform& member, bool) { moveThrough(member, direction, points); });
    }

    // Raises when a member can't answer, so callers must be inside guarded(). A chain without
    // members counts as the identity.
    bool isIdentity() {
        // Without the elevation it requires, the transform passes points through unchanged instead
        // of placing them with a wrong height.
        if (self().state.requireDem && !elevationOf(static_cast<ISensorXform2*>(this))) return true;
        return std::all_of(members().begin(), members().end(), [](const auto& member) {
            VARIANT_BOOL identity = VARIANT_FALSE;
            check(member->get_IsIdentity(&identity));
            return identity != VARIANT_FALSE;
        });
    }

    // Saves or loads the properties of all members that have any.
    HRESULT eachStored(IPropertySet* properties, HRESULT (IPersistProperties::*store)(IPropertySet*)) {
        if (!properties) return E_INVALIDARG;
        HRESULT result = S_OK;
        for (const auto& member : members())
            if (const auto stored = member.template query<IPersistProperties>(); stored && !failed(result))
                result = (stored.get()->*store)(properties);
        return result;
    }

    // Calls work(member, isLast) for all members, in the order of the direction.
    template<class Work> void walk(vexaTransformDirection direction, Work&& work) {
        const size_t count = members().size();
        for (size_t i = 0; i < count; ++i)
            work(*members()[direction == TransformForward ? i : count - 1 - i], i + 1 == count);
    }
    // Calls work(member, area, cellSize) from the last member to the first. Area and cell size are in the coordinates
    // on the map side of the member. It stops when no member further in front needs them.
    template<class Work> void backwards(IEnvelope* area, const CellSize* cell, Work&& work) {
        // A private copy, because it is transformed on the way and the caller's envelope must keep
        // its values. It stays null when there is no area.
        Ref<IEnvelope> areaOfMember = area ? newEnvelope(boxOf(area)) : nullptr;
        CellSize size = cell ? *cell : CellSize{};
        for (size_t i = members().size(); i-- > 0;) {
            work(*members()[i], areaOfMember.get(), size);
            // Looks only at the members in front of this one. For the first member that range is
            // empty, so the loop ends there and nothing is transformed past the image side.
            // Stopping early also avoids reverse transforms that might fail although nobody needs
            // their result.
            const bool cares = std::any_of(members().begin(), members().begin() + static_cast<ptrdiff_t>(i),
                                           [](const auto& one) { return !!one.template query<IRasterXform>(); });
            if (!cares) return;
            // A size of 0 means that none was given. It must be transformed before the area, since
            // the member expects the area on its map side, where the size still is.
            if (size.width > 0 && size.height > 0)
                check(members()[i]->TransformCellsize(TransformReverse, &size.width, &size.height, areaOfMember.get()));
            if (areaOfMember) check(members()[i]->TransformExtent(TransformReverse, areaOfMember.get()));
        }
    }

private:
    template<class I> Ref<I> lastThat() {
        for (size_t i = members().size(); i-- > 0;)
            if (auto found = members()[i].template query<I>()) return found;
        return nullptr;
    }
    // Writes `otherwise` first, so the output is defined even when no member has the interface;
    // that case is a success.
    template<class I, class T> HRESULT fromLast(T* out, HRESULT (I::*get)(T*), T otherwise = {}) {
        if (!out) return E_POINTER;
        *out = otherwise;
        const auto last = lastThat<I>();
        return last ? (last.get()->*get)(out) : S_OK;
    }
    // Calls changed() before any member is set, also when none has the interface. It goes from the
    // map side to the image side and stops at the first failure; members set before that keep the
    // new value.
    template<class I, class Work> HRESULT toAll(Work&& work) {
        HRESULT result = S_OK;
        changed();
        for (size_t i = members().size(); i-- > 0 && !failed(result);)
            if (const auto member = members()[i].template query<I>()) result = work(*member);
        return result;
    }
    // Changes and returns the collection it is given, so callers pass a copy. `firstMember` is the
    // first member the domains have not gone through yet.
    Ref<IGeometryCollection> movedOn(const Ref<IGeometryCollection>& domains, size_t firstMember) {
        int32_t count = 0;
        check(domains->get_GeometryCount(&count));
        std::vector<Ref<IGeometry>> parts;
        for (int32_t i = 0; i < count; ++i) {
            Ref<IGeometry> part;
            check(domains->get_Geometry(i, part.out()));
            for (size_t member = firstMember; member < members().size(); ++member)
                if (const auto points = part.query<IPointCollection>())
                    shapeThrough(*members()[member], TransformForward, points.get());
            // Moved corners can make the outline cross itself, so areas are put in order again
            // before they are used.
            if (const auto shape = part.query<ITopologicalOperator>()) check(shape->Simplify());
            parts.push_back(part);
        }
        // The parts were gathered in a list of their own first, because the collection loses its
        // count and indexes here.
        check(domains->RemoveAll());
        for (const auto& part : parts) check(domains->AddGeometry(part.get()));
        setReference(domains.get(), referenceBehind(*this, TransformForward).get());
        return domains;
    }
};

}  // namespace vexa
