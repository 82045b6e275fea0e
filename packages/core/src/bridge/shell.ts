import type { PageNumber } from "../pageCounting";
import type { ThemePrefs } from "../theme/prefs";
import type { FileToken } from "./files";

export interface DesktopInfo {
  /** The host's platform name: "win32", "darwin", "linux", or "" when the shell did not answer. */
  platform: string;
  /** `overlay` when the page's application bar is the title bar. */
  frame: "overlay" | "native";
  /** Whether the application runs from its source. */
  dev: boolean;
  version: string;
}

export interface DesktopSettings {
  theme: ThemePrefs | null;
}

/** The shell's answer to the start message; a refused one is empty. */
export interface StartReply {
  info?: DesktopInfo;
  settings?: DesktopSettings;
  /** Whether a drawing follows as soon as the page can open it. */
  opensDrawing?: boolean;
  /** How that drawing looked when it was opened last, if its file is still the same. */
  keptSheet?: KeptSheet;
  /** What the last run put into the page's storage, by key, when it ended in a crash. */
  choices?: Readonly<Record<string, string>>;
}

/** How the page showed a drawing's first sheet. */
export interface KeptSheet {
  /** The drawing's name and the digest of its file. */
  readonly name: string;
  readonly digest: string;
  /** In the page's own words. */
  readonly look: string;
}

/** The colours of the window buttons and of the bar that they stand on. */
export interface BarColours {
  color: string;
  symbolColor: string;
}

/** What the page reports after every change of its tabs. */
export interface ShellState {
  /** The active drawing's name, or "". */
  active: string;
  dirty: boolean;
  /** The names of the drawings with unsaved markups. */
  unsaved: string[];
  /** What would be lost if the window closed, beside unsaved markups: a sentence for each. */
  unfinished?: string[];
  /**
   * The files of the drawings that have one: of all, in the order of their tabs and with the pages that they show, of the active
   * one, of those with unsaved markups, and of those that were left before their markups and drafts were read.
   */
  files?: {
    open: { token: FileToken; page: PageNumber }[];
    active: FileToken[];
    unsaved: FileToken[];
    unread: FileToken[];
  };
  /** The files of big drawings, which are read while they are open, with the digests of their states. */
  readByParts?: { token: FileToken; digest: string }[];
}

export type UpdateStatus =
  | { kind: "idle" | "checking" | "none" }
  | { kind: "downloading"; version: string; percent: number }
  | { kind: "ready"; version: string; canRestart: boolean }
  | { kind: "error"; message: string };

export interface DefaultPdfStatus {
  supported: boolean;
  isDefault: boolean;
}

/** `how`: nothing was done, the system's settings page was opened, or the system was asked to change the default. */
export interface DefaultPdfChange {
  ok: boolean;
  how: "none" | "settings" | "set";
  isDefault: boolean;
}

export interface WebPageRequest {
  url: string;
  size: "A4" | "Letter" | "A3";
  landscape: boolean;
  margin: "none" | "narrow" | "normal";
  /** Whether background colours and pictures are printed. */
  backgrounds: boolean;
}

export type WebPageResult = { ok: true; bytes: Uint8Array; title: string; url: string } | { ok: false; error: string };
