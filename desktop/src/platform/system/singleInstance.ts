import { existsSync, mkdirSync, mkdtempSync, rmdirSync, rmSync, symlinkSync, unlinkSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** What a second start hands to the first. */
interface StartRequest {
  argv: string[];
  workingFolder: string;
}

/** A start that was handed over. */
export interface OtherStart extends StartRequest {
  /** Lets it end. When this instance ends before, that start opens its drawings itself. */
  taken(): void;
}

const isOnWindows = process.platform === "win32";

/** Longer than any command line. */
const MAX_REQUEST_CHARACTERS = 64 * 1024 ** 2;

/** The least that systems have room for is 104, with a mark at the end. */
const MOST_ADDRESS_BYTES = 100;

/** A gate that stays shut for longer was left by a start that was killed. */
const GATE_MS = 3000;
const GATE_PAUSE_MS = 20;
/** A running instance hears a start at once, unless it hangs. */
const ANSWER_MS = 10_000;

/** The running instance's answers to a start: the first tells only that it goes on. */
const HEARD = "heard ";
const TAKEN = "taken";

/** What makes this process the one instance. Further starts hand it their drawings, and end once it has taken them. */
export class InstanceLock {
  readonly #server = createServer((socket) => this.#hear(socket));
  /** The starts that haven't ended yet: null for those that were handed over. */
  readonly #starts = new Map<Socket, StartRequest | null>();
  #take: ((start: OtherStart) => void) | null = null;

  listen(address: string): Promise<this> {
    return new Promise((resolve, reject) => {
      this.#server.once("error", reject).listen(address, () => resolve(this));
    });
  }

  /** Gives every further start to `take`, those that wait first. With null they wait. */
  takeStarts(take: ((start: OtherStart) => void) | null): void {
    this.#take = take;
    this.#handOver();
  }

  /** Lets another process be the instance: one of the starts that aren't taken, or the next. */
  release(): void {
    this.#server.close();
    for (const socket of this.#starts.keys()) socket.destroy();
  }

  #hear(socket: Socket): void {
    let text = "";
    socket.on("error", () => {}); // the other start went away: nothing to open
    socket.once("close", () => this.#starts.delete(socket));
    socket.setEncoding("utf8").on("data", (part) => {
      text += part;
      if (!text.endsWith("\n") && text.length <= MAX_REQUEST_CHARACTERS) return;
      const start = parseStart(text);
      if (!start || !this.#server.listening) return void socket.destroy();
      socket.write(HEARD);
      this.#starts.set(socket, start);
      this.#handOver();
    });
  }

  #handOver(): void {
    for (const [socket, start] of this.#starts) {
      if (!start || !this.#take) continue;
      this.#starts.set(socket, null);
      this.#take({ ...start, taken: () => socket.end(TAKEN) });
    }
  }
}

/** Makes this process the one instance for the user-data folder. Null when another one has taken this start instead. */
export async function takeInstanceLock(userData: string, start: StartRequest): Promise<InstanceLock | null> {
  // The window waits for these steps, and each takes far longer when it is handed to another thread.
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  for (;;) {
    const found = await lockOrReach(userData);
    if (found instanceof InstanceLock) return found;
    if (await handOver(found, start)) return null;
    // That instance ended first. Whoever comes next to the lock is the new one.
  }
}

/** The lock, or a line to the instance that has it. */
async function lockOrReach(userData: string): Promise<InstanceLock | Socket> {
  const openGate = await passGate(join(userData, "starting"));
  try {
    if (isOnWindows) {
      const pipe = await pipeName(userData);
      return (await reach(pipe)) ?? (await new InstanceLock().listen(pipe));
    }
    const socket = join(userData, "instance.sock");
    return await withShortAddress(socket, async (address) => {
      const running = existsSync(socket) ? await reach(address) : null;
      if (running) return running;
      rmSync(socket, { force: true }); // left by an instance that was killed; one that ends takes it away itself
      return new InstanceLock().listen(address);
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

/** Null when nobody listens. */
function reach(address: string): Promise<Socket | null> {
  return new Promise((resolve) => {
    const socket = connect(address, () => resolve(socket));
    socket.on("error", () => resolve(null));
  });
}

/** False when the running instance ended before it took the start. Fails when it hangs. */
function handOver(running: Socket, start: StartRequest): Promise<boolean> {
  return new Promise((resolve, reject) => {
    let answer = "";
    running.setTimeout(ANSWER_MS, () => {
      reject(new Error("The application is running already, but it doesn't answer. End it, and start it again."));
      running.destroy();
    });
    running.setEncoding("utf8").on("data", (part) => {
      answer += part;
      running.setTimeout(0); // it may be starting itself, or have a question for the person first
    });
    running.once("close", () => resolve(answer.endsWith(TAKEN)));
    running.write(`${JSON.stringify(start)}\n`);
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
