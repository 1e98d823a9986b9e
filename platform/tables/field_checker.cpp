#include <vexa/dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "platform/tables/dbf.h"
#include "platform/tables/field_names.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

class FieldChecker final : public Object<FieldChecker, IFieldChecker> {
public:
    static constexpr Guid clsid = classes::FieldChecker;
    static constexpr auto className = "FieldChecker";

    HRESULT putref_Workspace(IWorkspace* workspace) override { return workspace_ = Ref(workspace), S_OK; }
    HRESULT Validate(IFields* fields, IStringArray** errors, IFields** correctedFields) override {
        if (!fields || !correctedFields) return E_POINTER;
        *correctedFields = nullptr;
        return guarded([&] {
            VARIANT_BOOL isFolder = VARIANT_FALSE;  // tables in folders are dBASE files, with short field names
            if (workspace_) check(workspace_->IsDirectory(&isFolder));
            FieldNames names(isFolder ? longestDbfName : std::string::npos);
            const auto checkedFields = create<IFieldsEdit>(classes::Fields);
            std::vector<std::string> changes;
            for (Ref<IField> field : fieldsIn(fields)) {
                const std::string name = nameOf(field);
                if (const std::string free = names.reserve(name); free != name) {
                    changes.push_back("The field \"" + name + "\" becomes \"" + free + "\".");
                    field = copyOf(field);
                    const auto edit = field.query<IFieldEdit>();
                    if (!edit) fail(E_INVALIDARG, "The field " + name + " can't be changed.");
                    check(edit->put_Name(Bstr(free)));
                }
                check(checkedFields->AddField(field.get()));
            }
            if (errors) *errors = newStringArray(changes).detach();
            return give(correctedFields, checkedFields);
        });
    }

private:
    Ref<IWorkspace> workspace_;
};
REGISTER_CLASS(FieldChecker);

}  // namespace
}  // namespace vexa
