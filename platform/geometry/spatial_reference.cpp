#include "platform/geometry/spatial_reference.h"

#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/geometry/proj_context.h"

#include <cpl_error.h>
#include <cpl_http.h>
#include <cpl_string.h>
#include <ogr_spatialref.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <mutex>
#include <numbers>
#include <pthread.h>

namespace vexa {
namespace {

// PROJ opens its database under a lock that its own fork handler takes, too. If the host forked in the meantime, the
// child would hang at once. Therefore forks wait until the database is open. From 9.5 on PROJ sees to this itself; a
// second lock, taken in another order, would make it wait forever.
#if !PROJ_AT_LEAST_VERSION(9, 5, 0)
std::mutex opening;
#endif

// With PROJ_NETWORK, PROJ assumes that all grids on its server are available. If the server can't be reached, PROJ
// notices too late to choose another operation, and results would be off by 100 m. Any HTTP answer shows that the
// server can be reached.
bool reachesGrids(PJ_CONTEXT* proj) {
    static const bool reaches = [&] {
        const CPLErrorStateBackuper before;
        const CPLErrorHandlerPusher unheard(CPLQuietErrorHandler);
        const char* const options[] = {"NO_BODY=YES", "CONNECTTIMEOUT=10", "TIMEOUT=20", nullptr};
        const std::unique_ptr<CPLHTTPResult, decltype(&CPLHTTPDestroyResult)> answer(
            CPLHTTPFetch(proj_context_get_url_endpoint(proj), options), CPLHTTPDestroyResult);
        return answer && (!answer->pszErrBuf || strstr(answer->pszErrBuf, "HTTP error"));
    }();
    return reaches;
}

// The folder share/proj that was installed with the PROJ of this process, then those that PROJ searches anyway. Empty if
// there is no such folder.
CPLStringList foldersOfProj() {
    Dl_info library{};
    std::error_code none;
    std::filesystem::path folder;
    if (::dladdr(reinterpret_cast<void*>(&proj_context_create), &library))
        folder = std::filesystem::canonical(library.dli_fname, none);
    CPLStringList folders;
    while (folder.has_relative_path()) {
        folder = folder.parent_path();
        if (!fileExists((folder / "share/proj/proj.db").string())) continue;
        folders.Assign(CSLTokenizeString2(proj_info().searchpath, ":", 0));
        folders.InsertString(0, (folder / "share/proj").c_str());
        break;
    }
    return folders;
}

// For when PROJ can't read its database: conda and installers of databases let PROJ_DATA or PROJ_LIB name the folder of
// another PROJ, for all programs.
void searchOwnFolder(PJ_CONTEXT* proj) {
    static const CPLStringList& folders = *new CPLStringList(foldersOfProj());
    if (folders.empty()) return;
    proj_context_set_search_paths(proj, folders.size(), folders.List());
    static std::once_flag once;
    std::call_once(once, [] {
        const CPLErrorStateBackuper before;
        const CPLErrorHandlerPusher unheard(CPLQuietErrorHandler);
        if (OGRSpatialReference().importFromEPSG(4326) != OGRERR_NONE)  // else the host gave GDAL a folder of its own
            OSRSetPROJSearchPaths(folders.List());
    });
}

struct Context {
    Context() {
        open();
        if (proj_context_is_network_enabled(handle) && !reachesGrids(handle))
            proj_context_set_enable_network(handle, 0);
    }
    void open() {
#if !PROJ_AT_LEAST_VERSION(9, 5, 0)
        static const int forksWait =
            ::pthread_atfork([] { opening.lock(); }, [] { opening.unlock(); }, [] { opening.unlock(); });
        if (forksWait != 0) throw std::bad_alloc();
        const std::lock_guard lock(opening);
#endif
        handle = proj_context_create();
        if (!handle) throw std::bad_alloc();
        proj_log_level(handle, PJ_LOG_NONE);  // errors are reported by results
        if (proj_context_get_database_path(handle)) return;
        searchOwnFolder(handle);
        proj_context_get_database_path(handle);
    }
    ~Context() { proj_context_destroy(handle); }
    PJ_CONTEXT* handle;
};
Context& context() {
    static thread_local ThreadValue<Context> here;
    return *here;
}

// The code that the object contains, or else the code of the registered system that it matches: .prj files have no
// codes.
int codeOf(const PJ* object) {
    if (const char* code = proj_get_id_code(object, 0)) return std::atoi(code);
    int* confidences = nullptr;
    PJ_OBJ_LIST* candidates = proj_identify(context().handle, object, "EPSG", nullptr, &confidences);
    int code = 0;
    if (candidates && proj_list_get_count(candidates) > 0 && confidences[0] >= 90) {
        const PjPtr first(proj_list_get(context().handle, candidates, 0));
        code = std::atoi(proj_get_id_code(first.get(), 0));
    }
    proj_int_list_destroy(confidences);
    proj_list_destroy(candidates);
    return code;
}

std::string wktOf(const PJ* object, PJ_WKT_TYPE type) {
    const char* text = proj_as_wkt(context().handle, object, type, nullptr);
    if (!text) fail(E_FAIL, "The coordinate system has no text form: " + projError());
    return text;
}

// Removes the vertical system and a fixed datum shift (bound CRS), and returns the horizontal system.
PjPtr horizontalOf(PJ* object) {
    PJ_CONTEXT* proj = context().handle;
    PjPtr inner(proj_clone(proj, object));
    for (;;) {
        const PJ_TYPE type = proj_get_type(inner.get());
        if (type == PJ_TYPE_BOUND_CRS) inner.reset(proj_get_source_crs(proj, inner.get()));
        else if (type == PJ_TYPE_COMPOUND_CRS) inner.reset(proj_crs_get_sub_crs(proj, inner.get(), 0));
        else return inner;
    }
}

// .prj files give the prime meridian in degrees, whatever the system's unit is, but PROJ reads it in the system's unit.
// Converts the number accordingly.
std::string withMeridianInItsUnit(std::string text) {
    const size_t meridian = text.find("PRIMEM["), number = text.find(',', meridian) + 1, end = text.find(']', number),
                 unit = text.find("UNIT[", end), factor = text.find(',', unit) + 1;
    double degrees = 0, radians = 0;
    if (meridian == std::string::npos || unit == std::string::npos || text.find("DATUM[\"D_") == std::string::npos ||
        !readNumber(std::string_view(text).substr(number, end - number), degrees) || degrees == 0 ||
        !readNumber(std::string_view(text).substr(factor, text.find(']', factor) - factor), radians) || !(radians > 0))
        return text;
    const double perUnit = radians * 180 / std::numbers::pi;
    return std::fabs(perUnit - 1) < 1e-9 ? text : text.replace(number, end - number, numberText(degrees / perUnit));
}

PjPtr create(const std::string& given) {
    const std::string text = withMeridianInItsUnit(given);
    PjPtr object(proj_create(context().handle, text.c_str()));
    if (!object || !proj_is_crs(object.get()))
        fail(E_INVALIDARG, "This is no coordinate system: " + text.substr(0, 200));
    return object;
}

// The same projected system with the axis order easting, northing, which this library uses for all coordinates. Null
// for other kinds of systems.
PjPtr eastingFirst(const PJ* object) {
    PJ_CONTEXT* proj = context().handle;
    if (proj_get_type(object) != PJ_TYPE_PROJECTED_CRS) return nullptr;
    const PjPtr base(proj_crs_get_geodetic_crs(proj, object)), projection(proj_crs_get_coordoperation(proj, object)),
        axes(proj_crs_get_coordinate_system(proj, object));
    const char* unit = nullptr;
    double factor = 0;
    if (!base || !projection || !axes ||
        !proj_cs_get_axis_info(proj, axes.get(), 0, nullptr, nullptr, nullptr, &factor, &unit, nullptr, nullptr))
        return nullptr;
    const PjPtr plain(proj_create_cartesian_2D_cs(proj, PJ_CART2D_EASTING_NORTHING, unit, factor));
    return PjPtr(proj_create_projected_crs(proj, proj_get_name(object), base.get(), projection.get(), plain.get()));
}

// PROJ 9.9 gives heights above the ellipsoid the unit of the map, and no function changes that of the heights alone. A
// text can.
PjPtr withHeightsInMetres(PjPtr object) {
    PJ_CONTEXT* proj = context().handle;
    const PjPtr axes(proj_crs_get_coordinate_system(proj, object.get()));
    double factor = 1;
    if (axes) proj_cs_get_axis_info(proj, axes.get(), 2, nullptr, nullptr, nullptr, &factor, nullptr, nullptr, nullptr);
    if (factor == 1) return object;
    std::string text = wktOf(object.get(), PJ_WKT2_2019);
    const size_t unit = text.find("LENGTHUNIT[", text.find("AXIS[\"ellipsoidal height"));
    if (unit == text.npos) fail(E_FAIL, "The coordinate system has no heights.");
    size_t end = text.find('[', unit) + 1;
    for (int open = 1; open > 0; ++end) open += text[end] == '[' ? 1 : text[end] == ']' ? -1 : 0;
    return create(text.replace(unit, end - unit, "LENGTHUNIT[\"metre\",1]"));
}

PjPtr fromAuthority(int code) {
    // EPSG codes come first. The other registry's own codes don't overlap with them.
    for (const char* authority : {"EPSG", "ESRI"})
        if (PJ* found = proj_create_from_database(context().handle, authority, std::to_string(code).c_str(),
                                                  PJ_CATEGORY_CRS, 0, nullptr))
            return PjPtr(found);
    fail(E_INVALIDARG, "There is no coordinate system with the code " + std::to_string(code) + ".");
}

}  // namespace

PJ_CONTEXT* projContext() { return context().handle; }
std::string projError() {
    const int error = proj_context_errno(context().handle);
    return error ? proj_context_errno_string(context().handle, error) : "no reason is given";
}

SpatialReference SpatialReference::describe(PJ* owned, int verticalCode) {
    const PjPtr object(owned);
    PJ_CONTEXT* proj = context().handle;
    static std::atomic<uint64_t> next = 1;
    auto definition = std::make_shared<Definition>();
    definition->id = next++;
    definition->text = wktOf(object.get(), PJ_WKT2_2019);

    const PjPtr horizontal = horizontalOf(object.get());
    definition->name = proj_get_name(horizontal.get());
    const PjPtr flat(proj_crs_demote_to_2D(proj, nullptr, horizontal.get()));
    // Looks the code up without the heights, as 3D systems have codes of their own.
    definition->code = codeOf(flat ? flat.get() : horizontal.get());
    definition->verticalCode = verticalCode;
    switch (proj_get_type(horizontal.get())) {
        case PJ_TYPE_GEOGRAPHIC_2D_CRS:
        case PJ_TYPE_GEOGRAPHIC_3D_CRS: definition->kind = Kind::geographic; break;
        case PJ_TYPE_PROJECTED_CRS: definition->kind = Kind::projected; break;
        case PJ_TYPE_GEOCENTRIC_CRS: definition->kind = Kind::geocentric; break;
        case PJ_TYPE_ENGINEERING_CRS: definition->kind = Kind::local; break;
        default: fail(E_INVALIDARG, definition->name + " is no system for places.");
    }
    if (const PjPtr axes{proj_crs_get_coordinate_system(proj, horizontal.get())}) {
        proj_cs_get_axis_info(proj, axes.get(), 0, nullptr, nullptr, nullptr, &definition->unitFactor, nullptr, nullptr,
                              nullptr);
        if (proj_cs_get_axis_count(proj, axes.get()) == 3) {
            proj_cs_get_axis_info(proj, axes.get(), 2, nullptr, nullptr, nullptr, &definition->verticalUnitFactor,
                                  nullptr, nullptr, nullptr);
            if (definition->verticalCode == 0) definition->verticalCode = ellipsoidalHeights;
        }
    }
    if (proj_get_type(object.get()) == PJ_TYPE_COMPOUND_CRS) {
        const PjPtr vertical(proj_crs_get_sub_crs(proj, object.get(), 1));
        if (definition->verticalCode == 0) definition->verticalCode = codeOf(vertical.get());
        if (definition->verticalCode == 0) definition->verticalCode = unnamedHeights;
        if (const PjPtr axes{proj_crs_get_coordinate_system(proj, vertical.get())})
            proj_cs_get_axis_info(proj, axes.get(), 0, nullptr, nullptr, nullptr, &definition->verticalUnitFactor,
                                  nullptr, nullptr, nullptr);
    }
    if (const PjPtr ellipsoid{proj_get_ellipsoid(proj, horizontal.get())}) {
        double inverse = 0;  // PROJ leaves it at 0 for a sphere
        proj_ellipsoid_get_parameters(proj, ellipsoid.get(), &definition->ellipsoid.semiMajorAxis, nullptr, nullptr,
                                      &inverse);
        definition->ellipsoid.flattening = inverse > 0 ? 1 / inverse : 0;
    }
    for (const double factor :
         {definition->unitFactor, definition->verticalUnitFactor, definition->ellipsoid.semiMajorAxis})
        if (!(factor > 0) || !std::isfinite(factor))
            fail(E_INVALIDARG, definition->name + " counts in an impossible unit, or on an ellipsoid without a size.");
    // Equal texts share one definition; otherwise every file that is read would create another.
    SpatialReference reference;
    reference.definition_ = cached(std::pair(definition->text, definition->verticalCode),
                                   [&] { return std::shared_ptr<const Definition>(definition); });
    return reference;
}

// Creating a definition takes milliseconds, and thousands of stored shapes and rasters use the same few.
SpatialReference SpatialReference::fromCode(int code, int verticalCode) {
    return cached(std::pair(code, verticalCode), [&] {
        const SpatialReference made = describe(fromAuthority(code).release(), 0);
        // Without a vertical code, the heights of codes for 3D and compound systems are kept.
        return verticalCode != 0 ? made.withVertical(verticalCode) : made;
    });
}
SpatialReference SpatialReference::fromText(std::string_view text) {
    return cached(std::string(text), [&] { return describe(create(std::string(text)).release(), 0); });
}
SpatialReference SpatialReference::fromPrjFile(const std::string& path) { return fromText(readFile(path)); }

PJ* SpatialReference::handle() const {
    if (!definition_) fail(E_INVALIDARG, "The coordinate system is unknown.");
    static thread_local ThreadValue<PjCache<uint64_t>> objects;
    return objects->get(definition_->id, [&] { return create(definition_->text); });
}

std::string SpatialReference::prjText() const {
    if (!definition_) return "";
    const PjPtr flat = horizontalOf(handle());  // owns the text that proj_as_wkt returns
    const char* text = proj_as_wkt(context().handle, flat.get(), PJ_WKT1_ESRI, nullptr);
    return text ? text : wktOf(handle(), PJ_WKT2_2019);  // some newer systems can't be written in that variant
}

double SpatialReference::primeMeridian() const {
    if (!definition_) return 0;
    const PjPtr meridian(proj_get_prime_meridian(context().handle, horizontalOf(handle()).get()));
    double longitude = 0, factor = 0;
    if (meridian) proj_prime_meridian_get_parameters(context().handle, meridian.get(), &longitude, &factor, nullptr);
    return longitude * factor * 180 / std::numbers::pi;
}

std::optional<Box2> SpatialReference::areaOfUse() const {
    Box2 box;
    if (!definition_ ||
        !proj_get_area_of_use(context().handle, handle(), &box.xMin, &box.yMin, &box.xMax, &box.yMax, nullptr) ||
        box.xMin == -1000)
        return std::nullopt;
    return box;
}

SpatialReference SpatialReference::geographic() const {
    if (!definition_ || isGeographic()) return withVertical(0);
    return cached(definition_->id, [&] {
        PJ* base = proj_crs_get_geodetic_crs(context().handle, horizontalOf(handle()).get());
        if (!base) return SpatialReference();
        const bool hasCode = proj_get_id_code(base, 0);
        const SpatialReference described = describe(base, 0);
        // In .prj files and other texts without codes, PROJ confuses the datum of NTF (Paris) with that of NTF, and finds
        // no transformation.
        return hasCode || described.code() == 0 ? described : fromCode(described.code());
    });
}

double SpatialReference::degreesPerUnit() const {
    const double degrees = isGeographic() ? unitFactor() * 180 / std::numbers::pi : 1;
    return std::fabs(degrees - 1) < 1e-9 ? 1 : degrees;  // removes rounding errors of the factor in texts
}
SpatialReference SpatialReference::inDegrees() const {
    if (degreesPerUnit() == 1) return *this;
    PJ* twin =
        proj_crs_alter_cs_angular_unit(context().handle, handle(), "degree", std::numbers::pi / 180, "EPSG", "9122");
    if (!twin) fail(E_FAIL, name() + " can't be brought to degrees.");
    return describe(twin, verticalCode());
}

SpatialReference SpatialReference::withVertical(int verticalCode) const {
    if (!definition_ || verticalCode == definition_->verticalCode) return *this;
    return cached(std::pair(definition_->id, verticalCode), [&] {
        PJ_CONTEXT* proj = context().handle;
        PjPtr flat = horizontalOf(handle());
        if (PJ* two = proj_crs_demote_to_2D(proj, nullptr, flat.get())) flat.reset(two);
        if (verticalCode == 0) return describe(flat.release(), 0);
        if (verticalCode == unnamedHeights) fail(E_INVALIDARG, "Heights without a code can't be asked for by one.");
        PjPtr compound;
        if (verticalCode == ellipsoidalHeights) {
            compound.reset(proj_crs_promote_to_3D(proj, nullptr, flat.get()));
            if (compound) compound = withHeightsInMetres(std::move(compound));
        } else {
            const PjPtr vertical = fromAuthority(verticalCode);
            const std::string name = std::string(proj_get_name(flat.get())) + " + " + proj_get_name(vertical.get());
            compound.reset(proj_create_compound_crs(proj, name.c_str(), flat.get(), vertical.get()));
        }
        if (!compound) fail(E_INVALIDARG, "These heights don't go with " + definition_->name + ".");
        return describe(compound.release(), verticalCode);
    });
}

bool SpatialReference::sameAs(const SpatialReference& other, Compare how) const {
    if (definition_ == other.definition_) return true;
    if (!definition_ || !other.definition_) return false;
    if (how == exceptHeights) return withVertical(0).sameAs(other.withVertical(0));
    if (definition_->text == other.definition_->text) return true;
    if (verticalCode() != other.verticalCode()) return false;
    const auto isSame = [](const PJ* a, const PJ* b) {
        return a && b &&
               proj_is_equivalent_to_with_ctx(context().handle, a, b, PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
    };
    if (isSame(handle(), other.handle())) return true;
    return code() != 0 && code() == other.code() &&
           isSame(eastingFirst(handle()).get(), eastingFirst(other.handle()).get());
}

bool SpatialReference::sameDatum(const SpatialReference& other) const {
    if (!definition_ || !other.definition_) return definition_ == other.definition_;
    const auto datumOf = [](const SpatialReference& reference) {
        return PjPtr(proj_crs_get_datum_forced(context().handle, horizontalOf(reference.geographic().handle()).get()));
    };
    const PjPtr own = datumOf(*this), others = datumOf(other);
    return own && others &&
           proj_is_equivalent_to_with_ctx(context().handle, own.get(), others.get(), PJ_COMP_EQUIVALENT);
}

bool sameHeights(const SpatialReference& a, const SpatialReference& b) { return a.verticalCode() == b.verticalCode(); }

}  // namespace vexa
