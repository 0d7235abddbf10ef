# The compiler settings for all targets of the project.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Forbids the compiler to compute a product and a sum in one instruction (fused multiply-add). This
# would round differently, and results must be the same on every machine.
add_compile_options(-ffp-contract=off)
# Mathematical functions needn't set errno, which the library never reads. So the compiler can compute
# two square roots in one instruction.
add_compile_options(-fno-math-errno)
# Lets the library call its own exported functions directly. By default, such calls are indirect, so
# that a program could replace the functions.
add_compile_options(-fno-semantic-interposition)

# "address" also switches on the sanitizer for undefined behaviour.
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

# Switches on warnings for a target.
#
# Warnings are errors only when the library itself is built. Hosts that build it as a part of their
# own project may use other compilers, which give other warnings. With sanitizers, warnings are no
# errors either, because compilers then give false ones.
#
# -Wrestrict is off for GCC, because GCC 12 gives false warnings where strings are added.
function(shapekernel_warnings target)
  target_compile_options(${target} PRIVATE
    $<$<COMPILE_LANGUAGE:CXX>:-Wall -Wextra> $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-restrict>)
  if(PROJECT_IS_TOP_LEVEL AND NOT SHAPEKERNEL_SANITIZER)
    target_compile_options(${target} PRIVATE $<$<COMPILE_LANGUAGE:CXX>:-Werror>)
  endif()
endfunction()
