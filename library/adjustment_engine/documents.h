// The documents that a host and an engine exchange to adjust a block of images. Engines are the programs that
// `BlockAdjustmentEngines.dat` names. They are called with the path of a description and that of the solution that they
// shall write. Both sides take the names of members from this file.
//
// The description, "block.bai", tells how each image was taken as far as anybody knows, what it sees, and what is known
// of the ground:
//
//     {"projectName": "Beach", "options": {"CalibrateF": "1", "verbose": "true"}, "adjustmentType": "Frame",
//      "images": [{"imageId": 1, "name": "beach_18", "columns": 2000, "rows": 1125,
//                  "XF": {"type": "Frame", "perspectiveCenter": [576663.1, 5188164.8, 198.3], "averageZ": 158.5,
//                         "omega": 0.1, "phi": 0, "kappa": 44.3, "APrioriAccuracyXY": 5, "rotation": 1, "polarity": -1,
//                         "affine": [-3245, 3.25, 0, 1825, 0, 3.25], "cameraId": "1"},
//                  "tiepoints": [{"id": 71, "pointId": 12, "score": 0.9, "x": 812.4, "y": -340.7, "z": 0}]}],
//      "cameras": [{"cameraId": "1", "cameraName": "FC300S", "focalLength": 3610, "pixelsize": 3.25, "w": 2000, "h": 1125,
//                   "principalPoint": [0, 0], "konradyType": 1, "konradyParameters": [0, 0, 0, 0, 0, 0]}],
//      "GCPs": [{"pointId": 12, "type": 2, "x": 576671.2, "y": 5188170.9, "z": 158.6, "ds": 0.03, "dz": 0.05,
//                "name": "North"}],
//      "srs": {"name": "WGS 84 / UTM zone 15N", "code": 32615, "vcsCode": 0, "unit": "Meter", "prj": "..."},
//      "minx": 576640.1, "miny": 5188129.7, "maxx": 576762.3, "maxy": 5188219.5}
//
// Image coordinates count from the middle of the first pixel to the right and up. "affine" brings them onto the film (x
// is a[0] + a[1] x + a[2] y). Angles are in degrees. An accuracy of -1 is unknown; a value with an accuracy of -2
// doesn't count. With the option "bpf" the measurements are in the binary file "block.bpf" instead: 6177 and the number
// of points; for each point its id and how many images see it; for each of these the image's id, x, y (doubles) and the
// point's type. Types are 1 for tie points, 2 for control points, 3 for those that only check. Cameras that were adjusted
// before also have the "firstFocalLength" that they recorded. Those whose photos have exact places may have a
// "measuredFocalLength": that of this very lens, where "focalLength" is that of all cameras of a kind.
//
// The solution, "block.bao", has a new model for each image and says how well it fits:
//
//     {"srs": {"name": "WGS 84 / UTM zone 15N", "code": 32615, "vcsCode": 0, "unit": "Meter", "prj": "..."},
//      "GCPs": [{"pointId": "12", "type": 2, "x": 576671.2, "y": 5188170.9, "z": 158.6}],
//      "adjustments": [{"imageId": 1, "RMS": 0.22, "PtNum": 1180, "PtAdj": 1204, "averageZ": 158.7,
//                       "XF": {"type": "Frame", "exterior elements": [576663.2, 5188164.9, 197.7, 0.3, -1.1, 44.9, true],
//                              "interior elements": {"f": 3598, "x0": 0, "y0": 0, "lens": {"k0": 0, "k1": 1e-10}}},
//                       "residuals": [{"pointId": 12, "status": 1, "dx": 0.1, "dy": -0.2}]}],
//      "gps": [{"pointId": 12, "type": 2, "status": 1, "x": 576671.2, "y": 5188170.9, "z": 158.6}],
//      "gravityCenter": [{"pointId": -1, "type": 1, "status": 1, "x": 576690.3, "y": 5188176.4, "z": 158.9}],
//      "quality": {"RMS": 0.22}, "qualityDetails": {"imagePairs": []}, "errors": [], "warnings": [], "messages": []}
//
// An engine may also tell how far it is: by the size of the file "block.percent" beside the solution, which gets a byte
// for each percent of the work.
//
// All places of a solution are in the map of the description. It repeats the "srs" of that, since it may be loaded much
// later.
//
// Satellite images with a rational model have their 90 numbers as "parameters" in place of a camera; the solution has
// six there, which correct its pixels. Their "averageZ" is the height where they are best shown. Measurements of images
// that lie over a raster of heights tell the ground's as "groundZ".
//
// An "RMS" of 999 says that the image has found no place. When the option "verbose" is "true" and the images have
// sensors, points and residuals are in the binary file "block.brf" instead of "gps" and "residuals": 6178 and the
// number of points; for each point its id, x, y, z (doubles), its type and how many images see it; for each of these
// the image's id, dx, dy (doubles) and whether it was used. With 6179 in place of 6178, each place is followed by three
// standard deviations.
#pragma once

#include <cstdint>

namespace vexa::names {

inline constexpr char progressEnding[] = ".percent";

inline constexpr int32_t measurementsTag = 6177, pointsTag = 6178, exactPointsTag = 6179;

// Names in both documents.
inline constexpr char controlPoints[] = "GCPs", imageId[] = "imageId", model[] = "XF", pointId[] = "pointId",
                      type[] = "type", x[] = "x", y[] = "y", z[] = "z", frame[] = "Frame", rational[] = "RPC",
                      parameters[] = "parameters";

// Names in the description.
inline constexpr char projectName[] = "projectName", options[] = "options", adjustmentType[] = "adjustmentType",
                      images[] = "images", cameras[] = "cameras", boresights[] = "boresights", srs[] = "srs",
                      minX[] = "minx", minY[] = "miny", maxX[] = "maxx", maxY[] = "maxy";
inline constexpr char bpf[] = "bpf", verbose[] = "verbose", calibrateAll[] = "CameraCalibration",
                      calibrateF[] = "CalibrateF", calibratePP[] = "CalibratePP", calibrateK[] = "CalibrateK",
                      turnMaps[] = "TurnMaps";
inline constexpr char name[] = "name", meanZ[] = "meanZ", stripId[] = "stripId", columns[] = "columns", rows[] = "rows",
                      initialModel[] = "initialXF", tiePoints[] = "tiepoints", id[] = "id", score[] = "score",
                      groundZ[] = "groundZ";
inline constexpr char perspectiveCenter[] = "perspectiveCenter", omega[] = "omega", phi[] = "phi", kappa[] = "kappa",
                      rotation[] = "rotation", polarity[] = "polarity", affine[] = "affine", cameraId[] = "cameraId",
                      rollingShutter[] = "RollingShutter", rollingShutterParameters[] = "RollingShutterParameters",
                      instanceId[] = "InstanceID", boresightId[] = "BoresightID", calibration[] = "Calibration",
                      boresightParameters[] = "BoresightParameters", gpsTime[] = "GPSTime", imuTime[] = "IMUTime";
inline constexpr char accuracyX[] = "APrioriAccuracyX", accuracyY[] = "APrioriAccuracyY",
                      accuracyZ[] = "APrioriAccuracyZ", accuracyXY[] = "APrioriAccuracyXY",
                      accuracyXYZ[] = "APrioriAccuracyXYZ", accuracyOmega[] = "APrioriAccuracyOmega",
                      accuracyPhi[] = "APrioriAccuracyPhi", accuracyOmegaPhi[] = "APrioriAccuracyOmegaPhi",
                      accuracyKappa[] = "APrioriAccuracyKappa";
inline constexpr char cameraName[] = "cameraName", focalLength[] = "focalLength",
                      firstFocalLength[] = "firstFocalLength", measuredFocalLength[] = "measuredFocalLength",
                      pixelSize[] = "pixelsize", width[] = "w", height[] = "h", principalPoint[] = "principalPoint",
                      konradyType[] = "konradyType", konradyParameters[] = "konradyParameters";
inline constexpr char alongGround[] = "ds", inHeight[] = "dz";  // standard deviations of a control point
inline constexpr char code[] = "code", verticalCode[] = "vcsCode", unit[] = "unit", prj[] = "prj";

// Names in the solution.
inline constexpr char adjustments[] = "adjustments", gridCorrections[] = "gridCorrections", groundPoints[] = "gps",
                      gravityCenter[] = "gravityCenter", quality[] = "quality", qualityDetails[] = "qualityDetails",
                      errors[] = "errors", warnings[] = "warnings", messages[] = "messages";
inline constexpr char rms[] = "RMS", pointsUsed[] = "PtNum", pointsGiven[] = "PtAdj", averageZ[] = "averageZ",
                      residuals[] = "residuals", status[] = "status", dx[] = "dx", dy[] = "dy", rmsZ[] = "rmsz",
                      controlRms[] = "controlRMS", checkRms[] = "checkRMS", gridCorrection[] = "gridCorrection";
inline constexpr char polynomial[] = "Polynomial", order[] = "order", exterior[] = "exterior elements",
                      interior[] = "interior elements", exteriorAccuracy[] = "posteriori accuracy of exterior elements",
                      exteriorDelta[] = "delta exterior elements", f[] = "f", x0[] = "x0", y0[] = "y0", lens[] = "lens",
                      k0[] = "k0", k1[] = "k1", k2[] = "k2", k3[] = "k3", p1[] = "p1", p2[] = "p2";
inline constexpr char imagePairs[] = "imagePairs", firstImage[] = "imageId1", secondImage[] = "imageId2",
                      baseToHeight[] = "BHR", viewAngle[] = "viewAngle", maxGSD[] = "maxGSD",
                      mosaicMeanError[] = "mosaicMeanError", mosaicRMSE[] = "mosaicRMSE",
                      epipolarDistanceRMSE[] = "epipolarDistanceRMSE";

}  // namespace vexa::names
