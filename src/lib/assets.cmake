# Puts every file of ui/ into the executable, each compressed by a step of its own, so that a change costs one file.
find_program(BROTLI_TOOL brotli REQUIRED)

function(korvel_embed_pages target folder)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*)
  list(FILTER files EXCLUDE REGEX "(^|/)\\.")
  set(packed_folder ${CMAKE_BINARY_DIR}/assets)
  set(blobs "")
  set(names "")
  set(rows "")
  set(number 0)
  foreach(file IN LISTS files)
    set(packed ${packed_folder}/${file}.br)
    get_filename_component(parent ${packed} DIRECTORY)
    file(MAKE_DIRECTORY ${parent})
    if(file MATCHES "\\.(html|css|js|svg|md|txt)$")
      set(quality 9)
    else()
      set(quality 1)  # compressed already
    endif()
    # -n: a time copied from the source, in whole seconds, lies before it, and every build would pack all anew.
    add_custom_command(OUTPUT ${packed} DEPENDS ${folder}/${file} VERBATIM
                       COMMAND ${BROTLI_TOOL} -f -n -q ${quality} -o ${packed} ${folder}/${file})
    list(APPEND all_packed ${packed})
    string(APPEND blobs "asm(\".section .rodata\\nkv_asset_${number}: .incbin \\\"${packed}\\\"\\n"
                        "kv_asset_${number}_end: .byte 0\\n.previous\");\n")
    string(APPEND names "extern const char kv_asset_${number}[], kv_asset_${number}_end[];\n")
    string(APPEND rows "    {\"/${file}\", kv_asset_${number}, kv_asset_${number}_end},\n")
    math(EXPR number "${number} + 1")
  endforeach()
  set(source ${CMAKE_BINARY_DIR}/assets.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT "#include \"lib/asset_table.h\"

@blobs@
extern \"C\" {
@names@}

namespace lib {
const Asset kAssets[] = {
@rows@    {nullptr, nullptr, nullptr},
};
}  // namespace lib
")
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${all_packed}" SKIP_PRECOMPILE_HEADERS ON)
  target_sources(${target} PRIVATE ${source})
  add_custom_target(packed_pages DEPENDS ${all_packed})
endfunction()

korvel_embed_pages(kv_lib ${CMAKE_SOURCE_DIR}/ui)
