// The table for what a function finds: the function's own fields, or those that somebody chose.
#pragma once

#include "learning/classify/prepared_function.h"

namespace vexa {

// Options: "Fields", and "ImageID", "Name" and "UriHash", which each add a field of that name; without any options all
// three are there. The workspace of the name exists already.
Ref<ITable> createOutputTable(IDatasetName* name, const PreparedFunction& finder, IPropertySet* options);

}  // namespace vexa
