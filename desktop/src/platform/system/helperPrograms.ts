import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

/** The full path of the first of these programs that PATH holds, or null. */
export function findProgram(...names: string[]): string | null {
  const folders = (process.env.PATH ?? "").split(delimiter).filter(isAbsolute);
  for (const folder of folders) {
    const path = names.map((name) => join(folder, name)).find(isExecutable);
    if (path) return path;
  }
  return null;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export interface ToolResult {
  /** Null when a signal ended the tool. */
  code: number | null;
  output: string;
}

/** Runs a program to its end, or until it is told to end. Rejects only when it can't be started. */
export type RunTool = (program: string, args: string[], input?: string, until?: AbortSignal) => Promise<ToolResult>;

export const runTool: RunTool = (program, args, input, until) =>
  new Promise((resolve, reject) => {
    const child = startHelper(program, args);
    until?.addEventListener("abort", () => child.kill());
    let output = "";
    child.stdout?.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    child.once("error", reject);
    child.once("close", (code) => resolve({ code, output }));
    child.stdin?.on("error", () => {}); // a tool that doesn't read its input
    child.stdin?.end(input);
  });

const running = new Set<ChildProcess>();

/** Starts a program that ends with this process, even when this process is killed. */
function startHelper(program: string, args: string[]): ChildProcess {
  const setpriv = process.platform === "linux" ? findProgram("setpriv") : null;
  const [command, ...rest] = setpriv ? [setpriv, "--pdeathsig", "TERM", "--", program, ...args] : [program, ...args];
  const child = spawn(command!, rest, { stdio: ["pipe", "pipe", "ignore"] });
  running.add(child);
  child.once("exit", () => running.delete(child));
  return child;
}

/** Ends the programs that still run. */
export function stopHelpers(): void {
  for (const child of running) child.kill();
}
