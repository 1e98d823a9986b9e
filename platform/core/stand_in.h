// Some objects have no stored form, but another object can stand for them wherever they are stored (record.h): a plain
// raster goes as the names of its bands. The file that knows such objects has a static StandIns; there is one.
#pragma once

#include <vexa/ref.h>

namespace vexa {

struct StandIns {
    using Find = Ref<IUnknown> (*)(IUnknown* object);  // null for other objects
    explicit StandIns(Find find);
};
Ref<IUnknown> standInFor(IUnknown* object);

}  // namespace vexa
