import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WindowOptions } from "../desktopHost";
import { HOST_PATHS, SERVED_HOST, SERVED_ORIGIN } from "../pages/addresses";

/** What keeps the browser to the one page: no greeting, no services of its own, no files of others. */
const QUIET_SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--test-type", // no warning bar about the switches below
  "--password-store=basic",
  "--disable-extensions",
  "--disable-sync",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-domain-reliability",
  "--disable-breakpad",
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication",
];

/** The browser's command line for the application window. */
export function windowSwitches(profile: string, port: number, { bounds }: WindowOptions): string[] {
  const hasPlace = bounds.x !== undefined && bounds.y !== undefined;
  return [
    ...QUIET_SWITCHES,
    // Only as root, where the browser refuses to start with its sandbox.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    `--user-data-dir=${prepareProfile(profile)}`,
    // The page reaches this one port under our name, and nothing else anywhere.
    `--host-resolver-rules=MAP ${SERVED_HOST} 127.0.0.1:${port}, MAP * ~NOTFOUND`,
    `--window-size=${bounds.width},${bounds.height}`,
    ...(hasPlace ? [`--window-position=${bounds.x},${bounds.y}`] : []),
    `--app=${SERVED_ORIGIN}${HOST_PATHS.start}`,
  ];
}

/** Gives a new profile its settings; the browser keeps them from then on. */
function prepareProfile(profile: string): string {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  if (existsSync(file)) return profile;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify({ browser: { enable_spellchecking: false } }));
  return profile;
}
