"""Does what a page says: writes each C++ program of it to example.cpp and each VEXLA source to example.s, runs the
commands of the console blocks, and compares what they print. The folder that it works in looks like the top of the
tree."""
import difflib
import pathlib
import re
import shutil
import subprocess
import sys

top, built, work, page = (pathlib.Path(argument).resolve() for argument in sys.argv[1:])


def make_work_folder():
    shutil.rmtree(work, ignore_errors=True)
    (work / "build").mkdir(parents=True)
    (work / "build" / "release").symlink_to(built)
    for entry in top.iterdir():
        # Not the files: some may be a reader's own example.cpp, which would be written to.
        if entry.is_dir() and entry.name != "build":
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
blocks = re.findall(r"^```(cpp|asm|console)\n(.*?)^```$", page.read_text(), re.M | re.S)
if not blocks:
    sys.exit(f"{page} has no examples")
failed = False
for kind, block in blocks:
    if kind != "console":
        (work / ("example.cpp" if kind == "cpp" else "example.s")).write_text(block)
        continue
    difference = list(difflib.unified_diff(block.splitlines(), run_console(block).splitlines(), str(page),
                                           "really", lineterm=""))
    print("\n".join(difference))
    failed |= bool(difference)
sys.exit(failed)
