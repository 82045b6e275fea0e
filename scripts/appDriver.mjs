// Runs the whole application on a screen of its own, works it with mouse and keys, and takes pictures of what it shows.
// Tests of the application and `npm run look` share it.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { BROWSERS, findProgram } from "./programs.mjs";
import { readScreen } from "./screenPicture.mjs";

const HOST = fileURLToPath(new URL("../dist/desktop/main.cjs", import.meta.url));
const BUTTONS = { left: 1, middle: 2, right: 3 };
/** A wheel's steps are buttons to the screen. */
const WHEEL = { up: 4, down: 5 };

/** A picture is finished when nothing moved and the application rested for this long. */
const STILL_MS = 400;
const LOOK_EVERY_MS = 80;
/** Hundredths of a second of work between two looks, from which the application counts as busy. */
const BUSY_FROM = 5;
/** Something that always moves is waited for so long. */
const LONGEST_WAIT_MS = 15_000;
/** On a machine that is busy with other tests. */
const LONGEST_START_MS = 60_000;

/** The programs that the driver needs and this machine lacks. */
export function missingForDriver() {
  return [["Xvfb"], ["xdotool"], BROWSERS].filter((names) => !findProgram(...names)).map(([name]) => name);
}

/**
 * Opens the built application with these drawings. `userData` is a folder to keep; without it each run starts anew.
 *
 * @param {{ entry?: string, files?: string[], width?: number, height?: number, userData?: string }} [options]
 */
export async function openApp({ entry = HOST, files = [], width = 1440, height = 900, userData } = {}) {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-app-"));
  const { screen, display } = await startScreen(folder, width, height);
  const host = spawn(process.execPath, [entry, ...files], {
    stdio: ["ignore", "inherit", "inherit", "ipc"],
    env: { ...process.env, DISPLAY: display, QUORVEL_PDF_USER_DATA: userData ?? join(folder, "data") },
  });
  const app = new App({ screen, host, display, folder });
  try {
    await app.waitFor("location.protocol === 'http:' && document.readyState === 'complete'", LONGEST_START_MS);
    await app.evaluate(`moveTo(0, 0); resizeTo(${width + 1}, ${height + 1})`);
    return app;
  } catch (error) {
    await app.close();
    throw error;
  }
}

/** Starts a screen without a monitor, whose pixels lie in the folder's file `Xvfb_screen0`. */
export async function startScreen(folder, width, height) {
  const size = ["-screen", "0", `${width}x${height}x24`, "-noreset"];
  const args = ["-displayfd", "3", ...size, "-fbdir", folder, "-nolisten", "tcp"];
  const screen = startUntilKilled("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const [number] = await once(screen.stdio[3], "data");
  return { screen, display: `:${String(number).trim()}` };
}

class App {
  #parts;
  #lastId = 0;
  #questions = new Map();

  constructor(parts) {
    this.#parts = parts;
    /** Resolves with the host's exit code. */
    this.ended = once(parts.host, "exit").then(([code]) => code);
    this.ended.then((code) => {
      for (const { reject } of this.#questions.values()) reject(new Error(`The application ended with code ${code}.`));
    });
    parts.host.on("message", ({ id, value, error }) => {
      const { resolve, reject } = this.#questions.get(id);
      this.#questions.delete(id);
      if (error) reject(new Error(error));
      else resolve(value);
    });
  }

  get hostId() {
    return this.#parts.host.pid;
  }

  /** Runs an expression in the page; promises are awaited. */
  evaluate(expression) {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#questions.set(id, { resolve, reject });
      this.#parts.host.send({ id, evaluate: expression }, (error) => error && reject(error));
    });
  }

  /** Waits until an expression is true in the page, and gives its value. */
  async waitFor(expression, limit = LONGEST_WAIT_MS) {
    for (const end = Date.now() + limit; ; await wait(50)) {
      const value = await this.evaluate(expression);
      if (value) return value;
      if (Date.now() > end) throw new Error(`Still not so after ${limit} ms: ${expression}`);
    }
  }

  async move(x, y) {
    await this.#input("mousemove", x, y);
  }

  async click(x, y, { button = "left", count = 1 } = {}) {
    await this.#input("mousemove", x, y, "click", "--repeat", count, "--delay", 60, BUTTONS[button]);
  }

  /** Presses at the first point, moves over the others and lets go at the last. */
  async drag(...points) {
    const [start, ...rest] = points;
    await this.#input("mousemove", ...start, "mousedown", 1);
    for (const point of rest) await this.#input("mousemove", ...point, "sleep", 0.03);
    await this.#input("mouseup", 1);
  }

  async scroll(x, y, direction, steps = 1) {
    await this.#input("mousemove", x, y, "click", "--repeat", steps, "--delay", 20, WHEEL[direction]);
  }

  /** Presses a key with its modifiers, such as "ctrl+shift+s" or "Escape". */
  async key(name) {
    await this.#input("key", name);
  }

  async type(text) {
    await this.#input("type", "--delay", 15, "--", text);
  }

  /** The screen as it is now: width, height and RGB pixels. */
  async picture() {
    return readScreen(await readFile(join(this.#parts.folder, "Xvfb_screen0")));
  }

  /** The screen once nothing moves on it any more and the application has nothing left to do. */
  async stillPicture() {
    const end = Date.now() + LONGEST_WAIT_MS;
    let last = await this.picture();
    let work = workOf(this.hostId);
    for (let stillSince = Date.now(); Date.now() < end && Date.now() - stillSince < STILL_MS; ) {
      await wait(LOOK_EVERY_MS);
      const next = await this.picture();
      const workNow = workOf(this.hostId);
      if (workNow - work >= BUSY_FROM || !next.pixels.equals(last.pixels)) stillSince = Date.now();
      last = next;
      work = workNow;
    }
    return last;
  }

  async close() {
    const { host, screen, folder } = this.#parts;
    host.kill();
    await this.ended;
    screen.kill();
    await once(screen, "exit");
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  }

  /** Ends the application with all that belongs to it, without a word, as a loss of power would. */
  async crash() {
    for (const id of familyOf(this.hostId)) {
      try {
        process.kill(id, "SIGKILL");
      } catch {
        // It has just ended.
      }
    }
    await this.close();
  }

  async #input(...args) {
    const tool = spawn("xdotool", args.map(String), { env: { ...process.env, DISPLAY: this.#parts.display } });
    const [code] = await once(tool, "exit");
    if (code !== 0) throw new Error(`xdotool ${args.join(" ")} failed`);
  }
}

/** The processor time that a process and those below it have used, in hundredths of a second. */
function workOf(id) {
  try {
    const fields = readFileSync(`/proc/${id}/stat`, "latin1").split(") ").at(-1).split(" ");
    return childrenOf(id).reduce((sum, child) => sum + workOf(child), Number(fields[11]) + Number(fields[12]));
  } catch {
    return 0; // it has just ended
  }
}

function childrenOf(id) {
  return readFileSync(`/proc/${id}/task/${id}/children`, "latin1").split(" ").filter(Boolean).map(Number);
}

function familyOf(id) {
  try {
    return [id, ...childrenOf(id).flatMap(familyOf)];
  } catch {
    return []; // it has just ended
  }
}

/** Starts a program that ends with this process, even when this process is killed. */
function startUntilKilled(program, args, options) {
  const setpriv = findProgram("setpriv");
  return setpriv
    ? spawn(setpriv, ["--pdeathsig", "TERM", "--", program, ...args], options)
    : spawn(program, args, options);
}
