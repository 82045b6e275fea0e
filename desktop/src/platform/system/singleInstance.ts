import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmdirSync, rmSync, symlinkSync, unlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** What a second start hands to the first. */
export interface StartRequest {
  argv: string[];
  workingFolder: string;
}

const isOnWindows = process.platform === "win32";

const MAX_REQUEST_CHARACTERS = 1024 ** 2;

/** A gate that stays shut for longer was left by a start that was killed. */
const GATE_MS = 3000;
/** A running instance takes a start at once, unless it hangs. */
const ANSWER_MS = 10_000;
const GATE_PAUSE_MS = 20;

/**
 * Listens for further starts on a socket in the user-data folder. Null when another instance already does: it has then
 * been given this start.
 */
export async function takeInstanceLock(
  userData: string,
  start: StartRequest,
  onStart: (start: StartRequest) => void,
): Promise<Server | null> {
  // The window waits for these steps, and each takes far longer when it is handed to another thread.
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const shortcut = isOnWindows ? null : makeShortcut(userData);
  const openGate = await passGate(join(userData, "starting"));
  try {
    const address = shortcut ? join(shortcut, "instance.sock") : pipeName(userData);
    if (await handOver(address, start)) return null;
    if (shortcut) rmSync(address, { force: true }); // left by an instance that was killed
    return await listen(address, onStart);
  } finally {
    if (shortcut) removeShortcut(shortcut);
    openGate();
  }
}

/** Windows has named pipes, which lie in no folder and end with their process. */
function pipeName(userData: string): string {
  return `\\\\.\\pipe\\quorvel-${createHash("sha256").update(resolve(userData).toLowerCase()).digest("hex")}`;
}

/** A socket's address has room for some 100 characters only: a short link reaches the folder. */
function makeShortcut(userData: string): string {
  const link = join(mkdtempSync(join(tmpdir(), "quorvel-")), "data");
  symlinkSync(resolve(userData), link);
  return link;
}

function removeShortcut(link: string): void {
  unlinkSync(link);
  rmdirSync(dirname(link));
}

/** Lets one start after the other look for a running instance: two at the same moment would both find none. */
async function passGate(gate: string): Promise<() => void> {
  for (let waited = 0; waited < GATE_MS && !shutGate(gate); waited += GATE_PAUSE_MS) await wait(GATE_PAUSE_MS);
  return () => rmSync(gate, { recursive: true, force: true });
}

function shutGate(gate: string): boolean {
  try {
    mkdirSync(gate);
    return true;
  } catch {
    return false;
  }
}

/** False when nobody listens. Fails when the running instance doesn't take the start. */
function handOver(address: string, start: StartRequest): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address);
    socket.setTimeout(ANSWER_MS, () => {
      reject(new Error("The application is running already, but it doesn't answer. End it, and start it again."));
      socket.destroy();
    });
    socket.once("error", () => resolve(false));
    socket.once("connect", () => socket.end(JSON.stringify(start)));
    socket.once("close", (failed) => resolve(!failed));
    socket.resume();
  });
}

function listen(address: string, onStart: (start: StartRequest) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = "";
    socket.on("error", () => {}); // the other start went away: nothing to open
    socket.setEncoding("utf8").on("data", (part) => {
      text += part;
      if (text.length > MAX_REQUEST_CHARACTERS) socket.destroy();
    });
    socket.once("end", () => {
      socket.end();
      const request = parseStart(text);
      if (request) onStart(request);
    });
  });
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(address, () => resolve(server));
  });
}

function parseStart(text: string): StartRequest | null {
  try {
    const { argv, workingFolder } = JSON.parse(text);
    const isWhole = Array.isArray(argv) && argv.every((part) => typeof part === "string");
    return isWhole && typeof workingFolder === "string" ? { argv, workingFolder } : null;
  } catch {
    return null;
  }
}
