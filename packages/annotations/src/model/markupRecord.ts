import type { Colour, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { hexText } from "@quorvel/core/hexText";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MeasureGeometry } from "@quorvel/measure/geometry/quantity";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { LineEnding } from "../geometry/paths/pathOp";

/**
 * The markup record. Records are immutable: a change makes a new one, no change returns the same one.
 * A field that may be without a value is always there and holds null; a member described as optional is left out
 * when it is not set, never undefined. Records are compared by their serialised form, so every writer keeps to this.
 */
export type Annotation =
  | LineMarkup
  | PolylineMarkup
  | PolygonMarkup
  | SquareMarkup
  | CircleMarkup
  | CaretMarkup
  | InkMarkup
  | ArcMarkup
  | FreeTextMarkup
  | NoteMarkup
  | StampMarkup
  | HighlightMarkup
  | UnderlineMarkup
  | StrikeoutMarkup
  | SquigglyMarkup
  | RedactMarkup
  | UnknownMarkup;

export type MarkupType = Annotation["type"];

/** The markup of one type: `MarkupOf<"line">`. */
export type MarkupOf<T extends MarkupType> = Extract<Annotation, { readonly type: T }>;

export interface MarkupBase {
  /** Unique in a store; never changes. */
  readonly id: string;
  /** Counted from 0. */
  readonly page: PageIndex;
  /** In page space, always derived from the kind's geometry. */
  readonly rect: Rect;
  readonly author: string | null;
  readonly subject: string | null;
  readonly contents: string;
  readonly richContents: string | null;
  /** Milliseconds since 1970 (UTC); null when a file gave no usable date. */
  readonly createdAt: number | null;
  readonly modifiedAt: number | null;
  readonly flags: MarkupFlags;
  readonly colour: Colour;
  readonly fillColour: Colour;
  readonly opacity: number;
  /** In points. */
  readonly strokeWidth: number;
  readonly border: MarkupBorder;
  /** A PDF intent name such as "FreeTextCallout". */
  readonly intent: string | null;
  /** The id of the markup that this one answers or belongs to. */
  readonly inReplyTo: string | null;
  readonly replyType: "reply" | "group" | null;
  /** The tool kind that made it. */
  readonly toolName: string | null;
  readonly measure: MarkupMeasure | null;
  readonly data: MarkupData;
  readonly extras: MarkupExtras | null;
}

/** Everything about a markup that has no field of its own, by key; readers check what they find. */
export type MarkupData = { readonly [key: string]: PlainValue };
export type PlainValue =
  null | boolean | number | string | readonly PlainValue[] | { readonly [key: string]: PlainValue };

export interface MarkupBorder {
  readonly style: "solid" | "dashed" | "cloudy";
  readonly dashes?: readonly number[];
  readonly cloudIntensity?: number;
}

export interface MarkupMeasure {
  readonly kind: MeasureGeometry["kind"];
  readonly settings: MeasureSettings;
  /** The measured value as it is shown. */
  readonly label: string;
  readonly showCaption?: boolean;
  readonly captionOffset?: Point;
  /** Degrees; areas only. */
  readonly captionTurn?: number;
}

/** What the XFDF element of a markup held beyond this model, kept so that it is written back. */
export interface MarkupExtras {
  readonly attributes: readonly { readonly name: string; readonly value: string }[];
  readonly children: readonly XmlElement[];
  /** Attribute texts as read, by name, each with the value it gave: while the value still holds, the text does too. */
  readonly raw: {
    readonly [name in "rect" | "date" | "creationdate"]?: { readonly text: string; readonly value: string };
  };
}

interface BoxedMarkup extends MarkupBase {
  /** The box before it is turned. */
  readonly box: Rect;
  /** Degrees counter-clockwise about the box's centre. */
  readonly rotation: number;
}

export interface LineMarkup extends MarkupBase {
  readonly type: "line";
  readonly start: Point;
  readonly end: Point;
  readonly startEnding: LineEnding;
  readonly endEnding: LineEnding;
  readonly leader: { readonly length: number; readonly extension: number; readonly offset: number } | null;
  readonly caption: { readonly show: boolean; readonly position: "top" | "inline"; readonly offset: Point } | null;
}

export interface PolylineMarkup extends MarkupBase {
  readonly type: "polyline";
  readonly points: readonly Point[];
  readonly startEnding: LineEnding;
  readonly endEnding: LineEnding;
}

export interface PolygonMarkup extends MarkupBase {
  readonly type: "polygon";
  /** A ring without a repeated closing point. */
  readonly points: readonly Point[];
  readonly shape: "rectangle" | "free";
  readonly cloudArcs: "random" | "equal";
}

export interface SquareMarkup extends BoxedMarkup {
  readonly type: "square";
}

export interface CircleMarkup extends BoxedMarkup {
  readonly type: "circle";
}

export interface CaretMarkup extends BoxedMarkup {
  readonly type: "caret";
  readonly symbol: "P" | "None";
}

export interface InkMarkup extends MarkupBase {
  readonly type: "ink";
  readonly strokes: readonly (readonly Point[])[];
  readonly highlighter: boolean;
}

export interface ArcMarkup extends MarkupBase {
  readonly type: "arc";
  /** Start, a point on the arc, end. */
  readonly points: readonly [Point, Point, Point];
}

export interface MarkupFont {
  readonly family: string;
  readonly size: number;
  readonly colour: Colour;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strikeout?: boolean;
}

export type TextAlign = "left" | "centre" | "right" | "justify";
export type VerticalAlign = "top" | "middle" | "bottom";

export interface FreeTextMarkup extends BoxedMarkup {
  readonly type: "freetext";
  readonly kind: "plain" | "callout" | "typewriter";
  readonly callout: { readonly points: readonly Point[]; readonly ending: LineEnding } | null;
  readonly font: MarkupFont;
  readonly align: TextAlign;
  readonly verticalAlign: VerticalAlign;
  readonly autoSize: "none" | "auto" | "fixed-width" | "fixed-height";
}

export interface NoteMarkup extends MarkupBase {
  readonly type: "text";
  /** The note's top left corner. */
  readonly position: Point;
  readonly icon: string;
  readonly open: boolean;
  readonly state: string | null;
  readonly stateModel: "Marked" | "Review" | null;
  /** Set on a counted marker. */
  readonly count: { readonly group: string; readonly size?: number } | null;
}

export interface MarkupPicture {
  readonly mimeType: "image/png" | "image/jpeg";
  readonly dataBase64: string;
  readonly pixelWidth: number;
  readonly pixelHeight: number;
}

export interface StampMarkup extends BoxedMarkup {
  readonly type: "stamp";
  readonly name: string;
  readonly image: MarkupPicture | null;
}

interface TextBoundMarkup extends MarkupBase {
  readonly quads: readonly Quad[];
}

export interface HighlightMarkup extends TextBoundMarkup {
  readonly type: "highlight";
}

export interface UnderlineMarkup extends TextBoundMarkup {
  readonly type: "underline";
}

export interface StrikeoutMarkup extends TextBoundMarkup {
  readonly type: "strikeout";
}

export interface SquigglyMarkup extends TextBoundMarkup {
  readonly type: "squiggly";
}

/** Its settings (overlay text, fill and so on) stand in `data`. */
export interface RedactMarkup extends TextBoundMarkup {
  readonly type: "redact";
}

/** A markup that the model can't hold: its XFDF element is kept as it was read. */
export interface UnknownMarkup extends MarkupBase {
  readonly type: "unknown";
  readonly element: XmlElement;
}

/** PDF's annotation flags, in the order of their bits. */
export const FLAG_NAMES = [
  "invisible",
  "hidden",
  "print",
  "noZoom",
  "noRotate",
  "noView",
  "readOnly",
  "locked",
  "toggleNoView",
  "lockedContents",
] as const;

export type MarkupFlags = { readonly [name in (typeof FLAG_NAMES)[number]]: boolean };

export const DEFAULT_FLAGS: MarkupFlags = Object.freeze({
  invisible: false,
  hidden: false,
  print: true,
  noZoom: false,
  noRotate: false,
  noView: false,
  readOnly: false,
  locked: false,
  toggleNoView: false,
  lockedContents: false,
});

/** Notes keep their size and stay upright however the page is shown. */
export const NOTE_FLAGS: MarkupFlags = Object.freeze({ ...DEFAULT_FLAGS, noZoom: true, noRotate: true });

/** Whether a person can see the markup on its sheet. */
export function isShownMarkup({ flags }: Pick<Annotation, "flags">): boolean {
  return !flags.hidden && !flags.noView;
}

export const SOLID_BORDER: MarkupBorder = Object.freeze({ style: "solid" });

/** A random version 4 identifier. */
export function newId(): string {
  const provider = globalThis.crypto;
  if (typeof provider?.randomUUID === "function") return provider.randomUUID();
  if (typeof provider?.getRandomValues !== "function") {
    throw new Error("newId: no cryptographic random source available");
  }
  const bytes = provider.getRandomValues(new Uint8Array(16));
  bytes[6] = (bytes[6] & 0x0f) | 0x40;
  bytes[8] = (bytes[8] & 0x3f) | 0x80;
  const digits = hexText(bytes);
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}

/** Gives ids for markups that are made together. To draw each at random takes longer than to make thousands of copies. */
export function idsInRow(): () => string {
  const first = newId();
  const [stem, start] = [first.slice(0, -12), Number.parseInt(first.slice(-12), 16)];
  let count = 0;
  return () => stem + ((start + count++) % 2 ** 48).toString(16).padStart(12, "0");
}

/** Milliseconds since 1970 (UTC): the default clock of records and of the store. */
export function systemClock(): number {
  return Date.now();
}

/** Milliseconds that never run backwards, for measuring durations. */
export function monotonicClock(): number {
  return globalThis.performance?.now() ?? Date.now();
}

export const REVIEW_STATUSES = ["open", "accepted", "rejected", "cancelled", "completed"] as const;
export type ReviewStatus = (typeof REVIEW_STATUSES)[number];

export const REVIEW_STATUS_NAMES: { readonly [status in ReviewStatus]: string } = {
  open: "None",
  accepted: "Accepted",
  rejected: "Rejected",
  cancelled: "Cancelled",
  completed: "Completed",
};

export interface StatusRow {
  readonly status: ReviewStatus;
  readonly customStatus?: readonly { readonly setName: string; readonly value: string }[];
}

/** A row's status as lists and reports show it. */
export function statusText({ status, customStatus = [] }: StatusRow): string {
  return [REVIEW_STATUS_NAMES[status], ...customStatus.map(({ setName, value }) => `${setName}: ${value}`)].join(", ");
}

/** The author of markups whose author gave no name. They are nobody's: everyone may change them. */
export const UNNAMED_AUTHOR = "Reviewer";

/** Display names by tool kind, which tells markups apart more finely than the record's `type`. */
export const MARKUP_TYPE_NAMES = {
  line: "Line",
  arrow: "Arrow",
  polyline: "Polyline",
  polygon: "Polygon",
  rectangle: "Rectangle",
  ellipse: "Ellipse",
  cloud: "Cloud",
  ink: "Ink",
  freeText: "Text",
  callout: "Callout",
  stamp: "Stamp",
  length: "Length",
  polylength: "Polylength",
  area: "Area",
  perimeter: "Perimeter",
  count: "Count",
  point: "Point",
  highlight: "Highlight",
  underline: "Underline",
  strikeout: "Strikeout",
  squiggly: "Squiggly",
  insertText: "Insert text",
  replaceText: "Replace text",
  note: "Note",
  arc: "Arc",
  angle: "Angle",
  radius: "Radius",
  diameter: "Diameter",
  volume: "Volume",
  wallArea: "Wall area",
  slope: "Slope",
} as const;

export type MarkupKind = keyof typeof MARKUP_TYPE_NAMES;
