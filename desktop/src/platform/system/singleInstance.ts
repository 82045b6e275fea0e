import { existsSync, mkdirSync, mkdtempSync, rmdirSync, rmSync, symlinkSync, unlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** What a second start hands to the first. */
export interface StartRequest {
  argv: string[];
  workingFolder: string;
}

const isOnWindows = process.platform === "win32";

const MAX_REQUEST_CHARACTERS = 1024 ** 2;

/** The least that systems have room for is 104, with a mark at the end. */
const MOST_ADDRESS_BYTES = 100;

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
  const openGate = await passGate(join(userData, "starting"));
  try {
    if (isOnWindows) {
      const pipe = await pipeName(userData);
      return (await handOver(pipe, start)) ? null : await listen(pipe, onStart);
    }
    const socket = join(userData, "instance.sock");
    return await withShortAddress(socket, async (address) => {
      if (existsSync(socket)) {
        if (await handOver(address, start)) return null;
        rmSync(socket, { force: true }); // left by an instance that was killed; one that ends takes it away itself
      }
      return listen(address, onStart);
    });
  } finally {
    openGate();
  }
}

/** Windows has named pipes, which lie in no folder and end with their process. */
async function pipeName(userData: string): Promise<string> {
  const { createHash } = await import("node:crypto"); // takes a while, which other systems save
  return `\\\\.\\pipe\\quorvel-${createHash("sha256").update(resolve(userData).toLowerCase()).digest("hex")}`;
}

/** A socket's address has no room for a long path: there a short link reaches the folder, for as long as `use` takes. */
async function withShortAddress<Result>(socket: string, use: (address: string) => Promise<Result>): Promise<Result> {
  if (Buffer.byteLength(socket) <= MOST_ADDRESS_BYTES) return use(socket);
  const folder = mkdtempSync(join(tmpdir(), "quorvel-"));
  const link = join(folder, "data");
  symlinkSync(resolve(dirname(socket)), link);
  try {
    return await use(join(link, basename(socket)));
  } finally {
    unlinkSync(link);
    rmdirSync(folder);
  }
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
