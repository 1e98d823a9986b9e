// Finds out which files the commands of a list write and read, as far as their arguments name them, so that each waits for
// those whose files it needs.
#pragma once

#include "host/command_order.h"

#include <vexa/containers.h>

#include <set>
#include <string>

namespace host {

class CommandFiles {
public:
    // Adds the next command of the list.
    void addTo(CommandOrder& order, const std::string& command, vexa::IPropertySet* argument);

private:
    std::set<std::string> written_;  // the products of all commands so far
    std::set<std::string> tiles_;    // those of SplitRaster, without their extensions
};

}  // namespace host
