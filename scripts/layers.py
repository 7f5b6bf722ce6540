"""The order of the folders, as docs/architecture.md has it."""
import re
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
# What hosts include; the second by itself, since it needs the crypto library's headers.
PUBLIC_HEADERS = ("tarvex/tarvex.h", "tarvex/ostrel.h")


def read_architecture():
    return (ROOT / "docs/architecture.md").read_text()


def read_order():
    """Each folder with its place, bottom first. Folders within another lie where that one does."""
    folders = re.findall(r"^\| `([a-z/]+)/` \|", read_architecture(), re.M)
    parents = {folder.split("/")[0] for folder in folders if "/" in folder}
    rooms = [folder for folder in folders if folder not in parents]
    rooms.sort(key=lambda folder: folders.index(folder.split("/")[0]))  # keeps the order within
    return {folder: rank for rank, folder in enumerate(rooms)}


def find_public():
    """All headers that hosts see, as paths from the root."""
    reached = list(PUBLIC_HEADERS)
    for name in reached:  # grows on the way
        includes = re.findall(r'^#include "(tarvex/.*)"', (ROOT / name).read_text(), re.M)
        reached += [include for include in dict.fromkeys(includes) if include not in reached]
    return set(reached)


def find_folder(path, order):
    """The folder in `order` of a path such as tarvex/lib/file/file.h; None when it has none."""
    parts = path.split("/")
    for folder in ("/".join(parts[1:3]), "/".join(parts[1:2])):
        if parts[0] == "tarvex" and folder in order:
            return folder
    return None
