// What an export has done until it was stopped. It lies beside "map.txt" as long as the export isn't whole: run again, the same
// one goes on where it ended, with the same numbers.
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
    // `terms`: all that it depends on.
    UnfinishedExport(const std::string& folder, const std::string& terms);

    bool wasStopped() const { return first_ >= 0; }
    bool isSame() const { return isSame_; }
    int64_t first() const { return first_; }  // number of its first chip
    int64_t begun() const { return begun_; }  // as the folder's disk tells time: seconds since 1970
    // What its parts have told, from the first on; none of another one.
    const std::vector<Ref<IPropertySet>>& parts() const { return parts_; }

    void begin(int64_t first) const;  // in place of the other one
    void add(IPropertySet* part) const;
    void finish() const;

private:
    const std::string path_, terms_;
    int64_t first_ = -1, begun_ = 0;
    bool isSame_ = false;
    std::vector<Ref<IPropertySet>> parts_;
};

// Behind what is there. A folder may come from anybody, so a link in the file's place isn't followed.
void addToFile(const std::string& path, std::string_view text);

}  // namespace vexa
