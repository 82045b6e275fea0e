import type { ToolKind } from "@app/model/tool-registry";
import type { UndoState } from "@app/state/app-store";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security";
import type { Tool } from "@quorvel/tools/drawing/base";
import type { ToolText } from "@quorvel/tools/drawing/placement";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import type { WidgetActions } from "@quorvel/viewer/document/widgets";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";

/**
 * Through these records others take part in what the adapter does. Each fills its members when it starts; the adapter
 * asks them when it gets there, and does without where a member is missing.
 */

/** The form fields of a drawing, as far as the application reads them. */
export interface DrawingForm {
  readonly fields: readonly {
    readonly name: string;
    readonly type: string;
    readonly value: unknown;
    readonly flags: number;
    readonly widgets: readonly { readonly page: PageIndex }[];
  }[];
  /** The value as the field shows it. */
  displayValue(name: string): string | null;
}

/** Works out a field's value from those of others; null when there is no number. */
export type FieldCalculator = (fieldValue: (name: string) => unknown) => number | null;

/** A form as it is read, whose fields can be calculated. */
export interface CalculatedForm extends DrawingForm {
  readonly fields: readonly (DrawingForm["fields"][number] & { readonly actions: WidgetActions })[];
  setCalculator(name: string, calculator: FieldCalculator): void;
  calculate(): void;
}

/** Asked before a field's action does something beyond the drawing; false refuses it, and the person was told. */
export interface FormActionPolicy {
  submitForm(): boolean;
  launch(): boolean;
}

export interface OpenedForm<Form extends DrawingForm = DrawingForm> {
  readonly drawing: Drawing;
  readonly viewer: PdfViewer;
  readonly backend: PdfDocument;
  readonly form: Form;
  /** Puts another model in the form's place, and its values into the state of the application. */
  readonly publish: (form: Form) => void;
  /** What `leave` gave when the drawing was last in front; null at first. */
  readonly kept: unknown;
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

/** Filled by the forms. */
export const formHooks: {
  /** Reads the fields. Without it the file's own pictures of them are shown, and nothing can be filled in. */
  read?: (backend: PdfDocument, policy: FormActionPolicy) => Promise<CalculatedForm>;
  /** The fields of the drawing in front were read. Gives the function that lets go of it. */
  opened?: (opened: OpenedForm) => (() => void) | undefined;
  /** Gives what has to be kept of a drawing that is being left: typed values, new fields. `opened` gets it back. */
  leave?: (drawing: Drawing) => unknown;
  /** Writes typed values and new fields into the bytes. */
  beforeSave?: (bytes: Uint8Array) => Promise<Uint8Array>;
  /** False when `beforeSave` would change nothing. */
  finishNeeded?: () => boolean;
} = {};

/** Filled by the undo timeline. */
export const historyHooks: {
  changed?: (state: UndoState) => void;
} = {};

/** Filled by the drafts. */
export const draftHooks: {
  /** The file's own markups were read: lays the drafts over them, and tells whether there were any. */
  layOver?: (drawing: Drawing) => Promise<boolean>;
  /** The drawing is about to be left: writes the draft that is due. */
  flush?: (drawing: Drawing) => Promise<void>;
} = {};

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
} = {};
