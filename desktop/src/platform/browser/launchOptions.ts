import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Size } from "@quorvel/core/geometry/geometry";
import { isPlainObject } from "@quorvel/core/plainObject";
import { crc32 } from "@quorvel/core/zip/crc32";
import type { HiddenPageOptions, WindowOptions } from "../desktopHost";
import { SERVED_HOST, SERVED_ORIGIN, START_PAGE } from "../pages/addresses";
import { DESKTOP_NAME } from "../system/desktopEntry";

/** What keeps the browser to the one page: no greeting, no services of its own, no files of others. */
const QUIET_SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--test-type", // no warning bar about the switches below
  "--password-store=basic",
  `--class=${DESKTOP_NAME}`, // by which a Linux desktop finds the application's entry, and its icon
  "--disable-extensions",
  "--disable-sync",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-domain-reliability",
  "--disable-breakpad",
  // The last one reads scripts aside, and there it compiles them anew although they are kept compiled.
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,BackgroundResourceFetch",
  // Calls between browsers take no notice of the rules for addresses; without a proxy they now reach nobody.
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
];

export interface WindowStart {
  /** The browser's own folder for this user. */
  readonly profile: string;
  /** The file of this program, which is another one after each build. */
  readonly program: string;
  /** Where this process serves the page. */
  readonly port: number;
  readonly bounds: WindowOptions["bounds"];
}

/** The browser's command line for the application window. */
export function windowSwitches({ profile, program, port, bounds }: WindowStart): string[] {
  const hasPlace = bounds.x !== undefined && bounds.y !== undefined;
  prepareProfile(profile);
  return [
    ...sharedSwitches(profile, bounds),
    `--disk-cache-dir=${keptFilesFolder(join(profile, "kept-files"), program)}`,
    // The page reaches this one port under our name, and nothing else anywhere.
    `--host-resolver-rules=MAP ${SERVED_HOST} 127.0.0.1:${port}, MAP * ~NOTFOUND`,
    ...(hasPlace ? [`--window-position=${bounds.x},${bounds.y}`] : []),
    `--app=${SERVED_ORIGIN}${START_PAGE}`,
  ];
}

/** The command line of a browser that shows one page, and reaches nothing at all. */
export function lonelyWindowSwitches(profile: string, url: string, size: Size): string[] {
  return [...sharedSwitches(profile, size), "--host-resolver-rules=MAP * ~NOTFOUND", `--app=${url}`];
}

/** The command line of a browser without a window, which reaches a proxy of ours and nothing else. */
export function hiddenPageSwitches(profile: string, { size, proxyPort }: HiddenPageOptions): string[] {
  return [
    ...sharedSwitches(profile, size),
    "--headless=new",
    "--incognito",
    "--mute-audio",
    "--disable-background-timer-throttling",
    `--proxy-server=http://127.0.0.1:${proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
    "about:blank",
  ];
}

/** What every browser that we start is told. */
export function sharedSwitches(profile: string, { width, height }: Size): string[] {
  return [
    ...QUIET_SWITCHES,
    // Only as root, where the browser refuses to start with its sandbox.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    `--user-data-dir=${profile}`,
    `--window-size=${width},${height}`,
  ];
}

/**
 * Where the browser keeps the page's files, each with the headers that it came with. Every build of this program has a
 * folder of its own: the same file may come with other headers from the next.
 */
function keptFilesFolder(parent: string, program: string): string {
  const build = crc32(readFileSync(program)).toString(16); // to load Node's own hashes would take longer than all else here
  const others = existsSync(parent) ? readdirSync(parent).filter((name) => name !== build) : [];
  try {
    for (const name of others) rmSync(join(parent, name), { recursive: true });
  } catch {
    // A browser that is just ending may still hold them. They go with the next start.
  }
  return join(parent, build);
}

/** What the browser notes of the pages it showed. Their titles name drawings. */
const HISTORY_FILES = [
  "History",
  "History-journal",
  "Sessions",
  "Sessions_Encrypted",
  "Shortcuts",
  "Shortcuts-journal",
  "Top Sites",
  "Top Sites-journal",
  "Visited Links",
];

export function forgetHistory(profile: string): void {
  for (const name of HISTORY_FILES) rmSync(join(profile, "Default", name), { recursive: true, force: true });
}

/** Gives the profile its settings. An earlier run may have been killed before it could forget. */
function prepareProfile(profile: string): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  forgetHistory(profile);
  const settings = readSettings(file);
  const merge = (name: string, members: object) => ({ ...(settings[name] as object | undefined), ...members });
  const ours = {
    browser: merge("browser", { enable_spellchecking: false }),
    history: merge("history", { saving_disabled: true }),
    // The browser's own list of downloads would lie over the page, and name each by a number.
    download_bubble: merge("download_bubble", { partial_view_enabled: false }),
    // It would offer to keep the passwords of drawings and certificates, and keep what is typed.
    credentials_enable_service: false,
    autofill: merge("autofill", { profile_enabled: false, credit_card_enabled: false }),
  };
  writeFileSync(file, JSON.stringify({ ...settings, ...ours }));
  // Its own Ctrl+S, which no page hears of while the list of a dropdown is open, would save the page in place of the drawing.
  const shared = join(profile, "Local State");
  writeFileSync(shared, JSON.stringify({ ...readSettings(shared), select_file_dialogs: { allowed: false } }));
}

function readSettings(file: string): { readonly [name: string]: unknown } {
  try {
    const settings: unknown = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
    return isPlainObject(settings) ? settings : {};
  } catch {
    return {}; // the browser, too, begins anew with a damaged file
  }
}
