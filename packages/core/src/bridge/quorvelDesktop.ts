import type { PageRequests, ShellMessages } from "./channels";
import type { ShellAction } from "./commands";
import type { FileToken } from "./files";
import type { BarColours, DesktopInfo, DesktopSettings, ShellState } from "./shell";
import type { LockUpdate, SignRequest, SignResult } from "./signing";

/** Asks the shell over one channel. */
type Ask<Channel extends keyof PageRequests> = (
  ...args: Parameters<PageRequests[Channel]>
) => Promise<ReturnType<PageRequests[Channel]>>;

/** Adds a listener for one of the shell's messages. */
type Listen<Channel extends keyof ShellMessages> = (listener: (...args: ShellMessages[Channel]) => void) => void;

/** Saved search indexes of the folder that a picked file lies in. */
export interface FolderIndex {
  load(file: File): Promise<string | null>;
  save(file: File, text: string): Promise<boolean>;
}

/** The object that the shell puts on the page's window. A page in an ordinary browser has none. */
export interface QuorvelDesktop {
  readonly version: 1;
  readonly info: Readonly<DesktopInfo>;
  readonly settings: Readonly<DesktopSettings>;
  saveSettings(patch: Partial<DesktopSettings>): void;
  setTheme(mode: string, colours: BarColours): void;
  shell(action: ShellAction): void;
  recentFiles: Ask<"desktop:recent">;
  onRecent: Listen<"desktop:recent">;
  openRecent(key: string): void;
  openDialog(): void;
  /** Opens a picked or dropped file from the disk; false for a file that the page made itself. */
  openPicked(file: File): boolean;
  /** At most 32 MiB a read, clipped at the file's end; null for a refused or failed read, and for a file that changed. */
  readRange: Ask<"desktop:read-range">;
  save: Ask<"desktop:save">;
  appendUpdate: Ask<"desktop:append-update">;
  /** The dialog opens in the folder of `near`. Null when the person cancelled, or was told why it can't be written. */
  saveAs: Ask<"desktop:save-as">;
  streamSave: {
    begin: Ask<"desktop:stream-save-begin">;
    append: Ask<"desktop:stream-save-append">;
    end: Ask<"desktop:stream-save-end">;
    abort: Ask<"desktop:stream-save-abort">;
  };
  reportState(state: ShellState): void;
  onOpen: Listen<"desktop:open">;
  onCommand: Listen<"desktop:command">;
  /** The handler saves everything; the shell closes the window only when it resolves to true. */
  onSaveAll(handler: () => Promise<boolean>): void;
  onUpdate: Listen<"desktop:update">;
  restartToUpdate(): void;
  /** Tells the shell that the page can open drawings. */
  ready(): void;
  /** `lock` encrypts the update of an encrypted drawing, since only the page holds the file's key. */
  signPdf(request: SignRequest, lock?: LockUpdate): Promise<SignResult>;
  readonly signsEncrypted: true;
  listCertificates: Ask<"desktop:list-certificates">;
  printWebPage: Ask<"desktop:web-page">;
  batesIndex: FolderIndex;
  catalogIndex: FolderIndex;
  folderOut: {
    write: Ask<"desktop:folder-write">;
    begin: Ask<"desktop:folder-begin">;
    put: Ask<"desktop:folder-put">;
    end: Ask<"desktop:folder-end">;
    abort: Ask<"desktop:folder-abort">;
  };
  sideFolder: {
    pick: Ask<"desktop:side-pick">;
    list: Ask<"desktop:side-list">;
    size: Ask<"desktop:side-size">;
    read: Ask<"desktop:side-read">;
    write: Ask<"desktop:side-write">;
    /** Takes the place of the listener before it. */
    onChanged: Listen<"desktop:side-changed">;
    stop(): void;
  };
  siblings: {
    list: Ask<"desktop:siblings-list">;
    open(token: FileToken, name: string): void;
  };
  setMembers: {
    read(setFile: File, relativePath: string, probe?: boolean): Promise<Uint8Array | null>;
  };
  digitalIds: {
    list: Ask<"desktop:ids-list">;
    add: Ask<"desktop:ids-add">;
    certificate: Ask<"desktop:ids-certificate">;
    remove: Ask<"desktop:ids-remove">;
    openEnvelopes: Ask<"desktop:ids-open-envelopes">;
  };
  isDefaultPdfApp: Ask<"desktop:default-pdf-status">;
  makeDefaultPdfApp: Ask<"desktop:default-pdf-make">;
  /** Clears what the page's own renderer keeps in its caches. */
  relieveMemory(): void;
}

declare global {
  interface Window {
    quorvelDesktop?: QuorvelDesktop;
  }
}
