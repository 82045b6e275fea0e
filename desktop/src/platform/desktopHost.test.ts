import { execFileSync, spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { build } from "vite";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { missingForDriver, openApp } from "../../../scripts/appDriver.mjs";

const folder = mkdtempSync(join(tmpdir(), "quorvel-trial-"));
const entry = join(folder, "main.mjs");
const drawing = join(folder, "plan.pdf");
const plans = join(folder, "plans");
const bytes = "new Uint8Array([1, 2, 3])";

type App = Awaited<ReturnType<typeof openApp>>;
let app: App;

function bundle(name: string, fileName: string, format: "es" | "iife") {
  return build({
    configFile: false,
    logLevel: "error",
    publicDir: false,
    resolve: { tsconfigPaths: true },
    build: {
      outDir: folder,
      emptyOutDir: false,
      minify: false,
      lib: {
        entry: join(import.meta.dirname, "trial", name),
        formats: [format],
        name: "trial",
        fileName: () => fileName,
      },
      rollupOptions: { external: /^node:/ },
    },
  });
}

const open = (userData = mkdtempSync(join(folder, "data-"))) =>
  openApp({ entry, userData, width: 900, height: 600 }).then((opened) => Object.assign(opened, { userData }));

const missing = missingForDriver();
describe.skipIf(missing.length > 0)(`the application's window (needs ${missing.join(", ") || "nothing more"})`, () => {
  beforeAll(async () => {
    writeFileSync(drawing, "%PDF-1.7");
    mkdirSync(join(plans, "east"), { recursive: true });
    writeFileSync(join(plans, "east", "ground.pdf"), "%PDF-1.7");
    // Stands in for the program that shows the system's dialogs: the person picks the drawing or the folder, and answers a
    // question as the file "answer" says.
    const answer = `[ "$1" != --question ] || exit "$(cat "${folder}/answer")"`;
    const pick = `[ "$2" = --directory ] && echo "${plans}" || echo "${drawing}"`;
    writeFileSync(join(folder, "zenity"), `#!/bin/sh\n${answer}\n${pick}\n`, { mode: 0o755 });
    vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
    await Promise.all([bundle("trialShell.ts", "main.mjs", "es"), bundle("trialBridge.ts", "bridge.js", "iife")]);
    app = await open();
  }, 60_000);
  afterAll(async () => {
    await app.close();
    vi.unstubAllEnvs();
    // A browser ends a moment later. Only this form begins anew when it left another file.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });

  test("messages carry values and bytes both ways, in order, and failures reject", async () => {
    expect(await app.evaluate("start")).toEqual({ url: "app://quorvel/index.html" });
    const echo = `host.ask("trial:echo", "a", { bytes: ${bytes} }, null)`;
    expect(
      await app.evaluate(`${echo}.then(([a, { bytes }, none]) => [a, [...bytes], bytes.buffer.byteLength, none])`),
    ).toEqual(["a", [1, 2, 3], 3, null]);
    const pushed = `new Promise((done) => { host.listen("trial:pushed", done); host.send("trial:push", ${bytes}) })`;
    expect(await app.evaluate(`${pushed}.then((bytes) => [...bytes])`)).toEqual([1, 2, 3]);
    expect(await app.evaluate(`host.ask("trial:fail").catch((error) => error.message)`)).toBe("not like this");
    await app.evaluate(`host.ask("trial:log")`);
    await app.evaluate(`{ for (let note = 0; note < 20; note++) host.send("trial:note", note) }`);
    expect(await app.evaluate(`host.ask("trial:log")`)).toEqual(Array.from({ length: 20 }, (_, note) => note));
  });

  test("everything arrives once and in order, however often the browser stops all that the page reads and sends", async () => {
    await app.evaluate(`host.ask("trial:log")`);
    const arrived = await app.evaluate(`(async () => {
      const pushed = [], answers = [];
      const off = host.listen("trial:pushed", (bytes) => pushed.push(bytes[0]));
      for (let count = 0; count < 100; count++) {
        const bytes = new Uint8Array(300_000).fill(count);
        host.send("trial:note", count);
        host.send("trial:push", bytes);
        answers.push(host.ask("trial:echo", bytes).then(([answer]) => answer[299_999]));
      }
      let isDone = false;
      const all = Promise.all(answers).finally(() => (isDone = true));
      while (!isDone) {
        await new Promise((done) => setTimeout(done, 5 + 100 * Math.random()));
        stop();
      }
      off();
      return { pushed, answers: await all };
    })()`);
    const counts = Array.from({ length: 100 }, (_, count) => count);
    expect(arrived).toEqual({ pushed: counts, answers: counts });
    expect(await app.evaluate(`host.ask("trial:log")`)).toEqual(counts);
  });

  test("the window goes on after the browser's network process has failed, which knew the cookies", async () => {
    for (const id of processesOf(app, "network.mojom")) process.kill(id, "SIGKILL");
    expect(await app.evaluate(`host.ask("trial:echo", "still here")`)).toEqual(["still here"]);
    expect(await app.evaluate(`fetch("/index.html").then(({ status }) => status)`)).toBe(200);
  });

  test("only the page itself reaches the host, and the page reaches nothing else", async () => {
    const status = (expression: string) =>
      app.evaluate(`(${expression}).then(({ status }) => status, () => "refused")`);
    expect(await status(`fetch("/.host/messages", { method: "POST", body: "x" })`)).toBe(403);
    expect(await status(`fetch("https://example.com/")`)).toBe("refused");
    expect(await app.evaluate("document.cookie")).toBe("");
    const port = portOf(app);
    expect(await status(`fetch("http://127.0.0.1:${port}/", { mode: "no-cors" })`)).toBe("refused");
    for (const host of ["quorvel.localhost", `127.0.0.1:${port}`]) {
      expect((await fetch(`http://127.0.0.1:${port}/index.html`, { headers: { host } })).status).toBe(403);
    }
  });

  test("other programs can't use up the connections that the page needs", async () => {
    const strangers = Array.from({ length: 300 }, () => connect(portOf(app), "127.0.0.1").on("error", () => {}));
    const closed = () => strangers.filter((socket) => socket.destroyed).length;
    for (const socket of strangers) socket.resume();
    await expect.poll(closed).toBeGreaterThanOrEqual(200);
    expect(await app.evaluate(`host.ask("trial:echo", "still here")`)).toEqual(["still here"]);
    for (const socket of strangers) socket.destroy();
  });

  test("a picked file has a path, a file of the page has none", async () => {
    expect(await app.evaluate(`host.pickedFile(new File(["x"], "a.pdf"))`)).toBeNull();
    expect(await app.evaluate(`host.ask("trial:picked-path", ${JSON.stringify(drawing)})`)).toBeNull();
    await app.click(40, 12);
    await app.waitFor("file.files.length === 1");
    expect(await app.evaluate(`host.ask("trial:picked-path", host.pickedFile(file.files[0]))`)).toBe(drawing);
  });

  test("a field for a folder gives the files in it, with their paths", async () => {
    await app.evaluate(`file.webkitdirectory = true, file.value = ""`);
    await app.click(40, 12);
    await app.waitFor("file.files.length === 1");
    expect(await app.evaluate("file.files[0].webkitRelativePath")).toBe("plans/east/ground.pdf");
    const path = await app.evaluate(`host.ask("trial:picked-path", host.pickedFile(file.files[0]))`);
    expect(path).toBe(join(plans, "east", "ground.pdf"));
  });

  test("a script that changes what all others use learns no key", async () => {
    const found = await app.evaluate(`(async () => {
      const caught = [];
      const { fetch, Headers, JSON: { stringify } } = window;
      window.fetch = (...args) => (caught.push(...args), fetch(...args));
      window.Headers = class extends Headers { constructor(init) { super(init); caught.push(init); } };
      JSON.stringify = (value, ...rest) => (caught.push(value), stringify(value, ...rest));
      const names = ["headers", "signal", "mode", "x-quorvel-key", Symbol.iterator];
      const get = function () { caught.push(this); };
      for (const name of names) Object.defineProperty(Object.prototype, name, { configurable: true, get });
      const answer = await host.ask("trial:echo", "a");
      for (const name of names) delete Object.prototype[name];
      Object.assign(window, { fetch, Headers });
      JSON.stringify = stringify;
      const hasKey = (value) => Object.keys(Object(value)).includes("x-quorvel-key");
      return [answer, caught.filter((value) => hasKey(value) || hasKey(value?.headers)).length, caught.length > 0];
    })()`);
    expect(found).toEqual([["a"], 0, true]);
  });

  test("the page reaches no other program over WebRTC", async () => {
    const socket = createSocket("udp4");
    const heard = vi.fn();
    socket.on("message", heard).bind(0, "127.0.0.1");
    await once(socket, "listening");
    await app.evaluate(`(async () => {
      const connection = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${socket.address().port}" }] });
      connection.createDataChannel("out");
      await connection.setLocalDescription(await connection.createOffer());
      await new Promise((done) => setTimeout(done, 1500));
      connection.close();
    })()`);
    socket.close();
    expect(heard).not.toHaveBeenCalled();
  });

  test("links out of the application are handed on and open nothing", async () => {
    await app.evaluate(`host.ask("trial:log")`);
    await app.evaluate(`document.getElementById("out").click()`);
    await app.evaluate(`document.getElementById("new").click()`);
    await app.evaluate(`window.open("https://example.com/window")`);
    expect(await app.evaluate(`host.ask("trial:log")`)).toEqual([
      { kind: "navigation", url: "https://example.com/" },
      { kind: "window", url: "mailto:a@example.com" },
      { kind: "window", url: "https://example.com/window" },
    ]);
    expect(await app.evaluate("location.pathname")).toBe("/index.html");
  });

  test("a field that keeps its keys to itself leaves none of them to the browser", async () => {
    await app.evaluate(`host.ask("trial:log")`);
    await app.evaluate(`document.body.append(Object.assign(document.createElement("input"), {
      id: "field", onkeydown: (event) => event.stopPropagation() }))`);
    await app.evaluate(`document.getElementById("field").focus()`);
    await app.key("ctrl+w");
    await app.type("ab");
    await app.waitFor(`document.getElementById("field").value === "ab"`);
    expect(await app.evaluate(`host.ask("trial:log")`)).toEqual([]);
  });

  test("the page gets the permissions that the rule allows", async () => {
    const state = (name: string) => `navigator.permissions.query({ name: "${name}" }).then(({ state }) => state)`;
    expect(await app.evaluate(state("clipboard-read"))).toBe("granted");
    expect(await app.evaluate(state("geolocation"))).toBe("denied");
  });

  test("a download goes where the shell says", async () => {
    await app.evaluate(`Object.assign(document.createElement("a"), {
      download: "list.csv", href: URL.createObjectURL(new Blob(["a,b"])) }).click()`);
    await expect.poll(() => existsSync(join(userDataOf(app), "saved list.csv"))).toBe(true);
    expect(readFileSync(join(userDataOf(app), "saved list.csv"), "utf8")).toBe("a,b");
  });

  test("the window keeps its normal place while it fills the screen, and its title", async () => {
    const { bounds } = (await app.evaluate(`host.ask("trial:window", "normal")`)) as { bounds: object };
    const fullScreen = await app.evaluate(`host.ask("trial:window", "fullscreen")`);
    expect(fullScreen).toMatchObject({ state: "fullscreen", bounds });
    await app.evaluate(`host.ask("trial:window", "normal")`);
    await app.evaluate(`document.title = "something else"`);
    expect(await app.evaluate("document.title")).toBe("A title");
  });

  test("a reload is a new document and asks no one", async () => {
    await app.evaluate(`host.ask("trial:log")`);
    await app.evaluate("location.reload()");
    await app.waitFor("document.readyState === 'complete' && performance.now() < 5000");
    expect(await app.evaluate(`host.ask("trial:log")`)).toEqual(["new document"]);
  });

  test("a page whose process died can be loaded again", async () => {
    await app.evaluate(`host.ask("trial:log")`);
    for (const id of processesOf(app, "--type=renderer")) process.kill(id, "SIGKILL");
    await vi.waitFor(async () => {
      expect(await app.evaluate(`host.ask("trial:log")`)).toEqual(["crashed", "new document"]);
    }, 10_000);
    expect(await app.evaluate("start")).toEqual({ url: "app://quorvel/index.html" });
  });

  test("a second start hands over its command line and ends", async () => {
    const env = { ...process.env, QUORVEL_PDF_USER_DATA: userDataOf(app) };
    const second = spawn(process.execPath, [entry, drawing], { env, stdio: "ignore" });
    expect(await once(second, "exit")).toEqual([0, null]);
    expect(await app.evaluate(`host.ask("trial:log")`)).toContainEqual({ secondStart: drawing });
  });

  test("closing can be refused; once allowed, window and host are gone", async () => {
    const noted = () => app.evaluate(`host.ask("trial:log")`) as Promise<unknown[]>;
    await app.evaluate(`host.send("trial:close")`);
    await expect.poll(noted).toContain("close?");
    await app.evaluate(`void addEventListener("beforeunload", () => host.send("trial:note", "stored"))`);
    await app.key("ctrl+shift+w"); // the browser's own way to close a window, which the page doesn't take
    const log: unknown[] = [];
    const allNoted = async () => {
      log.push(...(await noted()));
      return log;
    };
    await expect.poll(allNoted).toEqual(["stored", "close?"]);
    await app.evaluate(`host.send("trial:may-close"), host.send("trial:quit")`);
    expect(await app.ended).toBe(0);
    expect(existsSync(join(userDataOf(app), "quit"))).toBe(true);
    // The browser's notes of its pages name the drawings.
    const profile = readdirSync(join(userDataOf(app), "browser", "Default"));
    expect(profile.filter((name) => /^(History|Sessions|Top Sites)/.test(name))).toEqual([]);
  });

  test("the browser keeps files of the page until the program is another one", async () => {
    const userData = mkdtempSync(join(folder, "data-"));
    const answerOfRun = async () => {
      const run = await open(userData);
      const answer = await run.evaluate(`fetch("/kept").then(({ headers }) => headers.get("x-answer"))`);
      await run.evaluate(`host.send("trial:may-close"), host.send("trial:quit")`);
      await run.ended;
      await run.close();
      return answer;
    };
    const first = await answerOfRun();
    expect(first).toEqual(expect.any(String));
    expect(await answerOfRun()).toBe(first);
    appendFileSync(entry, "\n// the next build");
    expect(await answerOfRun()).not.toBe(first);
    expect(readdirSync(join(userData, "browser", "kept-files"))).toHaveLength(1);
  }, 60_000);

  test("when the browser is killed the host ends, and the other way round", async () => {
    const first = await open();
    writeFileSync(join(folder, "answer"), "1");
    process.kill(browserOf(first), "SIGKILL");
    expect(await first.ended).toBe(1);
    await first.close();

    const second = await open(userDataOf(first));
    const browser = browserOf(second);
    process.kill(second.hostId, "SIGKILL");
    await expect.poll(() => isRunning(browser), { timeout: 10_000 }).toBe(false);
    await second.close();
  }, 60_000);

  test("nothing that the page has just stored is lost when the person logs out", async () => {
    const first = await open();
    await first.evaluate(`localStorage.setItem("last", "words")`);
    process.kill(first.hostId, "SIGTERM");
    expect(await first.ended).toBe(0);
    await first.close();
    const next = await open(userDataOf(first));
    expect(await next.evaluate(`localStorage.getItem("last")`)).toBe("words");
    await next.close();
  }, 60_000);

  test("an application whose browser was killed starts again when the person wants that", async () => {
    const first = await open();
    writeFileSync(join(folder, "answer"), "0");
    process.kill(browserOf(first), "SIGKILL");
    expect(await first.ended).toBe(0);
    const next = await vi.waitFor(() => {
      const id = Number(readFileSync(join(userDataOf(first), "process"), "utf8"));
      expect(id).not.toBe(first.hostId);
      return id;
    });
    process.kill(next, "SIGKILL");
    await first.close();
  }, 60_000);
});

const userDataOf = (opened: App) => (opened as App & { userData: string }).userData;

/** The port that the host serves the page on, which the browser is told. */
function portOf(opened: App): number {
  return Number(/127\.0\.0\.1:(\d+)/.exec(readFileSync(`/proc/${browserOf(opened)}/cmdline`, "utf8"))![1]);
}

/** One that has ended may still be listed, until its parent has heard of it. */
function isRunning(id: number): boolean {
  return existsSync(`/proc/${id}`) && !/\) Z /.test(readFileSync(`/proc/${id}/stat`, "latin1"));
}

function browserOf(opened: App): number {
  return Number(readFileSync(`/proc/${opened.hostId}/task/${opened.hostId}/children`, "utf8").trim().split(" ")[0]);
}

/** Those of the browser that were started with this word. For the page there may be one more, ready for the next. */
function processesOf(opened: App, word: string): number[] {
  const processes = execFileSync("ps", ["-eo", "pid,args"], { encoding: "utf8" }).split("\n");
  const own = processes.filter((line) => line.includes(word) && line.includes(userDataOf(opened)));
  return own.map((line) => Number.parseInt(line, 10));
}
