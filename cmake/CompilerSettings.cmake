# How every target of the project is compiled.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Results must be the same on every machine, so the compiler may not fuse a product and a sum.
add_compile_options(-ffp-contract=off)
# Nobody asks errno for the square roots of negative numbers, and without it two are drawn at once.
add_compile_options(-fno-math-errno)
# The library calls its own functions directly, also those that it exports.
add_compile_options(-fno-semantic-interposition)

# "address" (with undefined behaviour) or "thread"
set(SHAPEKERNEL_SANITIZER "" CACHE STRING "Build with a sanitizer: address or thread")
if(SHAPEKERNEL_SANITIZER STREQUAL "address")
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
elseif(SHAPEKERNEL_SANITIZER STREQUAL "thread")
  add_compile_options(-fsanitize=thread)
  add_link_options(-fsanitize=thread)
endif()

find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

# Warnings are errors to those who work on the library, not to hosts that build it among their own
# sources with any compiler. Sanitizers make the compiler see ghosts, so not there either.
# GCC 12 sees overlapping copies in any sum of strings (-Wrestrict).
function(shapekernel_warnings target)
  target_compile_options(${target} PRIVATE
    $<$<COMPILE_LANGUAGE:CXX>:-Wall -Wextra> $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-restrict>)
  if(PROJECT_IS_TOP_LEVEL AND NOT SHAPEKERNEL_SANITIZER)
    target_compile_options(${target} PRIVATE $<$<COMPILE_LANGUAGE:CXX>:-Werror>)
  endif()
endfunction()
