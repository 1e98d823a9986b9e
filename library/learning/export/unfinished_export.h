// The progress of an export, stored beside "map.txt" until the export is complete. When a stopped export is started
// again with the same parameters, it continues where it ended, with the same chip numbers.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

class UnfinishedExport {
public:
    // `terms` is a text with all parameters and inputs of the export.
    UnfinishedExport(const std::string& folder, const std::string& terms);

    bool wasStopped() const { return firstNumber_ >= 0; }
    bool isSame() const { return isSame_; }
    int64_t firstNumber() const { return firstNumber_; }  // number of the export's first chip
    // Results of the finished parts, in order; empty if the stored export had other terms.
    const std::vector<Ref<IPropertySet>>& parts() const { return parts_; }

    void begin(int64_t first) const;  // replaces the stored export
    void add(IPropertySet* part) const;
    void finish() const;

private:
    const std::string path_, terms_;
    int64_t firstNumber_ = -1;
    bool isSame_ = false;
    std::vector<Ref<IPropertySet>> parts_;
};

// Appends to a file. Symbolic links aren't followed, as the folder may come from an untrusted source.
void addToFile(const std::string& path, std::string_view text);

}  // namespace vexa
