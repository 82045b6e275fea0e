import type { FilledStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import {
  cleanStampText,
  linesWithStatus,
  readDynamicStamp,
  refilledStamp,
} from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { type StampClock, stampDateText, stampTimeText } from "./datePatterns";
import { STAMP_TEXT_LIMITS, widestTemplateLines } from "./stampText";

/** A stamp whose template is filled in with the status, the name, the time and the page when it is placed. */
export interface DynamicStamp {
  readonly id: string;
  readonly label: string;
  readonly template: string;
  readonly status: string;
  /** "#rrggbb" in lower case. */
  readonly colour: string;
  readonly frame: FilledStamp["frame"];
  readonly builtin: boolean;
  /** Set on the stamp of an unsigned seal. */
  readonly seal?: true;
  /** Without a pattern the system's own format is used. */
  readonly dateFormat?: string;
  readonly timeFormat?: string;
}

/** The colours that are offered, the default first. */
export const stampColours: readonly string[] = ["#0f67e0", "#d03030", "#2f8f4e", "#e0761b", "#6a3fb5", "#000000"];

export const stampFrames: readonly { readonly value: FilledStamp["frame"]; readonly label: string }[] = [
  { value: "single", label: "Single line" },
  { value: "double", label: "Double line" },
  { value: "dashed", label: "Dashed" },
  { value: "none", label: "No frame" },
];

export interface StampContext {
  readonly now: Date;
  readonly locale?: string;
  readonly clock?: StampClock;
  /** The author's. */
  readonly name: string;
  readonly page: PageNumber;
}

/** What a placed stamp keeps of its definition and of the moment. */
export function fillDynamicStamp(stamp: DynamicStamp, context: StampContext, status = ""): FilledStamp {
  const values = { ...momentValues(stamp, context), page: String(context.page) };
  const [asked, own] = [status, stamp.status].map((text) => cleanStampText(text, STAMP_TEXT_LIMITS.status));
  const shown = asked || own || "Approved";
  const { template, frame } = stamp;
  return { template, status: shown, lines: linesWithStatus(template, values, shown), frame, values };
}

/** Who fills in a stamp, and when. */
function momentValues(
  { dateFormat, timeFormat }: Pick<DynamicStamp, "dateFormat" | "timeFormat">,
  { now, locale, clock, name }: Omit<StampContext, "page">,
) {
  const date = stampDateText(now, dateFormat, locale);
  const time = stampTimeText(now, timeFormat, locale, clock);
  return { name: cleanStampText(name, STAMP_TEXT_LIMITS.line), date, time, datetime: `${date} ${time}` };
}

/**
 * A placed stamp with another status, decided now and by this person. Its definition, where it is still known, tells how
 * times are written.
 */
export function restatusStamp(
  stamp: FilledStamp,
  status: string,
  context: Omit<StampContext, "page">,
  definition: Pick<DynamicStamp, "dateFormat" | "timeFormat"> = {},
): FilledStamp {
  const isSame = !cleanStampText(status, STAMP_TEXT_LIMITS.status) || status === stamp.status;
  return isSame ? stamp : refilledStamp(stamp, momentValues(definition, context), status);
}

/** A saved stamp as it is put down now: it says who did that, when, and on which sheet. */
export function stampedAnew(
  stamp: FilledStamp,
  context: StampContext,
  definition: Pick<DynamicStamp, "dateFormat" | "timeFormat"> = {},
): FilledStamp {
  return refilledStamp(stamp, { ...momentValues(definition, context), page: String(context.page) });
}

/** What changes in a markup whose author gives their name late: a stamp says it, too. */
export function namedLate({ author: before, data }: Annotation, author: string): Pick<Annotation, "author" | "data"> {
  const stamp = readDynamicStamp(data);
  const isSigned = stamp && stamp.values.name === before;
  return { author, data: isSigned ? { ...data, [DYNAMIC_STAMP_KEY]: refilledStamp(stamp, { name: author }) } : data };
}

/** The size of a new stamp on the sheet, in points. */
export function stampSize({ template }: DynamicStamp): { readonly width: number; readonly height: number } {
  const lines = widestTemplateLines(template);
  const longest = Math.max(14, ...lines.map((line) => line.length));
  return { width: clamp(6.2 * longest + 28, 130, 300), height: Math.max(36, 15 * Math.max(1, lines.length) + 12) };
}

/** Checks a stamp from outside; null without a usable label and template. */
export function cleanStamp(value: unknown, id = newStampId()): DynamicStamp | null {
  if (!isPlainObject(value) || typeof value.label !== "string" || typeof value.template !== "string") return null;
  const label = cleanStampText(value.label, STAMP_TEXT_LIMITS.label);
  const template = cleanStampText(value.template, STAMP_TEXT_LIMITS.template, true);
  if (!label || !template) return null;
  const dateFormat = readText(value.dateFormat, STAMP_TEXT_LIMITS.pattern);
  const timeFormat = readText(value.timeFormat, STAMP_TEXT_LIMITS.pattern);
  return {
    id,
    label,
    template,
    status: readText(value.status, STAMP_TEXT_LIMITS.status) || label,
    colour: readColour(value.colour),
    frame: stampFrames.find((frame) => frame.value === value.frame)?.value ?? "single",
    builtin: false,
    ...(dateFormat && { dateFormat }),
    ...(timeFormat && { timeFormat }),
  };
}

/** Empty for what is no text. */
function readText(value: unknown, maxLength: number): string {
  return typeof value === "string" ? cleanStampText(value, maxLength) : "";
}

function readColour(value: unknown): string {
  return typeof value === "string" && parseHexColour(value) ? value.toLowerCase() : stampColours[0];
}

function newStampId(): string {
  const random = Array.from({ length: 5 }, () => Math.floor(Math.random() * 36).toString(36));
  return `c-${Date.now().toString(36)}${random.join("")}`;
}
