// Shows what the system does, on data that it makes itself.
#include "host/command.h"

#include <vexa/containers.h>
#include <vexa/persist.h>
#include <vexa/pixel.h>
#include <vexa/text_forms.h>

#include <cmath>
#include <cstdio>

namespace host {
namespace {

using vexa::Ref;

// A hill: heights as 32-bit floats, without data outside a circle.
Ref<vexa::IPixelBlock> makeHill(int size) {
    const auto block = create<vexa::IPixelBlock>(vexa::classes::PixelBlock);
    require(block.query<vexa::IPixelBlockImpl>()->Init(1, size, size, vexa::PT_F32), "making a pixel block");
    vexa::VARIANT pixels;
    require(block.query<vexa::IPixelBlock3>()->get_PixelDataByRef(0, &pixels), "reading the pixels");
    auto* heights = static_cast<float*>((*pixels.arrayRef)->data);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            const double r = std::hypot(x - size / 2.0 + 0.5, y - size / 2.0 + 0.5) / (size / 2.0);
            heights[y * size + x] = r <= 1 ? static_cast<float>(900 * std::cos(r * 1.5)) : -9999;
        }
    vexa::VARIANT noData;
    noData.vt = vexa::VT_R8;
    noData.r8 = -9999;
    require(block.query<vexa::IPixelBlock3>()->Mask(noData), "masking");
    return block;
}

void draw(const Ref<vexa::IPixelBlock>& block, int size) {
    for (int y = 0; y < size; y += 2) {
        std::printf("  ");
        for (int x = 0; x < size; ++x) {
            vexa::VARIANT height;
            const bool valid = block->GetVal(0, x, y, &height) == vexa::S_OK;
            std::putchar(valid ? " .:-=+*#%@"[std::min(9, std::max(0, static_cast<int>(height.r4 / 90)))] : ' ');
        }
        std::putchar('\n');
    }
}

}  // namespace

void demo(const Arguments&) {
    constexpr int size = 40;
    const auto block = makeHill(size);
    std::printf("A hill in a pixel block, %d x %d pixels, without data outside its circle:\n\n", size, size);
    draw(block, size);

    const auto stream = create<vexa::IBlobStream>(vexa::classes::BlobStream);
    const auto objects = create<vexa::IObjectStream>(vexa::classes::ObjectStream);
    require(objects->putref_Stream(stream.get()), "binding the stream");
    require(objects->SaveObject(block.get()), "storing the block");
    uint64_t bytes = 0;
    require(stream->GetSize(&bytes), "measuring the stream");
    require(stream->Seek(0, vexa::IStream::FromStart, nullptr), "rewinding");
    Ref<vexa::IPixelBlock> again;
    require(objects->LoadObject(vexa::IPixelBlock::iid, nullptr, reinterpret_cast<void**>(again.out())), "loading the block");
    std::printf("\nStored in %llu bytes and loaded as a new object.\n", static_cast<unsigned long long>(bytes));

    const auto settings = create<vexa::IPropertySet>(vexa::classes::PropertySet);
    vexa::VARIANT value;
    value.vt = vexa::VT_I4;
    value.i4 = size;
    require(settings->SetProperty(vexa::Bstr("Columns"), value), "setting a property");
    vexa::Bstr text;
    require(vexa::ToJSON(settings.get(), text.out()), "writing JSON");
    std::printf("A property set as text: %s\n", text.str().c_str());
}

}  // namespace host
