import type { AccountOrigin } from "@app/model/hub/accounts";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { ComingScales, RibbonTab } from "../../app-store/appState";
import type { Drawing } from "../../drawing/drawing";
import type { Turn } from "../../drawing/turns";

/**
 * Parts of the application that are built upon the commands take over some of them here. Each fills its members when it
 * starts. A command asks them at the moment it runs, and goes its own way where a member is missing.
 */

/** Filled by the tabs; `pageBeyond` by the drawing sets. */
export const documentHooks: {
  /** False when the drawing of this name can't be opened beside the others; the person was told why. */
  beforeOpen?: (name: string) => boolean;
  /** A drawing was opened and is in front: it gets its tab. Its file's token stands on it. */
  afterOpen?: (drawing: Drawing) => void;
  /** Closes the active tab; false without one. */
  close?: () => Promise<boolean>;
  /** The person went past the last page, or before the first: true when that led to another drawing. */
  pageBeyond?: (direction: 1 | -1) => boolean;
} = {};

/** Filled by the page's side of the desktop shell. */
export const desktopHooks: {
  /** True when the shell opens the picked or dropped file. */
  openFile?: (file: File) => boolean;
  openDialog?: () => Promise<void>;
  /** Both tell whether the drawing was saved. Closing a drawing has a turn already. */
  save?: (within?: Turn) => Promise<boolean>;
  saveAs?: () => Promise<boolean>;
  /** The active tab came from a file on the disk. */
  onDisk?: () => boolean;
  /** With `all` the hidden markups are written, too. */
  exportXfdf?: (all: boolean) => Promise<void>;
  closeDrawing?: () => Promise<void>;
} = {};

/** Filled by the document library. */
export const libraryHooks: {
  /** Done once the library is open, or can't be opened. Who saves before that waits for it. */
  coming?: Promise<void>;
  /** The drawing in front came from the library. */
  fromLibrary?: () => boolean;
  /** The id of a drawing's file there; null for one from elsewhere. */
  fileOf?: (drawing: Drawing) => string | null;
  /** Whether it has a file of that id. */
  hasFile?: (id: string) => Promise<boolean>;
  /** Where a drawing's file lies in an account; null for one from elsewhere. */
  accountOf?: (drawing: Drawing) => AccountOrigin | null;
  /** Tells of a drawing that came back after a crash what `accountOf` told before. */
  cameFrom?: (drawing: Drawing, account: AccountOrigin) => void;
  /** Opens a file of it, with its drafts; false when that failed. Its drawing may have another name. */
  openFile?: (id: string, name: string) => Promise<boolean>;
  /** To be told of a drawing that opened from the copy of such a file instead. */
  standInFor?: (drawing: Drawing, id: string) => Promise<void>;
  /** Whether `layMarkups` will have some to put there. */
  keepsMarkups?: (drawing: Drawing) => boolean;
  /** The scales that it will put there with them; null where that isn't known. */
  comingScales?: (drawing: Drawing) => ComingScales | null;
  /**
   * A file's own markups were read: puts those in their place that the library keeps beside the file. False when the drawing
   * was left meanwhile, and then no drafts may be laid over it yet.
   */
  layMarkups?: (drawing: Drawing) => Promise<boolean>;
  /** Where the drawing in front is saved back to, as "the library"; null for one from elsewhere or of a live session. */
  savePlace?: () => string | null;
  /** It was saved since, but elsewhere. */
  isPlaceBehind?: () => boolean;
  /** Saves it back there, library or account; gives a sentence to show, and fails with one. */
  toPlace?: (within?: Turn) => Promise<string>;
  /**
   * Saves it to the library, also a new one; gives a sentence to show, and null when it isn't saved there. Saving everything
   * has a turn already.
   */
  toLibrary?: (within?: Turn) => Promise<string | null>;
  /** As `toPlace`, for the drawings that save themselves after each change. Fails with a sentence. */
  saveBack?: (drawing: Drawing) => Promise<void>;
  /** As `saveBack`, for one that is being left: done once it can be. The save goes on behind the next drawing. */
  saveLeft?: (drawing: Drawing) => Promise<void>;
} = {};

export interface LiveSaving {
  readonly status: "open" | "offline" | "waiting" | "ended";
  /** How many changes the session hasn't got yet. */
  readonly pending: number;
  /** How many of them it has refused, and won't get. */
  readonly unshared: number;
}

/** Filled by the live sessions. */
export const liveSessionHooks: {
  /** How a session keeps this drawing's markups; null when none does, and then its drafts do. */
  savingOf?: (drawing: Drawing) => LiveSaving | null;
} = {};

/** What was typed for a page and isn't written there yet. */
export interface TypedPageText {
  readonly page: PageIndex;
  readonly box: Rect;
  readonly text: string;
  readonly style: TextStyle;
  /** The text of the page that it takes the place of; null for a new one. */
  readonly instead: { readonly text: string; readonly bounds: Rect } | null;
}

/** Filled by the commands that change the texts of pages. Drafts keep what is being typed. */
export const pageTextHooks: {
  typedOn?: (drawing: Drawing) => TypedPageText | null;
  /** Opens the text field again as it was. */
  bringBack?: (drawing: Drawing, typed: TypedPageText) => void;
} = {};

/** Where a redaction check found something. None of the redacted words stand here: drafts keep it. */
export interface RedactionLeftover {
  /** As the check names it. */
  readonly kind: string;
  /** 0 for the file as a whole. */
  readonly page: PageNumber;
}

/** Filled by the redaction check. */
export const redactionCheckHooks: {
  /** What it still has to say of the drawing: nothing when it didn't come to an end, and null when all is well. */
  leftIn?: (drawing: Drawing) => readonly RedactionLeftover[] | null;
  /** Tells the person again. */
  bringBack?: (drawing: Drawing, left: readonly RedactionLeftover[]) => void;
} = {};

/** Filled by the search in scanned pages. */
export const scannedPageHooks: {
  /** Lets go of what was read on these pages. */
  forgetPages?: (pageIds: readonly string[]) => void;
} = {};

/** `hideMarkups` is filled by the comments panel, `askXfdf` by the exports. */
export const hiddenMarkupHooks: {
  /** The view hides every markup. */
  hideMarkups?: () => boolean;
  /** Saves the markups as XFDF, and asks first whether hidden ones are to go in. */
  askXfdf?: () => void;
} = {};

/** Filled by the forms, like all that follow. */
export const startTabHooks: {
  /** A tool of the tab's own is in use; null while the form fields aren't read. */
  ownInUse?: () => boolean | null;
} = {};

export const ribbonHooks: {
  /** The person changed to this tab: picks its own tool, and tells whether it has one. */
  pickOwn?: (tab: RibbonTab) => boolean;
} = {};

export const formCommandHooks: {
  /** True when the command acted on form fields. */
  run?: (command: string) => boolean;
} = {};
