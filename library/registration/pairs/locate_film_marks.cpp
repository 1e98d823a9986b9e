// The command that finds the fiducial marks in a scanned film. Tables tell how they look (image_points.h).
#include <vexa/mosaic.h>
#include <vexa/table.h>

#include "command/commander.h"
#include "command/open_input.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/geometry/planar.h"
#include "platform/tables/objects.h"
#include "registration/base/gray_band.h"
#include "registration/base/kept_marks.h"
#include "registration/base/registration_tables.h"
#include "registration/pairs/film_marks.h"
#include "xform/control_points.h"

#include <map>

namespace vexa {
namespace {

// Takes a path, which may be relative, or an object that is or leads to a table.
Ref<ITable> tableGiven(const Variant& given) {
    Ref<IUnknown> table = UnpackObject(given.type() == VT_BSTR ? Variant() : given);
    if (given.type() == VT_BSTR) {
        const auto name = create<IName>(classes::TableName);
        check(name->put_NameString(Bstr(absolutePath(given.text()))));
        table = name;
    }
    const Ref<ITable> found = tableFrom(table.get());
    if (!found) fail(E_INVALIDARG, "\"TemplateTable\" is no table.");
    return found;
}

struct Camera {
    std::vector<FilmMark> marks;
    double pixel = 0;  // the size of a pixel on the film, in millimetres
};

// Reads the cameras by their ids. When `wantedCamera` isn't empty, only that one.
std::map<std::string, Camera> camerasOf(ITable* table, IQueryFilter* filter, const std::string& wantedCamera) {
    // Stays empty when no row fits; `search` reports that.
    std::map<std::string, Camera> cameras;
    Ref<ICursor> rows;
    check(table->Search(filter, rows.out()));
    // `check` throws on failures but lets through the success code that marks the end of the rows.
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
        // A field that the table lacks gives the same empty value as a field without content.
        const auto value = [&](const char* name) {
            Variant found;
            if (const int32_t field = fieldIndex(table, name); field >= 0) check(row->get_Value(field, found.out()));
            return found;
        };
        // Without `otherwise` the value is required, and its absence ends the command with the
        // field's name.
        const auto number = [&](const char* name, std::optional<double> otherwise = {}) {
            const Variant found = value(name);
            if (found.empty() && !otherwise)
                fail(E_INVALIDARG, std::string("A mark in the table has no \"") + name + "\".");
            return found.empty() ? *otherwise : found.as<double>();
        };
        const Variant id = value("CameraID");
        // Rows without an id gather in one camera with an empty name.
        const std::string name = id.empty() ? "" : id.text();
        if (!wantedCamera.empty() && name != wantedCamera) continue;
        Camera& camera = cameras[name];
        // One size serves all marks of a camera; the last row read sets it.
        camera.pixel = number("PixelSize");
        // Turned round so that NaN is refused too.
        if (!(camera.pixel > 0)) fail(E_INVALIDARG, "The pixels of a mark's picture have no size on the film.");

        Variant picture = value("Picture");
        // A picture stored in the row is replaced by its dataset. Anything else, such as the path
        // of a file, is handed on as it is.
        if (const auto inRow = picture.object<IRasterValue>()) {
            Ref<IRasterDataset> dataset;
            check(inRow->get_RasterDataset(dataset.out()));
            picture = Variant(dataset);
        }
        const auto gray = grayBand(picture);
        const GridGeometry grid = gray->shape()->grid;
        // The middle is optional and falls back to that of the picture, counted from the middle of
        // the first pixel: 20 for 41 columns and 19.5 for 40.
        camera.marks.push_back(
            {{number("X"), number("Y")},
             readGray(*gray, 1, {0, 0, grid.columns, grid.rows}),
             {number("PictureX", (grid.columns - 1) / 2.0), number("PictureY", (grid.rows - 1) / 2.0)}});
    }
    return cameras;
}

struct Found {
    std::vector<KeptMark> marks;
    double error = 0;
};

// Tries every camera and takes the one with the most visible marks; among equals, the first by
// name. `quarterTurns` from 1 to 4 means 0 to 3 turns, and any other number leaves them to be
// found out.
Found search(const Ref<IRasterDataset>& dataset, const std::map<std::string, Camera>& cameras, int32_t quarterTurns) {
    const auto gray = grayBand(Variant(dataset));
    LocatedMarks bestMarks;
    const Camera* bestCamera = nullptr;
    for (const auto& [name, camera] : cameras) {
        LocatedMarks found =
            locateMarks(*gray, camera.marks, camera.pixel,
                        quarterTurns >= 1 && quarterTurns <= 4 ? std::optional(quarterTurns - 1) : std::nullopt);
        // The first camera is taken even if none of its marks is visible, so that the message
        // below can name the number of its marks.
        if (!bestCamera || found.visibleCount > bestMarks.visibleCount) {
            bestMarks = std::move(found);
            bestCamera = &camera;
        }
    }
    if (!bestCamera) fail(E_INVALIDARG, "The table has no marks of this camera.");
    // Must come before the places are used, because with so few marks `locateMarks` only gives
    // their count.
    if (bestMarks.visibleCount < fewestMarks)
        fail(E_FAIL, "Only " + numberText(bestMarks.visibleCount) + " of the " + numberText(bestCamera->marks.size()) +
                         " marks of the film were found; it takes " + numberText(fewestMarks) + ".");
    Found found{{}, bestMarks.error};
    // Places and marks share their order. Marks that weren't seen are kept as well, with their
    // computed places.
    for (size_t i = 0; i < bestMarks.places.size(); ++i)
        found.marks.push_back({bestMarks.places[i].pixel, bestCamera->marks[i].film, bestMarks.places[i].score,
                               bestMarks.places[i].isSeen});
    return found;
}

// Works the error out anew for stored marks, which don't carry it. The fit leads from the film to
// the scan, so the error is in pixels. Computed marks are left out, as they would make it look
// smaller than it is.
double errorOf(std::span<const KeptMark> marks) {
    std::vector<Coord> from, to;
    for (const KeptMark& mark : marks)
        if (mark.isSeen) {
            from.push_back(mark.film);
            to.push_back(mark.pixel);
        }
    return rootMeanSquare(residualsOf(fitAffine(from, to), from, to));
}

// With a table the marks are searched and stored, replacing earlier ones; without one, the stored
// marks are returned.
HRESULT locateFiducials(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset>(args.required("Raster"), "Raster");
    Found foundMarks{keptMarks(dataset.get())};
    const Ref<ITable> table = args.has("TemplateTable") ? tableGiven(args.value("TemplateTable")) : nullptr;
    if (table) {
        const auto attributes = args.object<IPropertySet>("AttributeSet");
        const Variant camera = property(attributes.get(), "CameraID");
        foundMarks = search(dataset,
                            camerasOf(table.get(), args.object<IQueryFilter>("TemplateFilter").get(),
                                      camera.empty() ? "" : camera.text()),
                            args.number("FCS", 0));
        try {
            keepMarks(dataset.get(), foundMarks.marks);
            // Marks can't be stored beside an image in a read-only archive. They are returned all the same.
        } catch (const Failure& failure) {
            // Only a denied access is passed over; any other failure to store ends the command.
            if (failure.code() != STG_E_ACCESSDENIED) throw;
        }
    } else {
        if (foundMarks.marks.empty())
            fail(E_INVALIDARG, "No marks are known of the image, and no \"TemplateTable\" tells how they look.");
        foundMarks.error = errorOf(foundMarks.marks);
    }

    std::vector<Coord> pixels, film;
    std::vector<double> scores;
    std::vector<int32_t> status;
    for (const KeptMark& mark : foundMarks.marks) {
        // Rows go down but the points returned have y upwards: row 300 becomes -300. Film
        // coordinates already go up.
        pixels.push_back({mark.pixel.x, -mark.pixel.y});
        film.push_back(mark.film);
        scores.push_back(mark.score);
        // 1 for a mark that was seen and 0 for a computed one. All four lists have the same order.
        status.push_back(mark.isSeen);
    }
    const Ref<IPropertySet> answer = newPropertySet();
    // True when the marks were searched just now, false when they were stored ones.
    setProperty(answer.get(), "ComputeFromRaster", bool(table));
    setProperty(answer.get(), "ImageFiducials", Variant(newPoints(pixels)));
    setProperty(answer.get(), "FilmFiducials", Variant(newPoints(film)));
    setProperty(answer.get(), "Scores", Variant(newDoubleArray(scores)));
    setProperty(answer.get(), "Status", Variant(newLongArray(status)));
    setProperty(answer.get(), "RMSE", foundMarks.error);
    result = Variant(answer);
    return S_OK;
}
// Ties the command's name to its function. `Raster` is required, and the arguments in brackets may
// be left out.
CommandHandler locating{"LocateFiducials", &locateFiducials,
                        "Raster [TemplateTable TemplateFilter FCS:number AttributeSet]"};

}  // namespace
}  // namespace vexa
