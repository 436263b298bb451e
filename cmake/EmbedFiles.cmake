# Builds text files into a program.
#
# zurn_embed(TARGET HEADER FUNCTION ROOT FILES...) adds `FUNCTION()` to TARGET: a
# span of EmbeddedFile{name, text}, with names relative to ROOT. HEADER declares it.

set(ZURN_EMBED_SCRIPT ${CMAKE_CURRENT_LIST_DIR}/embed_files.py)

function(zurn_embed target header function root)
  set(output ${CMAKE_CURRENT_BINARY_DIR}/${function}.cpp)
  file(GLOB_RECURSE paths CONFIGURE_DEPENDS ${root}/*)  # a file may bring in its neighbours
  add_custom_command(
    OUTPUT ${output}
    COMMAND python3 ${ZURN_EMBED_SCRIPT} ${output} ${header} ${function} ${root} ${ARGN}
    DEPENDS ${paths} ${ZURN_EMBED_SCRIPT}
    VERBATIM)
  target_sources(${target} PRIVATE ${output})
endfunction()
