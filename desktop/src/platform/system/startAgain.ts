import { spawn } from "node:child_process";

export interface StartCommand {
  readonly program: string;
  readonly args: readonly string[];
}

/** What starts this application again: with the switches of this start, without its drawings. */
export function ownStart({ argv, execArgv, execPath, env }: NodeJS.Process = process): StartCommand {
  const [, script, ...rest] = argv;
  const switches = rest.filter((part) => part.startsWith("--") && !/\.pdf$/i.test(part));
  // An AppImage's own files are gone once it has ended.
  if (env.APPIMAGE) return { program: env.APPIMAGE, args: switches };
  return { program: execPath, args: [...execArgv, script!, ...switches] };
}

/** Starts a program that goes on when this process ends. */
export function startApart({ program, args }: StartCommand, settings: Readonly<Record<string, string>> = {}): void {
  const env = { ...process.env, ...settings };
  const child = spawn(program, args, { detached: true, stdio: "ignore", windowsHide: false, env });
  child.once("error", (error) => console.error(`${program} could not be started:`, error.message));
  child.unref();
}
