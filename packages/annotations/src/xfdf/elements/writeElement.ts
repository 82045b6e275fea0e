/*
 * Turns one markup into its XFDF element. The parts that its kind alone has, the common
 * attributes, the measure and the private JSON child are worked out from the record, then joined
 * by what other programs left in the extras. The record wins over the extras: a raw text is reused
 * only while its value is unchanged, and a kept attribute is added only under a name not yet
 * written. A markup of unknown type skips all this and goes out as the element it was read from,
 * with page and name brought up to date.
 */
import {
  type AttributeValue,
  localName,
  makeElement,
  withAttribute,
  type XmlElement,
  xmlOrNull,
} from "@quorvel/core/guardedXml";
import { isCloudy } from "../../geometry/bounds/boxKinds";
import { type BoxedMarkup, fringeOf, swappedFringeOf } from "../../geometry/bounds/fringe";
import { cloudIntensityOf } from "../../geometry/paths/clouds";
import { CUSTOM_DATA_CHILD, captionCustomData } from "../../model/kept-extras/customData";
import type { Annotation, MarkupExtras, UnknownMarkup } from "../../model/markupRecord";
import { numberList, numberText } from "../../model/numberTexts";
import { rectOf } from "../reader/attributeValues";
import { angleText, colourText, flagsText, fringeText, rectText } from "./attributeTexts";
import { formatPdfDate } from "./dates";
import { keptPopup, partsOfKind } from "./partsOfKind";
import { privateElement } from "./privateData";
import { type MeasureLookup, writeMeasure } from "./writeMeasure";

export interface ElementOptions {
  readonly measure?: MeasureLookup;
}

/** The XFDF element of one markup; `XfdfReader` gives the markup back. */
export function writeXfdfElement(markup: Annotation, { measure: lookup }: ElementOptions = {}): XmlElement {
  if (markup.type === "unknown") return unknownElement(markup);
  const { attributes, children } = partsOfKind(markup);
  // Has to come before the private child, which takes in whatever the measure element can't tell.
  const measure = writeMeasure(markup, lookup);
  const kept = keptChildren(markup);
  // Custom data that came with the markup is passed on as it is; a caption's own is made only when
  // there is none, so that the child doesn't appear twice.
  const customData = kept.some(({ name }) => localName(name) === CUSTOM_DATA_CHILD) ? null : captionCustomData(markup);
  const element = makeElement(
    markup.type === "arc" ? "ink" : markup.type,
    [...commonAttributes(markup), ...attributes],
    [
      privateElement(markup, measure?.rest),
      richContentsElement(markup.richContents),
      markup.contents === "" ? null : makeElement("contents", [], [markup.contents]),
      ...children,
      measure?.element ?? null,
      customData,
      ...kept,
    ].filter((child) => child !== null),
  );
  return withKeptAttributes(element, markup.extras);
}

function unknownElement({ element, page, id }: UnknownMarkup): XmlElement {
  const placed = withAttribute(element, "page", String(page));
  // An empty id leaves the name of the element as it was.
  return id === "" ? placed : withAttribute(placed, "name", id);
}

/** Rich text that doesn't parse is left out; the plain contents are there beside it. */
function richContentsElement(richContents: string | null): XmlElement | null {
  return richContents ? xmlOrNull(`<contents-richtext>${richContents}</contents-richtext>`) : null;
}

/** A note's popup stands among its own children. */
function keptChildren(markup: Annotation): readonly XmlElement[] {
  const children = markup.extras?.children ?? [];
  const popup = markup.type === "text" ? keptPopup(markup) : null;
  // Compared by identity, so other kept children, even a second popup, stay in the list.
  return popup ? children.filter((child) => child !== popup) : children;
}

function withKeptAttributes(element: XmlElement, extras: MarkupExtras | null): XmlElement {
  if (!extras || extras.attributes.length === 0) return element;
  // Names are compared without regard to case: a kept "Color" gives way to a written "color".
  const written = new Set(element.attributes.map(({ name }) => name.toLowerCase()));
  const kept = extras.attributes.filter(({ name }) => !written.has(name.toLowerCase()));
  return { ...element, attributes: [...element.attributes, ...kept] };
}

function commonAttributes(markup: Annotation): (readonly [string, AttributeValue])[] {
  const { type, extras, border, inReplyTo } = markup;
  // The rect as text serves twice: to check whether the kept text still holds, and later to tell
  // the margins whether the written rect is the markup's own.
  const ownRect = rectText(markup.rect);
  const rect = keptText(extras, "rect", ownRect) ?? ownRect;
  return [
    ["page", markup.page],
    ["rect", rect],
    ["color", colourText(type === "freetext" ? markup.fillColour : markup.colour)],
    ["flags", flagsText(markup.flags)],
    ["name", markup.id],
    ["title", markup.author],
    ["subject", markup.subject],
    ["date", dateText(extras, "date", markup.modifiedAt)],
    ["creationdate", dateText(extras, "creationdate", markup.createdAt)],
    ["inreplyto", inReplyTo],
    ["replyType", inReplyTo === null ? null : (markup.replyType ?? "reply")],
    ["opacity", otherThanOne(markup.opacity)],
    ["width", otherThanOne(markup.strokeWidth)],
    ["interior-color", type === "freetext" ? null : colourText(markup.fillColour)],
    ["style", { solid: null, dashed: "dash", cloudy: "cloudy" }[border.style]],
    ["dashes", dashesText(border)],
    ["intensity", isCloudy(markup) ? numberText(cloudIntensityOf(border)) : null],
    ["IT", intentOf(markup)],
    ...("box" in markup ? boxAttributes(markup, rect, rect === ownRect) : []),
  ];
}

/** The text of a value as it was read, while the value is still the same. */
function keptText(extras: MarkupExtras | null, name: keyof MarkupExtras["raw"], value: string): string | null {
  const kept = extras?.raw[name];
  // The kept text holds only for the value it was read with. After an edit the values differ, and
  // null makes the caller format the new one.
  return kept?.value === value ? kept.text : null;
}

function dateText(extras: MarkupExtras | null, name: "date" | "creationdate", time: number | null): string | null {
  // Times are compared as milliseconds, so an untouched date keeps its spelling, such as its time
  // zone.
  return time === null ? null : (keptText(extras, name, String(time)) ?? formatPdfDate(time));
}

function otherThanOne(value: number): string | null {
  return value === 1 ? null : numberText(value);
}

/** Readers take a dashed border without lengths for one of [3]. */
function dashesText({ style, dashes = [] }: Annotation["border"]): string | null {
  if (style === "solid" || dashes.length === 0) return null;
  // Dashes of [3] are left out for a dashed border only; a cloudy one with the same dashes still
  // writes them.
  return style === "dashed" && dashes.length === 1 && dashes[0] === 3 ? null : numberList(dashes);
}

/** Some intents say what the record holds in a field of its own, so that field decides. */
function intentOf(markup: Annotation): string | null {
  const { intent } = markup;
  // The highlighter field decides both ways: it gives the intent even when the record has another,
  // and a leftover "InkHighlight" on a plain ink is dropped.
  if (markup.type === "ink") {
    if (markup.highlighter) return "InkHighlight";
    return intent === "InkHighlight" ? null : intent;
  }
  // Likewise for the kind of a free text: a former callout turned into a plain box must not go on
  // calling itself a callout.
  if (markup.type === "freetext") {
    if (markup.kind === "callout") return "FreeTextCallout";
    if (markup.kind === "typewriter") return "FreeTextTypeWriter";
    return intent === "FreeTextCallout" || intent === "FreeTextTypeWriter" ? null : intent;
  }
  return intent;
}

/** The margins count from the rect as it is written: one that was kept can be wider than the markup's own. */
function boxAttributes(markup: BoxedMarkup, writtenRect: string, isOwnRect: boolean): [string, string | null][] {
  const swaps = markup.type === "freetext" && markup.kind === "callout" && markup.callout !== null;
  // The markup's own rect serves as frame when its text was written and nothing swaps. Otherwise
  // the frame is read back from the written text, so that margins and rect fit together as a
  // reader sees them; if that text can't be read, the markup's rect steps in.
  const frame = (isOwnRect && !swaps ? null : rectOf(writtenRect)) ?? markup.rect;
  return [
    ["rotation", angleText(markup.rotation)],
    ["fringe", fringeText(swaps ? swappedFringeOf(markup, frame) : fringeOf(markup, frame))],
  ];
}
