import type {
  AppendResult,
  FileState,
  FileToken,
  KeptSet,
  NamedBytes,
  OpenedFile,
  PickedFile,
  RecentFile,
  SavedAs,
  SaveKind,
  SaveResult,
} from "./files";
import type { MenuCommand, ShellAction } from "./menuCommands";
import type {
  BarColours,
  DefaultPdfChange,
  DefaultPdfStatus,
  DesktopSettings,
  ShellState,
  StartReply,
  UpdateStatus,
  WebPageRequest,
  WebPageResult,
} from "./shell";
import type { AddedId, DigitalIdList, OpenedEnvelope, SignRequest, SignResult, StoreCertificate } from "./signing";

/** The one message that the page waits for while it loads. */
export const START_CHANNEL = "desktop:start";
export type AnswerStart = () => StartReply;

/** Messages from the page that have no reply. The shell checks every argument before it acts. */
export interface PageMessages {
  "desktop:ready": [];
  "desktop:save-settings": [patch: Partial<DesktopSettings>];
  /** What the page has just put into its storage, for the next start after a crash. */
  "desktop:keep-choice": [key: string, text: string];
  "desktop:set-theme": [mode: string, colours: BarColours];
  "desktop:shell": [action: ShellAction];
  "desktop:open-recent": [key: string];
  "desktop:open-dialog": [];
  "desktop:open-picked": [file: PickedFile];
  /** Opens a file that the shell has named to the page in this run. */
  "desktop:open-known": [token: FileToken];
  /** The drawing set that is open, for the next page after a crash; null when none is. */
  "desktop:keep-set": [text: string | null, files: (FileToken | null)[]];
  "desktop:state": [state: ShellState];
  /** How the first sheet of the file of `seen` looks, for the next start with it. */
  "desktop:keep-sheet": [token: FileToken, seen: FileState, look: string];
  "desktop:save-all-done": [id: number, ok: boolean];
  "desktop:update-restart": [];
  "desktop:lock-reply": [callId: string, bytes: Uint8Array | null, error: string | null];
  "desktop:side-stop": [];
  "desktop:siblings-open": [token: FileToken, name: string];
  "desktop:set-member-open": [setFile: PickedFile, relativePath: string];
}

/** Requests of the page: their arguments and the shell's reply. */
export interface PageRequests {
  "desktop:recent": () => RecentFile[];
  /**
   * Reads the file of `seen`, and what was appended to it since. Once another one lies there, the former can be read for
   * as long as the shell holds it. Null when the read fails. At most 32 MiB a read, clipped at the file's end.
   */
  "desktop:read-range": (token: FileToken, start: number, length: number, seen: FileState) => Uint8Array | null;
  /** Replaces the file of `seen`; without one it writes a new file where none is. */
  "desktop:save": (token: FileToken, bytes: Uint8Array, seen: FileState | null) => SaveResult;
  /**
   * Adds to the file of `seen`. `expectedSize` is the size that the update was made for: that of the file, or a smaller
   * one when its end broke off, which the update then takes the place of. An empty update asks whether the file is there.
   */
  "desktop:append-update": (
    token: FileToken,
    expectedSize: number,
    bytes: Uint8Array,
    seen: FileState | null,
  ) => AppendResult;
  /**
   * The dialog opens in the folder of `near`, which can't be replaced if the new file `lacks` hidden markups that it has. Null
   * when the person cancelled, or was told why it can't be written.
   */
  "desktop:save-as": (
    bytes: Uint8Array,
    suggestedName: string,
    kind: SaveKind,
    near: FileToken | null,
    lacksHidden?: boolean,
  ) => SavedAs | null;
  /** A file that is written part by part: a combined one, which opens when it is whole, or a copy of an open drawing. */
  "desktop:stream-save-begin": (
    suggestedName: string,
    near: FileToken | null,
    isOpen?: boolean,
  ) => { id: string; name: string } | null;
  "desktop:stream-save-append": (id: string, part: Uint8Array) => boolean;
  "desktop:stream-save-end": (id: string, isOpen?: boolean) => SavedAs | null;
  "desktop:stream-save-abort": (id: string) => void;
  "desktop:ids-list": () => DigitalIdList;
  "desktop:ids-add": (bytes: Uint8Array, password: string) => AddedId;
  "desktop:ids-certificate": (id: string) => Uint8Array | null;
  "desktop:ids-remove": (id: string) => boolean;
  "desktop:ids-open-envelopes": (id: string, envelopes: Uint8Array[]) => OpenedEnvelope;
  "desktop:sign-pdf": (request: SignRequest, callId?: string) => SignResult;
  "desktop:list-certificates": () => StoreCertificate[];
  "desktop:default-pdf-status": () => DefaultPdfStatus;
  "desktop:default-pdf-make": () => DefaultPdfChange;
  "desktop:web-page": (request: WebPageRequest) => WebPageResult;
  "desktop:bates-index-load": (picked: PickedFile, relativePath: string) => string | null;
  "desktop:bates-index-save": (picked: PickedFile, relativePath: string, text: string) => boolean;
  "desktop:catalog-index-load": (picked: PickedFile, relativePath: string) => string | null;
  "desktop:catalog-index-save": (picked: PickedFile, relativePath: string, text: string) => boolean;
  /** Answers a probe with an empty byte array when the member may be read. */
  "desktop:set-member-read": (setFile: PickedFile, relativePath: string, probe: boolean) => Uint8Array | null;
  /** The files of these names in the folder of a set file and in those below it, with their paths from there. */
  "desktop:set-member-find": (setFile: PickedFile, names: string[]) => { path: string; size: number }[];
  /** What a picked drawing is called once it is open, or the one that a picked set file names; null for any other file. */
  "desktop:token-of": (picked: PickedFile, setMember: string | null) => FileToken | null;
  /** Whether the file that had this token, perhaps in an earlier run, still lies where it did. */
  "desktop:has-file": (token: FileToken) => boolean;
  /** Whether somebody else has written the file since the page saw it in that state. */
  "desktop:has-changed": (token: FileToken, seen: FileState) => boolean;
  "desktop:kept-set": () => KeptSet | null;
  /** Null when no folder was chosen. Fewer names than files when writing failed, which the person was told. */
  "desktop:folder-write": (files: NamedBytes[], title: string) => { folder: string; written: string[] } | null;
  "desktop:folder-begin": (title: string) => { folder: string; swept?: number } | null;
  "desktop:folder-put": (name: string, bytes: Uint8Array) => { name: string } | { error: string } | null;
  "desktop:folder-end": () => void;
  "desktop:folder-abort": () => void;
  /** Whether the folder that the person chose holds the drawing; null when they chose none. */
  "desktop:side-pick": (pdfName: string) => boolean | null;
  "desktop:side-list": () => string[];
  /** This one, `side-read` and `side-write` reject when the shell refuses them. */
  "desktop:side-size": (name: string) => number;
  "desktop:side-read": (name: string) => string;
  "desktop:side-write": (name: string, text: string) => void;
  "desktop:siblings-list": (token: FileToken) => string[];
}

/** Messages from the shell to the page. */
export interface ShellMessages {
  "desktop:recent": [files: RecentFile[]];
  "desktop:open": [file: OpenedFile];
  /** The file can't be read, which the person was told. */
  "desktop:open-failed": [token: FileToken];
  "desktop:save-all": [id: number];
  /** Answered like `save-all`. */
  "desktop:discard-all": [id: number];
  /** Answered like `save-all`. */
  "desktop:keep-all": [id: number];
  /** The window is about to close: the page reports its drawings anew, with what is being typed. */
  "desktop:report": [];
  "desktop:command": [command: MenuCommand];
  "desktop:update": [status: UpdateStatus];
  "desktop:lock-request": [callId: string, unsigned: Uint8Array];
  "desktop:side-changed": [];
  /** The person didn't want a file that the page had made. */
  "desktop:not-saved": [name: string];
}

export type PageMessageChannel = keyof PageMessages;
export type PageRequestChannel = keyof PageRequests;
export type ShellMessageChannel = keyof ShellMessages;

const NOT_ALLOWED = { ok: false, error: "Not allowed." } as const;

function reject(): never {
  throw new Error("refused");
}

/** What a request gets that doesn't come from the application's own page. Every request has its own here. */
export const REFUSALS: { readonly [Channel in PageRequestChannel]: () => ReturnType<PageRequests[Channel]> } = {
  "desktop:recent": () => [],
  "desktop:read-range": () => null,
  "desktop:save": () => NOT_ALLOWED,
  "desktop:append-update": () => NOT_ALLOWED,
  "desktop:save-as": () => null,
  "desktop:stream-save-begin": () => null,
  "desktop:stream-save-append": () => false,
  "desktop:stream-save-end": () => null,
  "desktop:stream-save-abort": () => {},
  "desktop:ids-list": () => ({ ids: [], persistent: false }),
  "desktop:ids-add": () => NOT_ALLOWED,
  "desktop:ids-certificate": () => null,
  "desktop:ids-remove": () => false,
  "desktop:ids-open-envelopes": () => ({ ok: false, reason: "input" }),
  "desktop:sign-pdf": () => ({ ...NOT_ALLOWED, code: "other" }),
  "desktop:list-certificates": () => [],
  "desktop:default-pdf-status": () => ({ supported: false, isDefault: false }),
  "desktop:default-pdf-make": () => ({ ok: false, how: "none", isDefault: false }),
  "desktop:web-page": () => NOT_ALLOWED,
  "desktop:bates-index-load": () => null,
  "desktop:bates-index-save": () => false,
  "desktop:catalog-index-load": () => null,
  "desktop:catalog-index-save": () => false,
  "desktop:set-member-read": () => null,
  "desktop:set-member-find": () => [],
  "desktop:token-of": () => null,
  "desktop:has-file": () => true,
  "desktop:has-changed": () => false,
  "desktop:kept-set": () => null,
  "desktop:folder-write": () => null,
  "desktop:folder-begin": () => null,
  "desktop:folder-put": () => null,
  "desktop:folder-end": () => {},
  "desktop:folder-abort": () => {},
  "desktop:side-pick": () => false,
  "desktop:side-list": () => [],
  "desktop:side-size": reject,
  "desktop:side-read": reject,
  "desktop:side-write": reject,
  "desktop:siblings-list": () => [],
};

interface CallTable {
  readonly [name: string]: PageMessageChannel | PageRequestChannel | ShellMessageChannel | CallTable;
}

/**
 * The calls of the page's `quorvelDesktop` that pass on what they are given. Those whose names begin with "on" add a
 * listener for one of the shell's messages; the others send a message, or a request and give its reply.
 */
export const PAGE_CALLS = {
  saveSettings: "desktop:save-settings",
  keepChoice: "desktop:keep-choice",
  setTheme: "desktop:set-theme",
  shell: "desktop:shell",
  recentFiles: "desktop:recent",
  onRecent: "desktop:recent",
  openRecent: "desktop:open-recent",
  openDialog: "desktop:open-dialog",
  hasFile: "desktop:has-file",
  hasChanged: "desktop:has-changed",
  openKnown: "desktop:open-known",
  keepSet: "desktop:keep-set",
  keptSet: "desktop:kept-set",
  readRange: "desktop:read-range",
  save: "desktop:save",
  appendUpdate: "desktop:append-update",
  saveAs: "desktop:save-as",
  streamSave: {
    begin: "desktop:stream-save-begin",
    append: "desktop:stream-save-append",
    end: "desktop:stream-save-end",
    abort: "desktop:stream-save-abort",
  },
  reportState: "desktop:state",
  keepSheet: "desktop:keep-sheet",
  onOpen: "desktop:open",
  onOpenFailed: "desktop:open-failed",
  onReport: "desktop:report",
  onCommand: "desktop:command",
  onUpdate: "desktop:update",
  onNotSaved: "desktop:not-saved",
  restartToUpdate: "desktop:update-restart",
  /** Tells the shell that the page can open drawings. */
  ready: "desktop:ready",
  listCertificates: "desktop:list-certificates",
  printWebPage: "desktop:web-page",
  folderOut: {
    write: "desktop:folder-write",
    begin: "desktop:folder-begin",
    put: "desktop:folder-put",
    end: "desktop:folder-end",
    abort: "desktop:folder-abort",
  },
  sideFolder: {
    pick: "desktop:side-pick",
    list: "desktop:side-list",
    size: "desktop:side-size",
    read: "desktop:side-read",
    write: "desktop:side-write",
    stop: "desktop:side-stop",
  },
  siblings: {
    list: "desktop:siblings-list",
    open: "desktop:siblings-open",
  },
  digitalIds: {
    list: "desktop:ids-list",
    add: "desktop:ids-add",
    certificate: "desktop:ids-certificate",
    remove: "desktop:ids-remove",
    openEnvelopes: "desktop:ids-open-envelopes",
  },
  isDefaultPdfApp: "desktop:default-pdf-status",
  makeDefaultPdfApp: "desktop:default-pdf-make",
} as const satisfies CallTable;

type Ask<Channel extends PageRequestChannel> = (
  ...args: Parameters<PageRequests[Channel]>
) => Promise<ReturnType<PageRequests[Channel]>>;

type Tell<Channel extends PageMessageChannel> = (...args: PageMessages[Channel]) => void;

export type Listen<Channel extends ShellMessageChannel> = (listener: (...args: ShellMessages[Channel]) => void) => void;

/** The functions that a table of calls stands for. */
export type CallsOf<Table> = {
  [Name in keyof Table]: Table[Name] extends string ? CallOf<Name, Table[Name]> : CallsOf<Table[Name]>;
};

type CallOf<Name, Channel> = Name extends `on${string}`
  ? Listen<Channel & ShellMessageChannel>
  : Channel extends PageRequestChannel
    ? Ask<Channel>
    : Tell<Channel & PageMessageChannel>;
