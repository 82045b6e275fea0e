import { createHash } from "node:crypto";
import { mkdir, mkdtemp, rm, symlink } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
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
  await mkdir(userData, { recursive: true, mode: 0o700 });
  const shortcuts = await mkdtemp(join(tmpdir(), "quorvel-"));
  const openGate = await passGate(join(userData, "starting"));
  try {
    const address = await findAddress(userData, shortcuts);
    if (await handOver(address, start)) return null;
    if (!isOnWindows) await rm(address, { force: true }); // left by an instance that was killed
    return await listen(address, onStart);
  } finally {
    await rm(shortcuts, { recursive: true, force: true });
    await openGate();
  }
}

/** Windows has named pipes, which lie in no folder and end with their process. */
async function findAddress(userData: string, shortcuts: string): Promise<string> {
  const folder = resolve(userData);
  if (isOnWindows) return `\\\\.\\pipe\\quorvel-${createHash("sha256").update(folder.toLowerCase()).digest("hex")}`;
  // A socket's address has room for some 100 characters only: reach the folder by a short link.
  await symlink(folder, join(shortcuts, "data"));
  return join(shortcuts, "data", "instance.sock");
}

/** Lets one start after the other look for a running instance: two at the same moment would both find none. */
async function passGate(gate: string): Promise<() => Promise<void>> {
  const shutGate = () =>
    mkdir(gate).then(
      () => true,
      () => false,
    );
  for (let waited = 0; waited < GATE_MS && !(await shutGate()); waited += GATE_PAUSE_MS) await wait(GATE_PAUSE_MS);
  return () => rm(gate, { recursive: true, force: true });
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
