// Finds the nearest source of each cell by OpenCV, for distances.py:  SIZE SOURCES DISTANCES LABELS
//
// Sources are the cells above 0 in a raster of 16-bit numbers; results are floats and 32-bit labels.

#include <opencv2/imgproc.hpp>

#include <cstdlib>
#include <fstream>

int main(int count, char** arguments) {
    if (count != 5) return 2;
    const int size = std::atoi(arguments[1]);
    const auto bytesOf = [](const cv::Mat& mat) { return static_cast<std::streamsize>(mat.total() * mat.elemSize()); };
    cv::Mat sources(size, size, CV_16S), distances, labels;
    std::ifstream(arguments[2], std::ios::binary).read(reinterpret_cast<char*>(sources.data), bytesOf(sources));
    cv::distanceTransform(sources == 0, distances, labels, cv::DIST_L2, cv::DIST_MASK_5, cv::DIST_LABEL_PIXEL);
    std::ofstream(arguments[3], std::ios::binary).write(reinterpret_cast<char*>(distances.data), bytesOf(distances));
    std::ofstream(arguments[4], std::ios::binary).write(reinterpret_cast<char*>(labels.data), bytesOf(labels));
}
