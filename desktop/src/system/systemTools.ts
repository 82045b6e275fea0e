import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { win32 } from "node:path";
import { promisify } from "node:util";

const TIME_LIMIT_MS = 8000;
const MAX_OUTPUT_BYTES = 65_536;

export type SystemTool = "reg.exe" | "osascript" | "xdg-mime";

/** Where the system keeps its tools. They are never looked for elsewhere: others can write to the folders of a path. */
function placesOf(name: SystemTool, settings: NodeJS.ProcessEnv): string[] {
  switch (name) {
    case "reg.exe":
      return [win32.join(settings.SystemRoot || "C:\\Windows", "System32", name)];
    case "osascript":
      return ["/usr/bin/osascript"];
    case "xdg-mime":
      return ["/usr/bin/xdg-mime", "/usr/local/bin/xdg-mime"];
  }
}

/** The tool's full path; null when the system lacks it. A development run may put another program in its place. */
export function findSystemTool(name: SystemTool, isPackaged: boolean, settings = process.env): string | null {
  const replaced = settings[`QUORVEL_PDF_TOOL_${name.replace(/\W/g, "_").toUpperCase()}`];
  if (!isPackaged && replaced) return replaced;
  return placesOf(name, settings).find((path) => existsSync(path)) ?? null;
}

/** Gives what the tool printed. Fails when it is missing, fails, takes too long or prints too much. */
export async function runSystemTool(name: SystemTool, args: string[], isPackaged: boolean): Promise<string> {
  const tool = findSystemTool(name, isPackaged);
  if (!tool) throw new Error(`${name} was not found in a system folder`);
  const limits = { timeout: TIME_LIMIT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
  return (await promisify(execFile)(tool, args, limits)).stdout;
}
