#include "Source/Umd/d3d12/Compiler/zelnet_dml_compiler.h"

#include "Source/Umd/d3d12/exception.h"

namespace D3D12 {

MetacommandLibrary::MetacommandLibrary()
    : library(platform::ownFolder() / (std::string("zelnet_dml_compiler") + platform::libraryExtension)),
      createPlan(library.entry<CreateMetaCommandPlan>("CreateMetaCommandPlan")),
      addExecution(library.entry<ComposerAddMetacommandExec>("ComposerAddMetacommandExec")),
      addInitialization(library.entry<ComposerAddMetacommandInit>("ComposerAddMetacommandInit")) {
    if (!createPlan || !addExecution || !addInitialization)
        throw TORVEN::Exception(TORVEN::E_FAIL, "Source/Umd/d3d12/Compiler/zelnet_dml_compiler",
                                "D3D12::MetacommandLibrary", __LINE__,
                                library ? "an entry is missing" : library.error());
}

} // namespace D3D12
