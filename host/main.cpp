// vexa: the raster library for people and scripts. It has no raster logic of its own; everything goes through the
// library's classes, as in any other host.
#include "host/command.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>

#include <malloc.h>
#include <sys/resource.h>

namespace {

const host::Command commands[] = {
    {"adjust", "CATALOG.qmd [--heights RASTER] [--undo]",
     "put the images of a mosaic dataset where the ground is, or back", &host::adjustMosaic,
     "It goes by the points that `vexa tiepoints` has found, and by control points among them. Images that lie in a "
     "map "
     "already are moved until they meet.\n"
     "  --heights RASTER              of the ground, as `vexa surface` makes it; else it is level below each photo.\n"
     "                                Photos are shown as far as it reaches: fill=RASTER lets surfaces go on\n"
     "Photos that find no place aren't shown until the next adjustment, or --undo.\n"
     "It ends as a failure, and says why, where images over heights lie too far apart to make a map, or all of it "
     "leans.\n"},
    {"align", "IMAGE [REFERENCE] [--undo]",
     "put an image that lies wrong, or nowhere, where another one shows the same ground", &host::alignImage,
     "Its pixels stay as they are; the place is kept beside the file. --undo takes the last alignment back.\n"
     "`vexa adjust` makes aligned images meet, and leaves them there as a whole.\n"},
    {"balance", "CATALOG.qmd [--method NAME] [--like IMAGE] [--mask RASTER] [--group FIELD] [--new] [--undo]",
     "make the images of a mosaic dataset one even picture, or show their own colours again", &host::balanceMosaic,
     "  --method NAME                 dodging: neighbours meet where they see the same ground, all else stays\n"
     "                                histogram: each level as often as in all images together\n"
     "                                deviation: each image over the whole range\n"
     "  --like IMAGE                  a picture whose colours the images take\n"
     "  --mask RASTER                 pixels count for brightness where it is valid; with dodging\n"
     "  --group FIELD                 images with the same value in this field are balanced as one\n"
     "  --new                         only images that have no correction yet get one; with the --like of the others, "
     "and\n"
     "                                as these were made unless a --method is named\n"
     "Images that are darker than others as a whole still show that, as soft blots: `vexa match` makes them alike.\n"},
    {"batch", "COMMANDS.json [WORKERS]", "run the commands in a file on all cores and tell what each answered",
     &host::runBatch,
     "  COMMANDS.json                 [{\"command\": \"BuildPyramids\", \"Raster\": \"a.tif\", \"Levels\": 4}, ...]\n"
     "  WORKERS                       how many of them run at once; else one a processor\n"
     "Areas: {\"xmin\": 0, \"ymin\": 0, \"xmax\": 9, \"ymax\": 9, \"spatialReference\": \"EPSG:25832\"}, {\"rings\": "
     "[[[0, 0], [0, 9], [9, 9], [0, 0]]]}; to clip by, also a file of polygons: \"fields.shp\"\n"
     "References: \"EPSG:25832\". Other objects name their class: {\"type\": \"RasterStorageDef\", "
     "\"compressionType\": \"LZW\"}\n"
     "Links of Register: a text file with a line for each, \"X Y TO_X TO_Y\", from where the raster shows a thing now "
     "to "
     "where that belongs. A raster without a place counts pixels from the centre of the first one, to the right and "
     "up.\n",
     &host::helpOnBatches},
    {"chips",
     "IMAGE... FEATURES FOLDER [--items] [--format NAME] [--class FIELD] [--instances FEATURES] [--size CELLS] "
     "[--stride CELLS] [--turn DEGREES] [--buffer DISTANCE] [--images FORMAT]",
     "cut images into chips with labels, for the training of detectors and classifiers", &host::exportChips,
     "  FEATURES                      a shapefile, a GeoPackage or one of its tables: places.gpkg/Fields\n"
     "  --items                       the images of a mosaic dataset one by one, and not what they make together\n"
     "  --format NAME                 PASCAL_VOC_rectangles, KITTI_rectangles, Classified_Tiles, RCNN_Masks, "
     "Export_Tiles or\n"
     "                                Panoptic_Segmentation, where the single things are --instances;\n"
     "                                with a chip for each feature: Labeled_Tiles, MultiLabeled_Tiles or Imagenet\n"
     "  --class FIELD                 a field of whole numbers; RCNN_Masks, Imagenet and Panoptic_Segmentation need "
     "one\n"
     "  --size, --stride              of a chip, and from one to the next: 256 unless told. Strides begin anew in "
     "each\n"
     "                                cell of a chip's size: 256 and 100 make chips at 0, 100, 200, 256, 356, ...\n"
     "  --turn DEGREES                further chips of each place, turned by so much more each time\n"
     "  --buffer DISTANCE             around points and lines, which have no area else, in the units of their map\n"
     "  --images FORMAT               of the chips: TIFF unless told, PNG, JPEG, MRF or CRF\n"
     "Chips in the folder stay. Further ones get the next numbers, and need the same size and formats.\n"},
    {"classes", "", "list the classes that can be created", &host::listClasses},
    {"control", "CATALOG.qmd POINTS.json",
     "find points that were measured once in all images of a mosaic dataset, for its adjustment",
     &host::findControlPoints,
     "  POINTS.json                   [{\"pointID\": 1, \"x\": 412010.5, \"y\": 5200031.2, \"z\": 301.7,\n"
     "                                  \"spatialReference\": {\"code\": 32633},\n"
     "                                  \"imagePoints\": [{\"imageID\": 3, \"u\": 210.5, \"v\": -97.25}]}, ...]\n"
     "imageID is the image's row in the mosaic dataset, from 1 in the order in which they were added. u and v count "
     "pixels from the centre of the first one, to the right and up. Without a reference x and y are "
     "degrees. z counts in the unit of the reference's \"verticalCode\", else in that of x and y, and beside degrees "
     "in "
     "metres. \"gCPType\": 3 makes a check point. \"xyAccuracy\" and \"zAccuracy\" tell by how many metres a point "
     "may "
     "be off; without them it counts as exact to a pixel. Heights may count from another level than those of the "
     "photos.\n"
     "More are found, and more surely, once `vexa adjust` has put the images near their places.\n"},
    {"copy", "SOURCE TARGET [KEY=VALUE ...]", "save a raster in another form: format, place, cells, type",
     &host::copyRaster,
     "  format=NAME                   TIFF, COG, IMAGINE Image, CRF, PNG, JPEG, JP2, ...; else by the target's "
     "extension\n"
     "  pixeltype=TYPE                u1, u2, u4, u8, s8, u16, s16, u32, s32, f32 or f64\n"
     "  extent=XMIN,YMIN,XMAX,YMAX    in the units of the reference; the raster keeps its cells\n"
     "  cellsize=SIZE or WIDTH,HEIGHT\n"
     "  reference=EPSG:CODE           or another text that names one, or a .prj file; cells become square\n"
     "  resampling=METHOD             nearest, bilinear, cubic or majority\n"
     "  compress=METHOD               of TIFF, COG and IMAGINE: none, lzw, deflate, zstd, jpeg, ...; else a lossless "
     "one "
     "is kept\n"
     "  dem=RASTER                    the ground below an image that is placed by a sensor's model (RPC)\n"},
    {"demo", "[PICTURE.png]", "show what the system does, on data that it makes itself", &host::demo},
    {"depths", "CATALOG.qmd [--undo]",
     "tell how far the ground was from the camera, for each photo of an adjusted mosaic dataset", &host::measureDepths,
     "Beside each photo lies then PHOTO.dm, a raster of two bands: the nearer ground, and all of it.\n"},
    {"fill", "SOURCE TARGET [--keep] [--rest]", "compute a raster on all cores into one that is there, in its cells",
     &host::fillRaster,
     "  --keep                        where the source has no pixels the target keeps its own; else it is empty there\n"
     "  --rest                        only tiles that failed the last time; all are tried twice\n"
     "Depressions in heights are filled by `vexa run Fill`.\n"},
    {"info", "NAME", "tell what a raster is", &host::rasterInfo,
     "  NAME                          a file, or one raster of several: ocean.nc/temp,\n"
     "                                scene.SAFE/10m:EPSG_32632\n"
     "  scene/item.json               all bands of a STAC item, in a folder or behind a URL\n"
     "  api.qstac/COLLECTION/ID       the same from an API whose address stands in the file api.qstac:\n"
     "                                {\"url\": \"https://host/v1\"}\n"
     "  StacItemHref+URL              a STAC item whose URL doesn't end with .json\n"
     "Other commands take rasters by the same names.\n"},
    {"match", "CATALOG.qmd [--method NAME] [--like IMAGE] [--heights RASTER] [--search] [--new]",
     "give all images of a mosaic dataset the same colours, by what they see in common", &host::matchMosaic,
     "  --method NAME                 points: all at once, meeting in the middle at places on the ground\n"
     "                                histogram, deviation or levels: from one image to the next, by what is "
     "compared;\n"
     "                                for a few clean images, as small errors add up on the way\n"
     "  --like IMAGE                  the one that stays as it is; else none, or the one with the most neighbours\n"
     "  --heights RASTER              the ground below photos, whose hills show up beside their places; with points\n"
     "  --search                      look for each place in all photos, where the heights aren't known; with points\n"
     "  --new                         only images that have no correction yet get one, and come to the others\n"
     "With points clouds don't count while they cover less than a sixth of the images; else leave out the cloudiest.\n"
     "`vexa balance --undo` shows their own colours again.\n"},
    {"mosaic", "CATALOG.qmd IMAGE... [list=FILE] [reference=EPSG:CODE]",
     "add images to a mosaic dataset, which is made when there is none", &host::fillMosaic,
     "  IMAGE                         a raster, or a folder with some\n"
     "  list=FILE                     a text with the path of an image in each line\n"
     "  reference=EPSG:CODE           of a new one; else that of the first image that has any\n"
     "Images that are there already are looked at anew, also in a renamed folder. Photos without any other place lie "
     "where they say that they were taken.\n"},
    {"register", "", "enter the library's classes into the user's settings", &host::registerLibrary},
    {"report", "CATALOG.qmd OUT", "tell what the adjustment of a mosaic dataset has achieved", &host::reportAdjustment,
     "  OUT.html, .pdf or .json       how exact images and points are, with figures of the block; PDF files are made "
     "by\n"
     "                                the program weasyprint (Debian has it)\n"
     "  OUT.csv                       a table of orientations and cameras\n"
     "  OUT.txt                       camera matrices for other programs, and image_list.txt beside them\n"},
    {"run", "OPERATION KEY=VALUE ...", "run an operation on whole rasters, such as Fill or Distance",
     &host::runOperation, "", &host::helpOnOperations},
    {"scene", "CATALOG.qmd FOLDER STEP cellsize=SIZE [KEY=VALUE ...]",
     "let outside programs make clouds of points and scenes of stereo pairs, tile by tile", &host::runSurfaceTools,
     "  match                         images to points, by GenerateDSM\n"
     "  fuse                          points of pairs to those of tiles, by FuseDSM\n"
     "  ground                        the same, told apart into ground and all else, by FilterDSM\n"
     "  texture                       points with images to scenes, by TextureDSM; this and `ground` use up what "
     "`fuse` made\n"
     "  mesh                          images to scenes, by GenerateMesh\n"
     "  method=METHOD                 how images are matched: ETM, SGM or MVM\n"
     "  options=\"NAME=VALUE;...\"     for the program, which lies beside the library or where programs are looked "
     "for\n"},
    {"shapes", "DRAWN CATALOG.qmd FEATURES [elevation=RASTER]",
     "put what was drawn on photos of a mosaic dataset on the map", &host::projectShapes,
     "  DRAWN                         a table with the photo's Name or ImageID and, as JSON in pixels, the IShape\n"
     "  FEATURES                      polygons that are there already; others are added\n"},
    {"stats", "NAME", "compute a raster's statistics and histograms, and keep them with its file",
     &host::computeStatistics},
    {"stereopairs", "CATALOG.qmd", "find the images of a mosaic dataset that show the ground from two sides",
     &host::findStereoPairs},
    {"surface", "POINTS TARGET cellsize=SIZE [KEY=VALUE ...]", "make a raster of the heights between points",
     &host::makeSurface,
     "  POINTS                        a LAS file, a folder of such, or an adjusted mosaic dataset\n"
     "  method=METHOD                 triangles, natural (neighbours) or distances\n"
     "  fill=RASTER                   heights where there are no points, and around them\n"
     "  ground=yes                    only of laser points on the ground\n"},
    {"tiepoints", "CATALOG.qmd [KEY=VALUE ...]",
     "find points that several images of a mosaic dataset see, for its adjustment", &host::findTiePoints,
     "  ReduceLimit=8192              features of an image that stay\n"
     "  IPSLimit=36                   how many others an image is compared with, at most\n"
     "  GPSAccuracy=LOW               of the places where images were taken: MEDIUM, LOW or VERY_LOW\n"
     "include/vexa/image_registration.h tells more of them.\n"},
    {"unregister", "", "take the library's classes out of the user's settings", &host::unregisterLibrary},
};

// The exit code after a help text: 0 if it was asked for (standard output), 2 after wrong usage, and 1 if the text
// couldn't be written.
int exitCodeAfterHelp(std::FILE* where) {
    if (std::fflush(where) == 0 && !std::ferror(where)) return where == stdout ? 0 : 2;
    std::fprintf(stderr, "vexa: the answer can't be written\n");
    return 1;
}

int help(std::FILE* where) {
    std::fprintf(where, "usage: vexa COMMAND [ARGUMENTS] [--json]\n\n");
    for (const host::Command& command : commands) std::fprintf(where, "  %-12s %s\n", command.name, command.purpose);
    std::fprintf(where, "\nvexa COMMAND --help tells what it takes.\n");
    return exitCodeAfterHelp(where);
}

int usage(const host::Command& command, std::FILE* where) {
    std::fprintf(where, "usage: vexa %s%s%s\n", command.name, *command.usage ? " " : "", command.usage);
    if (where == stdout) std::fprintf(where, "%s\n", command.purpose);
    std::fprintf(where, "%s", command.details);
    return exitCodeAfterHelp(where);
}

int failure(const host::Command& command, const host::Arguments& arguments, const std::exception& problem) {
    if (arguments.json && !dynamic_cast<const host::Answered*>(&problem))
        std::printf("{\"error\": %s}\n", host::quoted(problem.what()).c_str());
    std::fprintf(stderr, "vexa %s: %s\n", command.name, problem.what());
    return 1;
}

// By default, each thread reserves a range of addresses for its own allocations. This saves up to a third of the time,
// but takes at least 64 MB of address space for each thread. If the address space is limited, all threads share one.
void spareAddresses() {
    rlimit most{};
    if (getrlimit(RLIMIT_AS, &most) == 0 && most.rlim_cur != RLIM_INFINITY) mallopt(M_ARENA_MAX, 1);
}

}  // namespace

int main(int count, char** words) {
    spareAddresses();
    ::setenv("VEXA_OWN_PROCESS", "1", 0);  // no other part of this process has settings for GDAL
    // Some daemons ignore this signal, and child processes inherit that; exit codes would then be lost.
    std::signal(SIGCHLD, SIG_DFL);
    host::Arguments arguments{{words + 1, words + count}};
    arguments.json = std::erase(arguments.words, "--json") > 0;
    if (arguments.words.size() > 1 && arguments.words[0] == "help") {  // `vexa help copy` asks for `vexa copy --help`
        arguments.words.erase(arguments.words.begin());
        arguments.words.push_back("--help");
    }
    if (arguments.words.empty() || arguments.words[0] == "--help" || arguments.words[0] == "help")
        return help(arguments.words.empty() ? stderr : stdout);

    const std::string name = arguments.words[0];
    arguments.words.erase(arguments.words.begin());
    const auto* command =
        std::find_if(std::begin(commands), std::end(commands), [&](const auto& c) { return name == c.name; });
    if (command == std::end(commands)) {
        std::fprintf(stderr, "vexa: there is no command \"%s\"\n", name.c_str());
        return help(stderr);
    }
    const bool wantsHelp = std::erase(arguments.words, "--help") > 0;
    try {
        if (wantsHelp && command->more) {
            host::check(vexa::LoadServer(host::libraryFile().c_str()), "loading the library");
            const std::string more = command->more(arguments.words);
            usage(*command, stdout);
            std::printf("%s", more.c_str());
            return exitCodeAfterHelp(stdout);
        }
        if (wantsHelp) return usage(*command, stdout);
        for (const std::string& word : arguments.words)
            if (const std::string_view all = command->usage;
                word.starts_with("--") && all.find("[" + word + "]") == std::string_view::npos &&
                all.find("[" + word + " ") == std::string_view::npos)  // an option with a value
                throw host::Usage("there is no option \"" + word + "\"");
        if (!*command->usage && !arguments.words.empty()) throw host::Usage("no arguments are needed");
        if (name != "register" && name != "unregister")
            host::check(vexa::LoadServer(host::libraryFile().c_str()), "loading the library");
        command->run(arguments);
        if (std::fflush(stdout) != 0 || std::ferror(stdout)) throw std::runtime_error("the answer can't be written");
        return 0;
    } catch (const host::Usage& wrong) {
        failure(*command, arguments, wrong);
        return usage(*command, stderr);
    } catch (const std::exception& problem) {
        return failure(*command, arguments, problem);
    }
}
