import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { FieldValue } from "@quorvel/forms/fields/model/formField";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { UndoState } from "../../app-store/appState";

/**
 * Through these records others take part in what the adapter does. Each fills its members when it starts; the adapter
 * asks them when it gets there, and does without where a member is missing.
 */

export interface OpenedForm {
  readonly drawing: Drawing;
  readonly viewer: PdfViewer;
  readonly backend: PdfDocument;
  readonly form: FormModel;
  /** Puts the values of the form into the state of the application. */
  readonly publish: () => void;
}

/** Filled by the digital IDs. */
export const protectionHooks: {
  /** Opens a file that is encrypted for certificates; null for any other. Fails with a sentence. */
  openForCertificate?: (
    bytes: Uint8Array,
    name: string,
    signal?: AbortSignal,
  ) => Promise<{ readonly bytes: Uint8Array; readonly lock: DocumentSecurity } | null>;
} = {};

/** Filled by the forms. What was typed stands on the drawing, in `forms`. */
export const formHooks: {
  /** The fields of the drawing in front were read. Gives the function that lets go of it. */
  opened?: (opened: OpenedForm) => () => void;
  /** Writes typed values and new fields into the bytes of the drawing in front. */
  beforeSave?: (bytes: Uint8Array) => Promise<Uint8Array>;
  /** False when `beforeSave` would change nothing. */
  finishNeeded?: () => boolean;
  /** Whether a field has this value in the drawing's bytes, too. False while its form isn't shown. */
  isInFile?: (drawing: Drawing, field: string, value: FieldValue) => boolean;
  /**
   * A draft or a loaded file has brought what was typed: it stands on the drawing by now. Gives a sentence about fields that are
   * locked, where it would have changed some.
   */
  restored?: (drawing: Drawing, options: { readonly undoable: boolean }) => string | null;
} = {};

/** The bytes with the values that were typed, and the fields that were drawn. */
export async function withFormValues(bytes: Uint8Array): Promise<Uint8Array> {
  return needsFormValues() ? (formHooks.beforeSave?.(bytes) ?? bytes) : bytes;
}

export function needsFormValues(): boolean {
  return formHooks.beforeSave !== undefined && formHooks.finishNeeded?.() !== false;
}

/** Filled by the undo timeline. */
export const historyHooks: {
  /** Told of the last changes, too, that are made as a drawing is being left. */
  changed?: (drawing: Drawing, state: UndoState) => void;
} = {};

/** Filled by the drafts. */
export const draftHooks: {
  /** Whether `layOver` may find some. */
  mayHave?: (drawing: Drawing) => boolean;
  /** The file's own markups were read: lays the drafts over them. If there are any, the drawing is unsaved then. */
  layOver?: (drawing: Drawing) => Promise<void>;
  /** The drawing is about to be left: writes the draft that is due. */
  flush?: (drawing: Drawing) => Promise<void>;
} = {};

/** What was drawn before a crash is laid over the drawing once its markups are read, which happens when it is first shown. */
export function awaitsDrafts(drawing: Drawing): boolean {
  return drawing.ownMarkups === "unread" && draftHooks.mayHave?.(drawing) === true;
}

/** Filled by the page frame. */
export const toolEventHooks: {
  /** The markup that is being drawn, with its label; null when it ended. */
  draft?: (draft: Annotation | null) => void;
  /** A tool added a markup. */
  added?: (markup: Annotation) => void;
  /** Filled by the tool chest: the current tool was put into the engine's hand. */
  taken?: () => void;
} = {};

/** Tools that the adapter doesn't know itself. */
export const toolMakerHooks: {
  /** Filled by redaction and the editing of page content. */
  make?: (tool: ToolKind, quadsBetween: ToolText["quadsBetween"]) => Tool | null;
  /** Filled by measuring on maps: the tool that names a point on the ground. */
  makeGeoPoint?: () => Tool | null;
} = {};

type ViewInput = (pointer: ViewerPointer) => boolean;

/** Filled by the view: true keeps an event from the tools. */
export const viewInputHooks: {
  pointer?: ViewInput;
  doubleClick?: ViewInput;
  contextMenu?: ViewInput;
  key?: (key: ViewerKey) => boolean;
} = {};
