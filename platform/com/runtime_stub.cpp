#include <vexa/runtime.h>
namespace vexa { HRESULT ProgIDFromCLSID(const Guid&, BSTR*) { return REGDB_E_CLASSNOTREG; } }
