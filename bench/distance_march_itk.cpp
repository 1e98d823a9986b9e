// The command "cost" of distance_march.cpp, computed by ITK. ITK needs speeds, which are the reciprocals of costs.

#include <itkFastMarchingImageFilter.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>

int main(int count, char** arguments) {
    if (count != 4) return std::fputs("SIZE COSTS RESULT\n", stderr), 2;
    // The product is taken in size_t, so large rasters don't overflow an int.
    const std::size_t size = std::atoi(arguments[1]), cells = size * size;
    using Image = itk::Image<float, 2>;
    const auto speed = Image::New();
    speed->SetRegions(Image::SizeType{{size, size}});
    speed->Allocate();
    // The costs are read straight into the image that will hold the speeds, and are inverted
    // there.
    std::ifstream(arguments[2], std::ios::binary)
        .read(reinterpret_cast<char*>(speed->GetBufferPointer()), cells * sizeof(float));

    // The clock starts before the inversion, so turning costs into speeds counts as part of ITK's
    // time. A cost of 1000 becomes a speed of 0.001.
    const auto start = std::chrono::steady_clock::now();
    for (std::size_t i = 0; i < cells; ++i) speed->GetBufferPointer()[i] = 1 / speed->GetBufferPointer()[i];
    using Filter = itk::FastMarchingImageFilter<Image, Image>;
    const auto filter = Filter::New();
    const auto seeds = Filter::NodeContainer::New();
    Filter::NodeType seed;
    seed.SetValue(0);
    // The seed is the cell (size / 2, size / 2) with arrival time 0, the same source cell that
    // PlainHost gives to the engine.
    seed.SetIndex({{static_cast<itk::IndexValueType>(size / 2), static_cast<itk::IndexValueType>(size / 2)}});
    seeds->InsertElement(0, seed);
    filter->SetTrialPoints(seeds);
    filter->SetInput(speed);
    filter->SetNumberOfWorkUnits(1);
    // ITK filters do their work on Update, not when they are configured, so this call has to stay
    // before the clock is read.
    filter->Update();
    std::printf("%.3f\n", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    std::ofstream(arguments[3], std::ios::binary)
        .write(reinterpret_cast<const char*>(filter->GetOutput()->GetBufferPointer()), cells * sizeof(float));
}
