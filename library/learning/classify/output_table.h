// Creates the table for what a function finds, with the function's own fields or with fields that the caller chose.
#pragma once

#include "learning/classify/prepared_function.h"

namespace vexa {

// Options: "Fields", and "ImageID", "Name" and "UriHash", which each add a field of that name. Without options all
// three are added. The workspace must exist.
Ref<ITable> createOutputTable(IDatasetName* name, const PreparedFunction& finder, IPropertySet* options);

}  // namespace vexa
