# Builds text files into a program.
#
# zurn_embed(TARGET NAME ROOT FILES...) adds `embedded_NAME()` to TARGET: a span of EmbeddedFile{name, text},
# with names relative to ROOT. The build writes its header too: #include "embedded/NAME.h".

set(ZURN_EMBED_SCRIPT ${CMAKE_CURRENT_LIST_DIR}/embed_files.py)

function(zurn_embed target name root)
  set(header embedded/${name}.h)
  set(function embedded_${name})
  set(output ${CMAKE_CURRENT_BINARY_DIR}/${function}.cpp)
  file(CONFIGURE OUTPUT ${GENERATED_HEADERS}/${header} CONTENT
    "#pragma once\n\n#include \"core/embedded_file.h\"\n\nstd::span<const EmbeddedFile> ${function}();\n")
  file(GLOB_RECURSE paths CONFIGURE_DEPENDS ${root}/*)  # a file may bring in its neighbours
  add_custom_command(
    OUTPUT ${output}
    COMMAND python3 ${ZURN_EMBED_SCRIPT} ${output} ${header} ${function} ${root} ${ARGN}
    DEPENDS ${paths} ${ZURN_EMBED_SCRIPT}
    VERBATIM)
  target_sources(${target} PRIVATE ${output})
endfunction()
