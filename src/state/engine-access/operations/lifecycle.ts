import type { Drawing } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";
import type { SheetRecord } from "../../app-store/appState";

export interface SheetBoxes {
  readonly crop: Rect;
  readonly trim: Rect | null;
  readonly art: Rect | null;
  readonly bleed: Rect | null;
  readonly rotation: PageRotation;
}

export interface ShowOptions {
  /** Ends it early. What still runs ends unseen and frees what it made. */
  readonly signal?: AbortSignal;
  /** The preview that is shown becomes the drawing, so that its pages stay on the screen. */
  readonly adoptPreview?: boolean;
}

/** What is known of a file when it is opened; all of it goes to its `Drawing`. */
export interface OpenOptions extends ShowOptions, Partial<Pick<Drawing, "id" | "token" | "seen" | "page" | "view">> {
  /** Where the drafts of this file are kept; without it the drawing has none. */
  readonly draftKey?: string | null;
  /** The drawing in front stays there, if there is one. The new one is shown once somebody goes to it. */
  readonly isBehind?: boolean;
}

/** A drawing that is shown by ranges, without its markups, before its file was read whole. */
export interface Preview {
  readonly pages: readonly SheetRecord[];
  /** The whole file. Fails with "the preview was closed" when something else was opened. */
  readonly bytes: () => Promise<Uint8Array>;
}

/** Opening, showing, leaving and closing drawings, and the bytes of the one in front. */
export interface LifecycleOperations {
  /**
   * Puts a drawing in front, where none is: with its markups, scales, forms, page and view as they were left. Sets the
   * phase "ready", or "error" with its sentence, and then it fails. Markups that the file brought along follow later.
   */
  showDrawing(drawing: Drawing, turn: Turn, options?: ShowOptions): Promise<void>;
  /**
   * Lets the renderer open what a drawing will hold when it is shown next, while the sheet stays on the screen as it is:
   * showing it takes no time then. Never fails: when it can't be opened, the showing tells why.
   */
  openAhead(content: Pick<Drawing, "name" | "bytes" | "file">, turn: Turn): Promise<void>;
  /**
   * Opens the drawing that is shown next, and draws its sheet, while the one before is still in front and can be worked on.
   * Settles when it is there, or after a moment: whoever waits longer is told what for. Never fails. The answer gives it up,
   * for when it isn't to be shown any more.
   */
  prepareDrawing(drawing: Drawing, turn: Turn): Promise<() => void>;
  /**
   * Gives up what the renderer opened of the page's first drawing before the application was there, unless it has become
   * a drawing: nobody will open it any more.
   */
  dropFirstBytes(): void;
  /**
   * Notes on the drawing in front what it was like and takes it off the screen. Never fails; null is fine, too. It stays when
   * the signal aborts before that: the person goes on with it.
   */
  leaveDrawing(turn: Turn, signal?: AbortSignal): Promise<void>;

  /**
   * Makes a new drawing of a file's bytes and shows it, after the one in front was left. Unlocks a protected file, asking
   * for its password, and mends a damaged one. Fails with `needsPasswordText` when the person gave none. The one in front
   * is left once the other can be shown, so that it may still be there after a failure.
   */
  open(bytes: Uint8Array, name: string, turn: Turn, options?: OpenOptions): Promise<Drawing>;
  /**
   * As `open`, for the big file in the preview, which stays on the disk and is read by ranges. Null when it can't be:
   * then it has to be read whole. `beforeOpen` is called just before the preview becomes the drawing.
   */
  openLazyFile(
    file: BlobLike,
    name: string,
    turn: Turn,
    options?: OpenOptions & { readonly beforeOpen?: () => void },
  ): Promise<Drawing | null>;
  /** Leaves the drawing in front and closes the preview: nothing is shown. */
  close(turn: Turn): Promise<void>;

  openFilePreview(file: BlobLike, name: string, turn: Turn, options?: ShowOptions): Promise<Preview>;
  /** With a `markupCount` above 0 the preview also shows and lists markups as it reads their pages. */
  openPreview(
    address: string,
    name: string,
    turn: Turn,
    options?: ShowOptions & { readonly markupCount?: number },
  ): Promise<Preview>;

  /** Of the drawing in front; null for one that is read by ranges. */
  documentBytes(): Uint8Array | null;
  /** Of a drawing that is read by ranges. */
  documentFile(): BlobLike | null;
  /** Reads the whole file where the bytes aren't held; null when nothing is open. */
  readDocumentBytes(): Promise<Uint8Array | null>;
  isDocumentBytes(bytes: Uint8Array): boolean;
  /** Another number for other bytes. */
  documentVersion(): number;
  /** Makes these the drawing's bytes while what is shown stays: they must show the same. */
  setDocumentBytes(bytes: Uint8Array): void;

  /** Null without a drawing, and outside it. */
  pageBoxes(pageNumber: PageNumber): SheetBoxes | null;
  /** How the person sees a sheet now, with the turn that they gave the view. Null without a drawing, and outside it. */
  readerSpace(pageNumber: PageNumber): ReaderSpace | null;
  /** Writes the values of the form fields into the state of the application. */
  publishForms(): void;

  setLayout(mode: ViewMode): void;
  /** Turns the view by so many degrees. */
  rotate(degrees: number): void;
}
