# Installs the library, then builds the first program in the README with the installed library and
# runs it.
set(prefix ${WORK}/installed)
file(REMOVE_RECURSE ${WORK})

file(READ ${README} text)
if(NOT text MATCHES "```cpp\n([^`]*)```")
  message(FATAL_ERROR "${README} has no program")
endif()
file(WRITE ${WORK}/main.cpp "${CMAKE_MATCH_1}")

function(step)
  execute_process(COMMAND ${ARGV} WORKING_DIRECTORY ${WORK} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

step(${CMAKE_COMMAND} --install ${BUILD} --prefix ${prefix})
step(${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -B app -DCMAKE_PREFIX_PATH=${prefix}
  -DSOURCE=${WORK}/main.cpp)
step(${CMAKE_COMMAND} --build app)
step(app/app)
