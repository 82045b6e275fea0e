import { chmodSync, closeSync, copyFileSync, fsyncSync, openSync, realpathSync, renameSync, rmSync } from "node:fs";
import { hiddenScript, powerShellPath } from "../system/powerShell";
import { type StartCommand, startApart } from "../system/startAgain";

export interface Installation {
  /** The file that was downloaded. */
  readonly update: string;
  /** Without a question to the person. */
  readonly silent: boolean;
  /** What starts the application afterwards; null when it stays closed. */
  readonly next: StartCommand | null;
}

/** Puts a new AppImage into the place of the one that runs, in one step: there is always a whole one. */
export function replaceAppImage({ update, next }: Installation, appImage: string): void {
  const target = realpathSync(appImage);
  const copy = `${target}.new`;
  try {
    copyFileSync(update, copy);
    chmodSync(copy, 0o755);
    const file = openSync(copy, "r+");
    fsyncSync(file);
    closeSync(file);
    renameSync(copy, target);
  } finally {
    rmSync(copy, { force: true });
  }
  if (next) startApart(next);
}

/**
 * Waits for the application to end, since Windows replaces no program that runs. Paths come as settings, never as a part
 * of the script.
 */
const INSTALL_SCRIPT = `Wait-Process -Id $env:QUORVEL_UPDATE_AFTER -Timeout 60 -ErrorAction SilentlyContinue
try {
  $installer = [Diagnostics.Process]::Start($env:QUORVEL_UPDATE_INSTALLER, $env:QUORVEL_UPDATE_SWITCHES)
  $installer.WaitForExit()
} finally {
  if ($env:QUORVEL_UPDATE_NEXT) {
    [void][Diagnostics.Process]::Start($env:QUORVEL_UPDATE_NEXT, $env:QUORVEL_UPDATE_NEXT_ARGUMENTS)
  }
}`;

/** Has Windows run the installer once this process has ended. */
export function runInstaller(
  { update, silent, next }: Installation,
  start = startApart,
  program = powerShellPath(),
): void {
  start(
    { program, args: hiddenScript(INSTALL_SCRIPT) },
    {
      QUORVEL_UPDATE_AFTER: String(process.pid),
      QUORVEL_UPDATE_INSTALLER: update,
      QUORVEL_UPDATE_SWITCHES: silent ? "/S" : "",
      QUORVEL_UPDATE_NEXT: next?.program ?? "",
      QUORVEL_UPDATE_NEXT_ARGUMENTS: (next?.args ?? []).map((arg) => `"${arg}"`).join(" "),
    },
  );
}
