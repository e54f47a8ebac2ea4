"""What browsers and office programs have printed, kept for the next call: that takes longer than all else."""
import hashlib, json, os, pickle, shutil, threading


class Prints:
    """`settings` are all that decides what is printed, beside the source itself."""

    def __init__(self, folder, *settings):
        self.folder, self.settings = folder, repr(settings).encode()

    def get(self, source, make):
        """The edits that `make` prints into a folder and returns as lists, or those of an earlier call."""
        with open(source, "rb") as file:
            key = hashlib.sha256(file.read() + self.settings).hexdigest()[:16]
        folder = os.path.join(self.folder, os.path.splitext(os.path.basename(source))[0] + "-" + key)
        told = os.path.join(folder, "edits.json")
        if not os.path.exists(told):
            shutil.rmtree(folder, ignore_errors=True)
            os.makedirs(folder)
            edits = make(folder)
            with open(told + ".new", "w") as file:
                json.dump(edits, file)
            os.rename(told + ".new", told)
        with open(told) as file:
            return json.load(file)


def read_once(read, pdf, *how):
    """What `read` finds in a print, which stays as it is."""
    told = ".".join([pdf, read.__name__, *map(str, how)])
    if not os.path.exists(told):
        own = f"{told}.{os.getpid()}-{threading.get_ident()}"
        with open(own, "wb") as file:
            pickle.dump(read(pdf, *how), file)
        os.rename(own, told)
    with open(told, "rb") as file:
        return pickle.load(file)
