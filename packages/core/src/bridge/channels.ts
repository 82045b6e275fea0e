import type { MenuCommand, ShellAction } from "./commands";
import type {
  AppendResult,
  FileState,
  FileToken,
  NamedBytes,
  OpenedFile,
  PickedFile,
  RecentFile,
  SavedAs,
  SaveKind,
  SaveResult,
} from "./files";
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
  "desktop:set-theme": [mode: string, colours: BarColours];
  "desktop:shell": [action: ShellAction];
  "desktop:open-recent": [key: string];
  "desktop:open-dialog": [];
  "desktop:open-picked": [file: PickedFile];
  "desktop:state": [state: ShellState];
  "desktop:save-all-done": [id: number, ok: boolean];
  "desktop:update-restart": [];
  "desktop:lock-reply": [callId: string, bytes: Uint8Array | null, error: string | null];
  "desktop:side-stop": [];
  "desktop:siblings-open": [token: FileToken, name: string];
}

/** Requests of the page: their arguments and the shell's reply. */
export interface PageRequests {
  "desktop:recent": () => RecentFile[];
  /** Reads the file of `seen`, and what was appended to it since; null once another one lies there. */
  "desktop:read-range": (token: FileToken, start: number, length: number, seen: FileState) => Uint8Array | null;
  /** Replaces the file of `seen`, or writes a file that is gone anew. */
  "desktop:save": (token: FileToken, bytes: Uint8Array, seen: FileState | null) => SaveResult;
  /**
   * Adds to the file of `seen`. `expectedSize` is the size that the update was made for: that of the file, or a smaller
   * one when its end broke off, which the update then takes the place of.
   */
  "desktop:append-update": (
    token: FileToken,
    expectedSize: number,
    bytes: Uint8Array,
    seen: FileState | null,
  ) => AppendResult;
  "desktop:save-as": (
    bytes: Uint8Array,
    suggestedName: string,
    kind: SaveKind,
    near: FileToken | null,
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
  "desktop:folder-write": (files: NamedBytes[], title: string) => { folder: string; written: string[] } | null;
  "desktop:folder-begin": (title: string) => { folder: string; swept?: number } | null;
  "desktop:folder-put": (name: string, bytes: Uint8Array) => { name: string } | null;
  "desktop:folder-end": () => void;
  "desktop:folder-abort": () => void;
  "desktop:side-pick": (pdfName: string) => boolean;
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
  "desktop:save-all": [id: number];
  "desktop:command": [command: MenuCommand];
  "desktop:update": [status: UpdateStatus];
  "desktop:lock-request": [callId: string, unsigned: Uint8Array];
  "desktop:side-changed": [];
}

export type PageMessageChannel = keyof PageMessages;
export type PageRequestChannel = keyof PageRequests;
export type ShellMessageChannel = keyof ShellMessages;
