"""Does what README.md says: writes each C++ program of it to example.cpp, runs the commands of the console block
that follows, and compares what they print. The folder that it works in looks like the top of the tree."""
import difflib
import pathlib
import re
import shutil
import subprocess
import sys

top, built, work = (pathlib.Path(argument).resolve() for argument in sys.argv[1:])


def make_work_folder():
    shutil.rmtree(work, ignore_errors=True)
    (work / "build").mkdir(parents=True)
    (work / "build" / "release").symlink_to(built)
    for entry in top.iterdir():
        if entry.name not in ("build", "run"):
            (work / entry.name).symlink_to(entry)
    (work / "run").symlink_to(built / "bin" / "run_shaders")  # the script would build first


def run_console(block):
    """What a terminal would show."""
    shown = ""
    for line in block.splitlines():
        if line.startswith("$ "):
            result = subprocess.run(line[2:], shell=True, cwd=work, text=True, stdout=subprocess.PIPE,
                                    stderr=subprocess.STDOUT)
            shown += line + "\n" + result.stdout
    return shown


make_work_folder()
blocks = re.findall(r"^```(cpp|console)\n(.*?)^```$", (top / "README.md").read_text(), re.M | re.S)
if not blocks:
    sys.exit("README.md has no examples")
failed = False
for kind, block in blocks:
    if kind == "cpp":
        (work / "example.cpp").write_text(block)
        continue
    difference = list(difflib.unified_diff(block.splitlines(), run_console(block).splitlines(), "README.md",
                                           "really", lineterm=""))
    print("\n".join(difference))
    failed |= bool(difference)
sys.exit(failed)
