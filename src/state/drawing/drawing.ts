import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { type Annotation, newId } from "@quorvel/annotations/model/markupRecord";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { OptionalContentMembership } from "@quorvel/annotations/pdf/optional-content/membership";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import type { FileState, FileToken } from "@quorvel/core/bridge/files";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { GeoMeasure } from "@quorvel/measure/geo/regions/geoMeasure";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import type { KeptView } from "@quorvel/viewer/viewer/pdf-viewer/keptView";
import type { Typed, Typing } from "./typing";

/**
 * A drawing, from its opening until its tab closes, in front or not. Everything worth keeping stands here: the engine
 * only shows it.
 */
export interface Drawing {
  /** Its tab has the same id. */
  readonly id: string;
  name: string;

  /** Its file on the disk; null for one that the shell doesn't know. */
  token: FileToken | null;
  /** That file's state as the shell last told it. */
  seen: FileState | null;
  /** With all page edits, and never encrypted. Null when the drawing is read by ranges: then `file` is set. */
  bytes: Uint8Array | null;
  file: BlobLike | null;
  /** What encrypts a protected drawing again. Its bytes are never kept anywhere without it. */
  lock: DocumentSecurity | null;
  /** The file that saves build on; null when the next one starts afresh, and for drawings read by ranges. */
  disk: FileOnDisk | null;
  /** A name for each page, given at the opening, that moves with the page. */
  pageIds: readonly string[];

  /** One for the drawing's whole life. */
  readonly store: AnnotationStore;
  /** What can be undone of them; null until the tools first worked on them. */
  history: MarkupHistory | null;
  /** The id of every markup that the drawing ever held, the deleted ones too: no save touches others in the file. */
  readonly heldIds: Set<string>;
  /** What is being typed about its markups, in the fields that show them. */
  readonly typing: Map<Typing, Typed>;
  /** The markups that older drafts changed or brought back after the opening, as they were then. */
  readonly drafted: ReadonlyMap<string, Annotation>;
  /** The markups that the file brought along. */
  ownMarkups: "unread" | "read" | "failed";
  /** By the markup's id; copies have theirs for the layer of the PDF that they share with the markup they were made from. */
  readonly looks: Map<string, FoundLook>;
  /** Where on earth the file places its pages, by the page's name. */
  geoMeasures: ReadonlyMap<string, readonly GeoMeasure[]>;
  /** Page scales, viewports, matchlines and columns, as they were when the drawing was last left. */
  beside: readonly XmlElement[];
  /** How people chose to have it measured; null until then. A saved tool may measure in other units. */
  labelUnits: MeasureChoice | null;
  /** What was typed into the form fields since the file was read. The forms keep it up to date. */
  forms: unknown;

  /** How often it changed, and how often it had when what was last saved was taken. It is unsaved while they differ. */
  changes: number;
  savedChanges: number;
  /** How often it was saved since the opening. Taking back what was changed since is no save. */
  saves: number;
  /** The save that is being written. */
  writing: Promise<boolean> | null;
  /** A long change of its pages, which has the turn only at its beginning and end: whatever else is for the drawing waits. */
  changing: LongChange | null;
  /** One; more while a save is being written, or after it failed. */
  drafts: readonly DraftPlace[];
  page: PageNumber;
  /** How it was looked at when it was last left. */
  view: KeptView | null;
}

interface LongChange {
  readonly label: string;
  readonly ended: Promise<unknown>;
}

/** The lock of a protected file, for copies of a drawing that has none itself but holds pages of that file. */
export interface CopyGuard {
  /** The file's. */
  readonly name: string;
  readonly lock: DocumentSecurity;
}

/** A file as it was opened or saved. It never holds unsaved edits. */
export interface FileOnDisk {
  readonly bytes: Uint8Array;
  /** The same bytes, unlocked; the same array when the file isn't protected. */
  readonly plain: Uint8Array;
  /** The drawing's `bytes` that the file stands for. */
  readonly from: Uint8Array;
}

/** A file on the disk that drafts lie over. Drafts count pages as that file does. */
export interface DraftPlace {
  readonly key: string;
  readonly pageIds: readonly string[];
  /** What a redaction took that this file still holds. */
  redacted?: RedactedMarkups;
}

export interface RedactedMarkups {
  /** They come back with the file. Pages count as in the file. */
  readonly marks: readonly Annotation[];
  /** Of all markups that went, the marks included. The file brings its own along again. */
  readonly ids: ReadonlySet<string>;
  /** The file, as copies of drawings are named: the drawing no longer holds it. */
  readonly file: string | null;
}

/** How the file itself shows a markup that it brought along. */
export interface FoundLook {
  /** The markup as it was read: while it is unchanged, it keeps its own appearance. */
  readonly markup: Annotation;
  /** Null when the file has no appearance for it that is worth keeping. */
  readonly appearance: KeptAppearance | null;
  /** The layers of the PDF that it is on. */
  readonly layers: OptionalContentMembership | null;
  /** A save drew the markup anew: the file no longer has this appearance, even if undo brings the markup back. */
  readonly isReplaced: boolean;
  /** For a copy: the markup of the file whose layer it shares. */
  readonly layerFrom?: string;
}

/** What is known of a drawing when it opens. */
export type NewDrawing = Pick<Drawing, "name" | "pageIds"> &
  ({ readonly bytes: Uint8Array; readonly file?: null } | { readonly bytes?: null; readonly file: BlobLike }) &
  Partial<Pick<Drawing, "id" | "token" | "seen" | "lock" | "disk" | "drafts" | "page" | "view">>;

/** Makes the record of a drawing that has just been opened: nothing is drawn on it yet, and its markups are unread. */
export function makeDrawing(opened: NewDrawing): Drawing {
  const store = new AnnotationStore();
  const heldIds = new Set<string>();
  const drafted = new Map<string, Annotation>();
  store.events.on("change", ({ source, added, modified }) => {
    for (const { id } of added) heldIds.add(id);
    if (source !== "draft") return;
    for (const markup of [...added, ...modified.map(({ after }) => after)]) drafted.set(markup.id, markup);
  });
  return {
    id: opened.id ?? newId(),
    name: opened.name,
    token: opened.token ?? null,
    seen: opened.seen ?? null,
    bytes: opened.bytes ?? null,
    file: opened.file ?? null,
    lock: opened.lock ?? null,
    disk: opened.disk ?? null,
    pageIds: opened.pageIds,
    store,
    history: null,
    heldIds,
    typing: new Map(),
    drafted,
    ownMarkups: "unread",
    looks: new Map(),
    geoMeasures: new Map(),
    beside: [],
    labelUnits: null,
    forms: null,
    changes: 0,
    savedChanges: 0,
    saves: 0,
    writing: null,
    changing: null,
    drafts: opened.drafts ?? [],
    page: opened.page ?? 1,
    view: opened.view ?? null,
  };
}

let pagesNamed = 0;

/** Names for pages that are new to a drawing: at its opening, and when pages are put in. */
export function newPageIds(count: number): string[] {
  return Array.from({ length: count }, () => `page-${++pagesNamed}`);
}
