import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";

export interface BrowserEvent {
  method: string;
  params: Record<string, unknown>;
  /** The page that the event is about; none for the browser itself. */
  sessionId?: string;
}

export type BrowserListener = (event: BrowserEvent) => void;

interface BrowserAnswer {
  id: number;
  result?: unknown;
  error?: { message: string };
}

interface Command {
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

/** How much of the browser's own messages is kept, to tell why it ended. */
const KEPT_MESSAGES = 1500;

/**
 * A browser that obeys this process alone: commands go over a pipe that no other program can reach, and the browser
 * ends when the pipe closes, however this process ends.
 */
export class BrowserProcess {
  readonly #child: ChildProcess;
  readonly #commands = new Map<number, Command>();
  readonly #listeners = new Set<BrowserListener>();
  #lastId = 0;
  #unread = "";
  #messages = "";
  /** Resolves with the reason when the browser ends, also when it never started. */
  readonly ended: Promise<string>;

  constructor(program: string, args: string[], isDark = false) {
    this.#child = spawn(program, ["--remote-debugging-pipe", ...args], {
      // Until there is a page, a Linux window has the ground of this theme.
      env: isDark ? { ...process.env, GTK_THEME: "Adwaita:dark" } : process.env,
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    });
    const [, , messages, commands, answers] = this.#child.stdio as [null, null, Readable, Writable, Readable];
    messages.setEncoding("utf8").on("data", (text) => {
      this.#messages = (this.#messages + text).slice(-KEPT_MESSAGES);
    });
    commands.on("error", () => {}); // the browser is ending, which `ended` tells
    answers.setEncoding("utf8").on("data", (text) => this.#read(text));
    this.ended = new Promise((resolve) => {
      this.#child.once("error", (error) => resolve(error.message));
      this.#child.once("close", (code, signal) => resolve(signal ? `signal ${signal}` : `code ${code}`));
    });
    this.ended.then((reason) => this.#rejectAll(reason));
  }

  /** The last of what the browser wrote about itself. */
  get lastWords(): string {
    return this.#messages.trim();
  }

  /** Sends a command to a page, or to the browser itself without a session. */
  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#commands.set(id, { method, resolve, reject });
      (this.#child.stdio[3] as Writable).write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Ends the browser at once, whatever its pages do. */
  kill(): void {
    this.#child.kill("SIGKILL");
  }

  listen(listener: BrowserListener): void {
    this.#listeners.add(listener);
  }

  #read(text: string): void {
    const messages = (this.#unread + text).split("\0");
    this.#unread = messages.pop()!;
    for (const message of messages) this.#take(JSON.parse(message));
  }

  #take(message: BrowserAnswer | BrowserEvent): void {
    if (!("id" in message)) {
      for (const listener of this.#listeners) listener(message);
      return;
    }
    const command = this.#commands.get(message.id);
    this.#commands.delete(message.id);
    if (message.error) command?.reject(new Error(`${command.method}: ${message.error.message}`));
    else command?.resolve(message.result as never);
  }

  #rejectAll(reason: string): void {
    for (const { method, reject } of this.#commands.values())
      reject(new Error(`${method}: the browser ended (${reason})`));
    this.#commands.clear();
  }
}
