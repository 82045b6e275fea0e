import type { CallsOf, Listen, PAGE_CALLS } from "./channels";
import type { FileToken } from "./files";
import type { DesktopInfo, DesktopSettings, KeptSheet } from "./shell";
import type { LockUpdate, SignRequest, SignResult } from "./signing";

/** Saved search indexes of the folder that a picked file lies in. */
export interface FolderIndex {
  load(file: File): Promise<string | null>;
  save(file: File, text: string): Promise<boolean>;
}

type PageCalls = CallsOf<typeof PAGE_CALLS>;

/**
 * The object that the shell puts on the page's window. A page in an ordinary browser has none. Here stand the calls that
 * do more than `PAGE_CALLS` tells.
 */
export interface QuorvelDesktop extends PageCalls {
  readonly version: 1;
  readonly info: Readonly<DesktopInfo>;
  readonly settings: Readonly<DesktopSettings>;
  /** Whether the page starts with a drawing. */
  readonly opensDrawing: boolean;
  readonly keptSheet?: KeptSheet;
  /** Opens a picked or dropped file from the disk; false for a file that the page made itself. */
  openPicked(file: File): boolean;
  /** The token that a picked drawing has once it is open, or the one that a picked set file names; null for any other file. */
  tokenOf(file: File, setMember?: string): Promise<FileToken | null>;
  /** The handler saves everything; the shell closes the window only when it resolves to true. */
  onSaveAll(handler: () => Promise<boolean>): void;
  /** The window closes without saving: the handler drops what is kept for a crash. */
  onDiscardAll(handler: () => Promise<void>): void;
  /** The system ends the application: the handler writes down what the next start has to bring back. */
  onKeepAll(handler: () => Promise<void>): void;
  /** `lock` encrypts the update of an encrypted drawing, since only the page holds the file's key. */
  signPdf(request: SignRequest, lock?: LockUpdate): Promise<SignResult>;
  readonly signsEncrypted: true;
  batesIndex: FolderIndex;
  catalogIndex: FolderIndex;
  sideFolder: PageCalls["sideFolder"] & {
    /** Takes the place of the listener before it. */
    onChanged: Listen<"desktop:side-changed">;
  };
  setMembers: {
    /** Opens the drawing as its own file, so that it can be saved there. */
    open(setFile: File, relativePath: string): void;
    read(setFile: File, relativePath: string, probe?: boolean): Promise<Uint8Array | null>;
    /** Looks for files of these names below the set file's folder, too. */
    find(setFile: File, names: string[]): Promise<readonly { readonly path: string; readonly size: number }[]>;
  };
  /** Clears what the page's own renderer keeps in its caches. */
  relieveMemory(): void;
}

declare global {
  interface Window {
    quorvelDesktop?: QuorvelDesktop;
  }
}
