// Spectral libraries: spectra of known materials, the sensors (band sets) that they are sampled for, and operations
// that compare them with the pixels of an image.
//
// A sample refers to its sensor by id, and has a value for each of the sensor's wavelengths. A deleted value is
// -1.23e34, as in published libraries. A null out-argument gives E_INVALIDARG.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct IArray;
struct IDoubleArray;
struct ILongArray;
struct IPropertySet;
struct ITrackCancel;

enum WavelengthUnits : int32_t { Micrometers = 0, Nanometers = 1 };
enum SpectralLibraryType : int32_t { OwnSpectralLibrary = 0, USGSSpectralLibrary = 1, ENVISpectralLibrary = 3 };
enum SpectralResampling : int32_t {
    BoxMean = 0,            // the mean of the values within a band's limits
    GaussianWeighting = 1,  // a Gaussian whose full width at half maximum is the band's width
};
// How the weights w of a matched filter are scaled, for the covariance matrix M and the target x.
enum FilterWeightMethod : int32_t {
    UnitVariancePositive = 0,  // wᵀMw = 1; only positive values of the target count
    UnitVariance = 1,          // wᵀMw = 1
    UnitResponse = 2,          // wᵀx = 1 for the target x
};

// The names of the key properties that describe the bands of a raster. They belong to the raster or to a band;
// files have only the last two.
namespace wavelengthKeys {
inline constexpr auto sensor = "SensorName";
inline constexpr auto lowerLimit = "WavelengthMin";
inline constexpr auto upperLimit = "WavelengthMax";
inline constexpr auto centre = "wavelength";
inline constexpr auto units = "wavelength_units";
}  // namespace wavelengthKeys

// One spectrum. Class SpectralSample.
struct ISpectralSample : IUnknown {
    static constexpr Guid iid{"FE137721-C242-4515-B499-6A55262DA6E7"};
    virtual HRESULT get_Id(Guid* id) = 0;
    virtual HRESULT put_Id(const Guid* id) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_SensorId(Guid* id) = 0;  // all zero: it has no sensor yet
    virtual HRESULT put_SensorId(const Guid* id) = 0;
    virtual HRESULT get_ReflectanceData(IDoubleArray** values) = 0;  // S_FALSE and null when there are none
    virtual HRESULT put_ReflectanceData(IDoubleArray* values) = 0;
    virtual HRESULT get_ScaleFactor(double* factor) = 0;  // of the values; it is only stored, never applied
    virtual HRESULT put_ScaleFactor(double factor) = 0;
    virtual HRESULT get_Characteristics(IPropertySet** texts) = 0;  // null when there are none
    virtual HRESULT put_Characteristics(IPropertySet* texts) = 0;
    // Reads a file of the USGS library: only its name, or its values, too. VARIANT_TRUE gives the sample a new id.
    virtual HRESULT ReadRecordName(BSTR path, VARIANT_BOOL newId) = 0;
    virtual HRESULT ReadRecordFile(BSTR path, VARIANT_BOOL newId) = 0;
    virtual HRESULT Initialize(const Guid* id, const char16_t* name, const Guid* sensorId, IDoubleArray* values,
                               double scaleFactor) = 0;
};

// A sensor: a set of bands. Class SpectralSensor.
struct ISpectralSensor : IUnknown {
    static constexpr Guid iid{"815DEA49-9B8D-45FB-9962-9EC89C5246E1"};
    virtual HRESULT get_Id(Guid* id) = 0;
    virtual HRESULT put_Id(const Guid* id) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Wavelengths(IDoubleArray** wavelengths) = 0;  // S_FALSE and null when there are none
    virtual HRESULT put_Wavelengths(IDoubleArray* wavelengths) = 0;
    virtual HRESULT get_WavelengthUnits(int32_t* units) = 0;
    virtual HRESULT put_WavelengthUnits(int32_t units) = 0;
    virtual HRESULT get_MinWavelength(double* wavelength) = 0;
    virtual HRESULT get_MaxWavelength(double* wavelength) = 0;
    virtual HRESULT get_WavelengthCount(int32_t* count) = 0;
    virtual HRESULT get_Characteristics(IPropertySet** texts) = 0;
    virtual HRESULT put_Characteristics(IPropertySet* texts) = 0;
    virtual HRESULT ReadRecordName(BSTR path, VARIANT_BOOL newId) = 0;
    virtual HRESULT ReadRecordFile(BSTR path, VARIANT_BOOL newId) = 0;
    virtual HRESULT Initialize(const Guid* id, const char16_t* name, IDoubleArray* wavelengths, int32_t units) = 0;
    // Gives the band limits of a common sensor, "Landsat-8" or "Sentinel-2A"; E_NOTIMPL for unknown names.
    virtual HRESULT GetKnownSensorBands(BSTR name, Guid* id, IDoubleArray** lower, IDoubleArray** upper,
                                        int32_t* units) = 0;
    // Reads the bands of a raster: their limits, or the centres of bands without limits.
    virtual HRESULT GetRasterBands(IUnknown* raster, BSTR* name, IDoubleArray** lower, IDoubleArray** upper,
                                   IDoubleArray** centres, int32_t* units) = 0;
};

// Samples and their sensors. An operation that fails changes nothing. Class SpectralLibrary.
struct ISpectralLibrary : IUnknown {
    static constexpr Guid iid{"024048CA-EB92-4334-BE34-A4F2BF607F05"};
    virtual HRESULT get_Source(BSTR* source) = 0;
    virtual HRESULT get_LibraryType(int32_t* type) = 0;
    virtual HRESULT get_Version(BSTR* version) = 0;
    virtual HRESULT get_Sensors(IArray** sensors) = 0;  // null when there are none
    virtual HRESULT get_Samples(IArray** samples) = 0;
    // ImportUSGSLibrary and Open add to the samples and sensors that are there.
    virtual HRESULT ImportUSGSLibrary(BSTR folder, VARIANT_BOOL readValues) = 0;
    virtual HRESULT Open(BSTR path) = 0;
    // The Resample operations convert all spectra to other bands, which become the library's only sensor.
    virtual HRESULT ResampleToSensor(ISpectralSensor* sensor, int32_t method) = 0;
    virtual HRESULT ResampleToRaster(IUnknown* raster, int32_t method) = 0;
    virtual HRESULT ResampleToWavelengths(IDoubleArray* centres, int32_t units, const Guid* id, BSTR name,
                                          int32_t method) = 0;
    virtual HRESULT ResampleToBands(IDoubleArray* lower, IDoubleArray* upper, int32_t units, const Guid* id, BSTR name,
                                    int32_t method) = 0;
    virtual HRESULT RemoveContinuum() = 0;
    virtual HRESULT ImportENVILibrary(BSTR path) = 0;
    virtual HRESULT AddSensor(ISpectralSensor* sensor) = 0;
    virtual HRESULT AddSample(ISpectralSample* sample) = 0;
    virtual HRESULT RemoveSensor(const Guid* id) = 0;
    virtual HRESULT RemoveSample(const Guid* id) = 0;
    virtual HRESULT SaveAs(BSTR path) = 0;  // as a ".vsl" file
    // Computes the matched filter for each target: one weight for each band. `matrix` is a covariance matrix, row by
    // row; targets and weights come one after the other. `used` has a number for each weight: 1 if its band
    // counts, else 0.
    virtual HRESULT ComputeFilterWeights(IDoubleArray* matrix, IDoubleArray* targets, int32_t bandCount,
                                         int32_t targetCount, int32_t method, IDoubleArray** weights,
                                         ILongArray** used) = 0;
    // Uses the pixels of a raster or raster dataset that are valid in all bands.
    virtual HRESULT ComputeCovariance(IUnknown* raster, ITrackCancel* cancel, IDoubleArray** covariance,
                                      IDoubleArray** mean) = 0;
};

namespace classes {
// Answers ISpectralSample.
inline constexpr Guid SpectralSample{"ABC0708F-2D62-41DB-87B6-E8B4A17E1BA2"};
// Answers ISpectralSensor.
inline constexpr Guid SpectralSensor{"AD70963A-01CC-4A2E-8234-81B4338680AE"};
// Answers ISpectralLibrary.
inline constexpr Guid SpectralLibrary{"D5BF1B30-F559-40E9-87C1-1339888FB46B"};
}  // namespace classes

}  // namespace vexa
