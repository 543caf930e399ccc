# Tests that are a text with the expected output beside it: RUN: lines say how to run the file, CHECK: lines
# what must come out. The build passes the folders of our programs, of LLVM's tools and for what tests write.
import os

import lit.formats

config.name = "text"
config.test_format = lit.formats.ShTest(True)
config.suffixes = [".s", ".ll", ".test"]
config.excludes = ["Inputs"]
config.test_exec_root = lit_config.params["out"]
config.environment["PATH"] = os.pathsep.join(
    [lit_config.params["bin"], lit_config.params["llvm"], config.environment["PATH"]])
# Quoted, since folders can have any name. The rest is replaced next.
config.substitutions.append(("%bin", '"' + lit_config.params["bin"] + '"'))
config.substitutions += [(path, f'"{path}"') for path in ("%s", "%S", "%t")]
