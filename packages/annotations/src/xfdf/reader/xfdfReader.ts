/*
 * Turns one XML element into an annotation record. An element with a modelled name is read in
 * full, another one that has a page attribute is kept as an unknown markup, and the rest give
 * null. The full path reads private data first, fills a base record, merges in the fields of the
 * kind, and then derives caption, rect, tool name and extras from the merged record, so these
 * steps can't change places freely. Bad values are reported through the warning callback. One
 * reader keeps its flag records from element to element.
 */
import { BLACK, isTransparent, parseHexColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { escapeXmlText, serializeXml, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import { isPlainObject } from "@quorvel/core/plainObject";
import { readCaptionPosition } from "../../drawing/captions/captionPosition";
import { isSwappingProducer } from "../../geometry/bounds/fringe";
import { annotationRect, ZERO_RECT } from "../../geometry/bounds/markupBounds";
import { toolNameOf } from "../../geometry/bounds/measured";
import type { PlainObject } from "../../model/kept-extras/jsonObject";
import {
  type Annotation,
  FLAG_NAMES,
  type MarkupBase,
  type MarkupFlags,
  newId,
  type PlainValue,
  SOLID_BORDER,
  type UnknownMarkup,
} from "../../model/markupRecord";
import { plainTextOf } from "../../rich-text/plainText";
import { wholeSeconds } from "../elements/dates";
import { contentsFromXml } from "../elements/privateData";
import { leadingNumber, rectOf } from "./attributeValues";
import { readBorder } from "./border";
import { readPdfDate } from "./dates";
import { type ReadDate, type ReadDates, readExtras } from "./extras";
import { withPrefixesOf } from "./prefixes";
import { readPrivateData } from "./privateData";
import type { XfdfReaderOptions, XfdfWarning } from "./readerOptions";
import { isArcElement, readArcPoints, readKind } from "./readKind";
import { readMeasure } from "./readMeasure";
import { SourceElement } from "./sourceElement";
import { type ModelledType, XFDF_ELEMENTS, type XfdfElementName } from "./vocabulary";

const RICH_CONTENTS = "contents-richtext";

/** A record before anybody else has it. */
type Writable<Type> = Type extends unknown ? { -readonly [Key in keyof Type]: Type[Key] } : never;

/** Reads markup elements, this program's own and those of others. A bad value gives a warning and a default. */
export class XfdfReader {
  readonly #onWarning: (warning: XfdfWarning) => void;
  readonly #userUnitOf: XfdfReaderOptions["userUnitOf"];
  readonly #idGenerator: () => string;
  readonly #swappingProducer: boolean;
  /**
   * Keyed by the attribute's text as written, so two spellings of the same flags make two records.
   * Markups share these objects: changing one in place would change the flags of others.
   */
  readonly #flags = new Map<string, MarkupFlags>();

  constructor({ onWarning = () => {}, userUnitOf, idGenerator = newId, producer = "" }: XfdfReaderOptions = {}) {
    this.#onWarning = onWarning;
    this.#userUnitOf = userUnitOf;
    this.#idGenerator = idGenerator;
    this.#swappingProducer = isSwappingProducer(producer);
  }

  /** Null for an element that is no markup. */
  read(element: XmlElement): Annotation | null {
    // Warnings carry the element's name as written, whereas the lookup below uses the one without
    // prefix and in lower case.
    const source = new SourceElement(element, (warning) => this.warn({ ...warning, elementName: element.name }));
    if (isModelled(source.name)) return this.#readModelled(source, source.name);
    // Being there is enough: an element with a blank page attribute is kept too, and `readPage`
    // then warns and puts it on page 0.
    const placed = source.attribute("page") !== null;
    const message = `<${element.name}> is ${placed ? "kept as is but not modelled" : "not an annotation element"}`;
    source.warn({ code: "unsupported-element", message });
    return placed ? this.#readUnknown(source) : null;
  }

  warn(warning: XfdfWarning): void {
    this.#onWarning(warning);
  }

  /**
   * Called while reading for an element whose name attribute is missing or empty, since the record
   * needs an id to be answered by.
   */
  newId(): string {
    return this.#idGenerator();
  }

  /**
   * Private data refines what the attributes say but mostly gives way to them where they disagree,
   * as another program may have edited those.
   */
  #readModelled(source: SourceElement, name: XfdfElementName): Annotation {
    const own = readPrivateData(source);
    const isArc = isArcElement(source, own);
    const arcPoints = isArc ? readArcPoints(source) : null;
    // Without its points an arc can't be built, so the element goes the way of unknown ones, and
    // nothing of its private data is used.
    if (isArc && !arcPoints) {
      source.warn({ code: "bad-attribute", message: "Arc without three points; kept as is" });
      return this.#readUnknown(source);
    }

    const type: ModelledType = isArc ? "arc" : name;
    const rect = rectOf(source.attribute("rect"));
    // Read once and used both for the base and for the extras; a second reading would repeat the
    // warnings about unreadable dates.
    const dates = readDates(source, own);
    const base = this.#readBase(source, dates);
    const { tool, data } = own;
    base.fillColour = withPrivateAlpha(base.fillColour, own.fillAlpha);
    // A text element without a colour starts out black, so having none on purpose must be told
    // apart. A colour attribute that is there wins.
    if (own.noColour && source.attribute("color") === null) base.colour = TRANSPARENT;
    // Another program may have changed the text since.
    if (typeof own.contents === "string" && contentsFromXml(own.contents) === base.contents)
      base.contents = own.contents;
    base.richContents = readRichContents(source);
    base.border = readBorder(source);
    base.measure = readMeasure(source, type, base.contents, own, this.#userUnitOf?.(base.page));
    if (isPlainObject(data)) base.data = data;

    // An arc takes only its points and skips `readKind`, which is asked by element name and knows
    // nothing of the arc decision.
    const fields = arcPoints
      ? { points: arcPoints }
      : readKind(name, { source, own, rect, swappingProducer: this.#swappingProducer, base });
    // This fills `base` itself rather than a copy, and the fields of the kind win over equally
    // named ones. The stroke's alpha comes after it, so that it also holds for a colour set by
    // those fields.
    const markup = Object.assign(base, { type }, fields) as Writable<Annotation>;
    markup.colour = withPrivateAlpha(markup.colour, own.strokeAlpha);
    if (markup.type === "line") markup.caption = readCaptionPosition(markup);
    markup.rect = annotationRect(markup);
    markup.toolName = typeof tool === "string" ? tool : toolNameOf(markup);
    // The text of a callout's own rect isn't worth keeping: it is written from the record again.
    const isOwnCallout = markup.type === "freetext" && markup.kind === "callout" && Array.isArray(own.box);
    // Comes last because it is given the finished markup, with its final rect and tool name.
    markup.extras = readExtras(source, type, markup, dates, rect !== null && !isOwnCallout);
    return markup;
  }

  /** What is read alike for every element, unknown ones included; the rest has its defaults. */
  #readBase(source: SourceElement, { date, creationdate }: ReadDates): Writable<MarkupBase> {
    // An empty attribute counts as no answer, and then the reply type is null whatever the element
    // says. With an answer, anything but "group" is a plain reply.
    const inReplyTo = source.attribute("inreplyto") || null;
    const isGroup = source.attribute("replyType")?.trim().toLowerCase() === "group";
    return {
      id: source.attribute("name") || this.newId(),
      page: readPage(source),
      rect: ZERO_RECT,
      author: source.attribute("title"),
      subject: source.attribute("subject"),
      contents: readContents(source),
      richContents: null,
      createdAt: creationdate?.value ?? null,
      modifiedAt: date?.value ?? null,
      flags: this.#readFlags(source.attribute("flags") ?? ""),
      colour: colourOf(source, "color") ?? (source.name === "text" ? BLACK : TRANSPARENT),
      fillColour: colourOf(source, source.name === "freetext" ? "color" : "interior-color") ?? TRANSPARENT,
      opacity: clamp(leadingNumber(source.attribute("opacity")) ?? 1, 0, 1),
      strokeWidth: Math.max(0, leadingNumber(source.attribute("width")) ?? 1),
      border: SOLID_BORDER,
      intent: source.attribute("IT"),
      inReplyTo,
      replyType: inReplyTo === null ? null : isGroup ? "group" : "reply",
      toolName: null,
      measure: null,
      data: {},
      extras: null,
    };
  }

  /** Most markups of a file have the same flags, so they share one record. */
  #readFlags(text: string): MarkupFlags {
    const known = this.#flags.get(text);
    if (known) return known;
    const flags = readFlags(text);
    this.#flags.set(text, flags);
    return flags;
  }

  /**
   * Dates are read without private data here, so they stay as exact as the attributes. The element
   * goes along whole, and a missing or unreadable rect becomes the zero rect.
   */
  #readUnknown(source: SourceElement): UnknownMarkup {
    const base = this.#readBase(source, readDates(source));
    return { type: "unknown", ...base, rect: rectOf(source.attribute("rect")) ?? ZERO_RECT, element: source.element };
  }
}

function isModelled(name: string): name is XfdfElementName {
  return (XFDF_ELEMENTS as readonly string[]).includes(name);
}

/**
 * Only an alpha strictly between 0 and 1 counts: 0.5 is taken over, while 0, 1 or a text leaves
 * the colour alone. The colour is copied because constants such as `BLACK` are shared between
 * records.
 */
function withPrivateAlpha(colour: Colour, alpha: PlainValue | undefined): Colour {
  const isSheer = typeof alpha === "number" && alpha > 0 && alpha < 1;
  return isSheer && !isTransparent(colour) ? { ...colour, a: alpha } : colour;
}

function readPage(source: SourceElement): number {
  // `Number` makes 0 of a blank text, which would pass for the first page without a warning; hence
  // the detour by NaN. " 2 " gives 2, but "1.5" and "-1" give a warning and 0.
  const text = source.attribute("page") ?? "";
  const page = text.trim() === "" ? Number.NaN : Number(text);
  if (Number.isSafeInteger(page) && page >= 0) return page;
  source.warn({ code: "bad-attribute", message: `Bad or missing page "${text}"; using 0` });
  return 0;
}

/**
 * Plain contents win and keep their outer spaces. The rich text steps in, trimmed, when they are
 * missing or empty.
 */
function readContents(source: SourceElement): string {
  const contents = source.child("contents");
  const rich = source.child(RICH_CONTENTS);
  return (contents && textOf(contents)) || (rich ? plainTextOf(rich).trim() : "");
}

/**
 * Gives the inside of the rich text without its wrapper. Text nodes are escaped again because the
 * result is XML, and no content gives null.
 */
function readRichContents(source: SourceElement): string | null {
  const rich = source.child(RICH_CONTENTS);
  const parts = rich?.children.map((node) =>
    typeof node === "string" ? escapeXmlText(node) : serializeXml(withPrefixesOf(rich, node)),
  );
  return parts?.join("") || null;
}

const LOWER_FLAG_NAMES = FLAG_NAMES.map((name) => [name, name.toLowerCase()] as const);

/**
 * Each known flag gets true or false, whatever its case in the text; a word that isn't a known
 * flag is dropped.
 */
function readFlags(text: string): MarkupFlags {
  const set = new Set(text.toLowerCase().split(/[\s,]+/));
  return Object.fromEntries(LOWER_FLAG_NAMES.map(([name, lower]) => [name, set.has(lower)])) as MarkupFlags;
}

function colourOf(source: SourceElement, name: string): Colour | null {
  return parseHexColour(source.attribute(name)?.trim() ?? "");
}

/** The attributes tell whole seconds, which doesn't say in which order markups were made by quick clicks. */
function readDates(source: SourceElement, { created }: PlainObject = {}): ReadDates {
  const date = readDate(source, "date");
  // Equal texts share one result. An unreadable date is null and never shared, so the same bad
  // text in both attributes gives two warnings.
  const isSame = date !== null && date.text === source.attribute("creationdate");
  const creationdate = isSame ? date : readDate(source, "creationdate");
  // Another program may have changed the date since.
  const isExact = typeof created === "number" && wholeSeconds(created) === creationdate?.value;
  // With 12:00:00 in the attribute and 12:00:00.25 in private data, the quarter second is kept;
  // with 12:00:05 in the attribute, the attribute wins. The text stays as it was read.
  return { date, creationdate: isExact ? { ...creationdate, value: created } : creationdate };
}

/**
 * A missing or blank date is null without a warning; only a text that can't be read gives one.
 */
function readDate(source: SourceElement, name: keyof ReadDates): ReadDate | null {
  const text = source.attribute(name);
  if (!text?.trim()) return null;
  const value = readPdfDate(text);
  if (value !== null) return { text, value };
  source.warn({ code: "bad-attribute", message: `Unreadable ${name} "${text}"` });
  return null;
}
