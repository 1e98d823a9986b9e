// The command `vexa control`: finds points that were measured in one image of a mosaic dataset in all other images.
#include <vexa/image_points.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/registration_tables.h"
#include "host/rows.h"

#include <algorithm>
#include <cfloat>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <span>

namespace host {

using namespace vexa;

namespace {

constexpr double rounding = 1e-9;  // coordinates change in their last digits on their way through the table

// Where an image shows a point.
struct Sight {
    int32_t image = 0;
    double u = 0, v = 0;

    double distanceTo(const Sight& other) const {  // in pixels; infinite between images
        return image == other.image ? std::hypot(u - other.u, v - other.v) : INFINITY;
    }
    bool isSame(const Sight& other) const { return distanceTo(other) <= rounding * std::hypot(u, v); }
};
struct SurveyedPoint {
    int32_t id = 0;
    std::string tag;
    Ref<IPoint> place;
    std::vector<Sight> sights;
};

bool isAtSamePlace(const SurveyedPoint& a, const SurveyedPoint& b) {
    double x = 0, y = 0, otherX = 0, otherY = 0;
    check(a.place->QueryCoords(&x, &y), "reading the points");
    check(b.place->QueryCoords(&otherX, &otherY), "reading the points");
    return std::hypot(x - otherX, y - otherY) <= rounding * std::hypot(x, y);
}

std::vector<SurveyedPoint> pointsIn(IGCPSets* list) {
    constexpr auto doing = "reading the points";
    int32_t count = 0;
    check(list->get_Count(&count), doing);
    std::vector<SurveyedPoint> points(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) {
        SurveyedPoint& point = points[static_cast<size_t>(i)];
        Ref<IGCPSet> entry;
        Bstr tag;
        Ref<IArray> photos;
        int32_t photoCount = 0;
        check(list->get_Element(i, entry.out()), doing);
        check(entry->get_PointID(&point.id), doing);
        check(entry->get_Tag(tag.out()), doing);
        point.tag = tag.str();
        check(entry->get_GCP(point.place.out()), doing);
        check(entry->get_ImagePoints(photos.out()), doing);
        if (photos) check(photos->get_Count(&photoCount), doing);
        for (int32_t k = 0; k < photoCount; ++k) {
            Ref<IUnknown> element;
            Sight& sight = point.sights.emplace_back();
            check(photos->get_Element(k, element.out()), doing);
            const auto photo = element.query<ITiePoint3>();
            check(photo->get_ImageID(&sight.image), doing);
            check(photo->QueryImageCoords(&sight.u, &sight.v), doing);
        }
    }
    return points;
}

bool has(ITable* catalog, int32_t image) {
    Bstr id;
    check(catalog->get_OIDFieldName(id.out()), "reading the catalog");
    return countOf(catalog, id.str() + " = " + std::to_string(image)) > 0;
}

// The area of the images, in degrees. None if they lie on no known map.
std::optional<Box> areaOf(const RegistrationTables& tables) {
    Ref<IEnvelope> extent;
    check(tables.catalog().query<IGeoDataset>()->get_Extent(extent.out()), "reading where the images lie");
    if (failed(extent->Project(referenceNamed("EPSG:4326").get()))) return std::nullopt;
    return boxOf(extent);
}

// Refuses a point whose x and y are swapped, and warns of one that lies elsewhere.
void checkPlace(const std::string& name, const SurveyedPoint& point, const Box& images) {
    constexpr auto doing = "reading the points";
    double x = 0, y = 0;
    Ref<ISpatialReference> reference;
    check(point.place->QueryCoords(&x, &y), doing);
    check(point.place->get_SpatialReference(reference.out()), doing);
    const Ref<ISpatialReference> degrees = referenceNamed("EPSG:4326");
    const auto isNearImages = [&](double east, double north) {
        const auto place = create<IPoint>(classes::Point);
        check(place->PutCoords(east, north), doing);
        check(place->putref_SpatialReference(reference ? reference.get() : degrees.get()), doing);
        if (failed(place->Project(degrees.get()))) return false;
        check(place->QueryCoords(&east, &north), doing);
        constexpr double tolerance = 1;  // more than 100 km to the north: receivers and datums differ by far less
        const auto isWithin = [](double value, double low, double high) {
            return std::fabs(std::remainder(value - (low + high) / 2, 360)) < (high - low) / 2 + tolerance;
        };
        return isWithin(east, images[0], images[2]) && isWithin(north, images[1], images[3]);
    };
    if (isNearImages(x, y)) return;
    if (isNearImages(y, x))
        throw std::runtime_error("point " + name +
                                 " has its x and y swapped. Where they are degrees, x is the longitude");
    std::fprintf(
        stderr, "point %s lies far from all images. %s\n", name.c_str(),
        reference ? "Its spatialReference may be wrong" : "Without a spatialReference, its x and y are degrees");
}

// Reports find names in tags of this form.
constexpr std::string_view labelled = "{\"label\":";
std::string withLabel(const std::string& name) {
    return std::string(labelled) + host::quoted(name) + ",\"photos\":[]}";
}

// The name of a point in messages and reports: that of the list or, without one, its number there.
std::string nameOf(const SurveyedPoint& point, size_t index) {
    if (point.tag.empty() || point.tag.starts_with(labelled))
        return std::to_string(point.id > 0 ? static_cast<size_t>(point.id) : index + 1);
    std::string name = point.tag;
    std::ranges::replace_if(
        name, [](unsigned char letter) { return letter < ' '; }, ' ');  // such as line breaks
    return name;
}

// Reads the points, and refuses those that can't be right. In the list, each gets its name as a label.
std::vector<SurveyedPoint> readPoints(const std::string& file, const RegistrationTables& tables,
                                      const std::string& catalog, IGCPSets* list, std::vector<std::string>& names) {
    // The library would take the name of a missing file for the points themselves, so this is checked here.
    if (!std::filesystem::exists(file)) throw std::runtime_error("there is no file " + file);
    try {
        check(list->FromJSON(Bstr(file)), "reading " + file);
    } catch (const std::exception& failure) {
        throw std::runtime_error(file + ": " + failure.what() + " `vexa control --help` shows the form of such files.");
    }
    const std::string ignored = takeStory();
    if (!ignored.empty()) std::fprintf(stderr, "%s: %s\n", file.c_str(), ignored.c_str());
    const std::vector<SurveyedPoint> points = pointsIn(list);
    const std::optional<Box> area = areaOf(tables);
    for (size_t i = 0; i < points.size(); ++i) {
        const SurveyedPoint& point = points[i];
        const std::string &name = names.emplace_back(nameOf(point, i)), subject = "point " + name + " ";
        if (!point.place) throw std::runtime_error(subject + "lacks its x and y");
        for (const Sight& sight : point.sights)
            if (!has(tables.catalog().get(), sight.image))
                throw std::runtime_error(subject + "was measured in image " + std::to_string(sight.image) + ", which " +
                                         catalog + " doesn't have");
        if (area && !point.sights.empty()) checkPlace(name, point, *area);
        Ref<IGCPSet> entry;
        check(list->get_Element(static_cast<int32_t>(i), entry.out()), "naming the points");
        if (!point.tag.starts_with(labelled)) check(entry->put_Tag(Bstr(withLabel(name))), "naming the points");
    }
    return points;
}

// Removes earlier forms of a point that was mended in the list: those measured at the same pixel of an image, and those of
// the same name that were measured nearby or lie at the same place. Others of this name are points of another list, as many
// count from 1.
void removeEarlierForms(ITable* table, std::span<const SurveyedPoint> earlierPoints, const SurveyedPoint& mended,
                        const std::vector<Sight>& measurements) {
    constexpr double nearby = 50;  // pixels
    for (const SurveyedPoint& point : earlierPoints) {
        const bool hasSameName = !measurements.empty() && point.tag == mended.tag;
        const auto isMeasured = [&](const Sight& sight) {
            return std::ranges::any_of(measurements, [&](const Sight& one) {
                return one.isSame(sight) || (hasSameName && one.distanceTo(sight) < nearby);
            });
        };
        if (std::ranges::any_of(point.sights, isMeasured) || (hasSameName && isAtSamePlace(point, mended)))
            check(table->DeleteSearchedRows(where("PointID = " + std::to_string(point.id)).get()),
                  "removing the earlier forms of points");
    }
}

}  // namespace

void findControlPoints(const Arguments& arguments) {
    checkCount(arguments, 2, 2, "a mosaic dataset and the points are needed");
    const RegistrationTables tables(arguments.words[0]);
    std::vector<std::string> names;
    const auto list = create<IGCPSets>(classes::GCPSets);
    const std::vector<SurveyedPoint> points =
        readPoints(arguments.words[1], tables, arguments.words[0], list.get(), names);
    const Ref<ITable> table = tables.open(RegistrationTables::tiePoints);
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    check(registration->put_ThreadCount(processorCount()), "choosing threads");
    {
        const Bar bar;
        check(registration->LocateAllTiePoints(tables.catalog().get(), nullptr, list.get(), table.get()),
              "finding the points");
    }
    const auto storedList = create<IGCPSets>(classes::GCPSets);
    check(storedList->LoadFromTable(table.get(), nullptr), "reading the points");
    // The table numbers its points differently, but the new ones come last and in the same order.
    const std::vector<SurveyedPoint> storedPoints = pointsIn(storedList.get());
    if (storedPoints.size() < points.size()) throw std::runtime_error("not all points were kept");
    const auto newPoints = std::span(storedPoints).last(points.size()),
               earlierPoints = std::span(storedPoints).first(storedPoints.size() - points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        std::vector<Sight> measurements;
        for (const Sight& sight : newPoints[i].sights)
            if (std::ranges::count(points[i].sights, sight.image, &Sight::image) > 0 && sight.u < DBL_MAX)
                measurements.push_back(sight);
        removeEarlierForms(table.get(), earlierPoints, newPoints[i], measurements);
    }

    if (arguments.json) std::printf("[");
    for (size_t i = 0; i < points.size(); ++i) {
        const size_t imageCount = newPoints[i].sights.size();
        if (arguments.json)
            std::printf("%s{\"pointID\": %d, \"images\": %zu, \"storedAs\": %d}", i ? ", " : "", points[i].id,
                        imageCount, newPoints[i].id);
        else if (points[i].sights.empty())
            std::printf("point %s: in no image; it has to be measured in one (imagePoints)\n", names[i].c_str());
        else std::printf("point %s: in %zu image%s\n", names[i].c_str(), imageCount, imageCount == 1 ? "" : "s");
    }
    if (arguments.json) std::printf("]\n");
}

}  // namespace host
