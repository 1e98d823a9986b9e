/*
 * Looks up fixed texts by number in two tables and fills values into their placeholders. Both
 * tables are sorted by key, which the compiler checks, because `find` searches them by halving.
 * Messages are found by their own numbers, error texts by the bits of an HRESULT; an unknown
 * number gives an empty text in both. `messageText` with values passes the text it finds to
 * `filledText`, while the plain lookups and the `MessageManager` object return it with its
 * placeholders still in it. The tables are constants, so there is no changing state to share.
 */
#include "platform/core/messages.h"

#include <vexa/track_cancel.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

#include <algorithm>
#include <iterator>

namespace vexa {
namespace {

// One row of either table. It is a plain aggregate, so the tables can be constants that `isSorted`
// checks before the program runs.
struct Text {
    // Unsigned, because one type serves both tables: a value such as 0x80048004 is above the range
    // of int32_t and couldn't stand in braces for a signed key. Lookups therefore cast their
    // number to uint32_t first.
    uint32_t key;
    // Points to a literal that lives as long as the program, so lookups can hand it out without a
    // copy and callers must not free it.
    const char* text;
};

// The texts are sorted by number. Their spelling mistakes ("rataset", "avaliable", "unqie") must stay, as scripts
// compare these texts. A value or another text is appended to those that end in a blank or in "is ".
constexpr Text messages[] = {
    {600, "The user does not have permission to execute the operation."},
    {601, "Mosaic Dataset"},
    {602, "Building table, hit Esc to stop"},
    {604, "Color correction encountered an unexpected case. Unable to do color correction."},
    {605, "Data Type"},
    {606, "Raster Band"},
    {607, "Raster Band"},
    {608, "Data Type"},
    {609, "Raster Dataset"},
    {610, "Raster Dataset"},
    {611, "The table of values was not built: the raster has too many different values."},
    {612, "The table of values was not built: the operation was cancelled."},
    {613, "Failed to copy the specified file"},
    {614, "Failed to rename the specified file"},
    {615, "Mosaic Dataset"},
    {617, "GRID names cannot exceed 13 characters."},
    {618, "Mosaic Dataset"},
    {619, "Error"},
    {620, "Data Type"},
    {621, "WMS Map"},
    {622, "WMS Map"},
    {623, "Data Type"},
    {625, "It's an invalid raster command."},
    {626, "Use the Build Pyramids and Statistics geoprocessing tool to calculate statistics."},
    {627, "Extracting feature points ..."},
    {628, "Matching feature points ..."},
    {629, "Raster Dataset"},
    {630, "Compute statistics and histogram ..."},
    {631, "Extracting tie points ..."},
    {632, "Extracting control points ..."},
    {633, "Raster Band"},
    {634, "Raster Dataset"},
    {635, "Raster Workspace"},
    {636, "The named object already exists."},
    {637, "Raster Product"},
    {638,
     "The 3rd party block adjustment engine '%1' doesn't exist\n  at location '%2'. \n  See %3 for download and "
     "setup information. "},
    {639, "Failed to compute adjustment using engine '%s'."},
    {640, "Executing block adjustment ..."},
    {641, "Building Histogram... Hit Esc to stop"},
    {642, "Calculating unique values..."},
    {645, "Color correction will not be applied."},
    {646, "Data Type"},
    {647, "Image Service"},
    {648, "Image Service"},
    {649, "Name of multiband grid stacks cannot have more than 9 characters."},
    {650,
     "The number of raster datasets that you are trying to color match exceeds the maximum dataset limit that "
     "is set in the Raster Options. Color correction will not be applied."},
    {651, "No catalog table is avaliable for the mosaic dataset."},
    {652, "Color correction does not currently support this pixel type. Color correction will not be applied. "},
    {653, "Color correction does not currently support data with colormaps. Color correction will not be applied. "},
    {654,
     "All the raster datasets must have the same pixel type and pixel depth. Color correction will not be "
     "applied. "},
    {655,
     "All the raster datasets must have the same number of bands. The object ID of the first raster having "
     "different number of bands is "},
    {656,
     "Color correction requires each raster band to have statistics.  The object ID of the first raster "
     "having no statistics is "},
    {657,
     "Color correction requires each raster band to have a histogram. The object ID of the first raster "
     "having no histogram is "},
    {658, "Not all of the raster datasets overlap. Color correction will not be applied. "},
    {659, "Target color reference image does not cover all datasets!"},
    {662, "Data Type"},
    {663, "WCS Coverage"},
    {664, "WCS Coverage"},
    {665, "Update color correction auxiliary table step 1. Hit Esc to stop."},
    {667, "Compute color balancing. Hit Esc to stop."},
    {669, "Compute target color surface..."},
    {670, "Initiate color correction step 1. Hit Esc to stop."},
    {674, "No row is selected for the selection or no row is avaliable in the catalog table."},
    {676, "Build simple color correction for raster with OID = "},
    {677, "Multidimensional Raster Dataset"},
    {678, "No working envelope is avaliable for color correction."},
    {680, "No row is avaliable in the color correction table."},
    {681, "No local stats is avaliable in the color correction table."},
    {682, "Failed to create color correction table cursor."},
    {683, "Target color reference image and mosaic dataset are not in the same location."},
    {684, "The Raster is out of target space. It's object ID is "},
    {685, "Failed to create target pixel block."},
    {686, "Failed to read target pixel block."},
    {687, "Failed to create target mask pixel block."},
    {688, "Failed to read target mask pixel block."},
    {689, "Failed to create raster pixel block."},
    {690, "Failed to create raster pixel block. The object ID is "},
    {691, "Finding depressions ..."},
    {692, "Failed to read raster pixel block. The object ID is "},
    {693, "Failed to perform pre-stretch. The object ID is "},
    {694, "Failed to create the temp storage for this large mosaic dataset."},
    {695, "Failed to read general color correction info from temp storage. The index is "},
    {696, "Failed to read pre-stretch color map from temp storage. The index is "},
    {697, "Failed to read stats balancing color map from temp storage. The index is "},
    {698, "Failed to read local stats from temp storage. The index is "},
    {699, "Failed to compute pre-stretch. The object ID is "},
    {700, "Failed to create raster. The object ID is "},
    {701, "Failed to write to the temp storage. The object ID is "},
    {702, "Failed to compute pre-stretched stats. The object ID is "},
    {703, "Failed to create color correction table row buffer. The object ID is "},
    {704, "Failed to put local stats raster to color correction table. The object ID is "},
    {706, "Failed to put stats balancing color map to color correction table. The object ID is "},
    {708, "Out of memory."},
    {709, "Failed to insert row buffer to color correction table. The object ID is "},
    {710, "No raster info is avaliable for the mosaic dataset."},
    {712, "Failed to compute local stats in work thread for parallel processing. The object ID is "},
    {714, "Invalid color correction parameters."},
    {715, "Update color correction auxiliary table step 2. Hit Esc to stop."},
    {716, "Failed to initiate color correction object in parallel processing."},
    {718, "Failed to get color correction parameters."},
    {719, "It happened in work thread during parallel processing."},
    {720, "Failed to create source mask raster."},
    {721, "Incremental color correction error."},
    {722, "The relevant object ID is "},
    {723, "Failed to build target color surface."},
    {724, "Failed to read source mask raster."},
    {725, "Failed to process block color correction."},
    {726, "Failed to perform histogram color balancing."},
    {727, "Failed to perform standard deviation color balancing."},
    {728, "Failed to get catalog table cursor."},
    {729, "Failed to perform parallel color correction."},
    {730,
     "Failed to create color correction table. Color correction table may be corrupted or you don't have "
     "write permission."},
    {734, "Filtering DSM ..."},
    {735, "Fusing DSM ..."},
    {736, "Generating DSM ..."},
    {737, "Generating Integrated Mesh ..."},
    {738, "Generate Raster ..."},
    {739, "Invalid raster rataset (Null) at ImageID = %ld."},
    {742, "Missing LAS tile: '%s'."},
    {743, "Transferring Files ..."},
    {744, "Build Raster Attribute Table ..."},
    {745, "Compute depth map ..."},
    {746, "Remove depth map ..."},
    {747, "The ground pixel size is read as zero. The object ID is"},
    {750, "Too many images for this method. Please use other method "},
    {751, "Not enough overlap found. Please use other method  "},
    {752, "Not Enough images with sensor model."},
    {753, "Calculating distance to roads..."},
    {754, "Clean the boundaries of the depressions ..."},
    {755, "Assigning ids to the depressions ..."},
    {756, "Calculating depressions' statistics ..."},
    {757, "Finding downstream points (parallel) ..."},
    {758, "Finding downstream points (sequential) ..."},
    {759, "Finding the closest depressions (parallel) ..."},
    {760, "Finding the closest depressions (sequential) ..."},
    {761, "Calculating upstream points' distances to the edge of their depression ..."},
    {762, "Found %ld depressions."},
    {763, "minimum depth"},
    {764, "minimum area"},
    {765, "maximum distance to roads"},
    {766, " and "},
    {767, ", "},
    {768, "After filtering for %1, %2!ld! depressions are left."},
    {769, "No constraints are provided on depression characteristics, processing all depressions"},
    {770, "Downstream connection point found for %ld depressions."},
    {771, "After filtering for maximum distance to connection, %ld depressions are left."},
    {1000, "Adjustment Summary"},
    {1001, "Project Name"},
    {1002, "Report Time"},
    {1003, "Number of Input Images"},
    {1004, "Number of Adjusted Images"},
    {1005, "Number of Tie Points"},
    {1006, "Number of Solution Points"},
    {1007, "Mean Reprojection Error (pixel)"},
    {1008, "Ground Resolution"},
    {1009, "Adjustment Type"},
    {1010, "Images not adjusted"},
    {1011, "Ground Control Points Summary"},
    {1012, "Number of Input Ground Control Points"},
    {1013, "Ground Control Points Involved in Adjustment"},
    {1014, "Minimum Number of Observations"},
    {1015, "Maximum Number of Observations"},
    {1016, "Average Number of Observations"},
    {1017, "Ground Control Points Reprojection Residual"},
    {1018, "Image ID"},
    {1019, "Point ID"},
    {1020, "Residual X (pixel)"},
    {1021, "Residual Y (pixel)"},
    {1022, "Adjustment Processing Report"},
    {1023, "Adjustment Report"},
    {1024, "Maximum Overlap: "},
    {1025, "Minimum Overlap: "},
    {1026, "Overlap Map"},
    {1027, "Cross Matches"},
    {1028,
     "Green points are image positions after bundle adjustment. A link between two images means tie points "
     "found between. Darker color of link means more tie points found."},
    {1031, "Min"},
    {1032, "Max"},
    {1033, "Median"},
    {1034, "Average"},
    {1035, "Summary of Tie Points"},
    {1036, "Camera Calibration"},
    {1037, "Focal Length (mm)"},
    {1038, "Principal Point X (mm)"},
    {1039, "Principal Point Y (mm)"},
    {1040, "Distortion Parameters"},
    {1042, "Tie Point Projection Error Per Image"},
    {1043, "Image Name"},
    {1045, "Summary of Solution Points"},
    {1048, "dX"},
    {1049, "dY"},
    {1050, "dZ"},
    {1051,
     "This table shows the image positioning change by adjustment if initial position information from GPS "
     "is available."},
    {1052,
     "Red points are initial position of images from GPS. Vectors in gray, exaggerated by %dX, indicate the "
     "positioning change by adjustment. "},
    {1053,
     "Principal point is a point on the image plane where a line from perspective center (camera lens), "
     "perpendicular to the image plane, intersects the image plane. X direction is parallel to the direction "
     "of image columns, and Y direction is parallel to the direction of rows. Position of Principal point is "
     "referenced to the physical center of image plane. Lens distortion parameters are defined by "
     "Brown-Conrady Model. "},
    {1054, "Ground Control Point Deviations"},
    {1055, "Check Point Deviations"},
    {1056, "Pixel"},
    {1057, "Build Pyramids ..."},
    {1058, "%s Phase ..."},
    {1059, "RMSE"},
    {1061, "Failed to extract feature points."},
    {1062, "Failed to save tie points."},
    {1063, "Failed to open raster: %1!li! of %2!li!."},
    {1064, "Computing match points..."},
    {1065, "Failed to add tie points."},
    {1066, "Failed to thin tie points."},
    {1067, "Generating overlap map..."},
    {1069, "WMTS"},
    {1070, "WMTS"},
    {1071, "Data Type"},
    {1073, "Image Positioning Deviations"},
    {1074, "Initial Image Positions and Adjusted Positions"},
    {1075, "Ground Control Point RMSE"},
    {1076, "Check Point RMSE"},
    {1077, "Sigma Naught"},
    {1078, "Mean Reprojection Error"},
    {1079, "Initial GCP Positions and Adjusted GCP Positions"},
    {1080,
     "Red points are initial position of GCPs. Vectors in gray, exaggerated by %dX, indicate the positioning "
     "change by adjustment. "},
    {1081, "Estimating orientation ..."},
    {1085, "Analyzing control points ..."},
    {1088, "Estimating initial orientation..."},
    {1089, "Calibrating camera parameters..."},
    {1091, "Exterior Orientation Uncertainties"},
    {1092, "Spatial Reference"},
    {1093, "Exporting Training Data using %d workers ..."},
    {1094, "Computing image similarity ..."},
    {1095, "Aligning bands of multispectral camera ..."},
    {1096, "Failed to compute image similarity."},
    {1097, "Camera"},
    {1098, "Processing %1!ld! of %2!ld! images"},
    {1099, "Quality Checks"},
    {1100, "Calibrated Images"},
    {1101, "Tie Point Mean Reprojection RMSE (pixel)"},
    {1102, "Check Points for Accuracy Assessment"},
    {1104, "Not Used"},
    {1105, "Mean Number of Tie Point Observations"},
    {1106, "Images Used vs. Total"},
    {1107, "Pixel Size (um)"},
    {1108, "Distribution of Tie Point Residuals"},
    {1109, "Tie Point Residual (pixel)"},
    {1110, "Number of Tie Point Observations"},
    {1111, "Percentage"},
    {1112, "Accuracy Setting (XY;Z)"},
    {1113, "Measurements"},
    {1114, "Standard Deviation"},
    {1115,
     "The GCPs used during adjustment along with their survey accuracy, residual error, and reprojection "
     "error. Ground Control Points (GCPs) are primarily used for global georeferencing, ensuring that a "
     "dataset aligns with a known coordinate system for accurate positioning. However, absolute positioning "
     "accuracy measured by real-world error can only be evaluated using checkpoints. Note that the survey "
     "accuracy is the accuracy by which the GCP was surveyed, not the output accuracy of the GCP. The "
     "default survey accuracy is 0.020 m."},
    {1116,
     "The checkpoints used during adjustment along with their survey accuracy, residual error, and "
     "reprojection error. Checkpoints do not influence the result. Instead, they help verify the accuracy by "
     "comparing the result with known survey locations. Reduce bias when using checkpoints by not locating "
     "them next to GCPs and by sampling different areas of the site."},
    {1117,
     "The standard deviation of EO (Exterior Orientation) parameters represents the theoretical accuracy "
     "that can be achieved through bundle adjustment, depending on the network configurations. These "
     "configurations include factors such as the shape of the survey area, topographic relief, the "
     "distribution of GCPs and matching points, and the characteristics of the aerial photography flight. A "
     "smaller standard deviation indicates better theoretical accuracy and greater reliability."},
    {1118, "Click"},
    {1119, "here"},
    {1120, "to learn more about the Quality Checks"},
    // Messages of operations on surfaces and distances, which are sent to the host.
    {10576, "The surface has no depressions to fill."},
    {10577, "The surface has no depressions to fill within the z limit."},
    {10773, "The table of factors %s can't be opened."},
    {10774, "A line of the table of factors is no pair of an angle and a factor."},
    {10775, "The angles of the table of factors aren't in ascending order."},
    {10776, "The table of factors has an angle outside the range of angles."},
    {10777, "The distance operation can't be prepared with these inputs."},
    {10779, "Where costs or factors aren't above 0, ways cost next to nothing; \"UseNetworkDistance\" has none there."},
    {10780, "Some sources lie on cells without a valid cost and were left out."},
    {10800, "No depressions are left."},
    {10801, "No depressions were found."},
    {10811, "The output wraps around the globe, but its projection isn't cylindrical: paths end at its edges."},
    {10814, "The output has no projected coordinate system: planar distances are in its own units."},
    {10821, "The work data can't be created on the computer %s."},
};

// Keys are failure codes as unsigned numbers. In their upper half, 0x8004, the 8 is the failure
// bit and the 4 is FACILITY_ITF, whose codes have a meaning only for the interfaces that return
// them; the same code from another library may mean something else. New rows go in by ascending
// key. None of these texts has a placeholder, so they can be shown as they are.
constexpr Text errors[] = {
    {0x80048004, "The dataset can't be renamed."},
    {0x80048005, "The files can't be copied."},
    {0x80048007, "The user does not have permission to execute the operation."},
    {0x80048008, "The raster dataset can't be created in this format."},
    {0x8004800B, "The workspace can't be opened."},
    {0x80048011, "Values can only be listed for a raster with one band of whole numbers."},
    {0x80048012, "Only a raster with one band of whole numbers can have an attribute table."},
    {0x80048017, "The output dataset can't be created."},
    {0x80048018, "The input dataset can't be opened."},
    {0x8004801E, "The file can't be opened as a raster dataset."},
    {0x8004801F, "The raster has more different values than a table may hold."},
    {0x80048020, "The pixel type is not valid."},
    {0x80048021, "Rasters with a colormap can't be loaded in this mode."},
    {0x80048026, "The operation was cancelled."},
    {0x8004802B, "The area is too large to be read at once."},
    {0x80048031, "It's an invalid raster command."},
    {0x80048034, "There are too few control points."},
    {0x80048039, "No matching points were found."},
    {0x8004803A, "No feature points were found."},
    {0x8004803B, "There is no raster store of this kind."},
    {0x80048044, "The pixel block is too large."},
    {0x80048046, "The target exists already."},
    {0x80048058, "Some parts of the output failed."},
    {0x80048059, "There is no log of an earlier run to continue."},
    {0x8004805A, "Too many parts of the output failed."},
    {0x80048066, "The output folder can't be made."},
    {0x80048068, "The cloud store can't be used."},
    {0x80048070, "The raster is too small for pyramids."},
    {0x80048071, "The output must be a cloud raster."},
    {0x80048072, "The worker has no server environment."},
    {0x80048073, "The worker has no session folder."},
    {0x80048074, "A worker failed."},
    {0x8004807D, "The output's origin lies outside its extent."},
    {0x8004807E, "There is no camera of this name."},
    {0x8004807F, "No camera of this name has the image's size."},
    {0x80048080, "No camera of this name has the focal length."},
    {0x8004825B, "The band has no usable wavelengths."},
    {0x800482C8, "The tiles have no size."},
};

// True when the keys ascend strictly. The parameter is a reference to the array, so its length is
// known and std::begin and std::end work.
constexpr bool isSorted(const auto& table) {
    // Describes two neighbours in the wrong order. Equal keys count as wrong as well: with two
    // rows for 605 the search would stop at the first, and the second could never be found.
    const auto wrong = [](const Text& a, const Text& b) { return a.key >= b.key; };
    return std::adjacent_find(std::begin(table), std::end(table), wrong) == std::end(table);
}
// A row in the wrong place stops the build. Without this check the search would still run but
// could miss rows, and their texts would turn out empty.
static_assert(isSorted(messages) && isSorted(errors));

// Gives the message table to users of the interface. It has no fields of its own, so calls don't
// depend on each other or on their order. The error table isn't reachable through it.
class MessageManager final : public Object<MessageManager, IMessageManager> {
public:
    static constexpr Guid clsid = classes::MessageManager;
    static constexpr auto className = "MessageManager";
    // The text comes out unfilled: 768 gives "After filtering for %1, %2!ld! depressions are
    // left.", and the caller has to put in the values. An unknown id passes an empty text to
    // `give`. The lookup never returns null, from which a string_view must not be made.
    HRESULT GetMessage(int32_t id, BSTR* text) override { return give(text, std::string_view(messageText(id))); }
};
REGISTER_CLASS(MessageManager);

// Returns the text for a key, or "" if the table has none, so callers need no check for null. An
// empty result means an unknown key, since no row has an empty text.
const char* find(const auto& table, uint32_t key) {
    const auto before = [](const Text& text, uint32_t wanted) { return text.key < wanted; };
    const Text* found = std::lower_bound(std::begin(table), std::end(table), key, before);
    // The end has to be ruled out before the key is read: a key above the last one leads there.
    // The keys must then be compared, because lower_bound gives the first row that isn't below the
    // wanted key: for 603, which has no row, that is the row of 604.
    return found != std::end(table) && found->key == key ? found->text : "";
}

}  // namespace

// The cast turns a negative id into a number above 2,147,483,647, which is beyond the last key, so
// it gives "" like other unknown ids.
const char* messageText(int32_t id) { return find(messages, static_cast<uint32_t>(id)); }
// The cast keeps the bits of the code: -2147188732 becomes 0x80048004 and finds its row. Codes
// outside the table, S_OK and E_INVALIDARG among them, give "", so callers must be ready for an
// empty text.
const char* errorMessage(HRESULT code) { return find(errors, static_cast<uint32_t>(code)); }

// Looks a message up and fills it in one step: 1098 with "3" and "12" gives "Processing 3 of 12
// images". Values come as text, so the caller has to format numbers. For an unknown id the result
// is empty, whatever the values are.
std::string messageText(int32_t id, std::initializer_list<std::string_view> values) {
    return filledText(messageText(id), std::span(values.begin(), values.size()));
}

// Replaces placeholders of two styles from left to right: "%1" to "%9", also with a format as in
// "%2!ld!", take a value by its number; "%s", "%d" or "%ld" take the next value in turn. The
// format isn't applied, so any text can stand for "%ld". A value without a placeholder is ignored,
// and a placeholder without a value vanishes: "Found %ld depressions." without values keeps two
// blanks in the middle.
std::string filledText(std::string_view text, std::span<const std::string_view> values) {
    // Setting bit 0x20 turns an ASCII capital into its small letter, so one range covers both.
    // Bytes of UTF-8 characters beyond ASCII fall outside the range whether char is signed or not,
    // and the result doesn't depend on the locale.
    const auto isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
    std::string result;
    // Counts only placeholders without a number. Those with one don't move it: in "%2 %s" the "%s"
    // still takes the first value.
    size_t nextIndex = 0;
    // Each pass copies the plain text up to the next percent sign and then consumes at least that
    // sign, so the loop ends. Values go straight into `result` and are not searched again, so a
    // path that contains "%1" comes out unchanged.
    while (!text.empty()) {
        const size_t place = std::min(text.find('%'), text.size());
        result += text.substr(0, place);
        text.remove_prefix(place);
        if (text.empty()) break;

        // A percent sign at the very end has no character after it. The blank stands in for one
        // and leads to the last branch, which keeps the sign.
        const char kind = text.size() > 1 ? text[1] : ' ';
        // values.size() is no valid index and means that nothing is inserted, as for "%%".
        // `length` is what gets removed from the text, counted from the percent sign; 2 fits the
        // sign and one character.
        size_t valueIndex = values.size(), length = 2;
        if (kind >= '1' && kind <= '9') {
            // Numbers start at 1 and have one digit: "%10" is value 1 followed by a 0, and "%5d"
            // is value 5 followed by a d.
            valueIndex = static_cast<size_t>(kind - '1');
            // Looks for the second exclamation mark of a format. A blank ends the search: in "%1!
            // Done!" the first mark is punctuation and stays in the text. In "%2!ld!" the search
            // starts at index 3 and finds the mark at 5, so 6 characters are removed.
            const size_t end = text.substr(2).starts_with('!') ? text.find_first_of("! ", 3) : text.npos;
            if (end != text.npos && text[end] == '!') length = end + 1;
        } else if (isLetter(kind)) {  // "%s", "%d" or "%ld"
            // Whatever letter follows the sign makes it a placeholder, so a percentage in a text
            // needs a blank before the next word, or "%%".
            valueIndex = nextIndex++;
            // Only an l takes a second letter with it. In "%dX" the X belongs to the text, so
            // "exaggerated by %dX" with "50" gives "exaggerated by 50X".
            if (kind == 'l' && text.size() > 2 && isLetter(text[2])) length = 3;
        } else {  // "%%", or a percentage
            // One sign is written either way, but "%%" takes two characters from the text and "5%
            // of" only one, so that the blank after the sign is kept.
            result += '%';
            length = kind == '%' ? 2 : 1;
        }
        if (valueIndex < values.size()) result += values[valueIndex];
        // This can't go beyond the end, which remove_prefix doesn't allow: a longer length than 1
        // is used only where the characters it covers were found, and a lone sign gives 1.
        text.remove_prefix(length);
    }
    return result;
}

}  // namespace vexa
