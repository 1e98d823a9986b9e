/*
 * Reads the properties of a radar product into a SarProduct and makes from it the scene of the
 * range-Doppler model. The caller supplies a function that looks up a property by name, and null
 * from it means that the property is missing. The order of reading matters, since the mission and
 * the type of product decide which properties are needed, and the conversions need the size of the
 * image. Whatever is missing or malformed raises E_FAIL. Times are kept in seconds and ranges in
 * metres.
 */
#include "sensor/radar/sar_product.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/date.h"
#include "platform/core/least_squares.h"

#include <cmath>

namespace vexa {
namespace {

constexpr double day = 86400;

// A text shorter than the beginning never matches. Case doesn't matter.
bool begins(std::string_view text, std::string_view with) { return equalNoCase(text.substr(0, with.size()), with); }

// Accepts numbers written as text too, since products differ in this.
double numberOf(const Json& value) {
    if (value.is_number()) return value.get<double>();
    double number = 0;
    if (!value.is_string() || !readNumber(value.get<std::string>(), number))
        fail(E_FAIL, "A property of the radar product is no number.");
    return number;
}

// The result refers into `object`, which therefore has to outlive it.
const Json& member(const Json& object, const char* name) {
    const auto found = object.is_object() ? object.find(name) : object.end();
    if (found == object.end()) fail(E_FAIL, std::string("A record of the radar product lacks its ") + name + ".");
    return *found;
}

Geocentric vectorOf(const Json& value) {
    return {numberOf(member(value, "x")), numberOf(member(value, "y")), numberOf(member(value, "z"))};
}

// Gives an empty text for anything that isn't text, so a comparison with a keyword simply fails
// instead of raising.
std::string textOf(const Json& value) { return value.is_string() ? value.get<std::string>() : std::string(); }

// Blanks separate the numbers, and several in a row count as one: "1.5  -2 3" gives 1.5, -2 and 3.
// An empty text gives an empty list, which the caller has to refuse.
std::vector<double> numbersOf(const std::string& text) {
    std::vector<double> numbers;
    for (size_t at = text.find_first_not_of(' '); at != std::string::npos;) {
        const size_t end = std::min(text.find(' ', at), text.size());
        numbers.push_back(numberOf(text.substr(at, end - at)));
        at = text.find_first_not_of(' ', end);
    }
    return numbers;
}

// The polynomial from slant range to ground range, fitted as the inverse of `toSlant`, with as many coefficients.
std::vector<double> slantToGround(const RangeScale::Record& record, double length) {
    const size_t terms = record.toSlant.size();
    // More samples than unknowns, with both ends included: 5 coefficients are fitted to 21
    // samples.
    const auto samples = static_cast<Eigen::Index>(4 * terms + 1);
    const RangeScale scale(record, record.slantOrigin, length);
    const double reach = scale.toSlant(length) - record.slantOrigin;
    Eigen::MatrixXd rows(samples, static_cast<Eigen::Index>(terms)), values(samples, 1);
    for (Eigen::Index i = 0; i < samples; ++i) {
        const double ground = length * static_cast<double>(i) / static_cast<double>(samples - 1);
        // Scaled to 0 to 1, because high powers of ranges in metres would differ so much in size
        // that the fit would lose its precision.
        const double along = (scale.toSlant(ground) - record.slantOrigin) / reach;
        values(i, 0) = record.groundOrigin + ground;
        for (Eigen::Index term = 0; term < rows.cols(); ++term) rows(i, term) = std::pow(along, term);
    }
    const Eigen::MatrixXd solved = leastSquares(rows, values);
    // Undoes the scaling: with a reach of 100000 m, the factor of the square is divided by 1e10.
    std::vector<double> factors(terms);
    for (size_t i = 0; i < terms; ++i)
        factors[i] = solved(static_cast<Eigen::Index>(i), 0) / std::pow(reach, static_cast<double>(i));
    return factors;
}

void readConversions(SarProduct& product, const Json& records) {
    for (const Json& conversion : records) {
        RangeScale::Record record;
        record.time = secondsOf(member(conversion, "azimuthTime"));
        record.groundOrigin = numberOf(member(conversion, "gr0"));
        record.slantOrigin = numberOf(member(conversion, "sr0"));
        if (conversion.contains("srgrCoefficients"))
            record.toGround = numbersOf(textOf(conversion["srgrCoefficients"]));
        else record.toSlant = numbersOf(textOf(member(conversion, "grsrCoefficients")));
        // Catches an empty text of coefficients, for which there would be nothing to fit or
        // evaluate.
        if (record.toGround.empty() && record.toSlant.empty())
            fail(E_FAIL, "A record of ground ranges has no coefficients.");
        if (record.toGround.empty())
            record.toGround = slantToGround(record, product.columns * product.rangePixelSpacing);
        product.conversions.push_back(std::move(record));
    }
}

// Properties asked for here must exist, but the centre and the terrain models are skipped if they
// are neither list nor object.
void readCapella(SarProduct& product, const SarProduct::Property& property) {
    if (const Json centre = property("CenterPixel"); centre.is_structured()) {
        const Json& target = member(centre, "target_position");
        if (!target.is_array() || target.size() < 3) fail(E_FAIL, "The target of the radar product is no place.");
        product.targetPosition = {numberOf(target[0]), numberOf(target[1]), numberOf(target[2])};
    }
    if (const Json models = property("TerrainModels"); models.is_structured()) {
        if (!models.is_array()) fail(E_FAIL, "The terrain models of the radar product are no list.");
        constexpr std::string_view inflated = "ExplicitInflatedWGS84[";
        for (const Json& model : models) {
            const std::string name = textOf(model.value("name", Json()));
            if (!equalNoCase(textOf(model.value("type", Json())), "reprojection") || !begins(name, inflated)) continue;
            // Leaves "100]" of "ExplicitInflatedWGS84[100]", from which the next line takes 100.
            // If several models match, the last one counts.
            const std::string height = name.substr(inflated.size());
            product.inflationHeight = numberOf(height.substr(0, height.find(']')));
        }
    }
    // Whether the first column is the near one depends on the flight direction and the side to which the antenna looks.
    const bool descending = equalNoCase(textOf(property("OrbitState")), "descending"),
               left = equalNoCase(textOf(property("ObservationDirection")), "left");
    // Looking right on an ascending orbit gives Increasing, looking right on a descending one
    // Decreasing. Anything but "descending" counts as ascending, and anything but "left" as right.
    product.pixelTimeOrdering = descending == left ? "Increasing" : "Decreasing";
}

}  // namespace

// A number, also one written as text, counts days, so 0.5 gives 43200 s. Other texts are read as a
// date with a time.
double secondsOf(const Json& time) {
    double days = 0;
    if (time.is_number()) return time.get<double>() * day;
    const std::string text = textOf(time);
    if (readNumber(text, days)) return days * day;
    Moment moment;
    if (!readMoment(text, moment)) fail(E_FAIL, "A time of the radar product is none: " + text);
    // Adding 15018 moves the start of the count to 1858-11-17, that of the modified Julian date.
    return (moment.day + 15018.0) * day + moment.seconds;  // Moment counts days from 1899-12-30
}

bool SarProduct::isSicd() const { return equalNoCase(productType, "SICD"); }
// Images in slant range need no conversions to the ground.
bool SarProduct::isSlant() const { return isSicd() || equalNoCase(productType, "SLC"); }
bool SarProduct::isCapella() const { return begins(missionId, "capella"); }
bool SarProduct::isMirrored() const { return !isSicd() && equalNoCase(pixelTimeOrdering, "Decreasing"); }

RangeDopplerScene SarProduct::scene() const {
    // The number of lines that the times imply: 10 s at an interval of 0.01 s make 1001, as both
    // ends count.
    const double between = (lastLineTime - firstLineTime) / azimuthTimeInterval + 1;
    // Written as a negation so that NaN, such as from an interval of zero with equal times, is
    // refused too.
    if (!(std::fabs(between - lines()) <= 1))
        fail(E_FAIL, "The times of the radar image don't agree with the number of its lines.");
    RangeDopplerScene scene;
    scene.orbit = Orbit(orbitTimes, orbitPositions, orbitVelocities);
    scene.firstLineTime = firstLineTime;
    scene.lineInterval = azimuthTimeInterval;
    scene.lines = lines();
    // In a SICD image the lines of equal time are the columns, so the samples run along the rows.
    scene.samples = isSicd() ? rows : columns;
    // The time covers the way to the ground and back, hence the half: 0.005 s give about 749481 m.
    scene.slantRange = isGeocoded() ? 0 : slantRangeTime * lightSpeed / 2;
    scene.sampleSpacing = rangePixelSpacing;
    scene.looksRight = looksRight;
    if (!isSlant() && !isGeocoded()) {
        if (conversions.empty()) fail(E_FAIL, "The radar image lies along the ground, but nothing tells how.");
        scene.groundScales = conversions;
    }
    return scene;
}

SarProduct SarProduct::fromProperties(const Property& givenProperty) {
    // Raises for a missing property. Where a property may be missing, `givenProperty` is asked
    // directly.
    const Property property = [&](const std::string& name) {
        Json value = givenProperty(name);
        if (value.is_null()) fail(E_FAIL, "The radar product doesn't tell its " + name + ".");
        return value;
    };
    SarProduct product;
    product.firstLineTime = secondsOf(property("FirstLineUtcTime"));
    product.lastLineTime = secondsOf(property("LastLineUtcTime"));
    const Json vectors = property("OrbitStateVectors");
    if (!vectors.is_array()) fail(E_FAIL, "The radar product has no list of its orbit's vectors.");
    product.missionId = textOf(property("MissionId"));
    // Without a text here `looksRight` keeps its initial value, so a missing side isn't taken for
    // a known one.
    if (const Json side = givenProperty("ObservationDirection"); side.is_string())
        product.looksRight = !equalNoCase(textOf(side), "left");
    product.productType = textOf(property("ProductType"));
    // Only for these missions are both orders read from the properties. Others keep the defaults
    // unless a later step sets them.
    if (begins(product.missionId, "rcm") || equalNoCase(product.missionId, "RADARSAT-2")) {
        product.lineTimeOrdering = textOf(property("LineTimeOrdering"));
        product.pixelTimeOrdering = textOf(property("PixelTimeOrdering"));
    }
    const bool sicd = product.isSicd();
    const double start = sicd ? secondsOf(property("CollectStart")) : 0;
    // Here the order isn't told but follows from the times.
    if (sicd && product.lastLineTime < product.firstLineTime) product.lineTimeOrdering = "Decreasing";
    for (const Json& vector : vectors) {
        const Json& time = member(vector, "time");
        // The vectors of a SICD image count days from the start of the collection: 0.0001 is 8.64
        // s after it. Others have a full time.
        product.orbitTimes.push_back(sicd ? numberOf(time) * day + start : secondsOf(time));
        product.orbitPositions.push_back(vectorOf(member(vector, "position")));
        product.orbitVelocities.push_back(vectorOf(member(vector, "velocity")));
    }
    product.radarFrequency = numberOf(property("RadarFrequency"));
    product.azimuthTimeInterval = numberOf(property("AzimuthTimeInterval"));
    product.rangePixelSpacing = numberOf(property("RangePixelSpacing"));
    // Rounds to the nearest whole number. NaN fails the comparison, and the upper bound keeps the
    // result within 32 bits.
    const auto counted = [](double count) {
        if (!(count >= 1 && count < 2e9)) fail(E_FAIL, "The size of the radar image is impossible.");
        return static_cast<int32_t>(count + 0.5);
    };
    // Both sizes must be given, but the one along time is then replaced by the count that the
    // times imply. The interval has to be read before.
    product.rows = counted(numberOf(property("Rows")));
    product.columns = counted(numberOf(property("Cols")));
    (sicd ? product.columns : product.rows) =
        counted((product.lastLineTime - product.firstLineTime) / product.azimuthTimeInterval + 1);
    if (product.isCapella() && !sicd) readCapella(product, property);
    else product.slantRangeTime = numberOf(property("SlantRangeTime"));

    // Stands after the size and the spacing, from which `readConversions` gets the length of its
    // fit.
    if (const Json records = givenProperty("CoordinateConversion"); records.is_array())
        readConversions(product, records);
    // Reports the gap while reading, so the caller can keep a former product instead of failing
    // later in `scene`.
    if (product.conversions.empty() && equalNoCase(product.productType, "GRD") && !product.isCapella())
        fail(E_FAIL, "The radar image lies along the ground, but nothing tells how.");
    return product;
}

}  // namespace vexa
