"""A browser that opens pages, changes them and prints them."""
import base64, json, os, subprocess


class Browser:
    """Chromium without a window, which takes its commands through a pipe: to start it for each page takes ten times as long."""
    def __init__(self, folder):
        theirs, self.out = os.pipe()
        answers, mine = os.pipe()
        options = ["--headless", "--no-sandbox", "--disable-gpu", "--remote-debugging-pipe", f"--user-data-dir={folder}"]
        self.process = subprocess.Popen(["bash", "-c", f'exec "$@" 3<&{theirs} 4>&{mine}', "bash", "chromium", *options],
                                        pass_fds=(theirs, mine), stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        os.close(theirs), os.close(mine)
        self.answers, self.rest, self.count, self.session = answers, b"", 0, {}
        target = self.ask("Target.createTarget", url="about:blank")["targetId"]
        self.session = {"sessionId": self.ask("Target.attachToTarget", targetId=target, flatten=True)["sessionId"]}
        self.ask("Page.enable")

    def read(self):
        while b"\0" not in self.rest:
            got = os.read(self.answers, 1 << 20)
            if not got:
                raise EOFError("chromium has ended")
            self.rest += got
        message, self.rest = self.rest.split(b"\0", 1)
        return json.loads(message)

    def ask(self, method, **params):
        self.count += 1
        os.write(self.out, json.dumps({"id": self.count, "method": method, "params": params, **self.session}).encode() + b"\0")
        while (answer := self.read()).get("id") != self.count:
            pass
        return answer["result"]

    def open(self, source):
        self.ask("Page.navigate", url="file://" + source)
        while self.read().get("method") != "Page.loadEventFired":
            pass
        self.run("document.fonts.ready.then(() => 1)")

    def run(self, script):
        return self.ask("Runtime.evaluate", expression=script, awaitPromise=True, returnByValue=True)["result"].get("value")

    def print(self, pdf):
        made = self.ask("Page.printToPDF", printBackground=True, preferCSSPageSize=True)
        with open(pdf, "wb") as file:
            file.write(base64.b64decode(made["data"]))

    def close(self):
        os.close(self.out), os.close(self.answers)  # it ends then
        self.process.wait()
