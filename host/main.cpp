// vexa: the raster library for people and scripts. It has no raster logic of its own; everything goes through the
// library's classes, as in any other host.
#include "host/command.h"
#include "host/dask_workers.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>

#include <malloc.h>
#include <sys/resource.h>

namespace {

// One entry for each command, in the order in which the general help lists them. main compares a
// name as a whole word and takes the first match, so names must be unique and can't be
// abbreviated. An entry with an empty second string, such as "classes", accepts no words beside
// its options. No entry can have an option --json or --help of its own, because main removes both
// before the options are read. Only entries with a function at the end, "batch" and "run", need
// the library for their help.
const host::Command commands[] = {
    {"adjust",
     "CATALOG.qmd",
     "move the images of a mosaic dataset to their places on the ground, by their tie points",
     &host::adjustMosaic,
     {{"--heights", "RASTER",
       "an elevation model of the ground, for example made by `vexa surface`. Without it, the ground is taken as level "
       "below each photo. Photos are only shown where the model has heights; `vexa surface` can extend it by "
       "fill=RASTER. Its heights are in metres, unless its vertical reference tells another unit. If they count from "
       "another level than the images, the model is raised or lowered as a whole"},
      {"--undo", "", "move the images back to where they were before the first adjustment"}},
     R"(Run `vexa tiepoints` first. Control points are used as well, if the dataset has some.
Satellite images can be shown over an elevation model by --heights without tie points, too.
After better GPS positions were written into photos, run `vexa mosaic` with their folder first.
After photos were replaced by others of the same name, run `vexa tiepoints` again.
Photos whose place can't be computed are hidden until the next adjustment, or until --undo.
Photos that look aside by more than 25 degrees lie below all others.
The command fails, and says why, if the images don't fit together or the whole mosaic is tilted.
)"},
    {"align",
     "IMAGE [REFERENCE]",
     "georeference an image by another one that shows the same ground",
     &host::alignImage,
     {{"", "REFERENCE", "an image with the right georeference"},
      {"--undo", "", "revert the last alignment; without a REFERENCE"}},
     R"(The image's pixels don't change; its new place is stored beside the file. If it had a georeference before, other
programs see the new place only in a copy (`vexa copy`).
`vexa adjust` fits aligned images to each other, and leaves them where they are as a whole.
)"},
    {"balance",
     "CATALOG.qmd",
     "even out brightness and colours over a whole mosaic dataset",
     &host::balanceMosaic,
     {{"--method", "NAME",
       "dodging (default): neighbours get the same brightness where they overlap. If they only touch, this evens out "
       "no more than a narrow strip along their edges, unless --like is given\n"
       "histogram: all images get the histogram of the whole mosaic. Where they show different land, such as town and "
       "forest, colours become wrong: grey roads turn violet. `vexa match` avoids that\n"
       "deviation: each image is stretched to the whole range of values, from two standard deviations below its mean "
       "to two above"},
      {"--like", "IMAGE", "a picture whose colours the images take on; for dodging and histogram"},
      {"--mask", "RASTER", "pixels that are invalid in it aren't measured, those beyond its extent are; for dodging"},
      {"--group", "FIELD", "images with the same value in this field are balanced as one; for histogram and deviation"},
      {"--new", "",
       "correct only images that have no correction yet, in the same way as the others, unless --method or --like is "
       "given"},
      {"--undo", "", "show the original colours again; also reverts `vexa match`"}},
     R"(Where images overlap, `vexa match` is more exact. For images that only touch each other, use --like with a coarse
picture of the whole area, such as a satellite image.
The ground beside clouds becomes too dark, or even black: `vexa match` avoids that while clouds are few.
Where one image is darker than its neighbours, a blurred dark area may remain: `vexa match` removes it.
)"},
    {"batch",
     "COMMANDS.json [WORKERS]",
     "run the commands in a file on all cores, and print the result of each",
     &host::runBatch,
     {{"", "COMMANDS.json", "[{\"command\": \"BuildPyramids\", \"Raster\": \"a.tif\", \"Levels\": 4}, ...]"},
      {"", "WORKERS", "how many commands run at once on this machine; by default one on each core"},
      host::daskOption},
     R"(Areas       {"xmin": 0, "ymin": 0, "xmax": 9, "ymax": 9, "spatialReference": "EPSG:25832"} or
            {"rings": [[[0, 0], [0, 9], [9, 9], [0, 0]]]}; to clip by, also a file of polygons: "fields.shp"
References  "EPSG:25832"
Objects     name their class: {"type": "RasterStorageDef", "compressionType": "LZW"}
Parameters  of Register and others: {"MaxFeaturePointCount": 500}
Links       of Register are a text file with a line "X Y TO_X TO_Y" for each: where the raster shows something
            now, and where that belongs. Without a georeference, X and Y count pixels from the centre of the
            first one, to the right and up
)",
     &host::helpOnBatches},
    {"chips",
     "IMAGE... FEATURES FOLDER",
     "cut images into small labelled images (chips), to train detectors and classifiers",
     &host::exportChips,
     {{"", "FEATURES", "the labels: a shapefile, a GeoPackage or one of its tables: places.gpkg/Fields"},
      {"--items", "", "cut each image of a mosaic dataset by itself, not the whole mosaic"},
      {"--format", "NAME",
       "of the labels: PASCAL_VOC_rectangles (default), KITTI_rectangles, Classified_Tiles, RCNN_Masks, Export_Tiles "
       "or Panoptic_Segmentation; with one chip for each feature: Labeled_Tiles, MultiLabeled_Tiles or Imagenet"},
      {"--class", "FIELD",
       "the field with each feature's class, a whole number; required by RCNN_Masks, Imagenet and "
       "Panoptic_Segmentation"},
      {"--instances", "FEATURES", "the single objects, for Panoptic_Segmentation"},
      {"--size", "CELLS", "width and height of a chip; 256 by default"},
      {"--stride", "CELLS",
       "distance from one chip to the next; by default, and at most, the size of a chip. It starts anew after each "
       "size: with --size 256 and --stride 100, chips begin at 0, 100, 200, 256, 356, ..."},
      {"--turn", "DEGREES",
       "also make chips of the same places that are rotated by this angle, twice this angle, and so on"},
      {"--buffer", "DISTANCE", "how far points and lines are widened into areas, in the units of their map"},
      {"--images", "FORMAT", "of the chips: TIFF (default), PNG, JPEG, MRF or CRF"},
      host::daskOption},
     R"(New chips are added to those in the folder. They need the same size and formats. If labels are
images, use a class 0 in each run for a folder, or in none.
Without --class, MultiLabeled_Tiles needs a text field "ClassName", or a field for each class: "MultiLabel_Roof".
)"},
    {"classes", "", "list the classes of objects that programs can create, with their ids", &host::listClasses},
    {"control",
     "CATALOG.qmd POINTS.json",
     "find measured ground control points in all images of a mosaic dataset",
     &host::findControlPoints,
     {},
     R"(  POINTS.json                   [{"tag": "North", "x": 412010.5, "y": 5200031.2, "z": 301.7,
                                  "spatialReference": "EPSG:32633",
                                  "imagePoints": [{"imageID": 3, "u": 210.5, "v": -97.25}]}, ...]
Measure each point in one image at least. Its other images are found, most reliably after `vexa tiepoints`.
If something in the list was wrong, mend it there and run this again: mended points replace their earlier
forms, unless you change both place and imagePoints by far.
Make a new mosaic dataset for each flight: the points of an earlier one would still count.
The images need places on the map before: `vexa align` gives one to a photo without a GPS position.
  tag                           the point's name in messages and reports; without one, its pointID counts
  x, y                          in the map of spatialReference; without that, in degrees: x is the longitude
  z                             in the unit of the "verticalCode" in spatialReference. Without one, in the unit
                                of x and y, or in metres if these are degrees. The vertical datum may differ
                                from that of the photos
  imageID                       the image's row in the mosaic dataset: 1 for the image that was added first
  u, v                          pixels from the centre of the first one, to the right and up
  xyAccuracy, zAccuracy         how far off the point may be, in metres; by default it counts as exact
  gCPType                       3 for a check point, 0 for one that no longer counts. A point that is only deleted
                                from the list still does
)"},
    {"copy",
     "SOURCE TARGET",
     "save a raster in another format, reference, cell size or pixel type",
     &host::copyRaster,
     {{"format=", "NAME",
       "TIFF, COG, IMAGINE Image, CRF, PNG, JPEG, JP2, ...; by default, the target's extension decides"},
      {"pixeltype=", "TYPE", "u1, u2, u4, u8, s8, u16, s16, u32, s32, f32 or f64"},
      {"extent=", "XMIN,YMIN,XMAX,YMAX", "in the units of the reference, rounded to whole cells"},
      {"cellsize=", "SIZE", "in the units of the reference; or WIDTH,HEIGHT"},
      {"reference=", "EPSG:CODE", "or a reference as WKT, or a .prj file; cells become square"},
      {"resampling=", "METHOD", "nearest (default), bilinear, cubic or majority"},
      {"compress=", "METHOD",
       "of TIFF, COG and IMAGINE: none, lzw, deflate, zstd, jpeg, ...; by default, a lossless method of the source is "
       "kept"},
      {"dem=", "RASTER",
       "an elevation model of the ground, for images with a sensor model (RPC) and for radar products. Without a "
       "vertical reference, its heights count from the ellipsoid"}}},
    {"demo",
     "[PICTURE.jpg]",
     "show what the system does, on a landscape that it generates",
     &host::demo,
     {{"", "PICTURE.jpg", "a file to make, with the landscape in colours"}}},
    {"depths",
     "CATALOG.qmd",
     "compute how far the ground is from the camera, for each adjusted photo",
     &host::measureDepths,
     {{"--undo", "", "delete these rasters"}},
     R"(Each photo gets a raster PHOTO.dm beside it, with the distances in metres. Its first band is interpolated from
the nearer tie points only, the second from all of them.
)"},
    {"fill",
     "SOURCE TARGET",
     "write a raster into the cells of an existing one, on all cores",
     &host::fillRaster,
     {{"--clear", "", "also empty the target where the source has no data; by default, its cells stay there"},
      {"--rest", "", "compute only the tiles that failed in earlier runs; if those had --clear, it counts here, too"}},
     R"(Each run tries a tile twice before it counts as failed.
A compressed target grows with each run, as the space of its old pixels isn't used again. `vexa copy` makes it small.
The target's pyramids are removed. The command BuildPyramids of `vexa batch` makes them anew.
To fill depressions in an elevation model, use `vexa run Fill`.
)"},
    {"info",
     "NAME",
     "describe a raster",
     &host::rasterInfo,
     {{"", "NAME", "a file, or one raster of a file with several: ocean.nc/temp, scene.SAFE/10m:EPSG_32632"},
      {"", "scene/item.json", "all bands of a STAC item, in a folder or at a URL"},
      {"", "api.qstac/COLLECTION/ID",
       "the same from a STAC API. The file api.qstac has its address:\n{\"url\": \"https://host/v1\"}"},
      {"", "StacItemHref+URL", "a STAC item whose URL doesn't end with .json"}},
     "Other commands accept the same names.\n"},
    {"match",
     "CATALOG.qmd",
     "match the colours of overlapping images in a mosaic dataset",
     &host::matchMosaic,
     {{"--method", "NAME",
       "points (default): all images at once, by places that several of them show\n"
       "histogram, deviation or levels: from one image to the next. Where they overlap, they get the same histogram, "
       "the same mean and standard deviation, or the same value at each grey level. Small errors add up, so use these "
       "methods for a few clean images"},
      {"--like", "IMAGE",
       "the image that keeps its colours. By default that is none, or for the last three methods the image with the "
       "most neighbours"},
      {"--heights", "RASTER",
       "an elevation model of the ground below photos, which otherwise show hills at wrong places; for points. Photos "
       "that were adjusted with --heights don't need it"},
      {"--search", "", "find each place in every photo, if there is no elevation model; for points"},
      {"--new", "", "correct only images that have no correction yet, and fit them to the others"}},
     R"(Images have to overlap. For those that only touch each other, use `vexa balance --like` with a coarse picture of the
whole area: this is what the error "Please use other method" means, and not another --method. The same error comes for
photos with a much larger satellite image below them: match the photos first, and then add that image to the mosaic
dataset.
Photos have to be adjusted first (`vexa adjust`): colours are wrong where two of them show different ground.
Clouds are excluded by the method points while they cover less than a sixth of the images.
`vexa balance --undo` shows the original colours again.
)"},
    {"mosaic",
     "CATALOG.qmd IMAGE...",
     "create a mosaic dataset, or add images to an existing one",
     &host::fillMosaic,
     {{"", "IMAGE", "a raster, or a folder of rasters. In a folder of photos, maps are left out unless they are named"},
      {"", "list=FILE", "a text file with the path of an image in each line"},
      {"reference=", "EPSG:CODE",
       "of a new mosaic dataset, or a reference as WKT, or a .prj file; by default, that of the first image that has "
       "one"},
      {"--prune", "", "remove images whose files are gone; without any IMAGE"}},
     R"(Images that are in the dataset already are updated, also if their folder was renamed. Photos without a
georeference are placed by the GPS position in their metadata. If a camera writes a file for each band, make a mosaic
dataset of each band.
Where images overlap, the one that was added first lies on top: to show a newer year, make a new dataset, and name
that year's folder first. Programs can change the order by IMosaicDefinition::put_OrderField.
)"},
    {"register", "", "register the library for this user, so that host programs find its classes",
     &host::registerLibrary},
    {"report",
     "CATALOG.qmd OUT",
     "report how accurate the adjustment of a mosaic dataset is",
     &host::reportAdjustment,
     {{"", "OUT.html, .pdf or .json",
       "the accuracy of images and points, with figures. PDF files need the program weasyprint (Debian has it)"},
      {"", "OUT.csv", "a table of orientations and cameras"},
      {"", "OUT.txt", "camera matrices for other programs, with image_list.txt beside them"}}},
    {"run",
     "OPERATION KEY=VALUE ...",
     "run an operation on whole rasters, such as Fill or Distance",
     &host::runOperation,
     {},
     "",
     &host::helpOnOperations},
    {"scene",
     "CATALOG.qmd FOLDER [STEP]",
     "make a point cloud of photos, with roofs, trees and heaps",
     &host::runSurfaceTools,
     {{"", "STEP", "do only this step; see below"},
      {"cellsize=", "SIZE",
       "the distance between points, in the units of the mosaic dataset; by default three pixels of the photos. "
       "A STEP needs it"},
      {"method=", "METHOD", "how images are matched: SGM (default); ETM and MVM are for other programs"},
      {"options=", "\"NAME=VALUE;...\"", "further arguments of the programs"},
      host::daskOption},
     R"(Run `vexa adjust` first. Afterwards, `vexa surface FOLDER roofs.tif` makes a raster of the points.
After photos were added and adjusted, or after it was interrupted, run the same command again: it only does what is
missing. For that, FOLDER/pairs keeps the points of each pair of photos. It may be deleted.
Give each mosaic dataset a folder of its own, as `vexa surface FOLDER` joins all points that it finds there.

These steps are done one after the other. To do them singly, run `vexa stereopairs` first. Each calls the program in
parentheses, which is found beside the library, or on PATH:
  match                         compute points from images (GenerateDSM)
  fuse                          merge the points of all pairs into tiles (FuseDSM)
  ground                        separate the ground from everything on it (FilterDSM)
Scenes in 3D need programs that don't come with this one:
  texture                       make a scene of points and images (TextureDSM)
  mesh                          make a scene directly from the images (GenerateMesh)
`ground` and `texture` both delete the tiles of `fuse` when they are done: run `fuse` again between them.
)"},
    {"serve", "SOCKET", "run the commands of `vexa --dask`, which starts this itself", &host::serveCommands},
    {"shapes",
     "DRAWN CATALOG.qmd FEATURES",
     "project shapes that were drawn on photos of a mosaic dataset onto the map",
     &host::projectShapes,
     {{"", "DRAWN",
       "a table of features, such as a.gpkg or a.gpkg/NAME, with a polygon in the field IShape of each row: "
       "{\"rings\": [[[10, 10], [40, 10], [40, 40], [10, 10]]]}. Its coordinates count pixels from the upper left "
       "corner of the photo that the field Name or ImageID tells"},
      {"", "FEATURES", "an existing table of polygons, to which the shapes are added"},
      {"elevation=", "RASTER", "an elevation model of the ground"}},
     R"(The photos have to be adjusted first (`vexa adjust`): before that, shapes lie some metres beside their places.
Each run adds all shapes of DRAWN, also those that FEATURES has already.
)"},
    {"stats", "NAME", "compute a raster's statistics and histograms, and store them with its file",
     &host::computeStatistics},
    {"stereopairs", "CATALOG.qmd", "find the stereo pairs among the images of a mosaic dataset, for `vexa scene`",
     &host::findStereoPairs},
    {"surface",
     "POINTS TARGET",
     "make an elevation model from laser points, or from the tie points of photos",
     &host::makeSurface,
     {{"", "POINTS", "a LAS file, a folder of LAS files, or an adjusted mosaic dataset"},
      {"cellsize=", "SIZE", "in the units of the points' map; by default, the distance between the points"},
      {"method=", "METHOD",
       "how heights between points are interpolated: triangles (default), natural (neighbours) or, for tie points, "
       "distances (inverse distance weighting)"},
      {"fill=", "RASTER",
       "an elevation model that goes on where the points end. Gaps between points are interpolated all the same. Its "
       "heights are in the unit of its vertical reference, or else of its map. It is raised or lowered as a whole by "
       "the mean difference from the surface, where both have heights: by the mean height of trees and houses, too, "
       "unless ground=yes leaves them out"},
      {"ground=", "yes|no",
       "leave out trees, houses and all else that stands on the ground: yes (default for tie points) or no (default "
       "for laser points). For volumes of heaps and pits, use no. Of laser points, yes uses only those that are "
       "classified as ground"}},
     R"(With ground=yes, a surface of tie points is made to draw the photos over it. So it goes on as far as they show ground,
but at most by half its width. Beyond the outermost points, its heights are those of fill=RASTER, or else like the
nearest ones: nobody measured them. With ground=no, and from laser points, it ends where the points end.
Put neighbouring flights into one mosaic dataset. Where separate surfaces are joined, or one fills the other, the edges have
heights that nobody measured.
)"},
    {"tiepoints", "CATALOG.qmd", "find tie points: places that several images of a mosaic dataset show",
     &host::findTiePoints, host::tiePointOptions(),
     "include/vexa/image_registration.h describes some of the others; leave the rest as they are.\n"},
    {"unregister", "", "undo `vexa register`", &host::unregisterLibrary},
};

// The exit code after a help text: 0 if it was asked for (standard output), 2 after wrong usage, and 1 if the text
// couldn't be written.
int exitCodeAfterHelp(std::FILE* where) {
    // Output is buffered, so a full disk may show only when the buffer is flushed, while ferror
    // still remembers a write that failed earlier. Both are needed to tell that the whole text
    // arrived.
    if (std::fflush(where) == 0 && !std::ferror(where)) return where == stdout ? 0 : 2;
    // This goes to standard error even if that is the stream that failed. The message may then be
    // lost, but the exit code of 1 still tells the caller.
    std::fprintf(stderr, "vexa: the answer can't be written\n");
    return 1;
}

// Lists all commands with their purposes. The stream also decides the exit code: main passes
// standard output if the list was asked for, and standard error if a command was missing or
// unknown.
int help(std::FILE* where) {
    std::fprintf(where, "usage: vexa COMMAND [ARGUMENTS] [--json]\n\n");
    // The names are padded to 12 characters so that the purposes line up. A longer name wouldn't
    // be cut, but would push its purpose to the right.
    for (const host::Command& command : commands) std::fprintf(where, "  %-12s %s\n", command.name, command.purpose);
    std::fprintf(where,
                 "\nvexa COMMAND --help lists the arguments of a command. With --json, the result is printed as JSON.\n"
                 "vexa --version prints the version.\n");
    return exitCodeAfterHelp(where);
}

// Prints the help of one command, from its table entry alone, so the library needn't be loaded. As
// in help, the stream decides the exit code.
int usage(const host::Command& command, std::FILE* where) {
    std::fprintf(where, "%s", host::usageOf(command).c_str());
    // The purpose is left out on standard error, where this text follows an error message and the
    // user has already chosen the command.
    if (where == stdout) std::fprintf(where, "%s\n", command.purpose);
    std::fprintf(where, "%s", host::helpOn(command).c_str());
    return exitCodeAfterHelp(where);
}

// Reports an exception on both channels: as a JSON object on standard output for programs, if
// --json was given, and as a line on standard error for people. It returns 1, which main replaces
// by the result of usage if the arguments were wrong.
int failure(const host::Command& command, const host::Arguments& arguments, const std::exception& problem) {
    // For an Answered exception no error object is added to standard output; its message still
    // goes to standard error. The format has no quotation marks around %s, because host::quoted
    // supplies them.
    if (arguments.json && !dynamic_cast<const host::Answered*>(&problem))
        std::printf("{\"error\": %s}\n", host::quoted(problem.what()).c_str());
    std::fprintf(stderr, "vexa %s: %s\n", command.name, problem.what());
    return 1;
}

// Tunes glibc's allocator for large, short-lived blocks. Blocks below 32 MiB, such as 4096 x 4096
// pixels of one byte (16 MiB), come from the heap and can be used again after they are freed.
// Larger ones are usually mapped singly and go back to the system at once. Setting the threshold
// also stops glibc from adapting it by itself.
void arrangeMemory() {
    // Freed memory is kept for the next block of pixels: new pages from the system take longer than most work on them.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // Free memory at the top of the heap goes back to the system only when it exceeds 256 MiB. The
    // price is that an idle process may hold that much.
    mallopt(M_TRIM_THRESHOLD, 256 << 20);
    // By default, each thread reserves a range of addresses for its own allocations. This saves up to a third of the
    // time, but takes at least 64 MB of address space for each thread. If the address space is limited, all threads
    // share one.
    rlimit most{};
    // The soft limit counts here, which `ulimit -v` sets, for example. If it can't be read, or
    // there is none, the threads keep their own arenas. The number of arenas has to be set before
    // threads start, since existing ones aren't merged.
    if (getrlimit(RLIMIT_AS, &most) == 0 && most.rlim_cur != RLIM_INFINITY) mallopt(M_ARENA_MAX, 1);
}

}  // namespace

// Goes from the general to the particular: words that count anywhere, then the general help and
// the version, then the command with its help, options and run. The exit code is 0 after success
// or a help text that was asked for, 2 after wrong usage, and 1 after any other failure, also if
// the output couldn't be written. Scripts can rely on this, so new paths should end in
// exitCodeAfterHelp, usage or failure as well.
int main(int count, char** words) {
    // This comes first because the settings only affect later allocations, and because no other
    // thread is started before it here.
    arrangeMemory();
    ::setenv("VEXA_OWN_PROCESS", "1", 0);  // no other part of this process has settings for GDAL
    // Some daemons ignore this signal, and child processes inherit that; exit codes would then be lost.
    std::signal(SIGCHLD, SIG_DFL);
    // The program's own name is skipped. The words are copied into strings, so that they can be
    // removed and compared by content below.
    host::Arguments arguments{{words + 1, words + count}};
    // Removes --json wherever it stands, so `vexa --json info a.tif` and `vexa info a.tif --json`
    // mean the same. This has to happen before the first word is looked at, or --json would be
    // taken for the command.
    arguments.json = std::erase(arguments.words, "--json") > 0;
    // Needs a second word: {"help", "copy"} becomes {"copy", "--help"}, and then takes the same
    // path as `vexa copy --help`. A single "help" stays as it is and gets the general list below.
    if (arguments.words.size() > 1 && arguments.words[0] == "help") {  // `vexa help copy` asks for `vexa copy --help`
        arguments.words.erase(arguments.words.begin());
        arguments.words.push_back("--help");
    }
    // The test for no words comes first, since the others read words[0]. Without any words, the
    // list is an answer to wrong usage and goes to standard error with exit code 2; if it was
    // asked for, it goes to standard output with 0.
    if (arguments.words.empty() || arguments.words[0] == "--help" || arguments.words[0] == "help")
        return help(arguments.words.empty() ? stderr : stdout);
    if (arguments.words[0] == "--version") {
        // Both formats take exactly one string, so the same argument fits either. The version is
        // put between the quotation marks as it is, so it must not contain characters that JSON
        // would need escaped.
        std::printf(arguments.json ? "{\"version\": \"%s\"}\n" : "vexa %s\n", VEXA_VERSION);
        // As the stream is standard output, this gives 0, or 1 if the version couldn't be written.
        return exitCodeAfterHelp(stdout);
    }

    // The name is copied before its word is erased, as a reference would then show the next word
    // or none. From here on, the words are only those that belong to the command.
    const std::string name = arguments.words[0];
    arguments.words.erase(arguments.words.begin());
    // Compares the text of the names, with a std::string on one side; the result is one past the
    // end of the table if no name is equal.
    const auto* command =
        std::find_if(std::begin(commands), std::end(commands), [&](const auto& c) { return name == c.name; });
    // This has to come before the entry is used. There is no command yet that failure could name,
    // so the message goes to standard error only, and standard output stays empty even with
    // --json. The result is 2.
    if (command == std::end(commands)) {
        std::fprintf(stderr, "vexa: there is no command \"%s\"\n", name.c_str());
        return help(stderr);
    }
    // --help counts anywhere among the words and keeps the command from running: `vexa copy a.tif
    // b.tif --help` copies nothing. The other words stay, because moreHelp can use them: for `vexa
    // run Fill --help` it gets {"Fill"}.
    const bool wantsHelp = std::erase(arguments.words, "--help") > 0;
    try {
        // Some commands have help that isn't in the table, and for that the library is loaded
        // first. If that fails, the user gets an error with exit code 1 instead of an incomplete
        // help text.
        if (wantsHelp && command->moreHelp) {
            host::check(vexa::LoadServer(host::libraryFile().c_str()), "loading the library");
            // The text is fetched before anything is printed. If this throws, standard output has
            // no half of a help text before the JSON error.
            const std::string more = command->moreHelp(arguments.words);
            // The result is ignored, because more text follows. An error in this part isn't lost:
            // the stream keeps its error state, and the check at the end of this block finds it.
            usage(*command, stdout);
            // The text is passed as an argument and not as the format, since a percent sign in it
            // would otherwise be read as a conversion.
            std::printf("%s", more.c_str());
            return exitCodeAfterHelp(stdout);
        }
        // This help works without the library, so it is there even if the library can't be loaded.
        if (wantsHelp) return usage(*command, stdout);
        // The options are handled before the next check, which looks at the words that remain, and
        // before the library is loaded, so a wrong option is reported without that wait.
        host::takeOptions(*command, arguments);
        // Tests the first character of the usage string, which is the terminating zero if the
        // string is empty. `vexa classes x` ends here with a message, the usage and exit code 2.
        // Other commands have to check the number of their words themselves.
        if (!*command->usage && !arguments.words.empty()) throw host::Usage("no arguments are needed");
        // The library has to be there before a command creates objects of its classes. The two
        // commands that change its registration are called without this step, so a library that
        // fails to load here can't keep them from running.
        if (name != "register" && name != "unregister")
            host::check(vexa::LoadServer(host::libraryFile().c_str()), "loading the library");
        // Success or failure is told by exceptions alone: if this returns at all, the command
        // counts as successful. An error has to be thrown as a type derived from std::exception,
        // which the handlers below turn into messages and exit codes.
        command->run(arguments);
        // A command may have printed into the buffer only. Without this check, `vexa info a.tif >
        // FILE` on a full disk would end with 0 and an incomplete file. The exception goes to the
        // general handler below and gives 1.
        if (std::fflush(stdout) != 0 || std::ferror(stdout)) throw std::runtime_error("the answer can't be written");
        return 0;
    } catch (const host::Usage& wrong) {
        // This handler has to stand before the one for std::exception, which would also accept a
        // Usage and end with 1 and no usage text. The result of failure is dropped here, because
        // wrong usage has its own exit code.
        failure(*command, arguments, wrong);
        // The usage goes to standard error, after the message, so with --json standard output
        // holds nothing but the error object. The exit code is 2, or 1 if the text can't be
        // written.
        return usage(*command, stderr);
    } catch (const std::exception& problem) {
        // The arguments were accepted, so the usage text would only bury the message. The exit
        // code is 1.
        return failure(*command, arguments, problem);
    }
}
