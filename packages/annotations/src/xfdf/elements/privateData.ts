/*
 * Builds the JSON child that carries what the rest of the element would lose. Each member is
 * worked out on its own and left undefined when the XFDF attributes and children already tell it,
 * so a plain markup gets no such child. The rest of the measure comes from the caller, who must
 * have written the measure first.
 */
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { makeJsonElement, type XmlElement } from "@quorvel/core/guardedXml";
import { countMarkerSize } from "../../geometry/bounds/boxKinds";
import { toolNameOf } from "../../geometry/bounds/measured";
import type { Annotation, MarkupMeasure } from "../../model/markupRecord";
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";
import { angleText } from "./attributeTexts";
import { wholeSeconds } from "./dates";

/** The child that holds, as JSON, what XFDF has no place for. */
export const PRIVATE_CHILD = "quorvel-data";
const VERSION = 1;

/** Null when XFDF says everything about the markup. */
export function privateElement(markup: Annotation, measureRest: object | undefined): XmlElement | null {
  const { toolName, data, colour, fillColour, contents, createdAt, measure } = markup;
  // Contents are stored only when a pass through XML would change them, and the creation time only
  // when cutting it to whole seconds would.
  const members = {
    tool: toolName && toolName !== toolNameOf(markup) ? toolName : undefined,
    ...membersOfKind(markup),
    caption: measure ? captionMembers(measure) : undefined,
    strokeAlpha: partialAlpha(colour),
    fillAlpha: partialAlpha(fillColour),
    contents: contentsFromXml(contents) === contents ? undefined : contents,
    created: createdAt === null || createdAt === wholeSeconds(createdAt) ? undefined : createdAt,
    data: Object.keys(data).length > 0 ? data : undefined,
    measure: measureRest,
  };
  // The version is added after this check, since with it among the members the child would never
  // be left out.
  if (Object.values(members).every((value) => value === undefined)) return null;
  return makeJsonElement(PRIVATE_CHILD, { v: VERSION, ...members });
}

function partialAlpha({ a }: Colour): number | undefined {
  // Only a colour between clear and opaque needs its alpha told: 0 and 1 give undefined, 0.12345
  // gives 0.123.
  return a > 0 && a < 1 ? roundTo(a, 3) : undefined;
}

/** What XML gives back of a text: no line breaks alone, no control characters, and one kind of line end. */
export function contentsFromXml(contents: string): string {
  // The double negative matches control characters other than tab and line feed.
  const text = normaliseLineBreaks(contents).replace(/[^\P{Cc}\t\n]/gu, "");
  // A text of nothing but blanks, tabs and line breaks becomes empty if it has a line break: "\n
  // \n" gives "", while two blanks stay.
  return /[^\t\n ]/.test(text) || !text.includes("\n") ? text : "";
}

/** Members that are undefined don't reach the JSON text. */
function membersOfKind(markup: Annotation): object {
  switch (markup.type) {
    case "arc":
      // An arc is written as an ink element, so its real kind has to be told here.
      return { kind: "arc" };
    case "square":
    case "circle":
    case "stamp":
    case "caret":
      return boxMembers(markup);
    case "freetext":
      return {
        ...boxMembers(markup),
        autoSize: markup.autoSize === "none" ? undefined : markup.autoSize,
        noBorder: markup.colour.a === 0 || undefined,
      };
    case "polygon":
      return {
        shape: markup.shape === "rectangle" ? "rectangle" : undefined,
        arcs: markup.cloudArcs === "random" ? "random" : undefined,
      };
    case "text":
      return {
        count: markup.count
          ? { group: markup.count.group, size: countMarkerSize(markup.count.size) ?? undefined }
          : undefined,
        noColour: markup.colour.a === 0 || undefined,
      };
    default:
      return {};
  }
}

/** The rotation only when its attribute says something else, being pulled onto right angles. */
function boxMembers({ box, rotation }: Extract<Annotation, { readonly rotation: number }>): object {
  return {
    box: [box.x1, box.y1, box.x2, box.y2],
    turn: Number(angleText(rotation) ?? 0) === rotation ? undefined : rotation,
  };
}

function captionMembers({ captionOffset, showCaption, captionTurn }: MarkupMeasure): object | undefined {
  // An object of undefined members would count as a value in the caller's check and bring about a
  // child that says nothing, so undefined is given for the whole.
  if (captionOffset === undefined && showCaption === undefined && captionTurn === undefined) return undefined;
  return { offset: captionOffset && pair(captionOffset), show: showCaption, turn: captionTurn };
}

function pair({ x, y }: Point): [number, number] {
  return [x, y];
}
