// ClassDefinitions: the classes of a classification, and their signature file with the means and covariances of the
// samples.
#include <vexa/colormap.h>
#include <vexa/statistics.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Holds the data of one class without checking it. ClassDefinitions looks at the statistics when
// it takes a class in, but refers to this same object, so they can still change afterwards.
class ClassDefinition final : public Object<ClassDefinition, IClassDefinition> {
public:
    static constexpr Guid clsid = classes::ClassDefinition;
    static constexpr auto className = "ClassDefinition";

    PROPERTY(int32_t, Value, value_);
    PROPERTY(BSTR, Name, name_);
    PROPERTY_OBJECT(IUnknown, Object, object_);
    PROPERTY_OBJECT(IArray, Statistics, statistics_);

private:
    int32_t value_ = 0;
    std::string name_;
    Ref<IUnknown> object_;
    Ref<IArray> statistics_;
};
REGISTER_CLASS(ClassDefinition);

// Throws if the call fails, so it has to run inside guarded. accept allows for a null result.
Ref<IArray> statisticsOf(IClassDefinition& definition) {
    Ref<IArray> statistics;
    check(definition.get_Statistics(statistics.out()));
    return statistics;
}

// Empty for a class with too few samples.
std::string signatureOf(IClassDefinition& definition, size_t bandCount) {
    // Tested again although accept has counted the statistics, because the caller can replace them
    // in a class already listed. More bands than needed are no error, but a null element is.
    const auto bands = objectsOf<IStatsHistogram3>(statisticsOf(definition).get());
    double samples = 0;
    if (bands.size() < bandCount || std::ranges::count(bands, nullptr) > 0)
        fail(E_FAIL, "A class has no statistics of each band any more.");
    check(bands[0]->get_SampleCount(&samples));
    // Written as a negation so that a NaN count is turned away too.
    if (!(samples >= 2)) return {};
    int32_t value = 0;
    Bstr name;
    check(definition.get_Value(&value));
    check(definition.get_Name(name.out()));
    std::string label = name.str(), text;
    // The name ends a line of the text, so a line break in it would split the record.
    std::ranges::replace_if(
        label, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    // Class 3, named Forest, with 120 samples begins with "3 120 Forest".
    text = std::to_string(value) + " " + std::to_string(std::llround(samples)) + " " + label + "\n";
    for (size_t i = 0; i < bandCount; ++i) {
        double mean = 0;
        check(bands[i]->get_Mean(&mean));
        text += numberText(mean) + " ";
    }
    text += "\n";
    // Each row of the matrix follows its band number, counted from 1. Two bands with variances 4
    // and 9 and a covariance of 1 give a row 1 4 1 and a row 2 1 9.
    for (size_t i = 0; i < bandCount; ++i) {
        Variant covariances;
        check(bands[i]->get_Covariances(covariances.out()));
        const std::vector<double> row = covariances.list<double>();
        // A shorter row would be read past its end below. A longer one is cut to the first
        // bandCount numbers.
        if (row.size() < bandCount) fail(E_FAIL, "A class has no covariances of all bands.");
        text += std::to_string(i + 1) + " ";
        for (size_t j = 0; j < bandCount; ++j) text += numberText(row[j]) + " ";
        text += "\n";
    }
    return text;
}

// An ordered list of classes that had the same number of statistics, bands_, when they were taken
// in. Add, Insert and put_Item go through accept for this, and GetSignatures takes the size of its
// matrices from it.
class ClassDefinitions final : public Object<ClassDefinitions, IClassDefinitions> {
public:
    static constexpr Guid clsid = classes::ClassDefinitions;
    static constexpr auto className = "ClassDefinitions";

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(definitions_.size())); }
    HRESULT get_Item(int32_t index, IClassDefinition** definition) override {
        if (!definition) return E_POINTER;
        *definition = nullptr;
        // The result is null by now, so a bad index can't leave the caller with an old pointer.
        return isThere(index) ? give(definition, definitions_[static_cast<size_t>(index)]) : E_INVALIDARG;
    }
    HRESULT Add(IClassDefinition* definition) override { return Insert(-1, definition); }
    HRESULT put_Item(int32_t index, IClassDefinition* definition) override {
        if (!isThere(index)) return E_INVALIDARG;
        return guarded([&] {
            // Throws before anything is replaced, so a refused class leaves the old one in place.
            accept(definition);
            definitions_[static_cast<size_t>(index)] = Ref(definition);
        });
    }
    HRESULT Insert(int32_t index, IClassDefinition* definition) override {
        // An index equal to the count is allowed and appends, as a negative one does.
        if (index > static_cast<int32_t>(definitions_.size())) return E_INVALIDARG;
        return guarded([&] {
            accept(definition);
            definitions_.insert(index < 0 ? definitions_.end() : definitions_.begin() + index, Ref(definition));
        });
    }
    HRESULT Remove(int32_t index) override {
        if (!isThere(index)) return E_INVALIDARG;
        definitions_.erase(definitions_.begin() + index);
        return S_OK;
    }
    HRESULT RemoveAll() override { return definitions_.clear(), S_OK; }
    HRESULT GetSignatures(BSTR* text) override {
        return guarded(text, [&] {
            std::string signatures;
            int64_t writtenCount = 0;
            // The records are built first because the header in front of them needs the number of
            // classes written. If one class fails, the whole call fails and no partial text is
            // returned.
            for (const Ref<IClassDefinition>& definition : definitions_) {
                const std::string one = signatureOf(*definition.get(), static_cast<size_t>(bands_));
                signatures += one;
                writtenCount += !one.empty();
            }
            // For three classes of 4 bands, one of them with a single sample, the line after the
            // title is "1 2 4 4".
            const std::string bands = std::to_string(bands_);
            return give(text, "# Signatures\n1 " + std::to_string(writtenCount) + " " + bands + " " + bands + "\n" +
                                  signatures);
        });
    }

private:
    bool isThere(int32_t index) const { return index >= 0 && index < static_cast<int32_t>(definitions_.size()); }
    // A null class or one without statistics leaves count at 0, which the same test refuses as a
    // wrong number of bands. bands_ changes only after the test is passed.
    void accept(IClassDefinition* definition) {
        int32_t count = 0;
        if (const Ref<IArray> statistics = definition ? statisticsOf(*definition) : Ref<IArray>())
            check(statistics->get_Count(&count));
        if (count < 1 || (bands_ > 0 && count != bands_))
            fail(E_INVALIDARG, "The class has statistics of another number of bands than the others.");
        bands_ = count;
    }

    std::vector<Ref<IClassDefinition>> definitions_;
    // 0 until a class has been accepted, and then the number that later ones must match.
    int32_t bands_ = 0;
};
REGISTER_CLASS(ClassDefinitions);

}  // namespace
}  // namespace vexa
