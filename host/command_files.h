// Finds out which files the commands of a list write and read, as far as their arguments name them, so that each waits for
// those whose files it needs. A command that changes a file also writes the mosaics that show it.
#pragma once

#include "host/command_order.h"

#include <vexa/containers.h>

#include <map>
#include <set>
#include <string>
#include <vector>

namespace host {

class CommandFiles {
public:
    void add(const std::string& command, vexa::IPropertySet* argument);  // the next command of the list
    CommandOrder order() const;                                          // opens the mosaics

private:
    struct Uses {
        std::set<std::string> written, completed, read;
    };
    std::string nameOf(const std::string& file) const;
    // The mosaics that show each file whose cells the list changes, also through others.
    std::map<std::string, std::set<std::string>> mosaicsOfChanged() const;

    std::vector<Uses> commands_;
    std::set<std::string> tiles_;  // those of SplitRaster, with a dot in place of their extensions
};

}  // namespace host
