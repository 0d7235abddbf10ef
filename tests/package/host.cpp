#include <shapekernel/shapekernel.h>

int main() { return pxg::geometry::VrnUuid::createRandom().isNull() ? 1 : 0; }
