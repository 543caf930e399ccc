# Adjusts the verifier in the generated reader READER:
#   - scalars may lie at any address: network compilers don't align them;
#   - lists that one small table can share with many others get a greatest length, tested before they are read.

file(READ "${READER}" text)

set(aligned "(VerifyField<[^>]*>\\(verifier, VT_[A-Z0-9_]+, )[0-9]+\\)")
if(NOT text MATCHES "${aligned}")
  message(FATAL_ERROR "The generated reader doesn't verify scalars in the expected way")
endif()
string(REGEX REPLACE "${aligned}" "\\11)" text "${text}")

function(limit list length)
  set(check "verifier.VerifyVector(${list}()) &&")
  string(FIND "${text}" "${check}" place)
  if(place EQUAL -1)
    message(FATAL_ERROR "The generated reader doesn't verify ${list} in the expected way")
  endif()
  string(REPLACE "${check}" "${check} (!${list}() || ${list}()->size() <= ${length}) &&" text "${text}")
  set(text "${text}" PARENT_SCOPE)
endfunction()

limit(names 32)
limit(dimensions 15)
limit(locale_index 64)
foreach(barriers wait_barriers update_barriers virtual_wait_barriers virtual_update_barriers)
  limit(${barriers} 0x7FFF)
endforeach()

file(WRITE "${READER}" "${text}")
